/*
 * Measures how the page starts with many conversations against an empty store, and how it starts
 * and searches on a phone's screen against 20 conversations. Both `measure` and `measureHome` take
 * a filled and restarted server from `serverWith`, open nine pages in turn and reduce each figure
 * to its middle. The figures are lists without names, so their order must match the keys of
 * `UNITS` and `HOME_UNITS`.
 */
import type { Browser } from 'playwright-core';
import { serverProcess } from '../test/server-process.ts';
import { middle, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';

const CONVERSATIONS = 2000;
const MESSAGES_EACH = 50;
/** What fits on a few screens. */
const FEW = 20;
const RUNS = 9;
const TYPING_MS = 150;

const UNITS = {
  'page opened to page shown': 'ms',
  'requests in all': '',
  'longest block until everything has come': 'ms',
};

const HOME_UNITS = {
  'page opened to the first row on a phone': 'ms',
  'longest block while a search is typed there': 'ms',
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
  const manyAtHome = await measureHome(browser, CONVERSATIONS);
  const fewAtHome = await measureHome(browser, FEW);
  yield* Object.entries(HOME_UNITS).map(([what, unit], index) => ({
    what: `2,000 conversations: ${what}, against ${FEW}`,
    unit,
    ours: manyAtHome[index]!,
    yardstick: fewAtHome[index]!,
  }));
}

/** The server of a user who comes back on the next day. */
async function serverWith(conversations: number) {
  const server = await serverProcess();
  const data = {
    ostrel_open_conversations: JSON.stringify(Array.from({ length: conversations }, (_, at) => conversation(at))),
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
  };
  await server.write(data);
  // A fresh process has to read the store from the disk; the old one might still hold it in
  // memory.
  await server.kill();
  await server.start();
  return server;
}

async function measure(browser: Browser, conversations: number): Promise<number[]> {
  const server = await serverWith(conversations);
  const context = await browser.newContext({ baseURL: server.url });
  await context.addInitScript(watchBlocks);
  const runs: number[][] = [];
  for (let run = 0; run < RUNS; run++) {
    const page = await context.newPage();
    let requests = 0;
    // Set before the page is opened, so the request for the document itself counts too.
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

async function measureHome(browser: Browser, conversations: number): Promise<number[]> {
  const server = await serverWith(conversations);
  const context = await browser.newContext({ baseURL: server.url, viewport: { width: 390, height: 844 } });
  await context.addInitScript(watchBlocks);
  await context.addInitScript(noteFirstRow);
  const runs: number[][] = [];
  for (let run = 0; run < RUNS; run++) {
    const page = await context.newPage();
    const rest = await openProgram(page);
    await rest();
    // The mark was set by `noteFirstRow` inside the page, so the time doesn't depend on when it is
    // asked for here. Without a row there is no mark, and this throws.
    const shownAfter = await page.evaluate(() => performance.getEntriesByName('first-row')[0]!.startTime);
    await page.click('#mobileConvSearchBtn');
    // From here on the block belongs to the search and no longer to the start.
    await page.evaluate(() => void (window.watch.blocked = 0));
    // With 2,000 conversations, 12夜 is part of 20 titles, from 第12夜 to 第1912夜; with 20 it is part
    // of one. The pause lets the page react to single keys.
    await page.keyboard.type('12夜', { delay: TYPING_MS });
    await page.keyboard.press('Escape');
    await page.waitForTimeout(1000);
    runs.push([shownAfter, await page.evaluate(() => window.watch.blocked)]);
    await page.close();
  }
  await context.close();
  await server.end();
  return [0, 1].map((index) => middle(runs.map((run) => run[index]!)));
}

/** Marks the first frame in which the user sees a conversation. Asked from outside, the page answers later. */
export function noteFirstRow() {
  // Looks again in each frame until `uiBoot` is gone from the root element and a row exists, then
  // marks once and stops. It runs in the page, so it may use nothing from this module.
  const look = () => {
    const isShown = !('uiBoot' in document.documentElement.dataset) && document.querySelector('.mm-conv-row');
    if (isShown) performance.mark('first-row');
    else requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

function conversation(at: number) {
  // `Date` carries days over into the next month: conversation 31 gets 32 January, which is 1
  // February 2024. After 700 days the dates start again, so conversations 0 and 700 share one.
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
