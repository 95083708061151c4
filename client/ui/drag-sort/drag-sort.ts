/**
 * Lets the user order the items of a list or a grid by dragging them at their grips. The item follows the pointer, a
 * placeholder shows where it would fall, and the others make way. Only the page changes; `onDone` saves the order.
 * Plug-ins sort their own lists with it, so the defaults and the names of the classes stay as they are.
 */
import { flipDragLayout, holdPanel, scrollerOf, scrollNearEdges, SLIDE, slideOf } from './layout.ts';
import { buildFlatDragSnapshot, hasLeft, pickDragInsertTarget } from './places.ts';

export interface DragSortOptions {
  itemSelector?: string;
  handleSelector?: string;
  /** The attribute with an item's id. Without it `data-model-name`, else `data-mod-id`. */
  idAttr?: string;
  placeholderClass?: string;
  draggingClass?: string;
  /** A container around that of the items, into which they may be moved. */
  outerContainer?: HTMLElement;
  /** Beside which elements of the outer container an item may fall. */
  outerItemSelector?: string;
  /** The items stand among others, for which `outerItemSelector` holds too. */
  topLevelMixed?: boolean;
  /** Elements beside the items on which one can be dropped: nothing makes way while it is over them. */
  dropSelector?: string;
  /** Answers false when this press is meant for something else. */
  canStart?(event: PointerEvent): boolean;
  /** The grip was pressed, and the item not moved. */
  onTap?(item: HTMLElement): void;
}

type Done = (ids: string[], container: HTMLElement) => void;

const MOVE_PX = 5;
/** A little longer than the slide, whose end isn't reported in a hidden tab. */
const LANDED_MS = 190;

let isDragging = false;
/** Puts the last item down at once if it is still on the way to its place. */
let land: (() => void) | null = null;

/** Binds the grips that the container has now. Returns a function that releases them. */
export function bindFlatDragSort(container: HTMLElement | null, onDone: Done, options: DragSortOptions = {}) {
  if (!container) return () => {};
  const { itemSelector = '.mod-card', handleSelector = '.mod-grip', idAttr, canStart } = options;

  function press(event: PointerEvent) {
    const handle = event.currentTarget as HTMLElement;
    const item = handle.closest<HTMLElement>(itemSelector);
    if (isDragging || !item || event.button !== 0 || canStart?.(event) === false) return;
    event.preventDefault();
    dropClicks();
    drag(item, handle, event, { ...options, itemSelector }, () =>
      onDone(
        [...container!.querySelectorAll(itemSelector)].map((element) => flatDragIdOf(element, idAttr)),
        container!,
      ),
    );
  }

  const handles = [...container.querySelectorAll<HTMLElement>(handleSelector)];
  for (const handle of handles) handle.addEventListener('pointerdown', press);
  return () => {
    for (const handle of handles) handle.removeEventListener('pointerdown', press);
  };
}

