/*
 * Compares the phone app with the web edition by opening pages in a browser against a phone
 * process and a server process that hold the same messages. For each size of data, openDevices
 * prepares both sides and returns the object that the later steps share. The starts are timed
 * before the chat turns, because turns add messages to the data. Each of these steps restarts the
 * phone's server as it needs it and doesn't rely on the state in which it finds it. The rows set a
 * middle value from the phone against the same figure from the web edition.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, BrowserContext } from 'playwright-core';
import { sealedFetch } from '../client/platform/phone/sealed-fetch.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { APP_FOLDERS, APP_KEY_FILE } from '../common/protocol/server.ts';
import { until } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { phoneProcess } from '../test/phone-process.ts';
import { serverProcess } from '../test/server-process.ts';
import { history, turn } from './long-history.ts';
import { noteFirstRow } from './many-conversations.ts';
import { middle, type Row, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';

const RUNS = 15;
/**
 * Each turn waits out CACHED_AFTER_MS at least once, on both sides, so five turns take 40 seconds
 * or more for each size of data.
 */
const TURNS = 5;
/**
 * The row label in starts says 5 s, so the two have to change together.
 */
const LATE_MS = 5000;
/** After a change, the app collects others for a few seconds before it writes its cache. */
const CACHED_AFTER_MS = 4000;

/** The phone app against the web edition with the same data, in a window of the same size. */
export async function* measurePhone(browser: Browser, provider: FakeProvider): Rows {
  for (const messages of [100, 20_000]) {
    const devices = await openDevices(browser, provider, messages);
    const name = `${messages.toLocaleString('en')} messages`;
    yield* starts(devices, name);
    yield* turns(devices, name, provider);
    await devices.close();
  }
}

type Devices = Awaited<ReturnType<typeof openDevices>>;

async function openDevices(browser: Browser, provider: FakeProvider, messages: number) {
  const data = {
    ostrel_open_conversations: JSON.stringify(history(messages)),
    ostrel_open_settings: JSON.stringify({
      announcementAgreed: true,
      chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    }),
  };
  const [phone, computer] = await Promise.all([phoneProcess(), serverProcess()]);
  await computer.write(data);
  // The user comes back on the next day.
  await computer.kill();
  await computer.start();

  const server = {
    /** Ends it, and starts another one, so late that the page may come first. */
    async restart(serverDelay: number) {
      // The delay has to be set between the other two calls, so that it is in place when the new
      // server starts. Nothing here waits until the server is ready. Whoever needs that calls port
      // next.
      await phone.call('Simulation', 'killServer');
      await phone.call('Simulation', 'setFaults', { serverDelay });
      await phone.call('OstrelNode', 'start');
    },
    async port(): Promise<number> {
      await until(async () => (await phone.call('OstrelNode', 'status')).ready);
      return (await phone.call('OstrelNode', 'status')).port;
    },
  };
  await server.restart(0);
  const address = `http://127.0.0.1:${await server.port()}${ROUTES.store}`;
  const keyFile = join(phone.dataDir, 'DATA', APP_FOLDERS.server, APP_KEY_FILE);
  const ask = sealedFetch(fetch, async () => readFileSync(keyFile, 'utf8'));
  const headers = { 'content-type': 'application/json' };
  await ask(address, { method: 'POST', headers, body: JSON.stringify({ data }) });

  const open = (baseURL: string) => browser.newContext({ baseURL, viewport: { width: 390, height: 844 } });
  const [app, web] = await Promise.all([open(phone.url), open(computer.url)]);
  for (const context of [app, web]) {
    await context.addInitScript(noteFirstRow);
    // The time is dropped. This opening takes on the costs of a first visit, so that they don't
    // fall into the first measured run.
    await startOf(context);
  }
  // startOf closes its page at the first row, which can be before the app has written its cache.
  // This page stays open until phone.cached resolves.
  const first = await app.newPage();
  await first.goto('/');
  await phone.cached();
  await first.close();

  return {
    server,
    app,
    web,
    /** The processes that write to the phone's disk, and to the computer's. */
    keepers: () => [[phone.pid(), ...childrenOf(phone.pid())], [computer.pid()]] as const,
    // The browser contexts go first, so that no page is still open when its server ends.
    async close() {
      await Promise.all([app.close(), web.close()]);
      await Promise.all([phone.end(), computer.end()]);
    },
  };
}

