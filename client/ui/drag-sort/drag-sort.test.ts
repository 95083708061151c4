/*
 * Drags the items of a small list by dispatched pointer events and checks the resulting order, the
 * ids handed to the callback and the cleanup. Items get fixed boxes, a drag presses a grip and
 * moves the pointer, and a drop releases it and runs the timer after which the callback comes. The
 * module remembers a drag in progress and the mock is shared, so each test lays out its own list
 * and leftovers are cleared around it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bindFlatDragSort, type DragSortOptions } from './drag-sort.ts';

const [WIDTH, HEIGHT, GAP] = [100, 50, 10];

const onDone = vi.fn();
let list: HTMLElement;

/** Places the items of a list in columns, as the browser would. */
function layOut(names: string, columns: number) {
  document.body.innerHTML = `<div id="list">${[...names]
    .map((name) => `<div class="mod-card" data-mod-id="${name}"><button class="mod-grip"></button></div>`)
    .join('')}</div>`;
  list = document.getElementById('list')!;
  for (const [at, item] of [...list.children].entries()) {
    const [left, top] = [(at % columns) * (WIDTH + GAP), Math.floor(at / columns) * (HEIGHT + GAP)];
    // The box stays the same while the item is dragged, so the correction for shifted items
    // changes nothing: 2 * left - left is left.
    item.getBoundingClientRect = () => new DOMRect(left, top, WIDTH, HEIGHT);
  }
}

/**
 * An element without an id shows as "_", so a placeholder left behind would spoil the order.
 */
const shown = () => [...list.children].map((item) => item.getAttribute('data-mod-id') ?? '_').join('');
const grip = (name: string) => list.querySelector<HTMLElement>(`[data-mod-id="${name}"] > .mod-grip`)!;

/**
 * No pointer id is given, so all events have the default 0 and count as the pointer that pressed.
 */
function point(type: string, target: EventTarget, x = 0, y = 0, button = 0) {
  const event = new PointerEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: y, button });
  target.dispatchEvent(event);
}

/**
 * The press is at 0, 0, so x and y are both the pointer's position and the distance moved.
 */
function drag(name: string, x: number, y: number, options: DragSortOptions = {}) {
  bindFlatDragSort(list, onDone, options);
  point('pointerdown', grip(name));
  point('pointermove', document, x, y);
}

function drop() {
  point('pointerup', document);
  vi.runAllTimers();
}

beforeEach(() => {
  vi.useFakeTimers();
  // The test DOM has no animations.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  onDone.mockClear();
});
afterEach(() => {
  // Ends a drag that a test has left open. Otherwise the module would still count as dragging and
  // ignore the next test's press.
  document.dispatchEvent(new PointerEvent('pointercancel'));
  vi.unstubAllGlobals();
});

// Rows lie 60 px apart and columns 110. Thus 25 down is short of half a row and 35 is past it; 100
// sideways stops short of the neighbour's place and 120 passes it.
test.each([
  // One column: half the way to the next place is enough, also when the hand isn't steady.
  [1, 'a', 0, 25, 'abcd'],
  [1, 'a', -3, 35, 'bacd'],
  [1, 'a', 3, 35, 'bacd'],
  [1, 'a', 0, 180, 'bcda'],
  [1, 'c', 2, -10, 'abcd'],
  [1, 'd', 300, -180, 'dabc'],
  // Columns: sideways it has to pass the neighbour, up and down it takes the place that it covers.
  [3, 'a', 100, 0, 'abcdef'],
  [3, 'a', 120, 0, 'bacdef'],
  [3, 'a', 10, 60, 'bcdaef'],
  [3, 'e', -10, -60, 'aebcdf'],
  [3, 'b', 500, 60, 'acdefb'],
])('in %i columns, %s moved by %i and %i gives the order %s', (columns, name, x, y, order) => {
  // The list starts in alphabetical order, so the expected "bacd" also tells that it began as
  // "abcd".
  layOut([...order].sort().join(''), columns);
  drag(name, x, y);
  drop();
  expect(shown()).toBe(order);
  expect(onDone).toHaveBeenCalledExactlyOnceWith([...order], list);
  expect(document.querySelector('.mod-placeholder, .mod-dragging, .mod-dragging-active')).toBeNull();
});

