/** Orders many conversations at once: choose them by folder, then move or delete them. */
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Conversation } from '../../state/records.ts';
import { closeOverlay, openOverlay, view, whenOverlay } from '../../state/view.ts';
import { build, icon } from '../../ui/build.ts';
import { closablePanel } from '../../ui/closable-panel.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { removeConversations } from '../lifecycle/conversations.ts';
import { folderRecords, foldersOf, moveConversationsToCategory, type Folder } from '../lifecycle/folders.ts';
import { promptCreateCategory } from '../lifecycle/questions.ts';

const catSelected = new Set<string>();
const list = elements.categoriesModalList!;
const target = elements.catMoveSelect as HTMLSelectElement;
const dateFormat = new Intl.DateTimeFormat();

export function startCategoriesDialog() {
  const panel = closablePanel(elements.categoriesModalOverlay!, elements.categoriesModalClose!, closeOverlay);
  whenOverlay('categories', () => {
    catSelected.clear();
    renderCategoriesModalList();
    panel.open();
  }, panel.close);
  changes.conversations.add(() => view.overlay === 'categories' && renderCategoriesModalList());

  elements.categoriesModalNew!.addEventListener('click', () => promptCreateCategory());
  elements.catDeleteSelectedBtn!.addEventListener('click', catDeleteSelected);
  target.addEventListener('change', catMoveSelected);
  elements.catSelectAllBtn!.addEventListener('click', () => {
    const shown = shownIds();
    const all = shown.every((id) => catSelected.has(id));
    select(shown, () => !all);
  });
  elements.catInvertBtn!.addEventListener('click', () => select(shownIds(), (isSelected) => !isSelected));
}

export const openCategoriesModal = () => openOverlay('categories');

/** Those in folders that are open; the others keep their state. */
const shownIds = () => [...list.querySelectorAll<HTMLElement>('.cat-checkbox')].map((box) => box.dataset.convId!);

function select(ids: readonly string[], wanted: (isSelected: boolean) => boolean) {
  for (const id of ids) {
    if (wanted(catSelected.has(id))) catSelected.add(id);
    else catSelected.delete(id);
  }
  renderCategoriesModalList();
}

function renderCategoriesModalList() {
  for (const id of catSelected) if (!state.conversations.some((conversation) => conversation.id === id)) catSelected.delete(id);
  const folders = foldersOf(state.conversations).filter(({ conversations }) => conversations.length > 0);
  list.replaceChildren(...folders.map(folderGroup));
  target.replaceChildren(new Option('移动到...', ''), ...folderRecords().map(({ id, name }) => new Option(name, id)));
  renderCatBatchBar();
}

function folderGroup({ id, name, conversations }: Folder): HTMLElement {
  const isOpen = state.catModalExpanded[id] !== false;
  const count = build('span', 'fold-stat', `${conversations.length} 条对话`);
  const head = build('button', 'fold-head', build('span', 'truncate', name), count, icon('chev-d'));
  Object.assign(head, { type: 'button', ariaExpanded: String(isOpen) });
  head.addEventListener('click', () => {
    state.catModalExpanded[id] = !isOpen;
    renderCategoriesModalList();
  });
  return build('div', isOpen ? 'fold' : 'fold is-collapsed', head, ...(isOpen ? [build('div', 'cat-rows', ...conversations.map(conversationRow))] : []));
}

function conversationRow({ id, title = '', updatedAt = '' }: Conversation): HTMLElement {
  const box = build('input', 'check cat-checkbox');
  Object.assign(box, { type: 'checkbox', checked: catSelected.has(id) });
  box.dataset.convId = id;
  const date = new Date(updatedAt);
  const day = Number.isNaN(date.getTime()) ? '' : dateFormat.format(date);
  const row = build('label', 'cat-row', box, build('span', 'truncate flex-1', title), build('span', 't-note', day));
  const mark = () => row.classList.toggle('bg-accent-soft', box.checked);
  box.addEventListener('change', () => {
    if (box.checked) catSelected.add(id);
    else catSelected.delete(id);
    mark();
    renderCatBatchBar();
  });
  mark();
  return row;
}

function renderCatBatchBar() {
  elements.catSelectedCount!.textContent = `已选 ${catSelected.size} 个`;
  elements.categoriesBatchBar!.classList.toggle('hidden', catSelected.size === 0);
}

function catMoveSelected() {
  if (!target.value) return;
  const moved = [...catSelected];
  catSelected.clear();
  moveConversationsToCategory(moved, target.value);
}

async function catDeleteSelected() {
  const chosen = new Set(catSelected);
  if (chosen.size === 0 || !(await showCustomConfirm(`确认删除选中的 ${chosen.size} 个对话？`))) return;
  catSelected.clear();
  removeConversations(chosen);
}