/**
 * The empty header in 'pid=' leaves only numbers to split: 812 and 815 on two lines become [812,
 * 815]. The option --ppid belongs to the ps of Linux. If there is no child, ps exits with an error
 * and this throws.
 */
const childrenOf = (pid: number) =>
  execFileSync('ps', ['-o', 'pid=', '--ppid', String(pid)], { encoding: 'utf8' })
    .trim()
    .split(/\s+/)
    .map(Number);

/** The time from opening the page to the first frame with the last talks. */
async function startOf(context: BrowserContext): Promise<number> {
  const page = await context.newPage();
  await page.goto('/');
  // The wait goes on while there is no such entry, because undefined isn't truthy. startTime
  // counts from the start of the page's navigation, so the time that the calls from here take
  // isn't in it.
  const shown = await page.waitForFunction(() => performance.getEntriesByName('first-row')[0]?.startTime);
  const time = (await shown.jsonValue()) as number;
  await page.close();
  return time;
}

async function* starts({ server, app, web }: Devices, name: string): AsyncGenerator<Row> {
  const times: Record<'up' | 'late' | 'web', number[]> = { up: [], late: [], web: [] };
  // The three kinds of start take turns within each run, so a slow spell of the machine doesn't
  // hit just one of them.
  for (let run = 0; run < RUNS; run++) {
    times.web.push(await startOf(web));
    await server.restart(0);
    await server.port();
    times.up.push(await startOf(app));
    // There is no call of port after this one: the page has to open while the server is still held
    // back.
    await server.restart(LATE_MS);
    times.late.push(await startOf(app));
  }
  const row = (what: string, ours: number[]) => ({
    what: `${name}: phone app opened to last talks shown, ${what}, against the web edition`,
    unit: 'ms',
    ours: middle(ours),
    yardstick: middle(times.web),
  });
  yield row('server up', times.up);
  yield row('server 5 s late', times.late);
}

async function* turns(
  { server, app, web, keepers }: Devices,
  name: string,
  provider: FakeProvider,
): AsyncGenerator<Row> {
  // The last run of starts leaves a server with a delay behind. The restart also has to come
  // before keepers, which looks up the child processes at the moment of the call.
  await server.restart(0);
  await server.port();
  const [onPhone, onComputer] = keepers();
  const costs: Record<'phone' | 'computer', Record<string, number>[]> = { phone: [], computer: [] };
  for (let run = 0; run < TURNS; run++) {
    costs.phone.push(await turnOf(app, provider, onPhone));
    costs.computer.push(await turnOf(web, provider, onComputer));
  }
  // These labels are also the keys under which turn returns its costs. The ! below hides a
  // mismatch from the type check, so a label can't be renamed here alone.
  for (const [what, unit] of [
    ['written to disk in a turn', 'kB'],
    ['reply ended to reply on disk', 'ms'],
  ] as const) {
    const middleOf = (turns: Record<string, number>[]) => middle(turns.map((cost) => cost[what]!));
    yield {
      what: `${name}: phone app, ${what}, against the web edition`,
      unit,
      ours: middleOf(costs.phone),
      yardstick: middleOf(costs.computer),
    };
  }
}

async function turnOf(context: BrowserContext, provider: FakeProvider, keepers: readonly number[]) {
  const page = await context.newPage();
  const quiet = await openProgram(page);
  // A quiet page may still have a cache write ahead of it, so the fixed wait comes first. turn
  // gets this function too, and so leaves time for that write.
  const rest = async () => {
    await page.waitForTimeout(CACHED_AFTER_MS);
    await quiet();
  };
  // The page comes back to the conversation that was open last.
  const talk = page.locator('.mm-conv-row').first();
  // A click on a hidden row would wait until it times out, while isVisible answers at once.
  if (await talk.isVisible()) await talk.click();
  await rest();
  const cost = await turn(page, rest, provider, ...keepers);
  await page.close();
  return cost;
}
