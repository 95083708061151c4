/*
 * Opens the app three times in one browser profile, the first two without a server, and checks
 * that nothing the user entered is lost. The first start adds a chat provider, the second finds
 * its key and sets a theme, and the third has a server again, which must receive both. The first
 * two are ended abruptly, so the test waits each time until the changes are kept.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { phoneStage } from './phone-stage.ts';
import { openSettingsTab } from './settings-panel.ts';

const THEME = 'ostrel_theme';
const KEYS = { name: 'chatProviderKeys' };

/** Waits until the browser keeps a change for a server that isn’t there. */
const staged = (page: Page, text: string) =>
  until(() => page.evaluate((part) => localStorage.getItem('ostrel_store_stage_blind')?.includes(part) === true, text));

describe.skipIf(!CHROMIUM)('the phone app whose server doesn’t start', () => {
  const stage = phoneStage();

  test('keeps a new user’s provider, key and settings over several starts', async () => {
    // Holds until the faults are set anew, so the second start has no server either.
    await stage.phone.call('Simulation', 'setFaults', { calls: { 'OstrelNode.start': 'fails' } });
    const providerIn = (page: Page) => page.locator('.prov-row', { hasText: '星轨' });
    async function openProviders() {
      const page = await stage.openApp();
      await openSettingsTab(page, 'tab-model');
      await page.click('[data-model-view="providers"]');
      return page;
    }

    const first = await openProviders();
    await first.click('[data-model-add="chat"]');
    await first.click('[data-ma-custom]');
    await first.fill('[data-ma-name]', '星轨');
    await first.fill('[data-ma-url]', `${stage.provider.url}/v1`);
    await first.fill('[data-ma-key]', 'sk');
    await first.fill('[data-ma-model-input]', 'm');
    await first.click('[data-ma-submit]');
    await expect.poll(() => first.inputValue('.cpc-baseurl')).toBe(`${stage.provider.url}/v1`);
    await staged(first, '星轨');
    // The key is kept in the phone's store of secrets, apart from the staged settings, so it needs
    // a wait of its own before the app is ended.
    await until(async () => (await stage.phone.call('ByokSecrets', 'getSecret', KEYS)).value?.includes('sk'));
    await stage.endApp();

    const second = await openProviders();
    await providerIn(second).click();
    await expect.poll(() => second.inputValue('.cpc-key')).toBe('sk');
    await second.evaluate((theme) => window.Store.setItem(theme, 'dark'), THEME);
    await staged(second, THEME);
    await stage.endApp();

    await stage.phone.call('Simulation', 'setFaults', { calls: {} });
    const third = await openProviders();
    await providerIn(third).waitFor();
    await stage.phone.cached();
    // Asks the server itself, since the page's own store could show the values without their
    // having arrived there.
    const stored = await third.evaluate(async () => (await fetch(`${globalThis.__nodeBase}/api/store`)).json());
    expect(stored.data[THEME]).toBe('dark');
    expect(stored.data.ostrel_open_settings).toContain('星轨');
  });
});
