/*
 * Sends requests through `guard` to an app that answers "in" on every path, so 200 means let in
 * and 403 kept out. No network is involved: `call` supplies the headers and the socket's
 * addresses, which are what the guard compares. The two tables hold callers on either side of the
 * line, and the last test covers the page itself.
 */
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { guard } from './guard.ts';

const app = new Hono().use(guard()).all('*', (c) => c.text('in'));

const LOOPBACK = { remoteAddress: '127.0.0.1', localAddress: '127.0.0.1' };
const OWN = { host: '127.0.0.1:3999', origin: 'http://127.0.0.1:3999', 'sec-fetch-site': 'same-origin' };

/**
 * The third argument becomes `c.env`, where the guard looks for the socket. A given socket
 * replaces `LOOPBACK` as a whole, so an address left out is undefined.
 */
function call(path: string, headers: Record<string, string>, socket: object = LOOPBACK) {
  return app.request(path, { headers }, { incoming: { socket: { localPort: 3999, ...socket } } });
}

test.for<[string, Record<string, string>, object?]>([
  ['our page', OWN],
  ['a program without a browser', { host: 'localhost:3999' }],
  ['over IPv6', { host: '[::1]:3999' }, { remoteAddress: '::1', localAddress: '::1' }],
  ['IPv4 on an IPv6 socket', OWN, { remoteAddress: '::ffff:127.0.0.1', localAddress: '::ffff:127.0.0.1' }],
  ['this computer by its address in the network', { host: '192.168.1.5:3999' }, { remoteAddress: '192.168.1.5', localAddress: '192.168.1.5' }],
])('lets in: %s', async ([, headers, socket]) => {
  expect((await call('/api/store', headers, socket)).status).toBe(200);
});

// "localhost.evil.example" begins with localhost, but the name has to end with it. Browsers send
// the origin "null" for a page from a file.
test.for<[string, Record<string, string>, object?]>([
  ['another device', { host: '192.168.1.5:3999' }, { remoteAddress: '192.168.1.9', localAddress: '192.168.1.5' }],
  ['another device on an IPv6 socket', OWN, { remoteAddress: '::ffff:192.168.1.9', localAddress: '::ffff:192.168.1.5' }],
  ['a caller whose connection is gone', OWN, { remoteAddress: undefined, localAddress: undefined }],
  ['a name pointed at this computer', { host: 'evil.example:3999', origin: 'http://evil.example:3999' }],
  ['a name that only looks local', { host: 'localhost.evil.example' }],
  ['another page', { ...OWN, origin: 'https://evil.example' }],
  ['another port of this computer', { ...OWN, origin: 'http://127.0.0.1:8080' }],
  ['a page from a file', { ...OWN, origin: 'null' }],
  ['an image of another page', { host: OWN.host, 'sec-fetch-site': 'cross-site' }],
])('keeps out: %s', async ([, headers, socket]) => {
  const reply = await call('/api/store', headers, socket);
  expect(reply.status).toBe(403);
  expect(await reply.json()).toMatchObject({ ok: false, code: expect.any(String), message: expect.any(String) });
});

test('a link on another page may open ours, but another device gets a sentence', async () => {
  // A GET outside /api/ skips the check for foreign pages, or links from elsewhere would fail.
  expect((await call('/', { host: OWN.host, 'sec-fetch-site': 'cross-site' })).status).toBe(200);
  const reply = await call('/', OWN, { remoteAddress: '192.168.1.9' });
  expect(reply.status).toBe(403);
  expect(reply.headers.get('content-type')).toMatch(/^text\/plain; charset=utf-8/i);
});
