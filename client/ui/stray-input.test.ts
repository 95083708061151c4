/*
 * Checks that a second press soon after the first is dropped when something else has taken the
 * pressed element's place, and that a held Enter doesn't press on. Importing `stray-input.ts`
 * registers its capturing listeners on the window, so the tests only dispatch events inside `box`
 * and see which arrive. That module remembers the last press from case to case.
 */
import { afterEach, expect, test, vi } from 'vitest';
import './stray-input.ts';

const box = document.createElement('main');
document.body.append(box);
const row = (name: string) => box.querySelector<HTMLElement>(`#${name}`)!;

afterEach(() => vi.restoreAllMocks());

interface Press {
  pointerType?: string;
  detail?: number;
  time: number;
  y?: number;
}

/** Presses an element as browsers tell of it, and returns whether that reaches it. */
function press(element: HTMLElement, { pointerType = 'touch', detail = 1, time, y = 0 }: Press): boolean {
  const heard = vi.fn<() => void>();
  element.addEventListener('click', heard, { once: true });
  // `isTouching` has to tell the touch cases from the mouse cases, and this is the only event here
  // that carries a pointer type.
  element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType }));
  for (const type of ['mousedown', 'click']) {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, detail, clientY: y });
    // An event's own `timeStamp` can't be set through its constructor, and the time between two
    // presses is what decides here.
    Object.defineProperty(event, 'timeStamp', { value: time });
    element.dispatchEvent(event);
  }
  element.removeEventListener('click', heard);
  return heard.mock.calls.length > 0;
}

let start = 0;

test.each<[string, 'same' | 'next', boolean, Press, boolean]>([
  ['the same button', 'same', false, { time: 150 }, true],
  ['what has taken its place', 'next', true, { time: 150 }, false],
  ['what has taken its place, later', 'next', true, { time: 700 }, true],
  [
    'what has taken its place, counted as a double click',
    'next',
    true,
    { time: 150, detail: 2, pointerType: 'mouse' },
    false,
  ],
  ['what has taken its place, counted as a new click', 'next', true, { time: 150, pointerType: 'mouse' }, true],
  ['something far away', 'next', true, { time: 150, y: 300 }, true],
  ['a button beside one that is still there', 'next', false, { time: 150, y: 30 }, true],
])('a second press on %s', (_, target, isGone, second, counts) => {
  box.innerHTML = '<button id="same"></button><button id="next"></button>';
  // Keeps the cases apart: the last press of a case is at most 700 ms after its start, so the next
  // case begins at least 9300 ms later, far beyond the 500 ms of a double tap.
  start += 10_000;
  vi.spyOn(document, 'elementFromPoint').mockImplementation(() => row(isGone ? 'next' : 'same'));
  expect(press(row('same'), { ...second, detail: 1, y: 0, time: start })).toBe(true);
  // At 30 px and 150 ms the press is within the limits of 40 px and 500 ms, yet it counts while
  // the first button is still there.
  expect(press(row(target), { ...second, time: start + second.time })).toBe(counts);
});

const DIALOG = '<button id="ask"></button><input id="name" /><textarea id="text"></textarea>';
test.each<[string, string, string, boolean]>([
  ['on the same button', 'ask', 'ask', false],
  ['in the question that the button has asked', 'ask', 'name', false],
  ['in a text', 'text', 'text', true],
  ['in the text that has the focus back', 'name', 'text', false],
])('a held Enter goes on %s: %s, %s, %s', (_, pressed, held, counts) => {
  box.innerHTML = DIALOG;
  const heard = vi.fn<(event: Event) => void>();
  box.addEventListener('keydown', heard);
  const enter = (id: string, repeat: boolean) =>
    row(id).dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, repeat }));
  // `dispatchEvent` returns false once a listener has called `preventDefault`.
  expect(enter(pressed, false)).toBe(true);
  expect(enter(held, true)).toBe(counts);
  expect(heard).toHaveBeenCalledTimes(counts ? 2 : 1);
  box.removeEventListener('keydown', heard);
});
