/*
 * Loads the page's start code as in the phone app and checks who answers each request. The real
 * interception, log queue and server start run; the plug-ins, the models and the sealing are
 * replaced by markers, and the stubbed `fetch` answers `server` or `page` by the address. Tests
 * change `answer` and `ping` midway to make the server fail or recover, and read `sent` for what
 * went out. Timers are faked, so what waits for one goes on only when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NodePingInfo } from '../../../common/protocol/server.ts';
import { phoneFiles } from '../../../test/phone-files.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import type { OstrelNodePlugin } from './shell.ts';

vi.mock('./plugins.ts', () => ({ nativePluginsFetch: async () => new Response('plugins'), publishModRoot() {} }));
/** Marks what goes to the server sealed. */
vi.mock('./sealed-fetch.ts', () => ({
  // Puts the mark in place of the request's own headers; the stubbed `fetch` below reads it back
  // into `isSealed`.
  sealedFetch: (send: typeof fetch) => (url: string, request?: RequestInit) =>
    send(url, { ...request, headers: { sealed: 'yes' } }),
}));
vi.mock('./models.ts', () => ({ nativeLive2dFetch: async () => new Response('models'), prepareModels() {} }));

const BASE = 'http://127.0.0.1:4000';
const never = () => new Promise<never>(() => {});

interface Sent {
  url: string;
  isSealed: boolean;
  body: unknown;
}
let sent: Sent[];
let beacons: unknown[];
let warnings: string[];
/** What the server inside the app answers. */
let answer: () => Response | Promise<Response>;
let ping: () => Partial<NodePingInfo> | Promise<never>;
let { plugin: files } = phoneFiles();

