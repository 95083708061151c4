/*
 * Compares two servers with the same 20,000 messages, one with 3,000 memories and a provider for
 * vectors, the other with neither. For both, `measure` fills a fresh server, then opens the page
 * four times, takes two turns in it and opens the memory page. The five figures travel as a plain
 * list from there to the report, so their positions in a run must match `FIGURES`. Blocks are read
 * from `window.watch.blocked`, which has to be cleared before a stretch that is to be measured
 * alone.
 */
import type { Browser, Page } from 'playwright-core';
import type { MemoryCore } from '../common/memory.ts';
import type { MemoryCoreWrite } from '../common/protocol/memory.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { until } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess } from '../test/server-process.ts';
import { history } from './long-history.ts';
import { middle, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';
import { TALKS } from './talks.ts';
import { watchBlocks } from './watch-blocks.ts';

const MESSAGES = 20_000;
const RUNS = 3;

const FIGURES = [
  'first turn, key to request',
  'later turn, key to request',
  'longest block in these turns',
  'memory page opened',
  'longest block after it',
] as const;

/**
 * What a turn costs with 3,000 memories that are found by words and vectors, against none and no search. Both have
 * 20,000 messages.
 */
export async function* measureLargeMemory(browser: Browser, provider: FakeProvider): Rows {
  const large = await measure(browser, provider, memories(), {
    embeddingProviders: [{ id: 'e', baseUrl: provider.url, model: 'm' }],
    defaultEmbeddingProviderId: 'e',
  });
  const none = await measure(browser, provider, {}, {});
  yield* FIGURES.map((what, at) => ({
    what: `3,000 memories: ${what}, against none`,
    unit: 'ms',
    ours: large[at]!,
    yardstick: none[at]!,
  }));
}

async function measure(browser: Browser, provider: FakeProvider, core: Partial<MemoryCore>, binding: object) {
  const server = await serverProcess();
  const settings = {
    announcementAgreed: true,
    chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    ...binding,
  };
  await server.write({
    ostrel_open_conversations: JSON.stringify(history(MESSAGES)),
    ostrel_open_current_conv: 'c0',
    ostrel_open_settings: JSON.stringify(settings),
  });
  const body = JSON.stringify({ core: core as MemoryCore, dropIds: [], client: 'bench' } satisfies MemoryCoreWrite);
  const headers = { 'content-type': 'application/json' };
  await fetch(server.url + ROUTES.memoryCore, { method: 'POST', headers, body });
  const context = await browser.newContext({ baseURL: server.url });
  await context.addInitScript(watchBlocks);
  const runs: number[][] = [];
  // The first turn builds the index.
  for (let run = 0; run <= RUNS; run++) {
    const page = await context.newPage();
    const rest = await openProgram(page);
    await rest();
    // The watch has run since the page began to load. Without this, the block of the turns would
    // include the start.
    await page.evaluate(() => (window.watch.blocked = 0));
    const turns: number[] = [];
    for (const words of ['今晚去看星星', '外婆的玉镯放在哪里？']) {
      turns.push(await turn(page, provider, words));
      await rest();
    }
    const blocked = await page.evaluate(() => window.watch.blocked);
    runs.push([...turns, blocked, ...(await openMemory(page, rest))]);
    await page.close();
  }
  await context.close();
  await server.end();
  // Run 0 is left out, since it pays for the index. Of the other three, `middle` takes the second
  // by size, so one slow run changes little.
  return FIGURES.map((_, at) => middle(runs.slice(1).map((run) => run[at]!)));
}

/** The time from the key until the provider is asked. */
async function turn(page: Page, provider: FakeProvider, words: string): Promise<number> {
  let askedAt = 0;
  provider.answer((request, response) => {
    // A request without `messages`, such as one for vectors, doesn't stop the clock, so the search
    // counts as part of the wait. `||=` keeps the first time if the provider is asked again.
    if (request.json?.messages) askedAt ||= Date.now();
    return speaks()(request, response);
  });
  await page.locator('#textInput').click();
  await page.keyboard.insertText(words);
  const start = Date.now();
  await page.keyboard.press('Enter');
  await until(() => askedAt > 0);
  // The end was noted when the request came in, so it doesn't matter how late `until` notices it.
  return askedAt - start;
}

/**
 * The click happens inside the page, so the way from this process to the browser isn't counted.
 * The block covers the time from the click until the page rests.
 */
async function openMemory(page: Page, rest: () => Promise<void>): Promise<[openedAfter: number, blocked: number]> {
  const opened = await page.evaluate(async () => {
    window.watch.blocked = 0;
    const start = performance.now();
    document.getElementById('railMemoryBtn')!.click();
    // The first callback runs before the frame with the change is painted, the second in the frame
    // after it, so that first paint is included.
    await new Promise((shown) => requestAnimationFrame(() => requestAnimationFrame(shown)));
    return performance.now() - start;
  });
  await rest();
  return [opened, await page.evaluate(() => window.watch.blocked)];
}

/** A memory whose lists are as long as summaries let them grow, with years of diaries. */
function memories(): Partial<MemoryCore> {
  const texts = (count: number, of: string) =>
    Array.from({ length: count }, (_, at) => `${of}${at}：${TALKS[at % TALKS.length]!.diary.slice(0, 40)}`);
  // The lists add up to 60 + 100 + 60 + 60 + 80 + 2640 = 3,000. The diary counts 30 days to a
  // month and 360 to a year: entry 400 gets year 2020 + 1, month 1 + 13 % 12 = 2 and day 1 + 10,
  // so 2021年2月11日.
  return {
    promise: texts(60, '约定'),
    preference: texts(100, '喜好'),
    motivation: texts(60, '目标'),
    pivotal_memory: texts(60, '转变'),
    plan: texts(80, '计划').map((content) => ({ date: '2027年1月1日', content })),
    diary: texts(2640, '第').map((content, at) => ({
      date: `${2020 + Math.floor(at / 360)}年${1 + (Math.floor(at / 30) % 12)}月${1 + (at % 30)}日`,
      content: content + TALKS[at % TALKS.length]!.diary,
      essences: TALKS[at % TALKS.length]!.essences,
      conversationId: `c${at % 200}`,
      conversationTitle: `第${at % 200}夜`,
      timestamp: '',
    })),
  };
}
