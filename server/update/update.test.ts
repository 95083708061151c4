/*
 * Runs the update route against a local HTTP server that plays the code host. Each test puts its
 * reply into `answer` and calls `check`, which builds a fresh app around the route and returns the
 * parsed JSON, whether a release or a failure. The egress and the host are shared by all tests.
 */
import http, { type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Hono } from 'hono';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ROUTES } from '../../common/protocol/routes.ts';
import { type AppUpdateReply, NO_RELEASE_PAGE } from '../../common/protocol/server.ts';
import { openEgress } from '../egress/egress.ts';
import type { Refused } from '../http.ts';
import { updateRoutes } from './routes.ts';

const egress = openEgress(() => []);
let answer: (reply: ServerResponse) => unknown;
/**
 * Looks up `answer` at each request, so a test can swap it while the host keeps running.
 */
const host = http.createServer((_, reply) => void answer(reply));
beforeAll(() => new Promise<void>((listening) => host.listen(0, '127.0.0.1', listening)));
afterAll(() => {
  // The silent host's reply is never ended, and `close` alone would wait for its connection.
  host.closeAllConnections();
  host.close();
});

async function check(releaseUrl = `http://127.0.0.1:${(host.address() as AddressInfo).port}/latest`) {
  // Turns a thrown `Refused` into its JSON body and status. Hono's own answer would be plain text,
  // which `json()` can't parse.
  const app = new Hono().onError((error, c) => c.json((error as Refused).body, (error as Refused).status));
  app.route('/', updateRoutes({ releaseUrl, edition: 'web' }, egress));
  return (await (await app.request(ROUTES.appUpdate)).json()) as AppUpdateReply;
}

test('nobody is asked unless there is a release page', async () => {
  const asked = vi.spyOn(egress, 'fetch');
  expect(await check('')).toMatchObject({ ok: false, code: 'NO_RELEASE_PAGE', message: NO_RELEASE_PAGE });
  expect(asked).not.toHaveBeenCalled();
});

test('the newest release, whatever is missing in it', async () => {
  // The name falls back to the tag, the address 7 becomes '' as it isn't text, and the asset `x`
  // is dropped as it isn't a record.
  answer = (reply) =>
    reply.end(
      JSON.stringify({ tag_name: 'v3', body: null, assets: [{ name: 'a.apk', browser_download_url: 7 }, 'x'] }),
    );
  expect(await check()).toMatchObject({
    ok: true,
    edition: 'web',
    viaBypass: false,
    release: { tag: 'v3', name: 'v3', notes: '', url: '', assets: [{ name: 'a.apk', browser_download_url: '' }] },
  });
});

test('the page gets no more notes and packages than it can show', async () => {
  const release = { tag_name: 'v3', body: '#'.repeat(1e6), assets: Array(5000).fill({ name: 'a.apk' }) };
  answer = (reply) => reply.end(JSON.stringify(release));
  const { notes, assets } = (await check()).release!;
  expect([notes.length, assets.length]).toEqual([125_000, 1000]);
});

const sends =
  (status: number, body = '{}') =>
  (reply: ServerResponse) =>
    reply.writeHead(status).end(body);

// The blank body of 9 MiB exceeds the limit of 8 MiB, so reading stops before anything is parsed.
// Destroying the reply breaks the connection without a status.
test.each<[string, typeof answer]>([
  ['这个仓库还没有发布 Release', sends(404)],
  ['GitHub 接口限流（未登录每小时 60 次），稍后再试', sends(403)],
  ['GitHub 返回 HTTP 500', sends(500)],
  ['GitHub 返回的内容看不懂', sends(200, '<html>')],
  ['GitHub 返回的内容看不懂', sends(200, ' '.repeat(9 * 1024 * 1024))],
  ['网络请求失败（检查网络或代理是否可以访问 GitHub）', (reply) => reply.destroy()],
])('a failure in words for the user: %s', async (message, reply) => {
  answer = reply;
  expect(await check()).toEqual({ ok: false, code: 'NO_RELEASE', message });
});

test('a host that falls silent is given up', async () => {
  // The status arrives but the body never ends, so the time runs out while the body is being read.
  answer = (reply) => reply.write('{');
  // The next call of `timeout`, which is the route's, gets a signal of 200 ms instead of its ten
  // seconds.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(AbortSignal.timeout(200));
  expect(await check()).toMatchObject({ message: '连接 GitHub 超时（网络不稳定或需要代理）' });
});
