/*
 * Plays a whole errand through the app: the persona searches, works a small library site in her
 * own browser, stops for the user's login and then finishes. The fake provider hands out scripted
 * answers for both the model and the search, while the site is a real server whose pages depend on
 * the query and a cookie. The test takes the user's part twice, in the app's view and, over the
 * DevTools protocol, in her browser. At the end it compares the steps shown with the script and
 * looks for the password in what the provider received.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { networkUrls } from '../server/access/network.ts';
import { CHROMIUM } from './browser.ts';
import { json, startFakeProvider, type Answer, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

const page = (title: string, body: string) => `<!doctype html><meta charset="utf-8"><title>${title}</title>
  <style>body { font: 18px/1.7 sans-serif; max-width: 34em; margin: 3em auto; }</style><h1>${title}</h1>${body}`;

/** A library that lends its seats to whoever has logged in. */
function library(url: URL, cookie = ''): string {
  // The seat travels in the query: /seat?seat=17 links to /book?seat=17, and the login form passes
  // it on in a hidden field.
  const seat = url.searchParams.get('seat');
  if (url.pathname === '/')
    return page(
      '雾港图书馆',
      `<p>周六开放到 17:00。</p><form action="/seat"><label>座位 <input name="seat"></label><button>查询</button></form>`,
    );
  if (url.pathname === '/seat')
    return page(`座位 ${seat}`, `<p>还空着。</p><a target="_blank" href="/book?seat=${seat}">预约这个座位</a>`);
  if (cookie.includes('reader=')) return page('预约成功', `<p>座位 ${seat}，预约号 K-1702。</p>`);
  // The form has no action, so it returns to /book, now with the cookie that onsubmit has just
  // set, and the booking shows. The password field has no name and so stays out of the address.
  return page(
    '读者登录',
    `<form onsubmit="document.cookie = 'reader=' + card.value"><input type="hidden" name="seat" value="${seat}">
      <label>证号 <input id="card"></label> <label>密码 <input type="password"></label><button>登录</button></form>`,
  );
}

const use = (args: object): Answer =>
  speaks({ text: '', toolCalls: [{ name: 'browser_action', arguments: JSON.stringify(args) }] });

/** Takes the number of a thing from the page that she has seen last, as a model does. */
const useThing =
  (label: string, args: object): Answer =>
  (request, response) => {
    // The request carries the conversation so far, and its last tool message holds the newest
    // page. Numbers from an earlier page could mean something else by now.
    const seen = request.json.messages.findLast(({ role }: { role: string }) => role === 'tool').content;
    // The label must stand on the same line as the number: [1] followed by 座位 gives "1". If
    // nothing matches, ref is undefined and JSON.stringify leaves it out.
    const ref = new RegExp(String.raw`\[(\d+)\] [^\n]*${label}`).exec(seen)?.[1];
    return use({ ...args, ref })(request, response);
  };

/**
 * Runs in the page through evaluateAll, so it can use nothing from outside its own body. The last
 * trim drops the space left by an empty summary, as for 按回车.
 */
const stepsIn = (rows: HTMLElement[]) =>
  rows.map((row) => {
    const text = (part: string) => row.querySelector(`.process-row-${part}`)!.textContent.trim();
    return `${row.dataset.kind} ${text('title')} ${text('summary')}`.trim();
  });

const said = (view: Page) => view.locator('.message-item .whitespace-pre-wrap').allTextContents();

async function say(view: Page, words: string) {
  await view.click('#textInput');
  // Enters the words in one go, without key presses, which suits Chinese text.
  await view.keyboard.insertText(words);
  await view.keyboard.press('Enter');
}

// Her browser is kept from loopback, so the site needs an address in a network.
const [NETWORK] = networkUrls('0.0.0.0', 0);

