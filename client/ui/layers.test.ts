/*
 * Sends Escape presses, clicks and calls of `leave` to the open layers, and checks which of them
 * close and in what order. The tests share one box in the page, the log `left` and the list of
 * open layers, so the list is emptied and the box drawn before each test. The later tests open
 * panels and the shared modal, which join the same list.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { draw, html } from './template.ts';
import { showCustomModal } from './dialogs.ts';
import { elements } from './elements.ts';
import { emptyByEscape } from './keyboard.ts';
import { closeLayer, type Layer, layersChanged, openLayer, openLayers } from './layers.ts';
import type { ModalOptions } from './modal/modal.ts';
import { closablePanel, openOverlayPanel } from './overlay.ts';

const left: string[] = [];
const box = document.createElement('main');
document.body.append(box);
const part = (id: string) => box.querySelector<HTMLElement>(`#${id}`)!;

/** A layer that closes when it is left. */
function open(id: string, ways: Partial<Layer> = {}) {
  // `ways` is spread last, so a case can replace the element or `leave` itself. A replaced `leave`
  // logs only what it pushes.
  const layer: Layer = {
    element: part(id),
    leave() {
      left.push(id);
      closeLayer(layer);
    },
    ...ways,
  };
  openLayer(layer);
  return layer;
}

/**
 * Empties the log first, so the result names only what this one press left: `low`, say, or an
 * empty string for nothing.
 */
function escape(target: EventTarget = document.body, composing = {}) {
  left.length = 0;
  target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, ...composing }));
  return left.join();
}

beforeEach(() => {
  // Some cases end with layers still open, and these would take the Escape of the next test.
  openLayers().forEach(closeLayer);
  draw(box, html`<div id="low"><input /></div><div id="middle"></div><div id="high"></div>`);
});

test('Escape leaves one layer after the other, the one that came up last first', () => {
  const low = open('low');
  for (const id of ['middle', 'high']) open(id);
  // Opening a layer again brings it to the top: the order from below is now middle, high, low.
  openLayer(low);
  expect(escape(document.body, { isComposing: true })).toBe('');
  expect([escape(), escape(), escape(), escape()]).toEqual(['low', 'high', 'middle', '']);
});

// The last column is the log after one press. `asked` means that the top layer took the key and
// stayed, so both are still open; `low` means that it was passed over and the one below closed.
test.each<[string, Partial<Layer>, string]>([
  ['stays', { leave: () => left.push('asked') }, 'asked'],
  ['hears Escape elsewhere only', { hearsEscape: () => false }, 'low'],
  ['lies behind a dialog', { element: Object.assign(document.createElement('div'), { inert: true }) }, 'low'],
  ['is a panel of a plug-in', { leave: undefined } as object, 'low'],
])('a layer on top that %s', (_, ways, expected) => {
  open('low');
  open('high', ways);
  expect([escape(), openLayers().length]).toEqual([expected, expected === 'low' ? 1 : 2]);
});

test('what has the focus comes before the layer, and after a menu', () => {
  const field = part('low').querySelector('input')!;
  emptyByEscape(field, () => left.push('emptied'));
  field.value = '雨';
  open('low');
  // With `takesEscape`, this layer gets the key before the focused field does.
  open('high', { takesEscape: true });
  expect(escape(field, { isComposing: true })).toBe('');
  // The first press closes the menu, the second empties the field and stops there, and the third
  // finds the field empty and so reaches `low`.
  expect([escape(field), escape(field), escape(field)]).toEqual(['high', 'emptied', 'low']);
});

test('a key press that closes a layer by other ways leaves none below it', () => {
  open('low');
  const high = open('high');
  // Closes the layer without `leave`, so nothing is logged. By then `low` is the top layer, but
  // the same press must not leave it as well.
  part('high').addEventListener('keydown', () => closeLayer(high));
  expect(escape(part('high'))).toBe('');
});

test('Escape in a plug-in’s own dialog is the plug-in’s', () => {
  open('low');
  part('high').className = 'modal-overlay';
  expect(escape(part('high'))).toBe('');
  // Once it is opened as a panel, the dialog is a layer above `low`, and Escape inside it still
  // closes neither.
  openOverlayPanel(part('high'));
  expect([escape(part('high')), openLayers().length]).toEqual(['', 2]);
});

