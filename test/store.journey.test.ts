/*
 * Follows the user's data between page, browser storage and server through lost connections,
 * restarts, reloads and closed tabs. One browser serves all tests, but each gets a new server and
 * a new context, so no stored value passes from one to the next. Tests change values through
 * `window.Store` in the page and then poll `server.stored()`, because a change reaches the server
 * only some time later. What a test proves lies in its order of killing, changing, starting and
 * reloading, so moving a step can empty it of meaning.
 */
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, launchBrowser, openPage, allStarted, until } from './browser.ts';
import { startFakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';

/**
 * The key of the list of conversations, and also the beginning of the name under which the history
 * of a single one is asked for.
 */
const TALKS = 'ostrel_open_conversations';

describe.skipIf(!CHROMIUM)('the user’s data', () => {
  let browser: Browser;
  let server: ServerProcess;
  let context: BrowserContext;

  beforeAll(async () => {
    browser = await launchBrowser();
  });
  afterAll(() => browser?.close());
  beforeEach(async () => {
    server = await serverProcess();
    context = await browser.newContext({ baseURL: server.url });
  });
  afterEach(async () => {
    // The pages go first, so that none is left talking to a server that has ended.
    await context.close();
    await server.end();
  });

  // The default is evaluated at each call and so is the context of the running test.
  const open = (from = context) => openPage(from);
  // The values travel as an argument, since the inner function runs in the page and can't see the
  // variables of this file.
  const write = (page: Page, values: Record<string, string>) =>
    page.evaluate((entries) => {
      for (const [key, value] of Object.entries(entries)) window.Store.setItem(key, value);
    }, values);
  const read = (page: Page, key: string) => page.evaluate((name) => window.Store.getItem(name), key);

  test('survives changes while the server is down, its restart and a reload', async () => {
    const page = await open();
    await write(page, { [TALKS]: '["before"]', ostrel_theme: 'dark', ostrel_rd_bubble: 'square' });
    // Makes sure that the server holds an old value before it is killed, which the later one then
    // has to replace.
    await until(async () => (await server.stored())[TALKS] === '["before"]');

    await server.kill();
    // Longer than browsers let a closing page send.
    const long = JSON.stringify(['后来', '字'.repeat(60_000)]);
    await write(page, { [TALKS]: long });
    await page.evaluate(() => window.Store.removeItem('ostrel_rd_bubble'));
    // Separates two groups of changes: the first has been waiting for over a second when the last
    // one is made, just before the server returns and the page reloads.
    await page.waitForTimeout(1200);
    await write(page, { ostrel_user_profile: '{"name":"旅人"}' });

    await server.start();
    await page.reload();
    await allStarted(page);
    const expected = { [TALKS]: long, ostrel_theme: 'dark', ostrel_user_profile: '{"name":"旅人"}' };
    // The page has stored other records as well.
    const ofTest = (values: Record<string, string>) =>
      Object.fromEntries(
        [...Object.keys(expected), 'ostrel_rd_bubble'].filter((key) => key in values).map((key) => [key, values[key]]),
      );
    // `ostrel_rd_bubble` is looked for as well but is not expected, so the comparison fails if the
    // removed record comes back.
    expect(ofTest(await page.evaluate(() => window.Store.snapshot()))).toEqual(expected);
    // Comparing texts works because `ofTest` puts the keys in the order of `expected`.
    await until(async () => JSON.stringify(ofTest(await server.stored())) === JSON.stringify(expected));
    // Whatever the page kept in the browser while the server was down has to be gone once it is
    // saved, leaving this one entry.
    await expect.poll(() => page.evaluate(() => Object.keys(localStorage))).toEqual(['ostrel_theme_boot']);
  });

  test('a long text arrives to the letter', async () => {
    const page = await open();
    // It is sent in pieces, and one of the first two cuts would fall into a surrogate pair.
    const half = '🌙'.repeat(300_000);
    // Each moon takes two UTF-16 units. The first half begins at position 2, after the bracket and
    // quote, the second at 2 + 600,000 + 3 = 600,005. Pairs thus begin at even positions in one
    // half and at odd ones in the other, so even cuts can't miss them in both.
    const long = JSON.stringify([half, half]);
    await write(page, { [TALKS]: long });
    await until(async () => (await server.stored())[TALKS] === long);
  });

  test('recovers without a reload when the server comes back', async () => {
    const page = await open();
    await server.kill();
    await write(page, { [TALKS]: '["offline"]' });
    // The server stays away for a second after the change, and nothing is changed later that could
    // prompt the page to send again.
    await page.waitForTimeout(1000);
    await server.start();
    await until(async () => (await server.stored())[TALKS] === '["offline"]');
  });

  test('a page that starts while the server fails does not overwrite stored data later', async () => {
    const page = await open();
    await write(page, { ostrel_open_settings: '{"mine":true}' });
    await until(async () => 'ostrel_open_settings' in (await server.stored()));
    // Fails only the requests of this page. The server itself runs on, and `server.stored()` still
    // reads from it.
    await page.route('**/api/store**', (route) => route.fulfill({ status: 500, body: '{}' }));
    await page.reload();
    await allStarted(page);
    // This page could not load the stored settings. It writes one record that the server already
    // has and one that it lacks; the first must not replace what is stored, the second must
    // arrive.
    await write(page, { ostrel_open_settings: '{"defaults":true}', ostrel_open_tasks: '["new"]' });
    await page.unroute('**/api/store**');
    await page.reload();
    // The new record is the signal that the changes from the failed start have been sent. Before
    // that, unchanged settings would prove nothing.
    await until(async () => 'ostrel_open_tasks' in (await server.stored()));
    // The lookahead rejects `defaults` anywhere in the text, and `mine` must be there. So
    // `{"mine":true,"x":1}` passes and `{"mine":true,"defaults":true}` doesn't.
    expect(await server.stored()).toMatchObject({
      // The page may have completed them with today's defaults meanwhile.
      ostrel_open_settings: expect.stringMatching(/^(?!.*"defaults").*"mine":true/),
      ostrel_open_tasks: '["new"]',
    });
  });

  test('a page fetches what is looked at, and a plug-in finds everything at once', async () => {
    const messages = Array.from({ length: 60 }, (_, at) => ({
      id: `m${at}`,
      role: 'ai',
      text: `第${at}夜`,
      timestamp: '',
    }));
    const talks = Array.from({ length: 60 }, (_, at) => ({ id: `talk${at}`, title: `第${at}次`, messages }));
    await server.write({
      [TALKS]: JSON.stringify(talks),
      ostrel_open_current_conv: 'talk0',
      ostrel_open_settings: '{"announcementAgreed":true}',
    });
    const page = await context.newPage();
    const asked: string[] = [];
    page.on('request', (request) => {
      const query = new URL(request.url()).searchParams;
      // Sorts each request into one of three kinds: the names of the histories it asks for,
      // everything after a place, or the start.
      if (request.method() === 'GET' && request.url().includes('/api/store?'))
        asked.push(query.getAll('history').join() || (query.has('after') ? 'everything' : 'the start'));
    });
    await page.goto('/');
    await allStarted(page);
    // Gives the page time for requests that it makes by itself after starting, so that a late one
    // is counted too.
    await page.waitForTimeout(2000);
    const listOf = (id: string) => `${TALKS}/${id}/messages`;
    // Unasked, the page may fetch just the start and the history of `talk0`, which is the open
    // conversation.
    expect(asked.filter((question) => question !== 'the start' && question !== listOf('talk0'))).toEqual([]);

    // Emptied in place, since the listener above goes on adding to this same array.
    asked.length = 0;
    // Runs without any `await`, so a history that is not there yet has to be ready by the time the
    // property is read.
    const read = await page.evaluate(() => {
      const { conversations } = window.OstrelHost.state;
      const [, , third] = conversations;
      third!.messages = third!.messages.slice(1);
      return [conversations[59]!.messages.length, conversations[59]!.messages[0]!.text, third!.messages.length];
    });
    expect(read).toEqual([60, '第0夜', 59]);
    // `talk2` comes first because its messages are read first. Those of `talk59` are read twice
    // but fetched once, and taking the conversations out of the list fetches nothing.
    expect(asked).toEqual([listOf('talk2'), listOf('talk59')]);
    const whole = await page.evaluate((key) => JSON.parse(window.Store.getItem(key)!), TALKS);
    // `talk2` must have all 60 messages here: the shortened list assigned above does not show in
    // what `getItem` returns.
    expect(whole).toMatchObject(talks);
  });

  describe('of long ago', () => {
    // The traces come to 60 × 2000 = 120,000 characters for a conversation and 7.2 million for all
    // 60.
    const messages = Array.from({ length: 60 }, (_, at) => ({
      id: `m${at}`,
      role: at % 2 ? 'ai' : 'user',
      text: `第${at}夜`,
      timestamp: '',
      // Long for the server, and short on the screen.
      turnTrace: ['记'.repeat(2000)],
    }));
    const talks = Array.from({ length: 60 }, (_, at) => ({ id: `talk${at}`, title: `第${at}次`, messages }));
    const old = '#folderList [data-conv-id="talk59"]';

    async function openTalks(baseUrl = '') {
      await server.write({
        [TALKS]: JSON.stringify(talks),
        ostrel_open_current_conv: 'talk0',
        ostrel_open_settings: JSON.stringify({
          announcementAgreed: true,
          chatProviders: [{ id: 'p', baseUrl, model: 'm' }],
        }),
      });
      const page = await open();
      // The list may already be in sight, and then the button is left alone.
      if (!(await page.locator('#folderList').isVisible())) await page.click('#showSidebar');
      return page;
    }

    test('come once the server is back, to the page and to her', async () => {
      const provider = await startFakeProvider();
      provider.answer(speaks({ text: '在。' }));
      const page = await openTalks(provider.url);
      await server.kill();
      await page.click(old);
      await page.locator('#textInput, #initialTextInput').locator('visible=true').fill('还在吗');
      await page.keyboard.press('Enter');
      // Shows that the message is waiting before the server returns. Without this step, the server
      // might be back before the message is sent.
      await page.locator('.thinking-label', { hasText: '这条消息会自动发出去' }).waitFor();
      await server.start();
      await page.locator('#conversationHistory').getByText('第0夜', { exact: true }).waitFor({ state: 'attached' });
      await page.locator('#conversationHistory').getByText('在。', { exact: true }).waitFor();
      // The provider may get other requests as well, so the right one is found by the user's
      // words.
      const asked = provider.requests.find(({ body }) => body.includes('还在吗'));
      // Closed before the checks, so that a failing one doesn't leave it running.
      await provider.close();
      expect(asked!.body).toContain('第59夜');
      // `talk58` was never opened, so its preview shows that the other rows recover too. It may
      // come later than the answer, hence the polling.
      await expect
        .poll(() => page.locator('#folderList [data-conv-id="talk58"] .conv-preview').innerText())
        .toBe('第59夜');
    });

    test('show their last words where these stay', async () => {
      const page = await openTalks();
      await page.locator(old).scrollIntoViewIfNeeded();
      await page.locator(`${old} .conv-preview`, { hasText: '第59夜' }).waitFor();
      let goOn = () => {};
      const held = new Promise<void>((resolve) => (goOn = resolve));
      // Holds back histories alone, so the conversation opens with no more than the page already
      // has.
      await page.route('**/api/store?history=*', async (route) => {
        await held;
        await route.continue();
      });
      await page.click(old);
      const last = page.locator('#msg-m59');
      const before = await last.boundingBox();
      // Of the 60 messages only a few stand there while the history is held back, so the rest must
      // be inserted above them later.
      expect(await page.locator('.message-item').count()).toBeLessThan(5);
      goOn();
      await page.locator('#msg-m0').waitFor({ state: 'attached' });
      // With 0 digits the two places may differ by less than half a pixel, although older messages
      // have been added above.
      expect((await last.boundingBox())!.y).toBeCloseTo(before!.y, 0);
    });
  });

  test('text typed just before a reload is saved', async () => {
    const page = await open();
    await page.click('#headerSettingsBtn');
    await write(page, { ostrel_theme: 'dark' });
    await page.click('[data-settings-tab="tab-character"]');
    await page.fill('#ccGreeting', '你来了');
    await page.reload();
    await allStarted(page);
    expect(await page.inputValue('#ccGreeting')).toBe('你来了');
  });

  test('a change made just before the tab closes is saved, and other devices show it at once', async () => {
    // The second page has a context of its own and shares no browser storage with the first, so
    // the theme can reach it only through the server.
    const [page, other] = [await open(), await open(await browser.newContext({ baseURL: server.url }))];
    await write(page, { ostrel_theme: 'dark' });
    // Runs the page's handlers for leaving, as when a user closes the tab. Playwright then doesn't
    // wait for the page to be gone.
    await page.close({ runBeforeUnload: true });
    await until(() => other.evaluate(() => window.Store.getItem('ostrel_theme') === 'dark'));
    // The value in the store isn't enough: the page must also have applied it to what it shows.
    await until(() => other.evaluate(() => document.documentElement.dataset.theme === 'dark'));
    expect(await read(other, 'ostrel_theme')).toBe('dark');
  });
});
