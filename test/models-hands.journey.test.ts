/*
 * Drives the models settings in Chromium and checks what happens to input at awkward moments: the
 * second press of a double click, the wheel over a focused number field, and the keyboard focus
 * after a deletion. Before each test the same two providers are posted to the shared server, so a
 * test may remove models or a whole provider without harm to the next. The tests then open one
 * view of the page and compare what it shows, what has the focus or what the server has stored.
 */
import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

/**
 * The selected models and the offered ones share no name, so a, b and c on the page can't come
 * from the offered list.
 */
const service = (id: string, name: string) => {
  return {
    id,
    name,
    apiFormat: 'openai-compatible',
    baseUrl: 'http://127.0.0.1:9/v1',
    model: '',
    models: ['d', 'e', 'f'],
    selectedModels: ['a', 'b', 'c'],
  };
};
/**
 * Model a of 甲 is the default; the focus test switches from it to b and then deletes b.
 */
const SETTINGS = {
  chatProviders: [service('p', '甲'), service('q', '乙')],
  defaultChatModel: { providerId: 'p', model: 'a' },
};

/** The label of the row or list that has the focus in it, and that of the focused element. */
const place = (page: Page) =>
  page.evaluate(() => {
    // If the focus falls back to the body, its parent is the html element, so this still returns a
    // pair instead of throwing.
    const focused = document.activeElement as HTMLElement;
    return [focused.parentElement!.ariaLabel, focused.ariaLabel ?? focused.textContent];
  });

describe.skipIf(!CHROMIUM)('on the models page', () => {
  const shared = stage();
  const openModels = async (view: string) => {
    const page = await shared.open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await openSettingsTab(page, 'tab-model');
    await page.click(`[data-model-view="${view}"]`);
    return page;
  };

  beforeEach(async () => {
    // The settings are encoded twice, since the store keeps each entry as a string; that is also
    // why a test can search the stored settings with includes.
    const body = JSON.stringify({ data: { ostrel_open_settings: JSON.stringify(SETTINGS) } });
    await fetch(`${shared.server.url}/api/store`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
    });
  });

  // When the first press removes a, the row of b moves up under the pointer. The second press must
  // not remove b as well.
  test('the second press of a double click never hits another button', async () => {
    const page = await openModels('providers');
    await page.locator('.cpc-remove-model').first().dblclick();
    expect(await page.locator('.cpc-configured-name').allTextContents()).toEqual(['b', 'c']);
    // Here the first press replaces the view, and the second must not choose anything in the step
    // that has just appeared.
    await page.dblclick('[data-model-add="chat"]');
    expect(await page.locator('[aria-current="step"]').textContent()).toBe('2服务商');
    // Otherwise the closing page would send its pending changes after the next test has stored its settings.
    await until(async () => (await shared.server.stored()).ostrel_open_settings!.includes('["b","c"]'));
  });

  test('the wheel over a number scrolls the page, and the user goes on typing', async () => {
    const page = await openModels('prefs');
    await page.locator('#settingTavilyEnabled + *, #settingTavilyEnabled').first().click();
    const count = page.locator('#settingTavilyMaxResults');
    await count.click();
    const content = page.locator('#settingsContent');
    // Measured after the click, because Playwright may scroll the field into view to click it.
    const before = await content.evaluate(({ scrollTop }) => scrollTop);
    await page.mouse.wheel(0, -100);
    await expect.poll(() => content.evaluate(({ scrollTop }) => scrollTop)).toBeLessThan(before);
    // The 0 lands behind the 5 that was there, which gives 50. If the wheel had changed the number
    // or taken the focus, the value would differ.
    await page.keyboard.type('0');
    expect(await count.inputValue()).toBe('50');
  });

  test('the focus moves on to what replaces a deleted element', async () => {
    const page = await openModels('overview');
    await page.focus('[data-mo-picker="chat"] .mo-picker-btn');
    // Enter opens the list, the arrow goes from a to b, and Enter picks b.
    for (const key of ['Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
    expect((await place(page))[1]).toBe('切换对话模型：甲 · b');

    await page.click('[data-model-view="providers"]');
    // Index 1 is b in the list a, b, c, so the focus should land on the button of c, which moves
    // up.
    await page.locator('.cpc-remove-model').nth(1).press('Enter');
    expect(await place(page)).toEqual(['c', '移除']);
    await page.press('.cpc-delete', 'Enter');
    await page.getByRole('dialog', { name: '确认' }).getByText('确定').press('Enter');
    await expect.poll(async () => (await place(page))[1]).toContain('乙');
  });
});
