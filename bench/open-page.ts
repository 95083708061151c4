import type { Browser, Page } from 'playwright-core';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess } from '../test/server-process.ts';
import { history } from './long-history.ts';
import { middle, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';

const MESSAGES = 3000;
/** How many messages arrive at a time. */
const ARRIVALS = 20;
const TURNS = 5;

/** What a turn costs in a long conversation: after a reload, and on the page on which it has arrived bit by bit. */
export async function* measureOpenPage(browser: Browser, provider: FakeProvider): Rows {
  const server = await serverProcess();
  const { short, open, reloaded } = await workOfTurns(browser, provider, server);
  await server.end();
  yield { what: '3,000 messages: work of a turn, against 20 messages', unit: 'ms', ours: reloaded, yardstick: short };
  yield {
    what: '3,000 messages came while the page was open: work of a turn, against after a reload',
    unit: 'ms',
    ours: open,
    yardstick: reloaded,
  };
}

async function workOfTurns(
  browser: Browser,
  provider: FakeProvider,
  server: Pick<Awaited<ReturnType<typeof serverProcess>>, 'url' | 'write'>,
) {
  const messages = history(MESSAGES).flatMap((conversation) => conversation.messages);
  const arrive = (count: number) =>
    server.write({
      ostrel_open_conversations: JSON.stringify([{ id: 'c', title: '长谈', messages: messages.slice(0, count) }]),
    });
  await arrive(ARRIVALS);
  await server.write({
    ostrel_open_current_conv: 'c',
    ostrel_open_settings: JSON.stringify({
      announcementAgreed: true,
      chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    }),
  });
  const context = await browser.newContext({ baseURL: server.url });
  const page = await context.newPage();
  const rest = await openProgram(page);
  await rest();
  const short = await workOfTurn(page, rest, provider);
  for (let count = ARRIVALS; count <= MESSAGES; count += ARRIVALS) {
    await arrive(count);
    await page.waitForSelector(`#msg-m${count - 1}`, { state: 'attached' });
  }
  const open = await workOfTurn(page, rest, provider);
  await page.reload();
  await page.waitForSelector('.message-item');
  // Whoever searches the page gets all of the conversation.
  await page.keyboard.press('Control+f');
  await page.waitForFunction((count) => document.querySelectorAll('.message-item').length >= count, MESSAGES);
  const reloaded = await workOfTurn(page, rest, provider);
  await context.close();
  return { short, open, reloaded };
}

/** How long the page's thread works for a message and its reply, in ms: the middle of a few turns. */
async function workOfTurn(page: Page, rest: () => Promise<void>, provider: FakeProvider): Promise<number> {
  provider.answer(speaks({ text: '慢慢说。'.repeat(50), chunks: 50, pauseMs: 20 }));
  const session = await page.context().newCDPSession(page);
  // The time that others take from the thread doesn't count.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const work = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
  const turns: number[] = [];
  await rest();
  for (let turn = 0; turn < TURNS; turn += 1) {
    await page.click('#textInput');
    const before = await work();
    await page.keyboard.insertText('今晚去看星星');
    await page.keyboard.press('Enter');
    // A wait for the reply's row would search the whole page again and again, and count as the page's own work.
    await rest();
    turns.push((await work()) - before);
  }
  return middle(turns);
}
