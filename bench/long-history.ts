/*
 * Measures the start of the page and a turn in it on a server with 20,000 messages and on one
 * without any. `measure` fills a server, restarts it and opens nine pages one after another,
 * `turn` sends one message in a page, and `history` makes the conversations. Results are kept by
 * name, and the names in `UNITS` must be the very keys that these functions return, because the
 * report looks them up there.
 */
import type { Browser, Page } from 'playwright-core';
import { until, whenSaved } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess } from '../test/server-process.ts';
import { memoryOf, middle, type Rows, writtenBytes } from './measure.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';

const MESSAGES = 20_000;
const PER_CONVERSATION = 100;
const RUNS = 9;
const REPLY = '知道了。';

const UNITS: Readonly<Record<string, string>> = {
  'page opened to page shown': 'ms',
  'longest block in a turn': 'ms',
  'reply ended to reply on disk': 'ms',
  'sent to the server in a turn': 'kB',
  'written to disk in a turn': 'kB',
  'memory of the server': 'MB',
};

/** What years of use cost, against the first day. */
export async function* measureLongHistory(browser: Browser, provider: FakeProvider): Rows {
  const long = await measure(browser, provider, MESSAGES);
  const firstDay = await measure(browser, provider, 0);
  // A figure of 0 for the long history gives no row. That happens to the bytes written where the
  // system has no `/proc`, as `writtenBytes` then returns 0.
  yield* Object.entries(UNITS)
    .filter(([what]) => long[what]! > 0)
    .map(([what, unit]) => ({
      what: `20,000 messages: ${what}, against none`,
      unit,
      ours: long[what]!,
      yardstick: firstDay[what]!,
    }));
}

async function measure(browser: Browser, provider: FakeProvider, messages: number): Promise<Record<string, number>> {
  const server = await serverProcess();
  const data = {
    ostrel_open_conversations: JSON.stringify(history(messages)),
    ostrel_open_current_conv: 'c0',
    ostrel_open_settings: JSON.stringify({
      announcementAgreed: true,
      chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    }),
  };
  await server.write(data);
  // The user comes back on the next day.
  await server.kill();
  await server.start();
  const context = await browser.newContext({ baseURL: server.url });
  const runs: Record<string, number>[] = [];
  for (let run = 0; run < RUNS; run++) {
    const page = await context.newPage();
    const rest = await openProgram(page);
    // The page's clock starts at its navigation, so its reading is the time since the page was
    // opened. It is taken before `rest`, which would add the later work.
    const shownAfter = await page.evaluate(() => performance.now());
    await rest();
    runs.push({ 'page opened to page shown': shownAfter, ...(await turn(page, rest, provider, server.pid())) });
    await page.close();
  }
  const memory = memoryOf(server.pid());
  await context.close();
  await server.end();
  return {
    ...Object.fromEntries(Object.keys(runs[0]!).map((what) => [what, middle(runs.map((run) => run[what] as number))])),
    'memory of the server': memory,
  };
}

/** What a message and its reply cost. The data are kept by the processes `keepers`. */
export async function turn(page: Page, rest: () => Promise<void>, provider: FakeProvider, ...keepers: number[]) {
  // The watch starts here and not with the page, so what loading blocked isn't counted.
  await page.evaluate(watchBlocks);
  let [endedAt, keptAt, sent] = [0, 0, 0];
  await whenSaved(page, (save) => {
    sent += Buffer.byteLength(save);
    // The first save that holds the whole reply stops the clock. Saves without it still add to
    // `sent`.
    if (save.includes(REPLY)) keptAt ||= Date.now();
  });
  provider.answer(async (request, response) => {
    await speaks({ text: REPLY, pauseMs: 50 })(request, response);
    endedAt = Date.now();
  });
  const before = writtenBytes(...keepers);
  await page.locator('#textInput, #initialTextInput').locator('visible=true').click();
  await page.keyboard.insertText('今晚去看星星');
  await page.keyboard.press('Enter');
  await until(() => keptAt > 0);
  // More saves may follow the one with the reply. Their bytes belong to the turn, so the figures
  // are read after the page has come to rest.
  await rest();
  return {
    'longest block in a turn': await page.evaluate(() => window.watch.blocked),
    'reply ended to reply on disk': keptAt - endedAt,
    'sent to the server in a turn': sent / 1000,
    'written to disk in a turn': (writtenBytes(...keepers) - before) / 1000,
  };
}

/** Messages in conversations of a hundred. */
export function history(count: number) {
  const messages = Array.from({ length: count }, (_, at) => ({
    id: `m${at}`,
    role: at % 2 ? 'ai' : 'user',
    text: `第${at}句。${'雾散之前，先把茶喝完。'.repeat(at % 2 ? 12 : 3)}`,
    timestamp: '20:15:00',
  }));
  // The last conversation may be shorter: 250 messages give 3 conversations, the last with 50. A
  // count of 0 gives an empty list.
  return Array.from({ length: Math.ceil(count / PER_CONVERSATION) }, (_, at) => ({
    id: `c${at}`,
    title: `第${at}夜`,
    messages: messages.slice(at * PER_CONVERSATION, (at + 1) * PER_CONVERSATION),
  }));
}
