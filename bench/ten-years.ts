/*
 * For a given number of days of talks, a fresh server is filled, and a PC and a phone, both
 * emulated in the browser, open the program from it. One page load serves the figures for opening,
 * writing, scrolling and an old conversation, a second one those for the search, because both
 * begin with something done before the page is at rest. The figures of a single day are the
 * yardstick for the longer spans. Where a wait for the provider runs out, the limit is entered as
 * the figure, and the row says so.
 */
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { until } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess, type ServerProcess } from '../test/server-process.ts';
import { watched } from './backup.ts';
import type { Rows } from './measure.ts';
import { watchShown } from './page-start.ts';
import { settings, write } from './remembering.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';
import { fillWithYears, ONCE_SAID } from './years-of-talks.ts';

const YEARS: Readonly<Record<string, number>> = { 'one year': 365, 'three years': 3 * 365, 'ten years': 3650 };

interface Device {
  viewport: { width: number; height: number };
  /** How many times slower than this machine's its processor is. */
  slowdown: number;
  /** The network between page and server. */
  network?: { latency: number; downloadThroughput: number; uploadThroughput: number };
}

/**
 * Bytes per second in a megabit per second, the measure that the network emulation takes: 20 of
 * them are 2,500,000.
 */
const MBIT = 1_000_000 / 8;
const DEVICES: Readonly<Record<string, Device>> = {
  PC: { viewport: { width: 1280, height: 800 }, slowdown: 1 },
  phone: {
    viewport: { width: 390, height: 844 },
    slowdown: 4,
    network: { latency: 40, downloadThroughput: 20 * MBIT, uploadThroughput: 20 * MBIT },
  },
};

/** How long a single figure is waited for. */
const LIMIT_MS = 300_000;
/** The page saves a moment after the reply. */
const SAVED_AFTER_MS = 2000;
const SCROLLS = 30;
const SCROLL_PX = 1500;

/**
 * The keys name the rows and make up the type `Figures`, so a new figure has to be measured as
 * well as listed here. Their order is the order of the rows.
 */
const UNITS = {
  'page opened to page shown': 'ms',
  'first message right after opening, key to request': 'ms',
  'page opened to page at rest': 'ms',
  'fetched until then': 'MB',
  'memory of the page': 'MB',
  'longest block for a message': 'ms',
  'longest block while scrolling up': 'ms',
  'old conversation opened to its last message shown': 'ms',
  'old talks searched right after opening, key to result': 'ms',
  'longest silence of the server meanwhile': 'ms',
  'fetched after the search': 'MB',
  'memory of the page after the search': 'MB',
  'longest block for a message after the search': 'ms',
} as const;

type Figures = Record<keyof typeof UNITS, number>;

/** What years of talks cost on a PC and in a phone's browser, against the first day. */
export async function* measureTenYears(browser: Browser, provider: FakeProvider): Rows {
  const firstDay = await measure(browser, provider, 1);
  for (const [years, days] of Object.entries(YEARS)) {
    const figures = await measure(browser, provider, days);
    for (const device in DEVICES)
      for (const [what, unit] of Object.entries(UNITS) as [keyof Figures, string][]) {
        const ours = figures[device]![what];
        // A wait that ran out is entered as the limit itself, so `>=` finds it. Figures in MB are
        // left out of this.
        const isGivenUp = unit === 'ms' && ours >= LIMIT_MS;
        yield {
          what: `${years}, ${device}: ${what}${isGivenUp ? ' (given up)' : ''}, against the first day`,
          unit,
          ours,
          yardstick: firstDay[device]![what],
        };
      }
  }
}