beforeEach(() => {
  vi.useFakeTimers();
  [sent, beacons, warnings] = [[], [], []];
  answer = () => new Response('server');
  ping = () => ({ ok: true });
  ({ plugin: files } = phoneFiles());
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation((...words) => void warnings.push(words.join(' ')));
  // This one's clock can't be faked.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const limit = new AbortController();
    setTimeout(() => limit.abort(), ms);
    return limit.signal;
  });
  // Must be in place before `startPhone`, which binds the `fetch` that it finds. Pings are
  // answered apart and not recorded, so `sent` holds only the other requests.
  vi.stubGlobal('fetch', async (input: string | Request, { headers, body, signal }: RequestInit = {}) => {
    const url = input instanceof Request ? input.url : input;
    if (url === `${BASE}/api/ping`) return Response.json(await unlessStopped(signal, async () => ping()));
    sent.push({ url, isSealed: new Headers(headers).has('sealed'), body });
    // A mere comparison of the beginning: `${BASE}0` gets the answer `server`, too, so only
    // `isSealed` tells the two apart.
    return url.startsWith(BASE) ? unlessStopped(signal, async () => answer()) : new Response('page');
  });
  // Set for each test, since `interceptRequests` puts its own function over it. `push` returns the
  // new length, which makes this true.
  navigator.sendBeacon = (_url, body) => Boolean(beacons.push(body));
});
afterEach(() => {
  // `unstubAllGlobals` undoes only what was stubbed, not plain assignments. A `__nodeBase` left
  // over would make the next test's server seem up from the start.
  for (const name of ['__nodeBase', '__nodeRoutePrefixes', '__nodeModStatic', '__nodeReadyPromise'] as const)
    delete globalThis[name];
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const working: OstrelNodePlugin = { start: async () => {}, status: async () => ({ ready: true, port: 4000 }) };

/** Loads the page in the app. The shell adds its plug-in that starts the server only `after` a while. */
async function open(node: OstrelNodePlugin = working, after = 0) {
  // Handed over without the server's plug-in, which a timer adds even when `after` is 0.
  const plugins: { OstrelFiles: typeof files; OstrelNode?: OstrelNodePlugin } = { OstrelFiles: files };
  vi.stubGlobal('OstrelShell', { isNativePlatform: () => true, plugins });
  setTimeout(() => (plugins.OstrelNode = node), after);
  // Both imports below then share one fresh server.ts, so `serverReady` speaks of the server that
  // `startPhone` has started.
  vi.resetModules();
  const { startPhone } = await import('./index.ts');
  const { serverReady } = await import('./server.ts');
  startPhone();
  // An async function waits for the promise that it returns, so callers must advance the clock
  // before they await `open`.
  return serverReady();
}

async function openWithServer() {
  const ready = open();
  await vi.advanceTimersByTimeAsync(1000);
  expect(await ready).toBe(BASE);
}

const NO_SERVER = '内嵌服务不可用';
const status = (answered: object): OstrelNodePlugin => ({ ...working, status: async () => answered });

// The times 4900 and 5200 enclose the limit of the wait for the plug-in: one that appears after
// 4.9 seconds is still used, one after 5.2 isn't.
test.for<[what: string, node: OstrelNodePlugin, after: number, isUp: boolean, warning: string]>([
  ['is up', working, 0, true, ''],
  ['is started late', working, 4900, true, ''],
  ['can’t be started by this shell', working, 5200, false, 'OstrelNode 插件不可用'],
  ['is started by a call that never returns', { ...working, start: never }, 0, true, ''],
  ['can’t be started', status({ started: false, lastError: 'no room' }), 0, false, 'no room'],
  ['never gets a port', status({ ready: true, port: 'none' }), 0, false, '等内嵌服务就绪超时'],
  ['never tells its state', { ...working, status: never }, 0, false, '等内嵌服务就绪超时'],
])('a server that %s', async ([, node, after, isUp, warning]) => {
  const opened = open(node, after);
  await vi.advanceTimersByTimeAsync(30_000);
  // Fulfilled even when no server came; otherwise what waits for it, such as the preparation of
  // the models, would never go on.
  await globalThis.__nodeReadyPromise;
  expect([await opened, globalThis.__nodeBase]).toEqual(isUp ? [BASE, BASE] : ['', undefined]);
  expect(warnings.join()).toContain(warning);
  expect(warnings.some((line) => line.includes(NO_SERVER))).toBe(!isUp);
});

// Routes count only once `modsLoaded` is true, and the entry that isn't a string is dropped.
test.for<[what: string, ping: () => Partial<NodePingInfo> | Promise<never>, routes: string[], warnings: number]>([
  ['has no plug-ins', () => ({ ok: true, modRoutes: ['/api/odd'] }), [], 0],
  ['has loaded its plug-ins', () => ({ modsLoaded: true, modRoutes: ['/api/pet', 1 as never] }), ['/api/pet'], 0],
  ['loads its plug-ins for ever', () => ({ modsLoaded: false, modRoutes: ['/api/pet'] }), [], 1],
  ['never answers', never, [], 0],
])('a server that %s can be asked at once', async ([, answered, routes, count]) => {
  ping = answered;
  // Passes even if no ping is answered: the port in the plug-in's state is enough for the address.
  await openWithServer();
  await vi.advanceTimersByTimeAsync(15_000);
  await globalThis.__nodeReadyPromise;
  expect([globalThis.__nodeRoutePrefixes, warnings.length]).toEqual([routes, count]);
});

const asked = async (target: string, options?: RequestInit) => (await fetch(target, options)).text();

test('each request finds who answers it, and is sealed only for the server', async () => {
  ping = () => ({ modsLoaded: true, modRoutes: ['/api/pet', '/live2d'] });
  // `/api/rescued` and `/api/pets` only begin like a served route; without a slash after it they
  // aren't below it. `/live2d` is announced by a plug-in, yet stays with the page, since only
  // paths under `/api/` are forwarded.
  const cases: [target: string, early: string, later: string][] = [
    ['/api/memory/core?rev=1', 'page', 'server'],
    ['/api/tasks/claim', 'page', 'server'],
    ['/api/rescue', 'page', 'server'],
    ['/api/rescued', 'page', 'page'],
    ['/api/pet/name', 'page', 'server'],
    ['/api/pets', 'page', 'page'],
    ['/api/live2d/models', 'models', 'models'],
    ['/api/plugins', 'plugins', 'plugins'],
    ['/api/plugins/install?name=a/b.zip', 'plugins', 'plugins'],
    ['/api/plugins/demo/readme', 'plugins', 'plugins'],
    ['/api/plugins/demo/other', 'page', 'page'],
    ['https://provider.example/api/memory/', 'page', 'page'],
    [`${BASE}/api/store`, 'server', 'server'],
    [`${BASE}0/api/store`, 'server', 'server'],
    ['/live2d/models/manifest.json', 'page', 'page'],
  ];
  const opened = open(working, 1000);
  await vi.advanceTimersByTimeAsync(500);
  for (const [target, early] of cases) expect([target, await asked(target)]).toEqual([target, early]);
  expect(sent.filter(({ isSealed }) => isSealed)).toEqual([]);

  await vi.advanceTimersByTimeAsync(1000);
  await opened;
  sent = [];
  for (const [target, , later] of cases) expect([target, await asked(target)]).toEqual([target, later]);
  // `${BASE}0` is another port, 40000, and must not be sealed although its text begins with the
  // server's address.
  for (const { url, isSealed } of sent) expect([url, isSealed]).toEqual([url, url.startsWith(`${BASE}/`)]);
});

test('the user’s data are asked for at the server itself, which nobody stands in for', async () => {
  const opened = open(working, 1000);
  // `open` has reset the modules before its first wait, so this import shares its server.ts.
  const { fetchFromServer } = await import('../server/ask.ts');
  await expect(fetchFromServer('/api/store?parts=0')).rejects.toThrow('本机服务没有回应');
  await vi.advanceTimersByTimeAsync(2000);
  await opened;
  for (const route of ['/api/store?parts=0', '/api/data/info']) await fetchFromServer(route);
  // The refused request is missing here: it didn't go to the page instead.
  expect(sent.map(({ url }) => url)).toEqual([`${BASE}/api/store?parts=0`, `${BASE}/api/data/info`]);
});

test('a request without an answer ends after 30 seconds, unless its sender has set a limit', async () => {
  await openWithServer();
  answer = never;
  const ended: string[] = [];
  const end = (who: string) => () => void ended.push(who);
  fetch('/api/rescue').catch(end('usual'));
  fetch('/api/rescue', { signal: AbortSignal.timeout(60_000) }).catch(end('own'));
  // After 31 seconds only the limit of `forward` has passed. It isn't set where the sender brings
  // a signal, so the other request lasts until 60.
  await vi.advanceTimersByTimeAsync(31_000);
  expect(ended).toEqual(['usual']);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(ended).toEqual(['usual', 'own']);
});

test('models are answered here if the server’s plug-in for them fails', async () => {
  // With this route the server is asked for models first. Its failure falls back to models.ts,
  // while for other routes the error is passed on.
  ping = () => ({ modsLoaded: true, modRoutes: ['/api/live2d'] });
  await openWithServer();
  expect(await asked('/api/live2d/models')).toBe('server');
  answer = () => Promise.reject(new TypeError('lost'));
  expect(await asked('/api/live2d/models')).toBe('models');
});

test('a server that is dead is asked no more, until it has answered the store', async () => {
  await openWithServer();
  answer = () => Promise.reject(new TypeError('lost'));
  // The third failure in a row leads to a ping, which succeeds and sets the count to 0; the fourth
  // makes it 1. With the ping lost, the two below bring it to 3 again, and now the server is given
  // up.
  for (let time = 0; time < 4; time += 1) await expect(fetch('/api/memory/core')).rejects.toThrow('lost');
  ping = () => Promise.reject(new TypeError('lost'));
  for (let time = 0; time < 2; time += 1) await expect(fetch('/api/memory/core')).rejects.toThrow('lost');
  expect(await asked('/api/memory/core')).toBe('page');
  expect(warnings.join()).toContain('已停用转发');
  // A failed request leaves the server marked as down; an answer from it, as below, lifts that.
  await expect(asked(`${BASE}/api/store`)).rejects.toThrow('lost');
  expect(await asked('/api/memory/core')).toBe('page');
  answer = () => new Response('server');
  await asked(`${BASE}/api/store`);
  expect(await asked('/api/memory/core')).toBe('server');
});

test('a server that comes after all, or back at another address, is asked there', async () => {
  let port = 0;
  const opened = open({ ...working, status: async () => ({ ready: port > 0, port }) });
  const { serverReady } = await import('./server.ts');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await opened).toBe('');
  port = 4000;
  expect(await serverReady()).toBe(BASE);
  port = 4001;
  answer = ping = () => Promise.reject(new TypeError('lost'));
  await expect(fetch('/api/memory/core')).rejects.toThrow('lost');
  // Gives the search that the failure began time to find the new port.
  await vi.advanceTimersByTimeAsync(10);
  await asked('/api/memory/core');
  expect(sent.at(-1)).toMatchObject({ url: 'http://127.0.0.1:4001/api/memory/core', isSealed: true });
  // Another app may listen there now.
  await expect(asked(`${BASE}/api/store`)).rejects.toThrow('lost');
  // The old address still counts as the server's, so its requests go through the sealing `send` as
  // well.
  expect(sent.at(-1)).toMatchObject({ url: `${BASE}/api/store`, isSealed: true });
});

const lines = (from: number, to: number, level = 'warn') =>
  JSON.stringify({
    items: Array.from({ length: to - from + 1 }, (_, at) => ({ level, text: `${from + at}`, page: '/' })),
  });
/**
 * Returns before the lines are read or sent, so tests advance the clock before they look at
 * `delivered`.
 */
const log = (body: BodyInit) => navigator.sendBeacon('/api/client-log', body);
/** The lines that have been sent. */
const delivered = (): { level: string; text: string }[] =>
  sent.filter(({ url }) => url === `${BASE}/api/client-log`).flatMap(({ body }) => JSON.parse(String(body)).items);

test('the latest lines of the log wait for the server, and one warning tells of the others', async () => {
  const opened = open(working, 1000);
  await vi.advanceTimersByTimeAsync(500);
  for (const start of [1, 51, 101]) log(new Blob([lines(start, start + 49)]));
  log('no lines');
  log(new Blob([lines(151, 151, 'log')]));
  navigator.sendBeacon('/elsewhere', 'other');
  expect(beacons).toEqual(['other']);
  await vi.advanceTimersByTimeAsync(2000);
  await opened;
  // Of 151 lines the queue keeps 100: the first 150 cost 50, and the last line one more, which
  // leaves 52 to 151.
  expect(delivered().map(({ text }) => Number(text))).toEqual(Array.from({ length: 100 }, (_, at) => 52 + at));
  expect(delivered().at(-1)?.level).toBe('info');
  // The loss is reported only once the queue is empty, hence one warning with the sum.
  expect(warnings).toEqual(['[Native] 前端日志队列溢出，丢弃了 51 条最旧记录']);
});

test('lines that the server can’t take now are sent again, and those that it never will aren’t', async () => {
  await openWithServer();
  // A 500 puts the lines back at the front, where they wait for the next beacon; no timer sends
  // them again.
  answer = () => new Response('', { status: 500 });
  log(lines(1, 2));
  await vi.advanceTimersByTimeAsync(10);
  sent = [];
  answer = () => new Response('', { status: 400 });
  log(lines(3, 3));
  await vi.advanceTimersByTimeAsync(10);
  expect(delivered().map(({ text }) => text)).toEqual(['1', '2', '3']);
  sent = [];
  log(lines(4, 4));
  await vi.advanceTimersByTimeAsync(10);
  expect(delivered().map(({ text }) => text)).toEqual(['4']);
});

test('the app’s own page, which knows no memory, isn’t asked for it while the server starts', async () => {
  void open(working, 1000);
  // Lets the imports finish and `startPhone` take over `fetch`, while the server's plug-in is
  // still a second away.
  await vi.advanceTimersByTimeAsync(0);
  const { memoryItemsProbe } = await import('../../memory/requests.ts');
  // The empty `sent` shows that `unknown` was answered without a request, even to the page.
  expect([await memoryItemsProbe(), sent]).toEqual(['unknown', []]);
});
