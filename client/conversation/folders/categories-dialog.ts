/** Orders many conversations at once: choose them by folder, then move or delete them. */
import { formatDay } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Conversation } from '../../state/records.ts';
import { closeOverlay, openOverlay, view, whenOverlay } from '../../state/view.ts';
import { build, icon } from '../../ui/build.ts';
import { setChildren } from '../../ui/children.ts';
import { closablePanel } from '../../ui/closable-panel.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { walkRows } from '../../ui/walk-rows.ts';
import { removeConversations } from '../lifecycle/conversations.ts';
import { folderRecords, foldersOf, moveConversationsToCategory, type Folder } from '../lifecycle/folders.ts';
import { promptCreateCategory } from '../lifecycle/questions.ts';

/**
 * The ids of the ticked conversations. This set decides, and the checkboxes only mirror it, so a
 * tick outlasts the closing of its folder.
 */
const catSelected = new Set<string>();
const list = elements.categoriesModalList!;
const batchBar = elements.categoriesBatchBar!;
const target = elements.catMoveSelect as HTMLSelectElement;
const keys = walkRows(list, '.fold-head, .cat-checkbox');

// What is drawn stays, with the focus and the place of whoever is in it.
const groups = new Map<string, ReturnType<typeof createGroup>>();
/**
 * Keyed by conversation and not by folder, so a conversation that moves takes its row along.
 */
const rows = new Map<string, ReturnType<typeof createRow>>();

export const openCategoriesModal = () => openOverlay('categories');

export function startCategoriesDialog() {
  const panel = closablePanel(elements.categoriesModalOverlay!, elements.categoriesModalClose!, closeOverlay);
  whenOverlay(
    'categories',
    () => {
      // Ticks from the last visit are dropped before the list is drawn, and the list is drawn
      // before the panel appears.
      catSelected.clear();
      renderCategoriesModalList();
      panel.open();
    },
    panel.close,
  );
  // A closed dialog ignores changes, as opening it draws the list afresh.
  changes.conversations.add(() => view.overlay === 'categories' && renderCategoriesModalList());

  elements.categoriesModalNew!.addEventListener('click', () => promptCreateCategory());
  elements.catDeleteSelectedBtn!.addEventListener('click', catDeleteSelected);
  target.addEventListener('change', catMoveSelected);
  target.addEventListener('keydown', openByKey);
  elements.catSelectAllBtn!.addEventListener('click', () => {
    const shown = shownIds();
    // Worked out before select() starts to change the set. With two of three shown rows ticked,
    // all three become ticked; the next press unticks them. With no rows shown, nothing changes.
    const all = shown.every((id) => catSelected.has(id));
    select(shown, () => !all);
  });
  elements.catInvertBtn!.addEventListener('click', () => select(shownIds(), (isSelected) => !isSelected));
}

/** Those in folders that are open; the others keep their state. */
const shownIds = () => [...list.querySelectorAll<HTMLElement>('.cat-checkbox')].map((box) => box.dataset.convId!);

/**
 * Asks `wanted` about each id with its present state, and redraws once at the end instead of once
 * per id.
 */
function select(ids: readonly string[], wanted: (isSelected: boolean) => boolean) {
  for (const id of ids) {
    if (wanted(catSelected.has(id))) catSelected.add(id);
    else catSelected.delete(id);
  }
  renderCategoriesModalList();
}

function renderCategoriesModalList() {
  const existing = new Set(state.conversations.map(({ id }) => id));
  // Conversations may vanish while the dialog is open. Their ids must go before the count is
  // written, or the bar would count and delete what no longer exists.
  for (const id of catSelected) if (!existing.has(id)) catSelected.delete(id);
  for (const id of rows.keys()) if (!existing.has(id)) rows.delete(id);

  // Folders without conversations are left out of the list, yet the select below offers every
  // folder record, so an empty one can still receive conversations.
  const folders = foldersOf(state.conversations).filter(({ conversations }) => conversations.length > 0);
  setChildren(list, folders.map(drawGroup));
  // New options put the select back on its first entry, whose value is empty. Choosing the same
  // folder again is therefore a change again.
  target.replaceChildren(new Option('移动到...', ''), ...folderRecords().map(({ id, name }) => new Option(name, id)));
  elements.catSelectedCount!.textContent = `已选 ${catSelected.size} 个`;
  const stop = keys.settle();
  // What was pressed in the bar goes away with it.
  if (catSelected.size === 0 && batchBar.contains(document.activeElement)) stop?.focus();
  // Hidden only after the focus has moved, because an element that is no longer displayed can't
  // keep it.
  batchBar.classList.toggle('hidden', catSelected.size === 0);
}

