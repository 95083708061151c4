import { once } from 'node:events';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname, networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { createAdaptorServer } from '@hono/node-server';
import { Hono } from 'hono';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { RELAYED_HEADER, type RelayRequest } from '../../common/protocol/relay.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { urlOf } from '../access/network.ts';
import { openEgress } from '../egress/egress.ts';
import { Refused } from '../http.ts';
import { openLog } from '../log/log.ts';
import { relayRoutes } from './routes.ts';

const log = openLog({ directory: join(tmpdir(), `relay-test-${process.pid}`), level: 'CRITICAL', keys: () => null });

/** The fake provider's reply to the next requests; each test sets its own. */
let answer: (request: IncomingMessage, reply: ServerResponse) => void;
let received: IncomingMessage[];
const provider = http.createServer((request, reply) => {
  received.push(request);
  answer(request, reply);
});
const app = new Hono().onError((error, c) =>
  error instanceof Refused ? c.json(error.body, error.status) : c.text(String(error), 500),
);
const server = createAdaptorServer({ fetch: app.fetch }) as http.Server;
const { routes, answering } = relayRoutes(
  log,
  openEgress(
    () => [(server.address() as AddressInfo).port],
    // Its proxy is off.
    async ({ hostname }) => (hostname === 'far.example' ? new URL('http://127.0.0.1:1') : null),
  ),
);

const address = (of: http.Server) => `127.0.0.1:${(of.address() as AddressInfo).port}`;
const port = () => (provider.address() as AddressInfo).port;

beforeAll(async () => {
  await once(provider.listen(0, '127.0.0.1'), 'listening');
  await once(server.listen(0), 'listening');
  app.get('/own', (c) => c.text('all keys'));
  app.route('/', routes);
});
beforeEach(() => {
  received = [];
});
afterAll(() => {
  for (const each of [provider, server]) {
    each.closeAllConnections();
    each.close();
  }
  log.close();
});

function relay(request: Partial<RelayRequest>, signal?: AbortSignal) {
  const asked = { url: `http://${address(provider)}/v1/chat`, method: 'POST', headers: {}, ...request };
  return fetch(`http://${address(server)}${ROUTES.relay}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', cookie: 'session=ours', 'accept-language': 'zh' },
    body: JSON.stringify(asked),
    signal: signal ?? null,
  });
}

test('streams each chunk as it arrives, for longer than the time-out', async () => {
  let stream!: ServerResponse;
  answer = (_, reply) => {
    stream = reply.writeHead(200, { 'content-type': 'text/event-stream', 'set-cookie': 'a=b' });
    stream.flushHeaders();
  };
  const reply = await relay({ timeoutMs: 2000 });
  expect(reply.headers.get('content-type')).toBe('text/event-stream');
  expect(reply.headers.get('set-cookie')).toBeNull();
  expect(reply.headers.has(RELAYED_HEADER)).toBe(true);

  const reader = reply.body!.getReader();
  // The next piece is written only after the one before has been read.
  for (let piece = 0; piece < 6; piece++) {
    stream.write(`data: ${piece}\n\n`);
    expect(new TextDecoder().decode((await reader.read()).value)).toBe(`data: ${piece}\n\n`);
    await wait(400);
  }
  stream.end();
  expect((await reader.read()).done).toBe(true);
});

test('a provider that sends no headers in time is reported as a time-out and disconnected', async () => {
  const closed = new Promise((resolve) => {
    answer = (_, reply) => reply.on('close', resolve);
  });
  const reply = await relay({ timeoutMs: 100 });
  expect(reply.status).toBe(504);
  expect(reply.headers.has(RELAYED_HEADER)).toBe(false);
  expect(await reply.json()).toMatchObject({ ok: false, code: 'REQUEST_TIMEOUT' });
  await closed;
});

test.for<[string, (reply: ServerResponse) => void]>([
  ['falls silent', () => {}],
  ['breaks off', (reply) => setTimeout(() => reply.destroy(), 50)],
])('a reply from a provider that %s half-way never looks complete', async ([, then]) => {
  answer = ({ url }, reply) => {
    reply.writeHead(200, url === '/sized' ? { 'content-length': '100' } : {}).write('half');
    then(reply);
  };
  const readings = ['/sized', '/'].map(async (path) => {
    // The time-out is long enough for the headers to arrive on a busy machine.
    const reply = await relay({ url: `http://${address(provider)}${path}`, timeoutMs: 2000 });
    await expect(reply.text(), path).rejects.toThrow();
  });
  await Promise.all(readings);
});

