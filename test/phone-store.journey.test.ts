import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { phoneStage } from './phone-stage.ts';
import { openSettingsTab } from './settings-panel.ts';

const THEME = 'ostrel_theme';
const KEYS = { name: 'chatProviderKeys' };

/** What the server inside the app has under a key. */
const onServer = (page: Page, key: string) =>
  page.evaluate(async (name) => {
    const base = globalThis.__nodeBase;
    return base && (await (await fetch(`${base}/api/store?key=${name}`)).json()).data[name];
  }, key);

/** Waits until the browser keeps a change for a server that isn’t there. */
const staged = (page: Page, text: string) =>
  until(() => page.evaluate((part) => localStorage.getItem('ostrel_store_stage_blind')?.includes(part) === true, text));

describe.skipIf(!CHROMIUM)('the phone app', () => {
  const stage = phoneStage();
  const isLate = (serverDelay: number) => stage.phone.call('Simulation', 'setFaults', { serverDelay });

  test('says that it is not ready yet while its server is late, when it has nothing to show', async () => {
    await isLate(10_000);
    const opening = Promise.withResolvers<Page>();
    const asked: string[] = [];
    const opened = stage.openApp(async (page) => {
      page.on('request', (request) => asked.push(request.url()));
      opening.resolve(page);
    });
    const page = await opening.promise;
    const said = () => page.evaluate(() => getComputedStyle(document.body, '::after').content);
    await expect.poll(said).toContain('正在准备');
    await opened;
    expect(await said()).toBe('none');
    // Nobody answers for the user's data where the page comes from.
    expect(asked.filter((url) => url.startsWith(`${stage.phone.url}/api/store`))).toEqual([]);
    await isLate(0);
  });

  test('shows the last talks while its server is late, and keeps what the user changes then and after it has died', async () => {
    const first = await stage.openApp();
    await first.evaluate(() => {
      const messages = ['早', '中', '晚'].map((text, at) => ({ id: `m${at}`, role: 'user', content: text }));
      window.Store.setItem('ostrel_open_conversations', JSON.stringify([{ id: 'sea', title: '去看海', messages }]));
    });
    await stage.phone.cached();
    await stage.endApp();

    await isLate(10_000);
    const start = performance.now();
    const page = await stage.openApp();
    await page.getByText('去看海').first().waitFor();
    expect(performance.now() - start).toBeLessThan(9500);
    await page.evaluate((theme) => window.Store.setItem(theme, 'dark'), THEME);
    expect(await onServer(page, THEME)).toBeUndefined();
    await until(async () => (await onServer(page, THEME)) === 'dark');
    const line = page.locator('#serverGone');
    expect(await line.textContent()).toBe('');

    await stage.phone.call('Simulation', 'killServer');
    await page.evaluate((theme) => window.Store.setItem(theme, 'light'), THEME);
    await page.getByText('改动已暂存到本机').waitFor();
    await expect.poll(() => line.textContent()).toBe('服务断开了，改动先存在手机上');
    await stage.endApp();
    await isLate(0);
    const last = await stage.openApp();
    await until(() => last.evaluate((theme) => window.Store.getItem(theme) === 'light', THEME));
  });

  test('tells the user whose keys the phone has lost, and leads to the field', async () => {
    const { call } = stage.phone;
    const provider = {
      id: 'p',
      name: '星轨',
      apiFormat: 'openai-compatible',
      baseUrl: 'https://own.example',
      model: 'm',
    };
    const settings = JSON.stringify({ announcementAgreed: true, chatProviders: [provider] });
    const before = await stage.openApp();
    await before.evaluate((value) => window.Store.setItem('ostrel_open_settings', value), settings);
    await stage.phone.cached('星轨');
    await stage.endApp();
    await call('ByokSecrets', 'setSecret', { ...KEYS, value: '{"p":"钥匙"}' });
    await call('Simulation', 'loseSecrets');
    const page = await stage.openApp();
    await page.getByText('星轨（对话）').waitFor();
    await page.getByRole('button', { name: '去填 Key' }).click();
    await page.waitForSelector('.cpc-key:focus');
  });
});

describe.skipIf(!CHROMIUM)('the phone app whose server doesn’t start', () => {
  const stage = phoneStage();

  test('keeps a new user’s provider, key and settings over several starts', async () => {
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
    const stored = await third.evaluate(async () => (await fetch(`${globalThis.__nodeBase}/api/store`)).json());
    expect(stored.data[THEME]).toBe('dark');
    expect(stored.data.ostrel_open_settings).toContain('星轨');
  });
});
