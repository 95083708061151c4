import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { phoneStage } from './phone-stage.ts';

const THEME = 'ostrel_theme';
const KEYS = { name: 'chatProviderKeys' };

/** What the server inside the app has under a key. */
const onServer = (page: Page, key: string) =>
  page.evaluate(async (name) => {
    const base = globalThis.__nodeBase;
    return base && (await (await fetch(`${base}/api/store?key=${name}`)).json()).data[name];
  }, key);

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