async function measure(browser: Browser, provider: FakeProvider, days: number): Promise<Record<string, Figures>> {
  const server = await serverProcess();
  const ids = await fillWithYears(server, browser, days);
  const figures: Record<string, Figures> = {};
  for (const [name, device] of Object.entries(DEVICES)) {
    // Written again for each device, so that the phone starts in the longest conversation too,
    // whatever the PC opened last. The later value replaces the one from `settings`.
    await server.write({ ...settings(provider), ostrel_open_current_conv: ids.longest });
    const context = await browser.newContext({ baseURL: server.url, viewport: device.viewport });
    context.setDefaultTimeout(LIMIT_MS);
    // Init scripts run before the page's own, so blocks and the first showing are noted from the
    // start.
    await context.addInitScript(watchBlocks);
    await context.addInitScript(watchShown);
    // The browser knows the program's files from the day before.
    await (await open(context, device)).page.close();
    figures[name] = {
      ...(await measureTalk(await open(context, device), provider, ids)),
      ...(await measureSearch(await open(context, device), provider, server)),
    };
    await context.close();
  }
  await server.end();
  return figures;
}

type Opened = Awaited<ReturnType<typeof open>>;

/** Opens the page on a device. */
async function open(context: BrowserContext, { slowdown, network }: Device) {
  const page = await context.newPage();
  const session = await context.newCDPSession(page);
  let fetched = 0;
  // Counts the bytes that came over the network, from zero for each page opened. The listener has
  // to stand before `openProgram` loads anything.
  session.on('Network.loadingFinished', ({ encodedDataLength }) => void (fetched += encodedDataLength));
  await session.send('Network.enable');
  if (network) await session.send('Network.emulateNetworkConditions', { offline: false, ...network });
  await session.send('Emulation.setCPUThrottlingRate', { rate: slowdown });
  const openedAt = Date.now();
  const rest = await openProgram(page);
  return {
    page,
    rest: () => rest(LIMIT_MS),
    openedAt,
    fetchedMB: () => fetched / 1_000_000,
    /** What the page holds, without what it has thrown away. */
    async memoryMB() {
      await session.send('HeapProfiler.collectGarbage');
      const { usedSize, embedderHeapUsedSize = 0, backingStorageSize = 0 } = await session.send('Runtime.getHeapUsage');
      return (usedSize + embedderHeapUsedSize + backingStorageSize) / 1_000_000;
    },
  };
}

async function measureTalk(
  { page, rest, openedAt, fetchedMB, memoryMB }: Opened,
  provider: FakeProvider,
  ids: Awaited<ReturnType<typeof fillWithYears>>,
) {
  // This comes before `rest()`, as the message is to meet a page that is still loading. The time
  // until the page is at rest therefore includes this message.
  const first = await firstRequest(page, provider);
  await rest();
  // The order of the fields is the order of measuring. The amount fetched and the memory have to
  // be read before the later steps add to them, and `openOld` comes last because it leaves the
  // conversation that is written in and scrolled.
  const figures = {
    'page opened to page shown': await page.evaluate(() => window.shownAt!),
    'first message right after opening, key to request': first,
    'page opened to page at rest': Date.now() - openedAt,
    'fetched until then': fetchedMB(),
    'memory of the page': await memoryMB(),
    'longest block for a message': await blockForMessage(page, rest, provider),
    'longest block while scrolling up': await scrollUp(page),
    'old conversation opened to its last message shown': await openOld(page, ids),
  };
  await page.close();
  return figures;
}

async function measureSearch(
  { page, rest, fetchedMB, memoryMB }: Opened,
  provider: FakeProvider,
  server: ServerProcess,
) {
  let ms = 0;
  // `watched` returns figures of its own, so the time of the search comes out through `ms`.
  const { silence } = await watched(server, async () => void (ms = await lookUp(page, provider)));
  await rest();
  const figures = {
    'old talks searched right after opening, key to result': ms,
    'longest silence of the server meanwhile': silence,
    'fetched after the search': fetchedMB(),
    'memory of the page after the search': await memoryMB(),
    'longest block for a message after the search': await blockForMessage(page, rest, provider),
  };
  await page.close();
  return figures;
}

/**
 * Counts up over all pages, so that words and call ids are unique and a request about an earlier
 * message can't be taken for the one awaited.
 */
let said = 0;