// Without an address in a network, NETWORK is undefined and there is no site she could reach.
describe.skipIf(!CHROMIUM || !NETWORK)('the persona in the web', () => {
  let provider: FakeProvider;
  let site: Server;
  let address: string;
  let folder: string;

  beforeAll(async () => {
    provider = await startFakeProvider();
    site = createServer((request, response) => {
      response.setHeader('content-type', 'text/html');
      // request.url is only a path. The base merely lets URL parse it, and its host is not used.
      response.end(library(new URL(request.url!, 'http://library'), request.headers.cookie));
    });
    await new Promise<void>((listening) => site.listen(0, listening));
    address = networkUrls('0.0.0.0', (site.address() as AddressInfo).port)[0]!;
    folder = await mkdtemp(join(tmpdir(), 'ostrel-journey-'));
    // Chromium picks a free debugging port and prints its address to stderr, which the script
    // keeps in a log for the test to read. exec puts the browser in the shell's place, so a signal
    // to the process reaches it directly.
    const program = `#!/bin/sh
exec "${CHROMIUM}" --headless=new --no-sandbox --remote-debugging-port=0 "$@" 2> "${folder}/log"
`;
    await writeFile(join(folder, 'browser'), program, { mode: 0o755 });
  });
  afterAll(async () => {
    await provider.close();
    site.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  // Passed as a function because folder and provider have no value until beforeAll has run.
  const shared = stage(() => ({
    OSTREL_BROWSER: join(folder, 'browser'),
    // The browser's profile goes with it.
    TMPDIR: folder,
    OSTREL_ADDRESSES: JSON.stringify({ tavily: provider.url }),
  }));

  test('searches, fills in a form, follows it into a new tab, waits for a login and names her source', async () => {
    const settings = {
      announcementAgreed: true,
      agentAccess: 'strict',
      agentBrowserEnabled: true,
      tavilySearchEnabled: true,
      searchApiKey_tavily: 'k',
      chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    };
    const conversation = { id: 'c', title: '周六', messages: [{ id: 'm', role: 'ai', text: '我在。', timestamp: '' }] };
    await shared.server.write({
      ostrel_open_conversations: JSON.stringify([conversation]),
      ostrel_open_current_conv: 'c',
      ostrel_open_settings: JSON.stringify(settings),
    });
    const view = await shared.open({ viewport: { width: 1280, height: 800 } });
    // One answer for one request, in order. The search goes to the same fake provider, so json
    // answers that request and the other six answer the model.
    provider.answer(
      speaks({ text: '', toolCalls: [{ name: 'web_search', arguments: '{"query":"雾港图书馆 座位"}' }] }),
      json({ results: [{ title: '雾港图书馆', url: address, content: '座位预约' }] }),
      use({ action: 'goto', url: address }),
      useThing('座位', { action: 'type', text: '17' }),
      use({ action: 'press_enter' }),
      useThing('预约', { action: 'click' }),
      speaks({ text: '请在这个窗口里登录，好了叫我。' }),
    );
    await say(view, '帮我在图书馆约一个周六的座位');
    const question = view.getByRole('dialog', { name: '敏感操作确认：浏览器' });
    await question.getByText('不碰你平时那个浏览器的书签和登录状态').waitFor();
    // This one consent has to carry the turn's four browser calls, as nothing else is clicked
    // before her reply.
    await question.getByText('允许这次').click();
    await expect.poll(() => said(view)).toContain('请在这个窗口里登录，好了叫我。');

    // The user goes to her window.
    const [window = ''] = /ws:\S+/.exec(await readFile(join(folder, 'log'), 'utf8')) ?? [];
    // Joins the browser that is already running, with its tabs, instead of starting another.
    const herBrowser = await chromium.connectOverCDP(window);
    const login = herBrowser
      .contexts()[0]!
      .pages()
      .find((tab) => tab.url().includes('/book'))!;
    await login.fill('#card', '李白');
    await login.fill('[type=password]', 'geheim');
    await login.click('button');
    await login.getByText('预约号').waitFor();
    // Meanwhile she has waited: nothing asked her to go on.
    expect(provider.requests).toHaveLength(7);

    provider.answer(
      use({ action: 'snapshot' }),
      use({ action: 'close' }),
      speaks({ text: `约好了，预约号 K-1702。来源：[雾港图书馆](${address})` }),
    );
    await say(view, '登录好了');
    // getAttribute waits for the link, and so for the end of the second turn.
    expect(await view.getByRole('link', { name: '雾港图书馆' }).getAttribute('href')).toBe(address);

    for (const summary of await view.locator('.turn-summary').all()) await summary.click();
    // Seven rows from two turns, in the order of the script. The [1] is the number that useThing
    // read from the page.
    expect(await view.locator('.process-row[data-state=ok]').evaluateAll(stepsIn)).toEqual([
      'search 联网搜索 雾港图书馆 座位',
      `browser 浏览器 · 打开网页 ${address}`,
      'browser 浏览器 · 填写输入框 [1] ← 17',
      'browser 浏览器 · 按回车',
      'browser 浏览器 · 点击页面元素 [1]',
      'browser 浏览器 · 看页面',
      'browser 浏览器 · 关闭浏览器',
    ]);
    // Her close action must end the browser itself, which also cuts this connection.
    expect(herBrowser.isConnected()).toBe(false);
    // The password was typed in her browser, so no request to the provider may contain it.
    expect(provider.requests.filter(({ body }) => body.includes('geheim'))).toEqual([]);
  });
});
