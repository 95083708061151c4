import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { type RequestOptions, request } from 'node:https';
import { type AddressInfo, connect, createServer } from 'node:net';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { LogTailReply } from '../../common/protocol/log.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { ServerInfo } from '../../common/protocol/server.ts';
import { type RunningServer, startServer } from '../app.ts';
import { type Config, readConfig } from '../config.ts';

const ADDRESS = Object.values(networkInterfaces())
  .flat()
  .find((own) => own?.family === 'IPv4' && !own.internal)?.address;

const JSON_BODY = { 'content-type': 'application/json' };

let dataDir: string;
let server: RunningServer | undefined;
beforeEach(async () => void (dataDir = await mkdtemp(join(tmpdir(), 'ostrel-listener-'))));
afterEach(async () => {
  await server?.close();
  server = undefined;
  await rm(dataDir, { recursive: true });
});

async function start(config: Partial<Config> = {}) {
  server = await startServer({
    ...readConfig({ OSTREL_DATA_DIR: dataDir, OSTREL_LOG_LEVEL: 'CRITICAL', OSTREL_PORT: '0' }),
    ...config,
  });
  return { server, httpsPort: ((await (await fetch(server.url + ROUTES.serverInfo)).json()) as ServerInfo).httpsPort };
}

/** Asks like a browser that trusts the certificate: any other, or a wrong address, is an error. */
async function ask(port: number, path: string, { body, ...options }: RequestOptions & { body?: object } = {}) {
  const ca = await readFile(join(dataDir, 'https.pem'));
  const headers = { 'content-type': 'application/json', origin: `https://${options.host ?? '127.0.0.1'}:${port}` };
  const asked = request({ host: '127.0.0.1', port, path, ca, headers, agent: false, ...options });
  const [reply] = await once(asked.end(body && JSON.stringify(body)), 'response');
  return { status: reply.statusCode, ...((await json(reply)) as object) };
}

test('the page’s requests work over HTTPS, and port and certificate outlast a restart', async () => {
  // Below the ports that systems give out: another test would get one of those while this server is down.
  const httpsPort = 20_000 + (process.pid % 10_000);
  expect((await start({ httpsPort })).httpsPort).toBe(httpsPort);
  const write = { method: 'POST', body: { data: { talk: '你好' } } };
  expect(await ask(httpsPort, ROUTES.store, write)).toMatchObject({ status: 200, ok: true });

  await server!.close();
  const certificate = await readFile(join(dataDir, 'https.pem'), 'utf8');
  expect((await start({ httpsPort })).httpsPort).toBe(httpsPort);
  expect(await readFile(join(dataDir, 'https.pem'), 'utf8')).toBe(certificate);
  expect(await ask(httpsPort, ROUTES.store)).toMatchObject({ data: { talk: '你好' } });
});

test('an address typed without https:// leads there', async () => {
  const { httpsPort } = await start();
  const reply = await fetch(`http://127.0.0.1:${httpsPort}/`, { redirect: 'manual' });
  expect([reply.status, reply.headers.get('location')]).toEqual([302, `https://127.0.0.1:${httpsPort}/`]);
});

test('a model service can’t be the HTTPS side of the server itself', async () => {
  const { httpsPort } = await start();
  const body = { url: `https://127.0.0.1:${httpsPort}${ROUTES.store}`, method: 'GET' };
  expect(await ask(httpsPort, ROUTES.relay, { method: 'POST', body })).toMatchObject({
    relayError: true,
    message: expect.stringContaining('本程序'),
  });
});

test.for<[string, RegExp, () => Promise<Partial<Config>>]>([
  [
    'its port is taken',
    /端口 \d+ 已被别的程序占用.*OSTREL_HTTPS_PORT/,
    async () => {
      const other = createServer();
      await once(other.listen(0, '127.0.0.1').unref(), 'listening');
      return { httpsPort: (other.address() as AddressInfo).port };
    },
  ],
  [
    'the certificate can’t be stored',
    /证书存不进 .*https\.pem/,
    async () => {
      await mkdir(join(dataDir, 'https.pem', 'x'), { recursive: true });
      return {};
    },
  ],
])('without HTTPS when %s, and says why', async ([, reason, prepare]) => {
  const { httpsPort, server: started } = await start(await prepare());
  expect(httpsPort).toBe(0);
  const log = (await (await fetch(started.url + ROUTES.logTail)).json()) as LogTailReply;
  expect(log.entries.find(({ level }) => level === 'WARN')?.message).toMatch(reason);
});

