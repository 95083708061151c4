/**
 * Lets the user order the items of a list or a grid by dragging them at their grips. The item follows the pointer, a
 * placeholder shows where it would fall, and the others make way. Only the page changes; `onDone` saves the order.
 * Plug-ins sort their own lists with it, so the defaults and the names of the classes stay as they are.
 */
import { closeLayer, openLayer } from '../layers.ts';
import { flipDragLayout, holdPanel, scrollerOf, scrollNearEdges, SLIDE, slideOf } from './layout.ts';
import { buildFlatDragSnapshot, hasLeft, pickDragInsertTarget } from './places.ts';

export interface DragSortOptions {
  itemSelector?: string;
  handleSelector?: string;
  /** The attribute with an item's id; by default `data-model-name`, else `data-mod-id`. */
  idAttr?: string;
  placeholderClass?: string;
  draggingClass?: string;
  /** A container around that of the items, into which they may be moved. */
  outerContainer?: HTMLElement;
  /** Matches the elements of the outer container beside which an item may fall. */
  outerItemSelector?: string;
  /** Whether the items stand among others, for which `outerItemSelector` holds too. */
  topLevelMixed?: boolean;
  /**
   * Matches elements on which an item can be dropped, beside the list. The others don't make way while the item is over
   * them.
   */
  dropSelector?: string;
  /** Returns false when the press is meant for something else. */
  canStart?(event: PointerEvent): boolean;
  /** Called when the grip was pressed and the item not moved. */
  onTap?(item: HTMLElement): void;
}

type Done = (ids: string[], container: HTMLElement) => void;

const MOVE_PX = 5;
/**
 * The longest wait for the end of the slide, a little longer than the slide itself. A hidden tab doesn't report the
 * end.
 */
const LANDED_MS = 190;

let isDragging = false;
/** Puts the last item down at once if it is still on the way to its place. */
let putDownNow: (() => void) | null = null;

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

/**
 * Ignores clicks until the next press. They are the end of this one, and may land on whatever lies under the pointer by
 * then.
 */
