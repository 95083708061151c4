/** Several conversations of the home list, selected to be moved or deleted at once. */
import { port } from '../../base/port.ts';
import { findConversation } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { closeLayer, type Layer, openLayer } from '../../ui/layers.ts';
import { draw, html, icon } from '../../ui/template.ts';
import { removeConversations } from '../lifecycle/conversations.ts';
import { openConversationMoveDialog } from '../lifecycle/questions.ts';

const bar = document.getElementById('mmConvSelBar')!;
/**
 * Leaving this layer, for example by going back, runs askToCancel, so the selection outlives the
 * attempt until the user confirms.
 */
const layer: Layer = { element: bar, leave: askToCancel };

const selected = new Set<string>();
/**
 * True while the question from askToCancel is open. Taps beside the rows and the way back both
 * lead there, and without this flag they could stack several dialogs.
 */
let isAsking = false;

export const selectionChanged = port<[]>('[List] 多选变化后的更新出错:');
export const isSelecting = () => selected.size > 0;
export const isSelected = (id: string) => selected.has(id);

export function startSelection() {
  changes.view.add(() => {
    // A selection lives only on the narrow home view with nothing over it. This runs at every
    // change of the view, which is harmless because endSelection does nothing while nothing is
    // selected.
    if (!view.narrow || view.mainPart !== 'home' || view.overlay) endSelection();
  });
  changes.conversations.add(() => {
    const gone = [...selected].filter((id) => !findConversation(id));
    // Ids of deleted conversations are dropped, so the count in the bar stays true. If they were
    // the last ones, change() also closes the layer and the bar.
    if (gone.length > 0) change(() => gone.forEach((id) => selected.delete(id)));
  });
  keepTapsOnRows(elements.initialState!);
}

export const select = (id: string) => change(() => selected.add(id));
/**
 * Set.delete returns true only if the id was there, so add runs just for an id that was not
 * selected.
 */
export const toggleSelected = (id: string) => change(() => selected.delete(id) || selected.add(id));
const endSelection = () => isSelecting() && change(() => selected.clear());

/**
 * Every change of the set passes through here, so that layer, classes, bar and listeners agree
 * with it. Both facts above apply() must be read first. The layer opens only on the step from none
 * to some: going from one to two selected leaves it as it is.
 */
function change(apply: () => void) {
  const wasSelecting = isSelecting();
  const hadFocus = bar.contains(document.activeElement);
  apply();
  if (isSelecting() && !wasSelecting) openLayer(layer);
  if (!isSelecting()) closeLayer(layer);
  elements.initialState!.classList.toggle('is-conv-selecting', isSelecting());
  bar.classList.toggle('is-open', isSelecting());
  drawBar();
  // The bar closes with the last selected id. If the focus was inside, it moves to the list's
  // focusable element, or a keyboard user would lose their place.
  if (hadFocus && !isSelecting())
    document.querySelector<HTMLElement>('#mobileConvList [tabindex="0"]')?.focus({ preventScroll: true });
  selectionChanged.call();
}

function drawBar() {
  draw(
    bar,
    html`<button type="button" class="btn-icon" title="退出多选" aria-label="退出多选" @click=${endSelection}>
        ${icon('x')}
      </button>
      <span aria-live="polite">已选 ${selected.size} 项</span>
      <button type="button" class="btn btn-plain" @click=${moveSelected}>${icon('folder')}分类</button>
      <button type="button" class="btn btn-plain danger" @click=${deleteSelected}>${icon('trash')}删除</button>`,
  );
}

const moveSelected = () => openConversationMoveDialog([...selected], endSelection);

async function deleteSelected() {
  // A copy, taken before the question: the ids removed are those that were counted in it, even if
  // the selection changes while the dialog is open.
  const ids = new Set(selected);
  if (await showCustomConfirm(`确认删除选中的 ${ids.size} 个对话？`)) removeConversations(ids);
}

/** A selection takes many taps, so none beside it and no way back ends it without a question. */
async function askToCancel() {
  if (isAsking) return;
  isAsking = true;
  const isCancelled = await showCustomConfirm(`已选中的 ${selected.size} 个对话不会被操作。`, '取消多选');
  isAsking = false;
  if (isCancelled) endSelection();
}

/** While conversations are being selected, everything else on the home view only asks whether to stop that. */
function keepTapsOnRows(home: HTMLElement) {
  const isBeside = ({ target }: Event) => isSelecting() && !(target as Element).closest('[data-conv-id]');
  // Otherwise a field would take the focus, and a phone's keyboard would open.
  home.addEventListener('mousedown', (event) => isBeside(event) && event.preventDefault(), true);
  // Listening in the capture phase lets this run before the handlers of the elements inside, so
  // stopping the event here keeps a tapped button from acting.
  home.addEventListener(
    'click',
    (event) => {
      if (!isBeside(event)) return;
      event.preventDefault();
      event.stopPropagation();
      void askToCancel();
    },
    true,
  );
}
