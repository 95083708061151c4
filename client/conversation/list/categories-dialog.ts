/** The dialog in which many conversations are moved or deleted at once. */
import { formatDay } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import type { Conversation } from '../../state/records.ts';
import { closeOverlay, openOverlay, view, whenOverlay } from '../../state/view.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { navigateByArrows } from '../../ui/keyboard.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, icon, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import { removeConversations } from '../lifecycle/conversations.ts';
import { folderRecords, foldersOf, moveConversationsToCategory, type Folder } from '../lifecycle/folders.ts';
import { promptCreateCategory } from '../lifecycle/questions.ts';

/**
 * The selected ids. Opening the dialog empties the set, and each drawing drops ids whose
 * conversation is gone, so the count and the batch actions keep to existing ones. Collapsing a
 * folder doesn't deselect what is in it.
 */
const catSelected = new Set<string>();
/**
 * The conversation that was selected last. When it moves to another folder, the keyboard's place in the list moves
 * along.
 */
let lastSelected = '';

const list = elements.categoriesModalList!;
const target = elements.catMoveSelect as HTMLSelectElement;
const deleteButton = elements.catDeleteSelectedBtn as HTMLButtonElement;
/**
 * The headings and checkboxes have a tabindex of -1 in the templates, so the keyboard reaches them
 * through this helper.
 */
const keys = navigateByArrows(list, '.fold-head, .cat-checkbox');

export function startCategoriesDialog() {
  const panel = closablePanel(elements.categoriesModalOverlay!, elements.categoriesModalClose!, closeOverlay);
  whenOverlay(
    'categories',
    () => {
      // The old selection must go before the list is drawn, or its rows would appear checked
      // again.
      catSelected.clear();
      renderCategoriesModalList();
      panel.open();
    },
    panel.close,
  );
  // A closed dialog isn't redrawn. It catches up when it opens, because opening draws the list
  // anew.
  changes.conversations.add(() => view.overlay === 'categories' && renderCategoriesModalList());

  elements.openCategoriesBtn!.addEventListener('click', () => openOverlay('categories'));
  elements.categoriesModalNew!.addEventListener('click', () => promptCreateCategory());
  deleteButton.addEventListener('click', catDeleteSelected);
  target.addEventListener('change', catMoveSelected);
  target.addEventListener('keydown', openByKey);
  elements.catSelectAllBtn!.addEventListener('click', () => {
    // With three visible conversations of which two are selected, `all` is false and the click
    // selects all three. The next click finds all selected and deselects them.
    const shown = shownIds();
    const all = shown.every((id) => catSelected.has(id));
    select(shown, () => !all);
  });
  elements.catInvertBtn!.addEventListener('click', () => select(shownIds(), (isSelected) => !isSelected));
}

/**
 * A folder without an entry counts as open; only a stored `false` collapses it.
 */
const isOpen = (folderId: string) => state.catModalExpanded[folderId] !== false;

/** The conversations that are visible. Those in collapsed folders aren't selected or deselected. */
const shownIds = () =>
  foldersOf(state.conversations).flatMap(({ id, conversations }) =>
    isOpen(id) ? conversations.map((one) => one.id) : [],
  );

