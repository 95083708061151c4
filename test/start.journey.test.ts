import type { BrowserContext } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM, revealed, allStarted } from './browser.ts';
import { type FakeProvider, startFakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/** Keeps back the code that follows the first frame until the returned function is called. */
async function holdRest(context: BrowserContext) {
  const held = Promise.withResolvers<void>();
  await context.route('**/assets/rest-*.js', async (route) => {
    await held.promise;
    await route.continue();
  });
  return held.resolve;
}

describe.skipIf(!CHROMIUM)('right after the first frame', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  const open = async (prepare: (context: BrowserContext) => Promise<unknown>) => {
    const context = await shared.browser.newContext({ baseURL: shared.server.url });
    await prepare(context);
    const page = await context.newPage();
    await page.goto('/');
    await revealed(page);
    return page;
  };

  test('what the user writes after a press on a conversation, or on the button for a new one, stays there', async () => {
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '海边', messages: [] }]),
    });
    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)));
    await page.click('#newConversationBtn');
    await page.keyboard.insertText('去山里');
    // It doesn't open yet, and they go elsewhere.
    await page.click('#railMemoryBtn');
    await page.locator('.conversation-item', { hasText: '海边' }).click();
    await page.click('#textInput');
    await page.keyboard.insertText('带上帐篷');

    release();
    await allStarted(page);
    expect(await page.inputValue('#textInput')).toBe('带上帐篷');
    expect(await page.isVisible('#textInput')).toBe(true);
    await page.click('#showSidebar');
    await page.locator('.conversation-item', { hasText: '新对话' }).click();
    expect(await page.inputValue('#textInput')).toBe('去山里');
  });

  test('a message has all that she knows and can do, and a press on the settings opens them', async () => {
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
    });
    const core = { preference: ['用户养了一只叫年糕的布偶猫'] };
    await fetch(`${shared.server.url}/api/memory/core`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ core, dropIds: [], client: '' }),
    });
    provider.answer(speaks({ text: '当然记得。' }));

    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)));
    await page.click('#initialTextInput');
    await page.keyboard.insertText('年糕你还记得吧？');
    await page.click('#initialSendBtn');
    await page.locator('.message-item').getByText('年糕你还记得吧？').waitFor();
    await page.click('#headerSettingsBtn');
    expect(provider.requests).toEqual([]);

    release();
    await page.locator('#settingsPanel').waitFor();
    await page.locator('.message-item').getByText('当然记得。').waitFor({ state: 'attached' });
    const [request] = provider.requests;
    expect(request!.body).toContain(core.preference[0]);
    expect(request!.json.tools).not.toEqual([]);
  });

  test('who presses a button twice, on its icon and beside it, has pressed it once', async () => {
    let release = () => {};
    const page = await open(async (context) => (release = await holdRest(context)));
    await page.click('#headerAnnounceBtn svg');
    await page.click('#headerAnnounceBtn', { position: { x: 3, y: 15 } });

    release();
    await allStarted(page);
    await page.getByRole('dialog', { name: '公告' }).waitFor();
  });

  test('a plug-in finds every global', async () => {
    const manifest = { id: 'early', dir: 'early', name: 'early', entry: 'index.js', defaultEnabled: true };
    const plugins = [{ ...manifest, styles: [], scripts: [], after: [], capabilities: [] }];
    const code = `window.found = Object.keys(window); window.hosts = [OstrelHost.theme, OstrelHost.achievements];
      OstrelMods.register('early', () => {})`;
    const page = await open((context) =>
      context.route('**/mods/**', (route) =>
        route.request().url().endsWith('.json')
          ? route.fulfill({ json: { plugins } })
          : route.fulfill({ contentType: 'text/javascript', body: code }),
      ),
    );
    await page.waitForFunction(() => 'found' in window);
    await allStarted(page);
    const [missing, hosts] = await page.evaluate(() => {
      const { found, hosts } = window as any;
      const isOurs = (name: string) => /^(Ostrel|Store$|Chat|LogViewer$|show|decorate)/.test(name);
      return [Object.keys(window).filter((name) => isOurs(name) && !found.includes(name)), hosts.map(Boolean)];
    });
    expect([missing, hosts]).toEqual([[], [true, true]]);
  });

  test('the user can load the page anew if the rest of it is missing, and reads so when they write instead', async () => {
    let isMissing = true;
    const page = await open((context) =>
      context.route('**/assets/rest-*.js', (route) => (isMissing ? route.abort() : route.continue())),
    );
    const dialog = page.getByRole('dialog', { name: '页面没有加载完整' });
    await dialog.getByText('取消').click();
    await page.click('#textInput');
    await page.keyboard.insertText('在吗');
    await page.keyboard.press('Enter');
    await page.getByRole('dialog', { name: '请求失败' }).getByText('页面没有加载完整').waitFor();
    await page.reload();
    await dialog.waitFor();
    isMissing = false;
    await dialog.getByText('重新加载').click();
    await allStarted(page);
  });
});