test('an item leaves its group for the list around it, and returns, each only well past the edge', () => {
  layOut('abc', 1);
  const group = document.createElement('div');
  group.getBoundingClientRect = () => new DOMRect(0, 0, WIDTH, HEIGHT);
  list.children[0]!.replaceWith(group);
  group.innerHTML = '<div class="mod-card" data-mod-id="a"><button class="mod-grip"></button></div>';
  bindFlatDragSort(list, onDone, { outerContainer: list });
  point('pointerdown', grip('a'), 50, 25);
  const isInGroup = (y: number) => {
    point('pointermove', document, 50, y);
    return document.querySelector('.mod-placeholder')!.parentElement === group;
  };
  // The group's lower edge is at 50. At 70 the pointer is 20 past it and the item stays; at 75 it
  // leaves. On the way back, 30 is only 20 inside and changes nothing, and 25 brings it back. Each
  // answer depends on the one before, so the order matters.
  expect([70, 75, 30, 25].map(isInGroup)).toEqual([true, false, false, true]);
});

test('a press that moves nothing is a tap, and its click goes no further', () => {
  layOut('abc', 1);
  const [onTap, onClick] = [vi.fn(), vi.fn()];
  grip('b').addEventListener('click', onClick);
  // Exactly 5 px either way is still a tap; a move needs more than 5.
  drag('b', 5, -5, { onTap });
  drop();
  grip('b').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  expect(onTap).toHaveBeenCalledExactlyOnceWith(list.children[1]);
  expect([onClick.mock.calls, onDone.mock.calls, shown()]).toEqual([[], [], 'abc']);
  // The keyboard clicks without a press.
  grip('b').click();
  expect(onClick).toHaveBeenCalledOnce();
});

test('Escape puts the item back, reaches nobody else, and does so only during the drag', () => {
  layOut('abc', 1);
  const onKey = vi.fn();
  document.addEventListener('keydown', onKey);
  const press = (key: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  drag('a', 0, 100);
  press('x');
  press('Escape');
  drop();
  // The one key heard is "x". Escape has already ended the drag, so the release that follows saves
  // nothing.
  expect([shown(), onDone.mock.calls.length, onKey.mock.calls.length]).toEqual(['abc', 0, 1]);
  press('Escape');
  expect(onKey).toHaveBeenCalledTimes(2);
  document.removeEventListener('keydown', onKey);
});

test('no drag begins with another button, against a veto, or after the binding has ended', () => {
  layOut('ab', 1);
  const release = bindFlatDragSort(list, onDone, { canStart: ({ clientX }) => clientX === 0 });
  point('pointerdown', grip('a'), 0, 0, 2);
  point('pointerdown', grip('a'), 9);
  release();
  // The same press would start a drag if the grips were still bound.
  point('pointerdown', grip('a'));
  expect(list.querySelector('.mod-dragging')).toBeNull();
});

test('a new drag may begin while the last item still flies to its place', () => {
  layOut('abc', 1);
  drag('a', 0, 60);
  point('pointerup', document);
  point('pointerdown', grip('c'));
  expect([...list.querySelectorAll('.mod-dragging')].map((item) => item.getAttribute('data-mod-id'))).toEqual(['c']);
  // The new press has already put "a" down, so its timer, due after 190 ms, only reports the
  // order. Putting it down again would take the class from the body while "c" is still being
  // dragged.
  vi.advanceTimersByTime(500);
  expect(onDone).toHaveBeenCalledOnce();
  expect(document.body.className).toBe('mod-dragging-active');
});