test('a page that leaves cancels the request, before and during the reply', async () => {
  for (const begin of [() => {}, (reply: ServerResponse) => reply.write('half')]) {
    const asked = Promise.withResolvers<ServerResponse>();
    answer = (_, reply) => {
      begin(reply);
      asked.resolve(reply);
    };
    const page = new AbortController();
    const reading = relay({}, page.signal).then((reply) => reply.text());
    const closed = once(await asked.promise, 'close');
    await wait(50);
    page.abort();
    await expect(reading).rejects.toThrow();
    await closed;
  }
});

test('a message counts as being answered as long as a page waits for the reply', async () => {
  const asked = Promise.withResolvers<void>();
  answer = () => asked.resolve();
  const page = new AbortController();
  const reply = relay({ answering: ['mine'] }, page.signal);
  await asked.promise;
  expect(answering()).toEqual(['mine']);
  page.abort();
  await expect(reply).rejects.toThrow();
  await expect.poll(answering).toEqual([]);
  answer = (_, response) => response.end();
  await (await relay({ answering: ['mine'] })).text();
  await expect.poll(answering).toEqual([]);
});

test('a message counts as being answered as long as a page says that she is at work on it', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const tell = async (page: string, ...messages: string[]) => {
    const response = await fetch(`http://${address(server)}/api/relay/at-work`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ page, answering: messages }),
    });
    return (await response.json()).elsewhere;
  };
  expect(await tell('one', 'a')).toEqual([]);
  expect(await tell('other', 'a', 'b')).toEqual(['a']);
  expect(answering()).toEqual(['a', 'b']);
  await tell('other');
  expect(answering()).toEqual(['a']);
  vi.advanceTimersByTime(3500);
  await tell('one', 'a');
  vi.advanceTimersByTime(6000);
  expect(answering()).toEqual(['a']);
  vi.advanceTimersByTime(2000);
  expect(answering()).toEqual([]);
  // Whoever was silent for so long may find that another page has taken over.
  expect(await tell('other', 'a')).toEqual([]);
  expect(await tell('one', 'a')).toEqual(['a']);
});

test('a page that reads slowly causes no time-out', async () => {
  const size = 32 * 1024 * 1024;
  answer = (_, reply) => reply.end(Buffer.alloc(size));
  const reply = await relay({ timeoutMs: 2000 });
  await wait(4000);
  expect((await reply.arrayBuffer()).byteLength).toBe(size);
});

test('only the given headers are sent, and the program’s name', async () => {
  answer = (request, reply) =>
    void text(request).then((body) => reply.writeHead(401, { 'www-authenticate': 'Basic' }).end(body));
  const reply = await relay({
    headers: { 'Content-Type': 'application/json', Authorization: 'Bearer k\n', Cookie: 'a=b', Host: 'else' },
    body: '{"你":1}',
  });
  expect(reply.status).toBe(401);
  expect(reply.headers.get('www-authenticate')).toBeNull();
  expect(await reply.text()).toBe('{"你":1}');
  expect(received[0]!.headers).toEqual({
    'content-type': 'application/json',
    authorization: 'Bearer k',
    'user-agent': expect.stringMatching(/^Ostrel\/\d/),
    host: address(provider),
    connection: 'keep-alive',
    'content-length': '9',
  });
});

