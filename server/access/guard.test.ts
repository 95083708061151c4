import { Hono } from 'hono';
import { expect, test, vi } from 'vitest';
import { guard } from './guard.ts';

vi.mock('./accounts.ts', () => ({
  openAccounts:
    () =>
    async ({ isNeighbours = false }) =>
      isNeighbours,
}));

const password = { hasPassword: () => true, admits: (token?: string) => token === 'known' };
const noPassword = { hasPassword: () => false, admits: () => false };

const LOOPBACK = { remoteAddress: '127.0.0.1', localAddress: '127.0.0.1' };
const OVER_HTTPS = { ...LOOPBACK, encrypted: true };
const OWN = { host: '127.0.0.1:3999', origin: 'http://127.0.0.1:3999', 'sec-fetch-site': 'same-origin' };

/** What Node tells of the request: its HTTP version, and all else of its socket. */
type Incoming = Record<string, unknown>;

function call(
  path: string,
  headers: Record<string, string>,
  { httpVersion = '1.1', ...socket }: Incoming = LOOPBACK,
  access = noPassword,
  method = 'GET',
) {
  const app = new Hono().use(guard(access)).all('*', (c) => c.text('in'));
  return app.request(path, { headers, method }, { incoming: { httpVersion, socket: { localPort: 3999, ...socket } } });
}

test.for<[string, Record<string, string>, Incoming?]>([
  ['our page', OWN],
  ['our page over HTTPS', { ...OWN, origin: 'https://127.0.0.1:3999' }, OVER_HTTPS],
  ['a program without a browser', { host: 'localhost:3999' }],
  ['over IPv6', { host: '[::1]:3999' }, { remoteAddress: '::1', localAddress: '::1' }],
  ['IPv4 on an IPv6 socket', OWN, { remoteAddress: '::ffff:127.0.0.1', localAddress: '::ffff:127.0.0.1' }],
  [
    'this computer by its address in the network',
    { host: '192.168.1.5:3999' },
    { remoteAddress: '192.168.1.5', localAddress: '192.168.1.5' },
  ],
])('lets in: %s', async ([, headers, socket]) => {
  expect((await call('/api/store', headers, socket)).status).toBe(200);
});

test.for<[string, Record<string, string>, Incoming?]>([
  ['another device', { host: '192.168.1.5:3999' }, { remoteAddress: '192.168.1.9', localAddress: '192.168.1.5' }],
  [
    'another device on an IPv6 socket',
    OWN,
    { remoteAddress: '::ffff:192.168.1.9', localAddress: '::ffff:192.168.1.5' },
  ],
  ['another account of this computer', OWN, { ...LOOPBACK, isNeighbours: true }],
  ['a port forward, whose browser names its own address', { host: '203.0.113.7:8080' }],
  ['a port forward from an address of this computer', { host: '192.168.1.5:8080' }],
  ['a page that a proxy shows at another address', { host: OWN.host, referer: 'http://203.0.113.7:8080/' }],
  ['a proxy that names this computer, as nginx does', { host: OWN.host }, { ...LOOPBACK, httpVersion: '1.0' }],
  ['a proxy that says whom it serves', { ...OWN, 'x-forwarded-for': '203.0.113.9' }],
  ['a client that has disconnected', OWN, { remoteAddress: undefined, localAddress: undefined }],
  ['DNS rebinding', { host: 'evil.example:3999', origin: 'http://evil.example:3999' }],
  ['a name that only looks local', { host: 'localhost.evil.example' }],
  ['another website', { ...OWN, origin: 'https://evil.example' }],
  ['another port of this computer', { ...OWN, origin: 'http://127.0.0.1:8080' }],
  ['a plain page that asks over HTTPS', OWN, OVER_HTTPS],
  ['a page over HTTPS that asks without', { ...OWN, origin: 'https://127.0.0.1:3999' }],
  ['a page from a file', { ...OWN, origin: 'null' }],
  ['an image request from another website', { host: OWN.host, 'sec-fetch-site': 'cross-site' }],
])('keeps out: %s', async ([, headers, socket]) => {
  const reply = await call('/api/store', headers, socket);
  expect(reply.status).toBe(403);
  expect(await reply.json()).toMatchObject({ ok: false, code: expect.any(String), message: expect.any(String) });
});

test('links from other websites open the page, frames can’t, and other devices get an explanation', async () => {
  const opened = await call('/', { host: OWN.host, 'sec-fetch-site': 'cross-site' });
  expect([opened.status, opened.headers.get('content-security-policy')]).toEqual([200, "frame-ancestors 'self'"]);
  const reply = await call('/', OWN, { remoteAddress: '192.168.1.9' });
  expect(reply.status).toBe(403);
  expect(reply.headers.get('content-type')).toMatch(/^text\/plain; charset=utf-8/i);
  expect(await reply.text()).toContain('访问密码');
});

test('who comes by a domain name reads how to get in from where they are', async () => {
  const host = 'her.example:8080';
  expect(await (await call('/', { host })).text()).toMatch(/http:\/\/localhost:3999；.*IP 地址/);
  const inNetwork = { remoteAddress: '192.168.1.9', localAddress: '192.168.1.5' };
  expect(await (await call('/', { host }, inNetwork)).text()).toMatch(/http:\/\/192\.168\.1\.5:3999$/);
});

const TABLET = { remoteAddress: '192.168.1.9', localAddress: '192.168.1.5' };
const OWN_THERE = { host: '192.168.1.5:3999', origin: 'http://192.168.1.5:3999' };
const LOGGED_IN = { cookie: 'ostrel_session=known' };

test.for<[string, string, string, Record<string, string>, Incoming, number]>([
  ['a device that has logged in', 'POST', '/api/store', { ...OWN_THERE, ...LOGGED_IN }, TABLET, 200],
  ['another device', 'POST', '/api/store', OWN_THERE, TABLET, 401],
  ['a device with an expired session', 'GET', '/', { ...OWN_THERE, cookie: 'ostrel_session=old' }, TABLET, 401],
  [
    'this computer, whose login over HTTPS has expired',
    'GET',
    '/api/store',
    { ...OWN, cookie: '__Host-ostrel_session=old; ostrel_session=known' },
    LOOPBACK,
    200,
  ],
  ['this computer without a session', 'GET', '/api/store', OWN, LOOPBACK, 401],
  ['the login page', 'GET', '/login', OWN_THERE, TABLET, 200],
  ['the server’s name', 'GET', '/api/server-info', OWN_THERE, TABLET, 200],
  [
    'another website with the user’s session',
    'GET',
    '/api/store',
    { ...OWN_THERE, ...LOGGED_IN, origin: 'http://evil.example' },
    TABLET,
    403,
  ],
  [
    'another website that guesses passwords',
    'POST',
    '/login',
    { ...OWN, origin: 'http://evil.example' },
    LOOPBACK,
    403,
  ],
  ['a foreign name, even with a login', 'GET', '/', { host: 'evil.example', ...LOGGED_IN }, TABLET, 403],
])('with a password: %s', async ([, method, path, headers, socket, status]) => {
  const reply = await call(path, headers, socket, password, method);
  expect(reply.status).toBe(status);
  if (status !== 401) return;
  if (path === '/') expect(await reply.text()).toContain('url=/login');
  else expect(await reply.json()).toMatchObject({ ok: false, code: 'LOCAL_SERVER_UNAUTHORIZED', needLogin: true });
});
