/** The plug-in list in the user's groups and order. The panel draws the cards, and this puts them into their places. */
import { whenChangedElsewhere } from '../../../platform/multi-device-sync.ts';
import { showCustomAlert, showCustomConfirm, showCustomPrompt } from '../../../ui/dialogs.ts';
import { askForOtherName } from '../../../ui/other-name.ts';
import { draw, html, icon, keepFocus } from '../../../ui/template.ts';
import { bindDrags, watchDrags } from './drags.ts';
import {
  ARRANGEMENT_KEYS,
  changeGroup,
  computeTopOrder,
  createGroup,
  modsByGroup,
  readGroups,
  removeGroup,
  type ModGroup,
} from './records.ts';

/** The card of a plug-in in the list. The panel draws its content, the arrangement puts it into its place. */
export interface PluginCard {
  id: string;
  name: string;
  element: HTMLElement;
}

const RETRY_MS = 200;

let shown: { list: HTMLElement; cards: readonly PluginCard[] } | null = null;
const blocks = new Map<string, HTMLElement>();

whenChangedElsewhere(ARRANGEMENT_KEYS, refresh);

/** Shows these cards in `list` in the user's groups and order. Called again after every change; elements that stay are moved, never made anew. */
export function arrangeCards(list: HTMLElement, cards: readonly PluginCard[]) {
  if (shown?.list !== list) watchDrags(list, refresh);
  shown = { list, cards };
  refresh();
}

function refresh() {
  if (!shown) return;
  const { list, cards } = shown;
  // While the user drags a card, nothing else may move.
  if (list.querySelector('.mod-dragging')) return void setTimeout(refresh, RETRY_MS);
  keepFocus(list, () => {
    const groups = readGroups();
    const members = modsByGroup(cards);
    const loose = members.get(undefined)!;
    const top = new Map(loose.map(({ id, element }) => [`mod ${id}`, element]));
    for (const group of groups) top.set(`group ${group.id}`, showGroup(group, members.get(group.id)!));
    fill(
      list,
      computeTopOrder(loose, groups).flatMap(({ t, id }) => top.get(`${t} ${id}`) ?? []),
    );
  });
  bindDrags(list, refresh);
}

/**
 * Gives the box these children in this order. Children that are in place aren't touched: that would end their
 * transitions.
 */
function fill(box: HTMLElement, elements: readonly Element[]) {
  for (const child of [...box.children]) if (!elements.includes(child)) child.remove();
  let next = box.firstElementChild;
  for (const element of elements) {
    if (element === next) next = next.nextElementSibling;
    else box.insertBefore(element, next);
  }
}

function showGroup(group: ModGroup, cards: readonly PluginCard[]): HTMLElement {
  const block = blocks.get(group.id) ?? createBlock(group.id);
  const [head, body] = block.children as unknown as [HTMLElement, HTMLElement];
  draw(head, groupHead(group, cards.length));
  block.classList.toggle('mod-group-collapsed', Boolean(group.collapsed));
  body.classList.toggle('is-collapsed', Boolean(group.collapsed));
  fill(body, [body.firstElementChild!, ...cards.map(({ element }) => element)]);
  return block;
}

function createBlock(id: string): HTMLElement {
  const block = document.createElement('div');
  block.className = 'mod-group';
  block.dataset.groupId = id;
  block.innerHTML = `<div class="mod-group-head" title="点击收纳/展开"></div>
    <div class="mod-group-body mod-grid"><p class="mod-group-empty">把插件卡片拖到这里</p></div>`;
  const head = block.firstElementChild as HTMLElement;
  head.dataset.groupId = id;
  head.addEventListener('click', ({ target }) => {
    if (!(target as Element).closest('.mod-group-grip, .mod-act')) toggleGroupCollapse(id);
  });
  blocks.set(id, block);
  return block;
}

const groupHead = ({ id, name, collapsed }: ModGroup, count: number) => html`
  <button type="button" class="btn-icon mod-group-grip" title="按住拖动可调整位置" aria-label="拖动排序">
    ${icon('grip')}
  </button>
  <button
    type="button"
    class="btn-icon mod-group-toggle"
    title=${collapsed ? '展开' : '收纳'}
    aria-label=${collapsed ? '展开分栏' : '收纳分栏'}
  >
    ${icon('chev-d')}
  </button>
  <strong class="mod-group-name">${name}</strong>
  <span class="mod-group-count">${count}</span>
  <button
    type="button"
    class="btn-icon mod-act mod-group-rename"
    title="重命名这个分栏"
    aria-label="重命名「${name}」"
    @click=${() => renameGroup(id)}
  >
    ${icon('pencil')}
  </button>
  <button
    type="button"
    class="btn-icon danger mod-act mod-group-del"
    title="删除这个分栏（里面的插件回到顶层）"
    aria-label="删除「${name}」"
    @click=${() => deleteGroup(id)}
  >
    ${icon('trash')}
  </button>
`;

function toggleGroupCollapse(id: string) {
  changeGroup(id, { collapsed: !groupOf(id)?.collapsed });
  refresh();
}

const groupOf = (id: string) => readGroups().find((group) => group.id === id);

/** Adds a group with the name that the user enters. */
export async function addGroup() {
  const name = (await showCustomPrompt('新分栏的名称：'))?.trim();
  if (!name) return;
  if (createGroup(name)) refresh();
  else await showCustomAlert(`已经有叫「${name}」的分栏了。`, undefined, { plain: true });
}

async function renameGroup(id: string) {
  const name = await askForOtherName('分栏名称：', groupOf(id)?.name ?? '');
  if (!name) return;
  changeGroup(id, { name });
  refresh();
}

async function deleteGroup(id: string) {
  const group = groupOf(id);
  if (!group) return refresh();
  const inside = modsByGroup(shown!.cards).get(id)!;
  if (inside.length > 0) {
    const names = inside.map(({ name }) => name).join('、');
    const message = `这个分栏里还有 ${inside.length} 个插件：${names}\n\n请先把它们拖出来（拖到列表任意位置），再删除分栏。`;
    await showCustomAlert(message, '不能删除', { plain: true });
  } else if (await showCustomConfirm(`删除分栏「${group.name}」？`, '删除分栏', { plain: true })) {
    removeGroup(id);
    refresh();
  }
}
