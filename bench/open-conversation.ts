/*
 * Measures conversations of 200, 2,000 and 20,000 messages in the stages of their use: opening,
 * having all rows, typing a key and receiving a reply. `measure` puts a long and a short
 * conversation on the server, starts the page with the short one and goes through the stages in
 * that one page, so later figures build on what earlier stages left there. The report compares the
 * middle of three runs with plain rows, a frame, a long task or the shortest conversation.
 */
import type { Browser, Page } from 'playwright-core';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { LONG_TASK_MS, middle, type Row, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';

const SIZES = [200, 2000, 20_000] as const;
const RUNS = 3;
const PIECES_PER_SECOND = 200;
const STREAM_SECONDS = 5;

/** The length of a frame on a 60 Hz screen. */
const FRAME_MS = 1000 / 60;

/** Formatted texts with a formula in every reply, as people who learn with the persona have them. */
const TEXTS = Array.from({ length: Math.max(...SIZES) }, (_, at) =>
  at % 2
    ? `第${at}句。**${'雾散之前，先把茶喝完。'.repeat(4)}**\n\n- 亮面是 $k_{${at}}=\\frac{1}{2}(1-\\cos t)$\n- ${'星星又不会先走。'.repeat(6)}`
    : `第${at}句。${'雨停了吗？'.repeat(4)}`,
);

type Figure = 'opened' | 'until whole' | 'key' | 'stream';

/** What a conversation costs by its length: to open it, until all its rows are there, to write in it, and while a reply comes. */
export async function* measureOpenConversation(browser: Browser, url: string, provider: FakeProvider): Rows {
  const context = await browser.newContext({ baseURL: url });
  await context.addInitScript(watchBlocks);
  const plain: number[] = [];
  const runs = new Map<number, Record<Figure, number>[]>(SIZES.map((size) => [size, []]));
  for (let run = 0; run < RUNS; run++) {
    const page = await context.newPage();
    await page.goto('/empty.html');
    plain.push(await page.evaluate(plainRows, TEXTS.slice(0, 2000)));
    await page.close();
    // The sizes take turns within a run, so if the machine slows down for a while, it doesn't hit
    // one size alone.
    for (const size of SIZES) runs.get(size)!.push(await measure(context.newPage(), url, provider, size));
  }
  await context.close();

  const of = (size: number, figure: Figure) => middle(runs.get(size)!.map((run) => run[figure]));
  const row = (what: string, ours: number, yardstick: number): Row => ({ what, unit: 'ms', ours, yardstick });
  yield* [
    row('2,000 messages: opened, against plain rows', of(2000, 'opened'), middle(plain)),
    row('2,000 messages: key to next frame, against one frame', of(2000, 'key'), FRAME_MS),
    row('2,000 messages: longest block while a reply streams', of(2000, 'stream'), LONG_TASK_MS),
    row('20,000 messages: opened, against 200', of(20_000, 'opened'), of(200, 'opened')),
    row('20,000 messages: longest block until all rows are there', of(20_000, 'until whole'), LONG_TASK_MS),
    row('20,000 messages: key to next frame, against 200', of(20_000, 'key'), of(200, 'key')),
    row('20,000 messages: longest block while a reply streams, against 200', of(20_000, 'stream'), of(200, 'stream')),
  ];
}

async function measure(
  opened: Promise<Page>,
  url: string,
  provider: FakeProvider,
  size: number,
): Promise<Record<Figure, number>> {
  // Written anew for each size and run, because `stream` adds to the conversation. It must be on
  // the server before `openProgram` loads the page.
  const data = {
    ostrel_open_conversations: JSON.stringify(longAndShort(size)),
    ostrel_open_current_conv: 'short',
    ostrel_open_settings: JSON.stringify({
      announcementAgreed: true,
      chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    }),
  };
  await fetch(`${url}/api/store`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ data }),
  });
  const page = await opened;
  const rest = await openProgram(page);
  await rest();
  await page.evaluate(() => (window.watch.blocked = 0));
  const figures = { opened: await openLong(page), 'until whole': 0, key: 0, stream: 0 };
  // Whoever searches the page gets all of the conversation.
  await page.keyboard.press('Control+f');
  // Opening may show a part of the rows at first, so this waits for `size` of them. It asks twice
  // a second, since a count of up to 20,000 elements in each frame would itself burden the page.
  await page.waitForFunction((rows) => document.querySelectorAll('.message-item').length >= rows, size, {
    timeout: 120_000,
    polling: 500,
  });
  figures['until whole'] = await page.evaluate(() => window.watch.blocked);
  // This and the next step can't change places: the letter typed here stays in the field, and
  // `stream` sends it with Enter.
  figures.key = await typeOneKey(page);
  figures.stream = await stream(page, provider);
  await page.close();
  return figures;
}

