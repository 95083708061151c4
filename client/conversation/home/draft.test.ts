/*
 * Clicks parts of the home view's composer and reads from view.chat whether a draft has opened.
 * The listeners are added once, before the tests, which share them along with the page and the
 * view.
 */
import { expect, test, vi } from 'vitest';
import { showConversationList, view } from '../../state/view.ts';
import { closeLayer, type Layer, openLayer } from '../../ui/layers.ts';
import { startHomeComposer } from './draft.ts';

/**
 * The mock reads this at the time of the call, so a test can change the width. The last test
 * leaves it false; one added below has to set it for itself.
 */
let isNarrow = true;
vi.mock('../../base/layout.ts', () => ({ isNarrow: () => isNarrow }));
vi.stubGlobal('matchMedia', () => ({ matches: true }));

const composer = document.querySelector<HTMLElement>('.initial-composer-shell')!;
// A recording shows its dock on the composer.
composer.append(document.getElementById('floatingMic')!);
startHomeComposer();

/** Presses on a part of the home view, and returns where that leads. */
function press(selector: string) {
  showConversationList();
  document.querySelector(selector)!.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  return view.chat;
}

test.each([
  ['.initial-composer-shell', 'draft'],
  ['#initialTextInput', 'draft'],
  ['.initial-composer-shell .mic-btn .icon', 'home'],
  ['#initialComposerMoreMenu h2', 'home'],
  ['#floatingVoiceTitle', 'home'],
])('a press on %s leads to: %s', (selector, chat) => {
  expect(press(selector)).toBe(chat);
});

test('what is open beside the composer is left first', () => {
  // The first press ends with this leave, which closes the layer. The second finds no layer open
  // and goes on to the draft.
  const layer: Layer = { element: document.createElement('div'), leave: () => closeLayer(layer) };
  openLayer(layer);
  expect([press('#initialTextInput'), press('#initialTextInput')]).toEqual(['home', 'draft']);
});

test('on a wide page one writes in the home view', () => {
  isNarrow = false;
  expect(press('#initialTextInput')).toBe('home');
});
