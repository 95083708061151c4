/*
 * Moves the view as a user would and reads from the bar's classes which tab is lit. The bar is
 * started once and follows the view and the layers by itself, so the tests never update it by
 * hand. Each case sets out from the home view.
 */
import { expect, test } from 'vitest';
import { enterPage, openDraft, openOverlay, showInitialState } from '../../state/view.ts';
import { closeLayer, openLayer } from '../../ui/layers.ts';
import { startBottomBar } from './bottom-bar.ts';

const bar = document.getElementById('mobileNav')!;

const press = (tab: string) => bar.querySelector<HTMLElement>(`[data-mobile-nav="${tab}"]`)!.click();

/** The lit tab, or null while the bar is away. */
const lit = () =>
  bar.classList.contains('mobile-nav-hidden') ? null : bar.querySelector<HTMLElement>('.active')!.dataset.mobileNav;

startBottomBar();

// Null stands for a hidden bar. What covers the page decides first: settings above "我的" hide the
// bar, while the memories above a draft bring it back.
test.each([
  ['the home view', () => {}, 'chat'],
  ['the favourites', () => enterPage('notes'), 'memories'],
  ['the achievements', () => openOverlay('achievements'), 'memories'],
  ['"我的" above the memories', () => (enterPage('memory'), openOverlay('mine')), 'mine'],
  ['"我的", pressed again', () => (enterPage('memory'), press('mine'), press('mine')), 'memories'],
  ['the favourites below "我的"', () => (enterPage('notes'), openOverlay('mine'), press('memories')), 'memories'],
  ['the home view again', () => (enterPage('notes'), openOverlay('achievements'), press('chat')), 'chat'],
  ['settings above "我的"', () => (press('mine'), openOverlay('settings')), null],
  ['the market', () => openOverlay('market'), null],
  ['a draft', openDraft, null],
  ['the memories above a draft', () => (openDraft(), enterPage('memory')), 'memories'],
])('the tab of %s', (_, go, tab) => {
  showInitialState();
  go();
  expect(lit()).toBe(tab);
});

// Only the layer's element matters here: it is recognised by its class, and no view changes.
test('the tools of a composer take the place of the bar', () => {
  showInitialState();
  const layer = { element: document.getElementById('initialComposerMoreMenu')! };
  openLayer(layer);
  expect(lit()).toBe(null);
  closeLayer(layer);
  expect(lit()).toBe('chat');
});