test('a panel that a plug-in hides by its class alone has been left', async () => {
  const changed = vi.fn<() => void>();
  const forget = layersChanged.add(changed);
  const leave = vi.fn<() => void>();
  const panel = closablePanel(part('high'), part('middle'), leave);
  panel.open();
  part('high').classList.add('hidden');
  await vi.waitFor(() => expect(openLayers()).toEqual([]));
  // Two changes, the opening and the closing, but `leave` is called just once.
  expect([changed.mock.calls.length, leave.mock.calls.length]).toEqual([2, 1]);
  forget();
});

test('a double click on what opens a panel doesn’t leave it at once', () => {
  const panel = closablePanel(part('high'), null);
  // `detail` is the click count. The second click of a double click has 2 and leaves the panel
  // open; a single click on the same spot has 1 and closes it.
  const press = (detail: number) => {
    part('high').dispatchEvent(new PointerEvent('pointerdown'));
    part('high').dispatchEvent(new MouseEvent('click', { detail }));
    return openLayers().length;
  };
  panel.open();
  expect([press(2), press(1)]).toEqual([1, 0]);
});

// The expected pair is the answer after Escape, then the answer after going back. `open` means
// that there was none: a question ignores Escape but takes going back as false.
test.each<[string, ModalOptions, unknown[]]>([
  ['a question', {}, ['open', false]],
  ['a question for a line', { input: true, defaultValue: '雨' }, [null, null]],
  ['a notice', { showCancel: false }, ['open', true]],
  ['a notice without buttons', { showCancel: false, confirmText: '' }, ['open', 'open']],
])('Escape and going back in %s', async (_, options, expected) => {
  const answers = [];
  for (const goBack of [() => escape(elements.customModalPlainInput!), () => openLayers().at(-1)!.leave!()]) {
    const withdrawn = new AbortController();
    const asked = showCustomModal({ ...options, isAskedFor: true, signal: withdrawn.signal });
    await vi.waitFor(() => expect(openLayers()).toHaveLength(1));
    // Whatever is written in one line is soon written again.
    (elements.customModalPlainInput as HTMLInputElement).value = '雪';
    goBack();
    // Without an answer within 20 ms, the timer wins the race and the modal counts as still open.
    answers.push(await Promise.race([asked, new Promise((done) => setTimeout(done, 20, 'open'))]));
    // Withdraws a modal that is still open; otherwise `asked` would never settle and the next
    // round couldn't begin.
    withdrawn.abort();
    await asked;
    await vi.waitFor(() => expect(openLayers()).toEqual([]));
  }
  expect(answers).toEqual(expected);
});

test('whoever leaves a long text is asked before it is thrown away, but not for ever', async () => {
  const field = elements.customModalInput as HTMLTextAreaElement;
  const press = (button: 'customModalConfirmBtn' | 'customModalCancelBtn') => elements[button]!.click();
  const leave = () => openLayers().at(-1)!.leave!();
  const asksFor = (title: string) => vi.waitFor(() => expect(elements.customModalTitle!.textContent).toBe(title));
  // Three ways to keep the text: cancel the question, go back from it, or go back from it and then
  // type on.
  const ways = [
    () => press('customModalCancelBtn'),
    leave,
    () => (leave(), field.dispatchEvent(new Event('input', { bubbles: true }))),
  ];
  for (const stay of ways) {
    // A click makes `isAnsweringUser` in `early-presses.ts` true until the next timer, and the
    // modal is asked for within that time.
    document.body.click();
    const asked = showCustomModal({ title: '新服务器', input: true, editor: true });
    await vi.waitFor(() => expect(openLayers()).toHaveLength(1));
    field.value = '{ "url": "" }';
    leave();
    // The title tells which of the two is showing, the modal or the question about it.
    await asksFor('放弃填写的内容？');
    stay();
    await asksFor('新服务器');
    expect(field.value).toBe('{ "url": "" }');
    leave();
    // Going back from the question and then once more is an answer, too.
    if (stay !== leave) {
      // Cancelling, or typing after going back, makes the next leave ask again. After going back
      // alone, the second leave already gives null, with no further question.
      await asksFor('放弃填写的内容？');
      press('customModalConfirmBtn');
    }
    expect(await asked).toBe(null);
  }
});