function dropClicks() {
  const nextPress = new AbortController();
  const options = { capture: true, signal: nextPress.signal };
  const drop = (event: MouseEvent) => {
    // Clicks by the keyboard come without a press, and count.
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

type Given = DragSortOptions & { itemSelector: string };

/**
 * Follows a drag from the press until the item lies in its place. `dropped` is called unless the item was only tapped
 * or put back.
 */
function drag(item: HTMLElement, handle: HTMLElement, press: PointerEvent, options: Given, dropped: () => void) {
  putDownNow?.();
  isDragging = true;
  const lifted = lift(item, options);
  capturePointer(handle, press.pointerId);
  const placeAfter = placeFinder(item, lifted.box, press, options);
  const scroller = scrollerOf(item.parentElement!);
  const scrolledFrom = scroller.scrollTop;
  let pointer = { x: press.clientX, y: press.clientY };
  let hasMoved = false;
  let place: Place = { container: item.parentElement!, next: item };

  const ended = new AbortController();
  const { signal } = ended;
  const layer = { element: item, leave: cancel, takesEscape: true };
  openLayer(layer);
  for (const [type, react] of Object.entries({ pointermove: move, pointerup: drop, pointercancel: cancel }))
    document.addEventListener(type as 'pointermove', (event) => event.pointerId === press.pointerId && react(event), {
      signal,
    });
  scrollNearEdges(scroller, () => (hasMoved ? pointer.y : null), makeRoom, signal);

  function move(event: PointerEvent) {
    pointer = { x: event.clientX, y: event.clientY };
    const [x, y] = [pointer.x - press.clientX, pointer.y - press.clientY];
    hasMoved ||= Math.abs(x) > MOVE_PX || Math.abs(y) > MOVE_PX;
    lifted.moveBy(x, y);
    makeRoom();
  }

  /** Moves the placeholder to where the item would fall. */
  function makeRoom() {
    const scrolled = scroller.scrollTop - scrolledFrom;
    const to = placeAfter(pointer.x - press.clientX, pointer.y - press.clientY + scrolled);
    if (!to || (to.next === place.next && to.container === place.container)) return;
    const from = place;
    place = to;
    flipDragLayout([from.container, to.container], item, () =>
      // Someone else may have removed the next item meanwhile.
      to.container.insertBefore(lifted.placeholder, to.next?.parentElement === to.container ? to.next : null),
    );
  }

  function drop() {
    if (!hasMoved) {
      cancel();
      options.onTap?.(item);
      return;
    }
    end();
    lifted.flyToPlaceholder();
    const landThis = () => {
      if (putDownNow !== landThis) return;
      putDownNow = null;
      lifted.putDown();
    };
    putDownNow = landThis;
    setTimeout(() => {
      landThis();
      dropped();
    }, LANDED_MS);
  }

  function cancel() {
    end();
    // The item itself has never left its place among the page's elements.
    lifted.placeholder.remove();
    lifted.putDown();
  }

  function end() {
    ended.abort();
    closeLayer(layer);
    isDragging = false;
  }
}

function capturePointer(handle: Element, pointerId: number) {
  try {
    handle.setPointerCapture(pointerId);
  } catch {
    // The pointer is gone already; the page hears of its release all the same.
  }
}

/** Takes the item out of the layout, so that it can follow the pointer. A placeholder of its size stays behind. */
function lift(item: HTMLElement, { placeholderClass = 'mod-placeholder', draggingClass = 'mod-dragging' }: Given) {
  const box = item.getBoundingClientRect();
  const placeholder = document.createElement('div');
  placeholder.className = placeholderClass;
  placeholder.style.height = `${box.height}px`;
  placeholder.style.gridColumn = getComputedStyle(item).gridColumn;
  item.before(placeholder);

  const releasePanel = holdPanel(item.closest<HTMLElement>('.modal-panel'));
  const { left, top, width, height } = box;
  Object.assign(item.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
  item.classList.add(draggingClass);
  document.body.classList.add('mod-dragging-active');
  // Margins and transformed ancestors may have shifted the item.
  const shifted = item.getBoundingClientRect();
  item.style.left = `${2 * left - shifted.left}px`;
  item.style.top = `${2 * top - shifted.top}px`;

  const moveBy = (x: number, y: number) => (item.style.transform = `translate(${x}px, ${y}px)`);
  return {
    box,
    placeholder,
    moveBy,
    flyToPlaceholder() {
      slideOf(placeholder)?.cancel();
      const goal = placeholder.getBoundingClientRect();
      item.style.transition = `transform ${SLIDE.duration}ms ${SLIDE.easing}`;
      moveBy(goal.left - left, goal.top - top);
    },
    /** Puts the item into the place of its placeholder, if that is still there. */
    putDown() {
      for (const name of ['transition', 'transform', 'left', 'top', 'width', 'height']) item.style.removeProperty(name);
      item.classList.remove(draggingClass);
      if (placeholder.isConnected) placeholder.replaceWith(item);
      document.body.classList.remove('mod-dragging-active');
      releasePanel();
    },
  };
}

interface Place {
  container: Element;
  /** The element before which the item falls; null for the end of the container. */
  next: Element | null;
}

/**
 * Returns a function that tells where the item would fall after a move by these distances; undefined where nothing
 * makes way.
 */
function placeFinder(item: HTMLElement, box: DOMRect, { clientX, clientY }: PointerEvent, options: Given) {
  const { itemSelector, outerItemSelector = itemSelector, outerContainer, topLevelMixed, dropSelector } = options;
  const parent = item.parentElement!;
  const area = parent.getBoundingClientRect();
  const own = buildFlatDragSnapshot(parent, topLevelMixed ? outerItemSelector : itemSelector);
  const outer = outerContainer && buildFlatDragSnapshot(outerContainer, outerItemSelector);
  const isDropTarget = (element: Element) => dropSelector !== undefined && element.matches(dropSelector);
  let isOutside = false;

  return (x: number, y: number): Place | undefined => {
    if (outer) isOutside = hasLeft(area, { x: clientX + x, y: clientY + y }, isOutside);
    const centre = { x: box.left + box.width / 2 + x, y: box.top + box.height / 2 + y };
    const next = pickDragInsertTarget(isOutside ? outer! : own, item, centre, isDropTarget);
    return next === undefined ? undefined : { container: isOutside ? outerContainer! : parent, next };
  };
}