/** A long and a short conversation. The short one is open when the page starts. */
export function longAndShort(size: number) {
  const messages = TEXTS.slice(0, size).map((text, at) => ({
    id: `m${at}`,
    role: at % 2 ? 'ai' : 'user',
    text,
    timestamp: '20:15:00',
  }));
  return [
    { id: 'long', title: '长谈', messages },
    { id: 'short', title: '短谈', messages: messages.slice(0, 2) },
  ];
}

/** How long an empty page takes to show the same texts. */
function plainRows(texts: string[]): Promise<number> {
  const start = performance.now();
  for (const text of texts) {
    const row = document.createElement('div');
    row.textContent = text;
    document.body.append(row);
  }
  // The frame's callback runs before the paint; the timer it sets fires after that, so layout and
  // paint are part of the time.
  return new Promise((seen) => requestAnimationFrame(() => setTimeout(() => seen(performance.now() - start))));
}

export function openLong(page: Page): Promise<number> {
  return page.evaluate(() => {
    const start = performance.now();
    document.querySelector<HTMLElement>('[data-conv-id="long"]')!.click();
    return new Promise<number>((seen) =>
      requestAnimationFrame(() => setTimeout(() => seen(performance.now() - start))),
    );
  });
}

/** The time from the key's event to the end of the frame that shows its letter. */
async function typeOneKey(page: Page): Promise<number> {
  await page.click('#textInput');
  await page.waitForTimeout(300);
  // Not awaited yet: the promise resolves after the key that is pressed below, and the listener
  // must be in place by then. Awaiting it here would wait forever.
  const shown = page.evaluate(
    () =>
      new Promise<number>((seen) => {
        document.querySelector('#textInput')!.addEventListener(
          'keydown',
          ({ timeStamp }) => {
            requestAnimationFrame(() => setTimeout(() => seen(performance.now() - timeStamp)));
          },
          { once: true },
        );
      }),
  );
  await page.waitForTimeout(50);
  await page.keyboard.press('a');
  return shown;
}

async function stream(page: Page, provider: FakeProvider): Promise<number> {
  // 200 pieces a second for 5 seconds are 1,000 pieces, 5 ms apart. The sentence has 4 characters
  // and is repeated 250 times, so a piece comes to one character.
  provider.answer(
    speaks({
      text: '慢慢说。'.repeat((PIECES_PER_SECOND * STREAM_SECONDS) / 4),
      chunks: PIECES_PER_SECOND * STREAM_SECONDS,
      pauseMs: 1000 / PIECES_PER_SECOND,
    }),
  );
  await page.keyboard.press('Enter');
  await page.waitForSelector('#streaming-reply-text');
  // Cleared when the reply has begun, so the cost of sending isn't counted. The wait of 4 seconds
  // is shorter than the stream of 5, which keeps the end of the reply out.
  await page.evaluate(() => (window.watch.blocked = 0));
  await page.waitForTimeout((STREAM_SECONDS - 1) * 1000);
  return page.evaluate(() => window.watch.blocked);
}