function drawGroup({ id, name, conversations }: Folder): HTMLElement {
  const group = groups.get(id) ?? createGroup(id);
  groups.set(id, group);
  // Only an explicit false means closed, so a folder that was never touched is open.
  const isOpen = state.catModalExpanded[id] !== false;
  group.element.classList.toggle('is-collapsed', !isOpen);
  group.head.ariaExpanded = String(isOpen);
  group.name.textContent = name;
  group.count.textContent = `${conversations.length} 条对话`;
  // A closed folder has no rows in the page, which is what keeps shownIds() to the open ones. The
  // row objects wait in the map for the next opening.
  setChildren(group.rows, isOpen ? conversations.map(drawRow) : []);
  return group.element;
}

/**
 * Builds the lasting parts once per folder; drawGroup fills in whatever can change. The `rows` in
 * here is an element and hides the module's map of that name.
 */
function createGroup(id: string) {
  const name = build('span', 'truncate');
  const count = build('span', 'fold-stat');
  const head = build('button', 'fold-head', name, count, icon('chev-d'));
  const rows = build('div', 'cat-rows');
  Object.assign(head, { type: 'button', tabIndex: -1 });
  head.addEventListener('click', () => {
    // An untouched folder goes from undefined to false and closes; the next click makes it true
    // and opens it.
    state.catModalExpanded[id] = state.catModalExpanded[id] === false;
    renderCategoriesModalList();
  });
  return { element: build('div', 'fold', head, rows), head, name, count, rows };
}

function drawRow({ id, title = '', updatedAt = '' }: Conversation): HTMLElement {
  const row = rows.get(id) ?? createRow(id);
  rows.set(id, row);
  // Setting `checked` from code fires no change event, so drawing doesn't lead back into select().
  row.box.checked = catSelected.has(id);
  row.element.classList.toggle('bg-accent-soft', row.box.checked);
  row.title.textContent = title;
  row.day.textContent = formatDay(updatedAt, { dateStyle: 'short' });
  return row.element;
}

function createRow(id: string) {
  const box = build('input', 'check cat-checkbox');
  const title = build('span', 'truncate flex-1');
  const day = build('span', 't-note');
  Object.assign(box, { type: 'checkbox', tabIndex: -1 });
  box.dataset.convId = id;
  // The box has already switched when the event comes, so its own state is the wanted one. The
  // redraw then updates the row's colour and the count.
  box.addEventListener('change', () => select([id], () => box.checked));
  return { element: build('label', 'cat-row', box, title, day), box, title, day };
}

/** A closed select takes an arrow or a letter for a choice, and this one acts at once. In the open list it takes Enter. */
function openByKey(event: KeyboardEvent) {
  const { key, ctrlKey, metaKey } = event;
  // Matches single characters, the space included, and the keys that move a choice: "a" and
  // "ArrowDown" open the list, while "Tab" and "Enter" pass through. Shortcuts with Ctrl or Meta,
  // and browsers without showPicker, keep their usual behaviour.
  if (ctrlKey || metaKey || !/^(.|Arrow.+|Page.+|Home|End)$/u.test(key) || !('showPicker' in target)) return;
  event.preventDefault();
  target.showPicker();
}

function catMoveSelected() {
  // The first entry is only a label and moves nothing.
  if (!target.value) return;
  // Copied, because clearing would empty the set itself. It is cleared before the move, so a
  // redraw that follows finds nothing ticked and hides the bar.
  const moved = [...catSelected];
  catSelected.clear();
  moveConversationsToCategory(moved, target.value);
}

async function catDeleteSelected() {
  // A copy from before the question: the ticks may change while it is open, and exactly the
  // conversations that were counted in it are handed on. Cancelling leaves the ticks as they are.
  const chosen = new Set(catSelected);
  if (chosen.size === 0 || !(await showCustomConfirm(`确认删除选中的 ${chosen.size} 个对话？`))) return;
  catSelected.clear();
  removeConversations(chosen);
}
