import type { Browser, Page } from 'playwright-core';
import { revealed } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { middle, type Row } from './measure.ts';
import { watchBlocks } from './watch-blocks.ts';

const CONVERSATIONS = 'ostrel_open_conversations';
const PER_CONVERSATION = 500;
const RUNS = 5;

/** What a history of 10,000 messages costs, at the start and in a turn, against one of a single message. */
export async function measureLongHistory(browser: Browser, url: string, provider: FakeProvider): Promise<Row[]> {
  const long = await measure(browser, url, provider, 10_000);
  const short = await measure(browser, url, provider, 1);
  return Object.entries(long).map(([what, ours]) => ({
    what: `10,000 messages: ${what}`,
    unit: 'ms',
    ours,
    yardstick: short[what] as number,
  }));
}

async function measure(browser: Browser, url: string, provider: FakeProvider, messages: number): Promise<Record<string, number>> {
  const data = {
    [CONVERSATIONS]: JSON.stringify(history(messages)),
    ostrel_open_current_conv: 'c0',
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true, chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }] }),
  };
  const context = await browser.newContext({ baseURL: url });
  await context.addInitScript(watchBlocks);
  const runs: Record<string, number>[] = [];
  for (let run = 0; run < RUNS; run++) {
    await fetch(`${url}/api/store`, { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ data }) });
    const page = await context.newPage();
    runs.push({ ...(await start(page)), ...(await turn(page, provider)) });
    await page.close();
  }
  await context.close();
  return Object.fromEntries(Object.keys(runs[0]!).map((what) => [what, middle(runs.map((run) => run[what] as number))]));
}

async function start(page: Page) {
  await page.goto('/');
  await revealed(page);
  return {
    'page opened to page shown': await page.evaluate(() => performance.now()),
    'longest block at the start': await page.evaluate(() => window.watch.blocked),
  };
}

async function turn(page: Page, provider: FakeProvider) {
  await page.waitForTimeout(1500);
  await page.evaluate((key) => {
    const { setItem } = window.Store;
    window.Store.setItem = (name, value) => {
      setItem(name, value);
      if (name === key) window.watch.keptAt = Date.now();
    };
    window.watch.blocked = 0;
  }, CONVERSATIONS);
  let endedAt = 0;
  provider.answer(async (request, response) => {
    await speaks({ text: '知道了。', pauseMs: 50 })(request, response);
    endedAt = Date.now();
  });
  await page.click('#textInput');
  await page.keyboard.insertText('今晚去看星星');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.querySelector('.message-item:last-child')?.textContent?.includes('知道了。'));
  await page.waitForTimeout(1500); // The save leaves a moment later.
  const { keptAt, blocked } = await page.evaluate(() => window.watch);
  return { 'reply ended to reply kept': keptAt - endedAt, 'longest block in a turn': blocked };
}

function history(count: number) {
  const messages = Array.from({ length: count }, (_, at) => ({
    id: `m${at}`,
    role: at % 2 ? 'ai' : 'user',
    text: `第${at}句。${'雾散之前，先把茶喝完。'.repeat(at % 2 ? 12 : 3)}`,
    timestamp: '20:15:00',
  }));
  return Array.from({ length: Math.ceil(count / PER_CONVERSATION) }, (_, at) => ({
    id: `c${at}`,
    title: `第${at}夜`,
    messages: messages.slice(at * PER_CONVERSATION, (at + 1) * PER_CONVERSATION),
  }));
}
