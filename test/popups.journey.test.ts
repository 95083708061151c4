import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

async function openSettings(page: Page, tab: string) {
  await page.click('#headerSettingsBtn');
  await page.click(`[data-settings-tab="tab-${tab}"]`);
}

describe.skipIf(!CHROMIUM)('a popup', () => {
  const shared = stage();

  /** What opens it, and what lies below and has its own use for Escape. */
  test.each([
    ['the tools of the composer', async () => {}, '#initialComposerMoreBtn', '#initialTextInput'],
    ['the list of a select', (page: Page) => openSettings(page, 'character'), '#ccPresetSelect', '#settingsPanel'],
    [
      'the choice of a model',
      (page: Page) => openSettings(page, 'model'),
      '[data-mo-picker="chat"] .mo-picker-btn',
      '#settingsPanel',
    ],
  ])('opens and closes by the same press, and closes by Escape, Tab and a press elsewhere: %s', async (...row) => {
    const [, prepare, anchor, below] = row;
    const page = await shared.open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await prepare(page);
    const popup = page.locator(':popover-open');
    const isFocusIn = () => popup.evaluate((element) => element.contains(document.activeElement));

    await page.click(anchor);
    expect(await isFocusIn()).toBe(true);
    await page.click(anchor);
    expect(await popup.count()).toBe(0);

    await page.click(anchor);
    await page.mouse.click(640, 12);
    expect(await popup.count()).toBe(0);

    await page.click(anchor);
    await page.keyboard.press('Escape');
    expect([await popup.count(), await page.isVisible(below)]).toEqual([0, true]);
    expect(await page.locator(anchor).evaluate((element) => element === document.activeElement)).toBe(true);

    await page.click(anchor);
    for (let stops = 0; stops < 4 && (await popup.count()) > 0; stops += 1) await page.keyboard.press('Tab');
    expect(await popup.count()).toBe(0);
  });

  test('stays within the window, above its button where there is no room below', async () => {
    const page = await shared.open({ viewport: { width: 1000, height: 420 }, reducedMotion: 'reduce' });
    await openSettings(page, 'model');
    for (const kind of ['chat', 'rerank']) {
      const button = page.locator(`[data-mo-picker="${kind}"] .mo-picker-btn`);
      await button.click();
      const [above, popup] = await Promise.all([button.boundingBox(), page.locator(':popover-open').boundingBox()]);
      expect(popup!.y).toBeGreaterThanOrEqual(0);
      expect(popup!.y + popup!.height).toBeLessThanOrEqual(420);
      expect(popup!.y + popup!.height <= above!.y || popup!.y >= above!.y + above!.height).toBe(true);
      await page.keyboard.press('Escape');
    }
  });
});
