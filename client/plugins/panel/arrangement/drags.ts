/** How the user moves plug-ins and groups: dragging them at their grips, or with the arrow keys on a grip. */
import { bindFlatDragSort } from '../../../ui/drag-sort/drag-sort.ts';
import { keepFocus } from '../../../ui/template.ts';
import { moveToGroup, saveModOrder, saveTopOrder } from './records.ts';

const STEPS: Readonly<Record<string, 'next' | 'previous'>> = {
  ArrowDown: 'next',
  ArrowRight: 'next',
  ArrowUp: 'previous',
  ArrowLeft: 'previous',
};

let release = () => {};

/** Binds the grips that the list has now. */
export function bindDrags(list: HTMLElement, changed: () => void) {
  release();
  const done = () => {
    saveOrders(list);
    changed();
  };
  const mixed = { topLevelMixed: true, outerItemSelector: '.mod-card, .mod-group' };
  const releases = [
    bindFlatDragSort(list, done, { ...mixed, outerContainer: list, dropSelector: '.mod-group' }),
    bindFlatDragSort(list, done, {
      ...mixed,
      itemSelector: '.mod-group',
      handleSelector: '.mod-group-grip',
      idAttr: 'data-group-id',
    }),
  ];
  release = () => releases.forEach((unbind) => unbind());
}

/** Saves the order of plug-ins and that of the top level as the user sees them. */
function saveOrders(list: HTMLElement) {
  saveModOrder([...list.querySelectorAll<HTMLElement>('.mod-card')].map(({ dataset }) => dataset.modId!));
  saveTopOrder(
    [...(list.children as HTMLCollectionOf<HTMLElement>)].flatMap(({ dataset: { groupId, modId } }) => {
      if (groupId) return { t: 'group', id: groupId };
      return modId ? { t: 'mod', id: modId } : [];
    }),
  );
}

/** Lets cards be dropped onto groups, and grips be used with the arrow keys. */
export function watchDrags(list: HTMLElement, changed: () => void) {
  // While dragged, the grip has captured the pointer, so all that the pointer does arrives here.
  for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const)
    list.addEventListener(type, (event) => {
      const card = (event.target as Element).closest<HTMLElement>('.mod-card.mod-dragging');
      const group = card && groupAt(event);
      for (const head of list.querySelectorAll('.mod-group-head'))
        head.classList.toggle('mod-group-hover', type === 'pointermove' && head.parentElement === group);
      if (card && type === 'pointerup') dropInto(group ?? null, card, list);
    });

  list.addEventListener('keydown', (event) => {
    const way = STEPS[event.key];
    const grip = (event.target as Element).closest('.mod-grip, .mod-group-grip');
    const item = grip?.closest<HTMLElement>('.mod-card, .mod-group');
    if (!way || !item || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    keepFocus(list, () => step(item, way));
    item.scrollIntoView({ block: 'nearest' });
    saveOrders(list);
    changed();
  });
}

const groupAt = ({ clientX, clientY }: PointerEvent) =>
  document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('.mod-group');

const groupAround = (card: Element) => card.parentElement!.closest<HTMLElement>('.mod-group');

/**
 * Moves a card that was released into the group under the pointer, or to the top level: to where its placeholder
 * stands, else to the front. Called before the page's own listener, which lets the card fly to its placeholder.
 */
function dropInto(group: HTMLElement | null, card: HTMLElement, list: HTMLElement) {
  if (group !== groupAround(card)) moveToGroup(card.dataset.modId!, group?.dataset.groupId);
  const box = group?.querySelector('.mod-group-body') ?? list;
  const placeholder = list.querySelector('.mod-placeholder')!;
  if (placeholder.parentElement === box) return;
  const first = [...box.children].find((child) => child !== card && child.matches('.mod-card'));
  box.insertBefore(placeholder, first ?? null);
}

/** Moves a card or a group by one place. A card also goes into open groups, and out of them at their ends. */
function step(item: HTMLElement, way: 'next' | 'previous') {
  const isNext = way === 'next';
  const group = groupAround(item);
  const beside = isNext ? item.nextElementSibling : item.previousElementSibling;
  if (beside?.matches('.mod-group:not(.mod-group-collapsed)') && item.matches('.mod-card')) {
    const body = beside.querySelector('.mod-group-body')!;
    if (isNext) body.firstElementChild!.after(item);
    else body.append(item);
  } else {
    const passed = beside?.matches('.mod-card, .mod-group') ? beside : group;
    if (isNext) passed?.after(item);
    else passed?.before(item);
  }
  const now = groupAround(item);
  if (now !== group) moveToGroup(item.dataset.modId!, now?.dataset.groupId);
}
