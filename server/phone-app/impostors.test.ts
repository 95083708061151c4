/*
 * Has a page save through `sealedFetch` while its server ends and another program takes the port,
 * and checks that this program can neither read a change nor confirm it. `page` wraps a plain
 * `fetch` that runs `meanwhile` right before a POST goes out, so the swap falls between the
 * server's proof and the change. Two of the tests then hand what was heard to a real server.
 * Restarts share `dataDir`, and with it the key and the saved values.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sealedFetch } from '../../client/platform/phone/sealed-fetch.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { APP_KEY_FILE } from '../../common/protocol/server.ts';
import { NONCE, PROOF_HEADER, RUN_HEADER } from '../../common/sealed-requests.ts';
import { type RunningServer, startServer } from '../app.ts';
import { readConfig } from '../config.ts';

const THEME = 'ostrel_theme';

let dataDir: string;
let server: RunningServer;
let page: typeof fetch;
/** What happens once the server has proven itself, right before it gets the page's next request. */
let meanwhile: (() => Promise<unknown>) | undefined;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'ostrel-impostors-'));
  await start();
  const send: typeof fetch = async (input, request) => {
    const happens = request?.method === 'POST' ? meanwhile : undefined;
    // Cleared before it runs, so that the swap happens once and a later POST goes straight
    // through.
    if (happens) meanwhile = undefined;
    await happens?.();
    return fetch(input, request);
  };
  page = sealedFetch(send, () => readFile(join(dataDir, APP_KEY_FILE), 'utf8'));
  await save(server.url, 'mine');
});
afterEach(async () => {
  await server.close();
  await rm(dataDir, { recursive: true });
});

/**
 * Port 0 lets the system choose a free one. To meet the page at its old address, a test passes the
 * old port.
 */
async function start(port = '0') {
  // Until the page's side has noticed the end of the connection to the last server, it would send nothing to anybody.
  await wait(50);
  const config = { OSTREL_DATA_DIR: dataDir, OSTREL_APP_ORIGIN: 'https://localhost', OSTREL_LOG_LEVEL: 'CRITICAL' };
  server = await startServer(readConfig({ ...config, OSTREL_PORT: port }));
}

const save = (url: string, theme: string) =>
  page(url + ROUTES.store, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ data: { [THEME]: theme } }),
  });

const stored = async () => (await (await page(`${server.url}${ROUTES.store}?key=${THEME}`)).json()).data[THEME];

interface Heard {
  path: string;
  method: string;
  body: Buffer<ArrayBuffer>;
}

/** Takes the port of a server that has ended. Whatever it hears, `answer` answers. */
async function takePort(url: string, answer: (heard: Heard) => Promise<Response>) {
  const heard: Heard[] = [];
  const impostor = createServer(async (request, response) => {
    const { url: path = '', method = '' } = request;
    const one = { path, method, body: (await buffer(request)) as Buffer<ArrayBuffer> };
    heard.push(one);
    const { status, headers } = await answer(one);
    // Only status and headers come from `answer`. The text reads like a successful save, so a page
    // that believed the program would take the change for stored.
    response.writeHead(status, Object.fromEntries(headers)).end('{"ok":true,"rev":1000}');
  });
  await once(impostor.listen(Number(new URL(url).port), '127.0.0.1'), 'listening');
  const leave = () => {
    // `close` waits for open connections, and the page's side may keep one alive.
    impostor.closeAllConnections();
    return new Promise((done) => impostor.close(done));
  };
  return { heard, leave };
}

const passOn = ({ path, method, body }: Heard) =>
  fetch(server.url + path, { method, ...(method === 'POST' && { body }) });
const prove = async (nonce: string) =>
  (await fetch(`${server.url}/?${new URLSearchParams({ [NONCE]: nonce })}`)).headers;
const nonceIn = ({ path }: Heard) => new URLSearchParams(path.slice(1)).get(NONCE)!;

test.for<[does: string, answer: (heard: Heard, old: Headers, port: number) => Promise<Response>]>([
  ['agrees to everything', async () => new Response()],
  ['repeats the old server’s proof', async (_, old) => new Response(null, { headers: old })],
  ['passes everything on to the new server', passOn],
  [
    'leads to the new server',
    async ({ path }) => new Response(null, { status: 307, headers: { location: server.url + path } }),
  ],
  [
    'has the new server sign words that read like its own proof',
    async (heard, _, port) => {
      const run = (await prove('')).get(RUN_HEADER)!;
      // If run, port and nonce were quoted and joined unescaped, then with run r, old port 5000,
      // new port 6000 and the page's nonce n, the new server would sign "r",6000,"x",5000,"n". The
      // altered run header makes the page's text for port 5000 come out the same.
      const proof = (await prove(`x",${port},"${nonceIn(heard)}`)).get(PROOF_HEADER)!;
      return new Response(null, {
        headers: { [RUN_HEADER]: `${run}",${new URL(server.url).port},"x`, [PROOF_HEADER]: proof },
      });
    },
  ],
])('a program at the old port that %s learns and confirms nothing', async ([, answer]) => {
  const { url } = server;
  // These headers were signed for the nonce `old`, which isn't the one that the page will send.
  const old = new Headers([...(await prove('old'))].filter(([name]) => name.startsWith('x-ostrel-')));
  let impostor!: Awaited<ReturnType<typeof takePort>>;
  // The old server has to free its port before the other program can listen there. The new one
  // starts first, because some answers need its address.
  meanwhile = async () => {
    await server.close();
    await start();
    impostor = await takePort(url, (one) => answer(one, old, Number(new URL(url).port)));
  };
  // The first request still trusts the old server, the second one nobody.
  for (const theme of ['first', 'second']) await expect(save(url, theme)).rejects.toThrow(TypeError);
  const { heard, leave } = impostor;
  await leave();
  const posts = heard.filter(({ method }) => method === 'POST');
  // The first change was already on its way when the port changed hands. The second stops at the
  // proof, so no second POST is heard.
  expect(posts.length).toBe(1);
  expect(posts[0]!.body.toString('latin1')).not.toMatch(/first|theme|api/);
  expect((await passOn(posts[0]!)).status).toBe(403);
  expect(await stored()).toBe('mine');
});

test('a program at the old port that never answers keeps no change waiting', async () => {
  const { url } = server;
  await server.close();
  const { leave } = await takePort(url, () => new Promise(() => {}));
  // The argument is evaluated while the spy still calls through: a real signal that fires 200 ms
  // from here, and that each caller gets until the spy is restored.
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.timeout(200));
  await expect(save(url, 'swallowed')).rejects.toThrow();
  limit.mockRestore();
  await leave();
  await start();
  expect(await stored()).toBe('mine');
});

test('what was heard at a port is worthless to the next server there, which the page goes on with', async () => {
  const { url } = server;
  let impostor!: Awaited<ReturnType<typeof takePort>>;
  meanwhile = async () => {
    await server.close();
    impostor = await takePort(url, async () => new Response());
    // The next request could still go over a connection to the server that has ended.
    await vi.waitFor(() => fetch(url));
    // Drops the probe's request, so that `heard[0]` is the page's. The array is emptied, not
    // replaced, because the program goes on pushing to it.
    impostor.heard.length = 0;
  };
  await expect(save(url, 'heard')).rejects.toThrow(TypeError);
  const { heard, leave } = impostor;
  await leave();
  await start(new URL(url).port);
  expect((await passOn(heard[0]!)).status).toBe(403);
  expect(await stored()).toBe('mine');
  await save(url, 'next');
  await server.close();
  await start(new URL(url).port);
  expect(await stored()).toBe('next');
});
