import type { Browser } from 'playwright-core';
import { serverProcess } from '../test/server-process.ts';
import { middle, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';

const CONVERSATIONS = 2000;
const MESSAGES_EACH = 50;
const RUNS = 9;

const UNITS = {
  'page opened to page shown': 'ms',
  'requests in all': '',
  'longest block until everything has come': 'ms',
};

/** How long the page takes to start with 2,000 conversations of 50 messages each, against an empty store. */
export async function* measureManyConversations(browser: Browser): Rows {
  const many = await measure(browser, CONVERSATIONS);
  const none = await measure(browser, 0);
  yield* Object.entries(UNITS).map(([what, unit], index) => ({
    what: `2,000 conversations: ${what}, against none`,
    unit,
    ours: many[index]!,
    yardstick: none[index]!,
  }));
}

async function measure(browser: Browser, conversations: number): Promise<number[]> {
  const server = await serverProcess();
  const data = {
    ostrel_open_conversations: JSON.stringify(Array.from({ length: conversations }, (_, at) => conversation(at))),
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
  };
  await server.write(data);
  // The user comes back on the next day.
  await server.kill();
  await server.start();
  const context = await browser.newContext({ baseURL: server.url });
  await context.addInitScript(watchBlocks);
  const runs: number[][] = [];
  for (let run = 0; run < RUNS; run++) {
    const page = await context.newPage();
    let requests = 0;
    page.on('request', () => void requests++);
    const rest = await openProgram(page);
    const shownAfter = await page.evaluate(() => performance.now());
    await rest();
    const blocked = await page.evaluate(() => window.watch.blocked);
    runs.push([shownAfter, requests, blocked]);
    await page.close();
  }
  await context.close();
  await server.end();
  return [0, 1, 2].map((index) => middle(runs.map((run) => run[index]!)));
}

function conversation(at: number) {
  const day = new Date(2024, 0, 1 + (at % 700)).toISOString();
  return {
    id: `c${at}`,
    title: `第${at}夜`,
    categoryId: null,
    isPinned: false,
    isStarred: false,
    worldSetting: '',
    characterPrompt: '',
    cardId: '',
    modelPair: null,
    createdAt: day,
    updatedAt: day,
    messages: Array.from({ length: MESSAGES_EACH }, (_, index) => ({
      id: `m${at}_${index}`,
      role: index % 2 ? 'ai' : 'user',
      text: `第${index}句。${'雾散之前，先把茶喝完。'.repeat(index % 2 ? 12 : 3)}`,
      timestamp: '20:15:00',
    })),
  };
}
