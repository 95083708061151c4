import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import http, { type RequestListener } from 'node:http';
import https from 'node:https';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openCertificate } from '../access/certificate.ts';
import { openEgress } from './egress.ts';
import { reasonHere } from './reasons.ts';

const folder = mkdtempSync(join(tmpdir(), 'ostrel-egress-'));
const servers: Server[] = [];
async function start<S extends Server>(server: S): Promise<S> {
  servers.push(server);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return server;
}
const portOf = (server: Server) => (server.address() as AddressInfo).port;

/** The hosts that the proxies were asked for. */
let asked: string[] = [];
let web: { 'http:': Server; 'https:': Server };
let proxies: Record<string, string>;

beforeAll(async () => {
  const pem = await openCertificate(folder, ['127.0.0.1']);
  // A company's certificate, which the computer trusts.
  vi.stubEnv('SSL_CERT_FILE', join(folder, 'https.pem'));
  const answer: RequestListener = (request, reply) =>
    void text(request).then((body) => reply.end(`${request.url} ${body}`));
  web = {
    'http:': await start(http.createServer(answer)),
    'https:': await start(https.createServer({ key: pem, cert: pem }, answer)),
  };
  const lead = (client: Socket, host: string, port: number) => {
    asked.push(host);
    const target = connect(portOf(web[port === 443 ? 'https:' : 'http:']), '127.0.0.1');
    target.pipe(client).pipe(target);
  };
  const http1 = (server: http.Server) =>
    server
      .on('request', (request, reply) => {
        const { host, pathname } = new URL(request.url!);
        asked.push(host);
        http.get({ port: portOf(web['http:']), path: pathname }, (found) => found.pipe(reply));
      })
      .on('connect', (request, client: Socket) => {
        if (request.headers['proxy-authorization'] !== `Basic ${Buffer.from('me:密').toString('base64')}`)
          return client.end('HTTP/1.1 407 No\r\n\r\n');
        client.write('HTTP/1.1 200 OK\r\n\r\n');
        lead(client, request.url!.split(':')[0]!, 443);
      });
  const socks = createServer(async (client) => {
    const next = async () => ((await once(client, 'data')) as [Buffer])[0];
    await next();
    client.write(Buffer.from([5, 2]));
    const isKnown = (await next()).toString().includes('me');
    client.write(Buffer.from([1, isKnown ? 0 : 1]));
    if (!isKnown) return client.end();
    const request = await next();
    // In pieces, and with a name as its own address.
    client.write(Buffer.from([5, 0]));
    setTimeout(() => {
      client.write(Buffer.from([0, 3, 1, 65, 0, 0]));
      lead(client, request.subarray(5, -2).toString(), request.readUInt16BE(request.length - 2));
    }, 50);
  });
  proxies = {
    http: `http://me:%E5%AF%86@127.0.0.1:${portOf(await start(http1(http.createServer())))}`,
    https: `https://me:%E5%AF%86@127.0.0.1:${portOf(await start(http1(https.createServer({ key: pem, cert: pem }))))}`,
    socks: `socks5://me:%E5%AF%86@127.0.0.1:${portOf(await start(socks))}`,
  };
});
afterAll(() => {
  vi.unstubAllEnvs();
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true });
});

const through = (proxy: string) =>
  openEgress(
    () => [],
    async () => new URL(proxy),
  );

it.each(['http', 'https', 'socks'])('leads through a proxy: %s', async (kind) => {
  asked = [];
  const { fetch } = through(proxies[kind]!);
  const options = { method: 'POST', body: '你好' };
  expect(await (await fetch('http://shop.invalid/a')).text()).toBe('/a ');
  // At once, as a company's certificate is refused at first.
  for (const reply of await Promise.all([1, 2].map(() => fetch('https://localhost/b', options))))
    expect(await reply.text()).toBe('/b 你好');
  expect(new Set(asked)).toEqual(new Set(['shop.invalid', 'localhost']));
});

it('follows redirects, but takes no key along to another host', async () => {
  const show: RequestListener = ({ url, headers }, reply) =>
    reply.end(`${url} ${headers.authorization} ${headers['x-api-key']}`);
  const other = await start(http.createServer(show));
  const moved = await start(
    http.createServer((request, reply) => {
      const target = { '/near': '/here', '/far': `http://127.0.0.1:${portOf(other)}/there` }[request.url!];
      if (target) reply.writeHead(302, { location: target }).end();
      else show(request, reply);
    }),
  );
  const { fetch } = openEgress(() => []);
  const headers = { authorization: 'key', 'X-Api-Key': 'key' };
  const ask = async (path: string) => (await fetch(`http://127.0.0.1:${portOf(moved)}${path}`, { headers })).text();
  expect([await ask('/near'), await ask('/far')]).toEqual(['/here key key', '/there undefined undefined']);
});

it('gives up at once while a proxy is silent', { timeout: 10_000 }, async () => {
  const silent = await start(createServer());
  const given = new AbortController();
  const asked = through(`http://127.0.0.1:${portOf(silent)}`).fetch('https://shop.invalid', { signal: given.signal });
  const [client] = (await once(silent, 'connection')) as [Socket];
  given.abort();
  await expect(asked).rejects.toBe(given.signal.reason);
  client.destroy();
});

it.each(['http', 'https', 'socks'])('keeps this server closed, also through a proxy: %s', async (kind) => {
  asked = [];
  const port = portOf(web['http:']);
  const { ask } = openEgress(
    () => [port],
    async ({ hostname }) => (hostname === '127.0.0.1' ? null : new URL(proxies[kind]!)),
  );
  for (const host of ['127.0.0.1', 'localhost', '0.0.0.0', '[::]'])
    await expect(ask(new URL(`http://${host}:${port}`), {}), host).rejects.toMatchObject({ code: 'OWN_SERVER' });
  expect(asked).toEqual([]);
});

it('reads what a service compresses unasked', async () => {
  const service = await start(
    http.createServer((_, reply) => reply.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync('你好'))),
  );
  const { fetch } = openEgress(() => []);
  expect(await (await fetch(`http://127.0.0.1:${portOf(service)}`)).text()).toBe('你好');
});

it('says when the proxy is the reason, without its password', async () => {
  const closed = await start(createServer());
  const { port } = closed.address() as AddressInfo;
  await new Promise((done) => closed.close(done));
  const hasty = await start(
    createServer((client) => client.once('data', () => client.end('HTTP/1.1 200 Connection established\r\n\r\n'))),
  );
  for (const [proxy, reason] of [
    [`http://me:secret@127.0.0.1:${port}`, `代理 127.0.0.1:${port} 连不上`],
    [`socks5://me:secret@127.0.0.1:${port}`, `代理 127.0.0.1:${port} 连不上`],
    [`http://127.0.0.1:${portOf(hasty)}`, '没有接通对方'],
    [proxies.http!.replace('me', '100%'), '要求用户名和密码'],
    [proxies.socks!.replace('me', 'you'), '要求用户名和密码'],
  ] as const) {
    const failure = await through(proxy)
      .ask(new URL('https://shop.invalid'), {})
      .catch((error) => reasonHere(error, new URL('https://shop.invalid')));
    expect(failure).toContain(reason);
    expect(failure).not.toContain('secret');
  }
});