/**
 * `wanted` gets the present state of each id and returns the new one, so the same loop can select,
 * deselect and invert. The list is drawn once, after the last id.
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
  // A Set may lose entries while it is being iterated, so no copy is needed.
  for (const id of catSelected) if (!existing.has(id)) catSelected.delete(id);

  // Empty folders are left out of the list, but the select below is filled from all folders of the
  // user, so conversations can still be moved into an empty one.
  const folders = foldersOf(state.conversations).filter(({ conversations }) => conversations.length > 0);
  draw(
    list,
    folders.length > 0 ? repeat(folders, ({ id }) => id, folderView) : html`<p class="t-note mb-2">还没有对话</p>`,
  );
  elements.categoriesBatchBar!.classList.toggle('hidden', folders.length === 0);
  draw(
    target,
    folderRecords().map(({ id, name }) => html`<option value=${id}>${name}</option>`),
  );
  elements.catSelectedCount!.textContent = `已选 ${catSelected.size} 个`;
  // The row is looked up after drawing, when it already lies in its new folder. Before the first
  // selection `lastSelected` is empty and stands for no conversation. Escaping keeps special
  // characters in an id from breaking the selector.
  const stop = keys.settle(list.querySelector<HTMLElement>(`[data-conv-id="${CSS.escape(lastSelected)}"]`));
  // The bar stays even without a selection, or the rows would move under the pointer.
  const isIdle = catSelected.size === 0;
  const acting = [target, deleteButton];
  // The focus has to move on before the controls are disabled, since a disabled control can't take
  // keys and the keyboard would lose its place.
  if (isIdle && acting.some((control) => control === document.activeElement)) stop?.focus();
  for (const control of acting) control.disabled = isIdle;
}

function folderView({ id, name, conversations }: Folder): TemplateResult {
  // The first click on a folder without an entry stores `false`, because such a folder is open.
  const toggle = () => {
    state.catModalExpanded[id] = !isOpen(id);
    renderCategoriesModalList();
  };
  // The rows of a collapsed folder aren't rendered at all, which agrees with `shownIds` leaving
  // them out.
  return html`<div class="fold${isOpen(id) ? '' : ' is-collapsed'}">
    <button type="button" class="fold-head" aria-expanded=${isOpen(id)} tabindex="-1" @click=${toggle}>
      <span class="truncate">${name}</span><span class="fold-stat">${conversations.length} 条对话</span>${icon('chev-d')}
    </button>
    <div class="cat-rows">${isOpen(id) ? repeat(conversations, (one) => one.id, conversationRow) : nothing}</div>
  </div>`;
}

function conversationRow({ id, title = '', updatedAt = '' }: Conversation): TemplateResult {
  const isSelected = catSelected.has(id);
  // `isSelected` is the state at the time of drawing. `select` draws again, so the next change
  // meets a handler with the new value.
  const toggle = () => {
    lastSelected = id;
    select([id], () => !isSelected);
  };
  return html`<label class="cat-row${isSelected ? ' bg-accent-soft' : ''}">
    <input
      type="checkbox"
      class="check cat-checkbox"
      data-conv-id=${id}
      tabindex="-1"
      .checked=${isSelected}
      @change=${toggle}
    />
    <span class="truncate flex-1">${title}</span>
    <span class="t-note">${formatDay(updatedAt, { dateStyle: 'short' })}</span>
  </label>`;
}

/**
 * Opens the list of a select for the keys that would choose an entry while it is closed: this select acts on a choice
 * at once.
 */
function openByKey(event: KeyboardEvent) {
  const { key, ctrlKey, metaKey } = event;
  // The pattern takes any single character, including the space, and the arrow, page, Home and End
  // keys. Names such as Tab, Enter and Escape don't match and keep their usual effect, as do
  // combinations with Ctrl or Meta. Where the browser has no `showPicker`, the select also behaves
  // as usual.
  if (ctrlKey || metaKey || !/^(.|Arrow.+|Page.+|Home|End)$/u.test(key) || !('showPicker' in target)) return;
  event.preventDefault();
  target.showPicker();
}

function catMoveSelected() {
  const folderId = target.value;
  if (!folderId) return;
  // Without this reset, choosing the same folder for the next selection would be no change and
  // fire no event.
  target.value = '';
  // The ids are copied first because the set is emptied before the move. A redraw caused by the
  // move then finds nothing selected.
  const moved = [...catSelected];
  catSelected.clear();
  moveConversationsToCategory(moved, folderId);
}

async function catDeleteSelected() {
  // The copy fixes what the question is about: the number shown and the conversations deleted stay
  // the same, even if the selection changes while the question is open.
  const chosen = new Set(catSelected);
  if (chosen.size === 0 || !(await showCustomConfirm(`确认删除选中的 ${chosen.size} 个对话？`))) return;
  catSelected.clear();
  removeConversations(chosen);
}