const key = { authorization: 'Bearer secret' };
test.for<[string, Partial<RelayRequest>, to: string, followed: boolean]>([
  ['a key to another path of its server', { headers: key, body: 'x' }, 'http://127.0.0.1:PORT', true],
  ['a key to another host', { headers: key, body: 'x' }, 'http://localhost:PORT', false],
  ['a key to another port', { headers: key, body: 'x' }, 'http://127.0.0.1:1', false],
  ['a key in the query to another host', { method: 'GET', url: '?key=secret' }, 'http://localhost:PORT', false],
  ['a public page to another host', { method: 'GET', headers: { accept: 'text/html' } }, 'http://localhost:PORT', true],
  ['a public page to no web address', { method: 'GET' }, 'ftp://localhost:PORT', false],
])('redirect: %s', async ([, request, to, followed]) => {
  const target = to.replace('PORT', String(port()));
  answer = (asked, reply) => {
    if (asked.url === '/new') reply.end('arrived');
    else reply.writeHead(307, { location: `${target}/new` }).end();
  };
  const reply = await relay({ ...request, url: `http://${address(provider)}/old${request.url ?? ''}` });
  if (followed) {
    expect(await reply.text()).toBe('arrived');
    expect(received[1]).toMatchObject({ method: request.method ?? 'POST', headers: request.headers! });
  } else {
    expect(reply.status).toBe(502);
    expect(await reply.json()).toMatchObject({
      relayError: true,
      message: expect.stringContaining(target.split('//')[0]!),
    });
    expect(received).toHaveLength(1);
  }
});

test('the relay refuses requests to its own server, whatever the address looks like, also after a redirect', async () => {
  const { port: own } = server.address() as AddressInfo;
  const spellings = [
    'localhost',
    'LOCALHOST.',
    '127.0.0.1',
    '127.9.9.9',
    '2130706433',
    '0x7f.1',
    '0177.0.0.1',
    '0.0.0.0',
    '[::1]',
    '[::]',
    '[::ffff:127.0.0.1]',
  ];
  const network = Object.values(networkInterfaces()).flatMap((all = []) =>
    all.filter(({ scopeid }) => !scopeid).map((each) => urlOf(each.address, own)),
  );
  const addresses = [...[...spellings, hostname()].map((name) => `http://${name}:${own}`), ...network];
  const ask = async (url: string) => [url, (await relay({ url, method: 'GET' })).status];
  expect(await Promise.all(addresses.map((origin) => ask(`${origin}/own`)))).toEqual(
    addresses.map((origin) => [`${origin}/own`, 502]),
  );
  answer = (_, reply) => reply.writeHead(302, { location: `http://127.0.0.1:${own}/own` }).end();
  expect(await (await relay({ method: 'GET' })).json()).toMatchObject({
    relayError: true,
    message: expect.stringContaining('本程序'),
  });
});

test('a reply in another protocol is an error', async () => {
  answer = (_, reply) =>
    reply.socket!.end('HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: x\r\n\r\n');
  expect(await (await relay({})).json()).toMatchObject({ relayError: true });
});

test('endless redirects end', async () => {
  answer = (_, reply) => reply.writeHead(302, { location: '/again' }).end();
  expect(await (await relay({})).json()).toMatchObject({ relayError: true });
  expect(received).toHaveLength(6);
});

test.for<[string, Partial<RelayRequest>, object]>([
  [
    'nobody listens',
    { url: 'http://127.0.0.1:1/v1?key=secret' },
    { relayError: true, message: expect.stringContaining('127.0.0.1:1') },
  ],
  [
    'the user’s proxy is off',
    { url: 'https://far.example' },
    { relayError: true, isHere: true, message: expect.stringMatching(/^代理 127\.0\.0\.1:1 /) },
  ],
  ['not a web address', { url: 'file:///etc/passwd' }, { code: 'APP_BAD_URL' }],
  ['a login that can’t be read', { url: 'http://me:secret%@127.0.0.1' }, { relayError: true }],
  ['a key with foreign letters', { headers: { authorization: 'Bearer 密secret' } }, { code: 'BAD_HEADER' }],
])('says what is wrong: %s', async ([, request, expected]) => {
  const reply = await relay(request);
  const body = await reply.text();
  expect(JSON.parse(body)).toMatchObject({ ok: false, ...expected });
  expect(body + JSON.stringify(log.tail({}))).not.toContain('secret');
});
