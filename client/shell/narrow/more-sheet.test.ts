/*
 * Runs the sheet against the document's own markup, together with the real announcements and
 * settings. Each test starts with the sheet just opened by its button, and then checks which
 * layers are open and where the focus is.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { view } from '../../state/view.ts';
import { openLayers } from '../../ui/layers.ts';
import { startAnnouncements } from '../../upkeep/announcements/index.ts';
import { startMoreSheet } from './more-sheet.ts';

vi.mock('../../base/layout.ts', () => ({ isNarrow: () => true }));
// Every request gets an empty list, so no server is needed.
vi.stubGlobal('fetch', async () => Response.json([]));

const sheet = document.getElementById('mobileShellSheet')!;
const button = document.getElementById('mobileMoreBtn')!;
/**
 * Asks the list of open layers and not the element's looks.
 */
const isOpen = (layer: Element) => openLayers().some(({ element }) => element === layer);

startAnnouncements();
startMoreSheet();
beforeEach(() => {
  // A click from a script doesn't move the focus, so the button takes it first; otherwise the
  // sheet would have nothing to give it back to.
  button.focus();
  button.click();
});

test('it takes the focus, and gives it back when Escape or a press beside it closes it', () => {
  expect([isOpen(sheet), sheet.contains(document.activeElement)]).toEqual([true, true]);
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect([isOpen(sheet), document.activeElement]).toEqual([false, button]);
  button.click();
  // The target is the sheet itself and none of its children, which counts as a press beside its
  // content.
  sheet.click();
  expect([isOpen(sheet), document.activeElement]).toEqual([false, button]);
});

test('the announcements stay open after the press that led to them', () => {
  sheet.querySelector<HTMLElement>('[data-more="announcements"]')!.click();
  expect([isOpen(sheet), isOpen(document.getElementById('announcePanel')!)]).toEqual([false, true]);
});

test('the model leads to its tab of the settings', () => {
  sheet.querySelector<HTMLElement>('[data-more="model"]')!.click();
  expect([isOpen(sheet), view.overlay]).toEqual([false, 'settings']);
  expect(document.querySelector('.settings-tab-panel.active-panel')!.id).toBe('tab-model');
});