/** Says something, and returns the time from the key until the provider is asked. */
async function firstRequest(page: Page, provider: FakeProvider): Promise<number> {
  const words = `今晚去看第${++said}颗星星`;
  let askedAt = 0;
  provider.answer((request, response) => {
    // `||=` keeps the time of the first matching request.
    if (request.json?.messages && request.body.includes(words)) askedAt ||= Date.now();
    return speaks({ text: '好，我带上热茶。' })(request, response);
  });
  const pressedAt = await write(page, words);
  // When the wait runs out, the result is exactly `LIMIT_MS`, which `measureTenYears` recognises.
  await until(() => askedAt > 0, LIMIT_MS).catch(() => (askedAt = pressedAt + LIMIT_MS));
  return askedAt - pressedAt;
}

async function blockForMessage(page: Page, rest: () => Promise<void>, provider: FakeProvider): Promise<number> {
  // Forgets the blocks of loading and of earlier steps. What is read at the end covers the
  // message, its reply and the saving after it.
  await page.evaluate(() => (window.watch.blocked = 0));
  await firstRequest(page, provider);
  await page.waitForTimeout(SAVED_AFTER_MS);
  await rest();
  return page.evaluate(() => window.watch.blocked);
}

/** Asks for what was said on the first day. Returns the time from the key until the model has it. */
async function lookUp(page: Page, provider: FakeProvider): Promise<number> {
  const id = `call_${++said}`;
  const call = { id, name: 'recall_search', arguments: JSON.stringify({ query: ONCE_SAID.query }) };
  const words = `第${said}次问你：还记得我的${ONCE_SAID.query}落在哪里了吗？`;
  let [found, foundAt] = ['', 0];
  provider.answer((request, response) => {
    const messages: Record<string, string>[] = request.json?.messages ?? [];
    // The call id ties the result to this very search, since the conversation may hold results of
    // others. Later requests repeat the result, so only its first arrival is timed.
    const result = messages.find((message) => message.tool_call_id === id);
    if (result && !foundAt) [found, foundAt] = [String(result.content), Date.now()];
    const isAsked = request.json?.tools && request.body.includes(words);
    return speaks(isAsked && !result ? { text: '', toolCalls: [call] } : { text: '落在茶馆了。' })(request, response);
  });
  const pressedAt = await write(page, words);
  await until(() => foundAt > 0, LIMIT_MS).catch(() => (foundAt = pressedAt + LIMIT_MS));
  // After a wait that ran out, `found` is still empty, and the figure stands as given up instead
  // of raising an error.
  if (found && !found.includes(ONCE_SAID.answer)) throw new Error(`The search has found something else: ${found}`);
  return foundAt - pressedAt;
}

async function scrollUp(page: Page): Promise<number> {
  await page.locator('#conversationHistory').hover();
  await page.evaluate(() => (window.watch.blocked = 0));
  // 30 turns of 1500 pixels go up by 45,000 pixels at most, with a pause after each for the page
  // to catch up.
  for (let scroll = 0; scroll < SCROLLS; scroll++) {
    await page.mouse.wheel(0, -SCROLL_PX);
    await page.waitForTimeout(100);
  }
  return page.evaluate(() => window.watch.blocked);
}

/** Opens a conversation that the user hasn't read for years. Returns the time until its last message is there. */
async function openOld(page: Page, ids: { first: string; lastOfFirst: string }): Promise<number> {
  const back = page.locator('#mobileBackBtn');
  if (await back.isVisible()) await back.click();
  // Attached is enough: the click below is sent by script and doesn't need the entry to be in
  // view.
  await page.waitForSelector(`[data-conv-id="${ids.first}"]`, { state: 'attached' });
  // Timed inside the page, so that the round trips between bench and browser don't count.
  return page.evaluate(({ first, lastOfFirst }) => {
    const start = performance.now();
    document.querySelector<HTMLElement>(`[data-conv-id="${first}"]`)!.click();
    return new Promise<number>((seen) => {
      // Looks once a frame. `setTimeout` puts the end after the current frame callback, so that
      // drawing the message can count too.
      const look = () => {
        if (document.getElementById(`msg-${lastOfFirst}`)) setTimeout(() => seen(performance.now() - start));
        else requestAnimationFrame(look);
      };
      requestAnimationFrame(look);
    });
  }, ids);
}