/** Until the next press, a click is the end of this one, and may land on whatever lies under the pointer by then. */
function dropClicks() {
  const nextPress = new AbortController();
  const options = { capture: true, signal: nextPress.signal };
  const drop = (event: MouseEvent) => {
    // A key clicks too, without a press.
    if (event.detail === 0) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('click', drop, options);
  window.addEventListener('pointerdown', () => nextPress.abort(), options);
}

const flatDragIdOf = (item: Element, idAttr?: string): string =>
  (idAttr ? item.getAttribute(idAttr) : (item.getAttribute('data-model-name') ?? item.getAttribute('data-mod-id'))) ??
  '';

function drag(
  item: HTMLElement,
  handle: HTMLElement,
  { clientX, clientY, pointerId }: PointerEvent,
  options: DragSortOptions & { itemSelector: string },
  dropped: () => void,
) {
  const {
    itemSelector,
    outerItemSelector = itemSelector,
    outerContainer,
    topLevelMixed,
    dropSelector,
    onTap,
  } = options;
  const { placeholderClass = 'mod-placeholder', draggingClass = 'mod-dragging' } = options;

  land?.();
  const parent = item.parentElement!;
  const placeholder = document.createElement('div');
  const box = item.getBoundingClientRect();
  placeholder.className = placeholderClass;
  placeholder.style.height = `${box.height}px`;
  placeholder.style.gridColumn = getComputedStyle(item).gridColumn;
  item.before(placeholder);
  const releasePanel = holdPanel(item.closest<HTMLElement>('.modal-panel'));
  lift();
  isDragging = true;
  document.body.classList.add('mod-dragging-active');
  try {
    handle.setPointerCapture(pointerId);
  } catch {
    // The pointer is gone already; the page hears of its release all the same.
  }

  const area = parent.getBoundingClientRect();
  const own = buildFlatDragSnapshot(parent, topLevelMixed ? outerItemSelector : itemSelector);
  const outer = outerContainer && buildFlatDragSnapshot(outerContainer, outerItemSelector);
  const scroller = scrollerOf(parent);
  const scrolledFrom = scroller.scrollTop;
  let pointer = { x: clientX, y: clientY };
  let hasMoved = false;
  let isOutside = false;
  let target: Element | null = item;
  let within = parent;
  const isDropTarget = (element: Element) => dropSelector !== undefined && element.matches(dropSelector);

  const ended = new AbortController();
  const { signal } = ended;
  const ofThisPointer = (react: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === pointerId) react(event);
  };
  document.addEventListener('pointermove', ofThisPointer(move), { signal });
  document.addEventListener('pointerup', ofThisPointer(drop), { signal });
  document.addEventListener('pointercancel', ofThisPointer(cancel), { signal });
  // Before everything else that Escape would close.
  window.addEventListener('keydown', cancelByKey, { signal, capture: true });
  scrollNearEdges(scroller, () => (hasMoved ? pointer.y : null), makeRoom, signal);

  function lift() {
    const { left, top, width, height } = box;
    Object.assign(item.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
    item.classList.add(draggingClass);
    // Margins and transformed ancestors shift it.
    const shifted = item.getBoundingClientRect();
    item.style.left = `${2 * left - shifted.left}px`;
    item.style.top = `${2 * top - shifted.top}px`;
  }

  function move(event: PointerEvent) {
    pointer = { x: event.clientX, y: event.clientY };
    const [x, y] = [pointer.x - clientX, pointer.y - clientY];
    hasMoved ||= Math.abs(x) > MOVE_PX || Math.abs(y) > MOVE_PX;
    item.style.transform = `translate(${x}px, ${y}px)`;
    makeRoom();
  }

  /** Moves the placeholder to where the item would fall. */
  function makeRoom() {
    const scrolled = scroller.scrollTop - scrolledFrom;
    if (outerContainer) isOutside = hasLeft(area, { x: pointer.x, y: pointer.y + scrolled }, isOutside);
    const centre = {
      x: box.left + box.width / 2 + pointer.x - clientX,
      y: box.top + box.height / 2 + pointer.y - clientY + scrolled,
    };
    const nextWithin = isOutside ? outerContainer! : parent;
    const next = pickDragInsertTarget(isOutside ? outer! : own, item, centre, isDropTarget);
    if (next === undefined || (next === target && nextWithin === within)) return;
    const left = within;
    [target, within] = [next, nextWithin];
    flipDragLayout([left, within], item, () =>
      // Someone else may have removed the target meanwhile.
      within.insertBefore(placeholder, next?.parentElement === within ? next : null),
    );
  }

  function drop() {
    end();
    if (!hasMoved) {
      putBack();
      onTap?.(item);
      return;
    }
    slideOf(placeholder)?.cancel();
    const { left, top } = placeholder.getBoundingClientRect();
    item.style.transition = `transform ${SLIDE.duration}ms ${SLIDE.easing}`;
    item.style.transform = `translate(${left - box.left}px, ${top - box.top}px)`;
    const landThis = () => {
      if (land !== landThis) return;
      land = null;
      restoreDraggedCard();
    };
    land = landThis;
    setTimeout(() => {
      landThis();
      dropped();
    }, LANDED_MS);
  }

  function cancel() {
    end();
    putBack();
  }

  /** The item has never left its place among the page's elements. */
  function putBack() {
    placeholder.remove();
    restoreDraggedCard();
  }

  function cancelByKey(event: KeyboardEvent) {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    cancel();
  }

  function end() {
    ended.abort();
    isDragging = false;
  }

  function restoreDraggedCard() {
    for (const name of ['transition', 'transform', 'left', 'top', 'width', 'height']) item.style.removeProperty(name);
    item.classList.remove(draggingClass);
    if (placeholder.isConnected) placeholder.replaceWith(item);
    document.body.classList.remove('mod-dragging-active');
    releasePanel();
  }
}