test.skipIf(!ADDRESS)('a first password opens both ports to the network, also when it was set over HTTPS', async () => {
  const { httpsPort, server: started } = await start();
  const viaNetwork = () => ask(httpsPort, ROUTES.serverInfo, { host: ADDRESS! }).catch((error) => error.code);
  expect(await viaNetwork()).toBe('ECONNREFUSED');
  const change = { method: 'POST', body: { next: 'moonlight 7' } };
  expect(await ask(httpsPort, ROUTES.changePassword, change)).toMatchObject({ status: 200, ok: true });
  await expect.poll(viaNetwork).toMatchObject({ ok: true, httpsPort });
  const plain = started.url.replace('127.0.0.1', ADDRESS!);
  expect(await (await fetch(plain + ROUTES.serverInfo)).json()).toMatchObject({ httpsPort });
});

test.skipIf(!ADDRESS)(
  'a new password doesn’t cost this computer its page when another program has the port',
  async () => {
    const { server: started } = await start();
    const other = createServer();
    await once(other.listen(Number(new URL(started.url).port), ADDRESS).unref(), 'listening');
    const change = { method: 'POST', headers: JSON_BODY, body: JSON.stringify({ next: 'moonlight 7' }) };
    // No address is promised that wouldn't open.
    expect(await (await fetch(started.url + ROUTES.changePassword, change)).json()).toEqual({
      ok: true,
      addresses: [],
    });
    expect((await fetch(started.url + ROUTES.serverInfo)).status).toBe(200);
  },
);

test.skipIf(!ADDRESS)('a new password ends what other devices do, and nothing on this computer', async () => {
  const { httpsPort, server: started } = await start({ workspace: tmpdir() });
  const settings = JSON.stringify({ agentAccess: 'auto' });
  await ask(httpsPort, ROUTES.store, { method: 'POST', body: { data: { ostrel_open_settings: settings } } });
  const ca = await readFile(join(dataDir, 'https.pem'));
  const open = new Set<string>();
  /** Reads the live stream for as long as it lasts. */
  async function follow(name: string, options: RequestOptions) {
    const [reply] = await once(
      request({ port: httpsPort, path: ROUTES.storeStream, ca, ...options }).end(),
      'response',
    );
    if (reply.statusCode === 200) open.add(name);
    reply.on('error', () => {}).on('close', () => open.delete(name));
    reply.resume();
  }
  const change = async (next: string, headers = {}) => {
    const body = JSON.stringify({ next });
    const url = started.url + ROUTES.changePassword;
    const reply = await fetch(url, { method: 'POST', headers: { ...JSON_BODY, ...headers }, body });
    expect(await reply.json()).toMatchObject({ ok: true, addresses: [expect.stringContaining(ADDRESS!)] });
    return { cookie: reply.headers.get('set-cookie')!.split(';')[0]! };
  };
  const command = fetch(started.url + ROUTES.agentCommand, {
    method: 'POST',
    headers: JSON_BODY,
    body: JSON.stringify({ access: 'auto', command: 'sleep 1; echo done' }),
  }).then((reply) => reply.json());
  await follow('computer', { host: '127.0.0.1' });

  const headers = await change('moonlight 7');
  // A connection from the network's address to a local one counts as another device's.
  await follow('tablet', { host: '127.0.0.1', localAddress: ADDRESS, headers });
  await follow('forward', { host: '127.0.0.1', headers: { ...headers, host: '203.0.113.7:8080' } });
  expect([...open]).toEqual(['computer', 'tablet', 'forward']);
  await change('sunlight 8', headers);
  await expect.poll(() => [...open]).toEqual(['computer']);
  expect(await command).toEqual({ ok: true, text: 'done\n' });
  expect([...open]).toEqual(['computer']);
});

test('closing doesn’t wait for a client that never begins its TLS handshake', async () => {
  const { httpsPort, server: started } = await start();
  const silent = connect(httpsPort, '127.0.0.1');
  await once(silent, 'connect');
  // The server has accepted the first connection when it answers on a later one.
  await ask(httpsPort, ROUTES.serverInfo);
  server = undefined;
  await Promise.all([once(silent, 'close'), started.close()]);
});

test('servers on neighbouring and round ports don’t collide', () => {
  const ports = [80, 3000, 3999, 4000, 4001, 5000, 8000, 8080, 8081, 9000, 65535];
  const all = ports.flatMap((port) => [port, readConfig({ OSTREL_PORT: String(port) }).httpsPort]);
  expect(new Set(all).size).toBe(2 * ports.length);
  expect(Math.max(...all)).toBe(65535);
});
