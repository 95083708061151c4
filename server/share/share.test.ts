/*
 * Runs real servers on one machine and lets one pull a backup from a share of the other over the
 * network address. `startSource` gives a server with a password and a way to open shares there,
 * `pull` sends the request that a target's page would send, and `strangers` stand in for programs
 * that aren't shares. Whatever is started goes into `running`, which is emptied after each test
 * together with its temporary folder. Where a test is about waiting, it stops the clock before the
 * timer in question is set.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createServer as createPlainServer, type RequestListener } from 'node:http';
import { createServer as createSecureServer, request } from 'node:https';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BACKUP_NAME_HEADER, type OpenShareReply, SECRETS_HEADER } from '../../common/protocol/backup.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { openAccess } from '../access/access.ts';
import { openCertificate } from '../access/certificate.ts';
import { type RunningServer, startServer } from '../app.ts';
import { readConfig } from '../config.ts';
import { fetchBackup } from './fetch.ts';
import { openShare } from './share.ts';

const PASSWORD = 'moonlight 7';
/**
 * Pulls go through an address that other devices could use, so these tests need a machine with an
 * external IPv4 address.
 */
const ADDRESS = Object.values(networkInterfaces())
  .flat()
  .find((own) => own?.family === 'IPv4' && !own.internal)?.address as string;

let folder: string;
const running: { close(): unknown }[] = [];
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'ostrel-share-'))));
afterEach(async () => {
  // Real timers come back first, so that closing doesn't depend on a stopped clock.
  vi.useRealTimers();
  // `splice(0)` takes everything out of the list, so the next test doesn't close these again. The
  // folder is deleted only afterwards, when the servers have let go of their files.
  await Promise.all(running.splice(0).map((each) => each.close()));
  await rm(folder, { recursive: true });
});

/**
 * Each name gets its own data folder, and port 0 lets the system choose a free port, so several
 * servers can run side by side.
 */
async function start(name: string): Promise<RunningServer> {
  const server = await startServer(
    readConfig({
      OSTREL_DATA_DIR: join(folder, name),
      OSTREL_WORKSPACE: join(folder, `${name}-workspace`),
      OSTREL_LOG_LEVEL: 'CRITICAL',
      OSTREL_PORT: '0',
      OSTREL_HOST: '127.0.0.1',
    }),
  );
  running.push(server);
  return server;
}

const post = (server: RunningServer, path: string, body: object, headers = {}) =>
  fetch(server.url + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });

/** A server with a password, and what opens a share there. */
async function startSource() {
  const dataDir = join(folder, 'source');
  await mkdir(dataDir);
  // The password is set in the data folder before the server starts on it. The value that
  // `changePassword` returns serves as the session cookie, so no login is needed.
  const cookie = `ostrel_session=${await openAccess(dataDir).changePassword(PASSWORD)}`;
  const server = await start('source');
  const open = async (headers = {}) => {
    const opened = await post(server, ROUTES.openShare, {}, { cookie, ...headers });
    return ((await opened.json()) as OpenShareReply).share!;
  };
  return { server, cookie, open };
}

const pull = (server: RunningServer, port: number, password = PASSWORD) =>
  post(server, ROUTES.pullShare, { sourceUrl: `${ADDRESS}:${port}`, password });
const messageOf = async (reply: Response) => ((await reply.json()) as { message: string }).message;

/** Stops the timers of the code, but not those of sockets. */
const stopTime = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });

test('a share carries everything to another device, with the phone’s keys, and a new one replaces it', async () => {
  const { server, cookie, open } = await startSource();
  await post(server, ROUTES.store, { data: { talk: '你好' } }, { cookie });
  const target = await start('target');
  const first = await open({ [SECRETS_HEADER]: JSON.stringify({ visionApiKey: 'sk-phone' }) });
  expect(first.addresses).toContainEqual(expect.objectContaining({ ip: ADDRESS }));
  // The space after the password must not matter.
  const backup = await pull(target, first.port, `${PASSWORD} `);
  // The target has no password, so importing and reading its store work without a cookie.
  await fetch(`${target.url}${ROUTES.dataImport}?mode=merge`, {
    method: 'POST',
    headers: { 'content-type': 'application/octet-stream' },
    body: await backup.arrayBuffer(),
  });
  const stored = await (await fetch(target.url + ROUTES.store)).text();
  expect([stored.includes('你好'), stored.includes('sk-phone')]).toEqual([true, true]);

  const second = await open();
  expect(await messageOf(await pull(target, first.port))).toContain('共享还没开启');
  // This share was opened without the header with the keys, so its backup must not have the file
  // for them. A zip keeps file names uncompressed, which is why a search through the raw bytes
  // finds them.
  expect(Buffer.from(await (await pull(target, second.port)).arrayBuffer()).includes('secrets.json')).toBe(false);
});

test('a share tells nobody anything but its backup, and needs a password of its own device', async () => {
  const target = await start('target');
  const refused = await post(target, ROUTES.openShare, {});
  expect(await refused.json()).toMatchObject({ ok: false, message: expect.stringContaining('访问密码') });

  const { port } = await (await startSource()).open();
  for (const path of ['/', '/login', ROUTES.serverInfo, ROUTES.dataExport, ROUTES.store]) {
    // The share's certificate is its own and no authority vouches for it, so the check is switched
    // off here.
    const [reply] = await once(request({ host: ADDRESS, port, path, rejectUnauthorized: false }).end(), 'response');
    expect([path, reply.statusCode, await text(reply)]).toEqual([path, 404, '']);
  }
});

test('wrong passwords at a share count as those at the login', async () => {
  const { server, open } = await startSource();
  const target = await start('target');
  const { port } = await open();
  const logIn = async () =>
    (await fetch(`${server.url}/login`, { method: 'POST', body: new URLSearchParams({ password: 'guess' }) })).status;
  // Both doors share one count. Three wrong guesses here and one at the login make four, each with
  // a plain refusal; the fifth, at the share again, brings a waiting time. During that time even
  // the right password is turned away, and the login replies 429.
  for (let guess = 0; guess < 3; guess++) {
    expect(await messageOf(await pull(target, port, `guess ${guess}`))).toContain('密码不对，请再试一次');
  }
  expect(await logIn()).toBe(401);
  expect(await messageOf(await pull(target, port, 'guess'))).toMatch(/密码不对。请 \d+ 秒后再试/);
  expect(await messageOf(await pull(target, port))).toMatch(/连续输错太多次，请 \d+ 秒后再试/);
  expect(await logIn()).toBe(429);
});

test('after five minutes a share is closed', async () => {
  const { open } = await startSource();
  const target = await start('target');
  // The clock stops before the share opens, so that the share's closing timer is a fake one.
  stopTime();
  const { port, expiresAt } = await open();
  // `Date` still runs for real, so the two times differ slightly. A precision of -4 allows a
  // difference of less than 5 seconds.
  expect(expiresAt - Date.now()).toBeCloseTo(5 * 60_000, -4);
  // One millisecond before the end a pull still works; the next millisecond closes the share.
  vi.advanceTimersByTime(5 * 60_000 - 1);
  expect((await pull(target, port)).status).toBe(200);
  vi.advanceTimersByTime(1);
  expect(await messageOf(await pull(target, port))).toContain('已经到时间关闭');
});

test('who is downloading when a share ends gets the rest, and nobody else anything', async () => {
  const content = new PassThrough();
  // Stubs for just what `openShare` uses here: every password is accepted, and the backup is a
  // stream that the test feeds by hand, so that the share can end in the middle of a download.
  const parts = {
    dataDir: folder,
    access: { accepts: async () => true },
    attempts: { make: async (_: unknown, check: () => unknown) => ({ granted: await check() }) },
    log: { info() {} },
    onError: () => new Response(null, { status: 500 }),
    exportBackup: async () => ({ name: 'backup.zip', content }),
  };
  const share = await openShare(parts as never);
  const address = { host: ADDRESS, port: share.info.port };
  const signal = new AbortController().signal;
  content.write('first half, ');
  const reply = await fetchBackup(address, PASSWORD, signal);
  // A connection that never sends a request. `ended` waits until all connections are gone, so this
  // one is destroyed before the last line.
  const idle = connect(share.info.port, ADDRESS);
  await once(idle, 'connect');
  share.end();
  // The port is closed, so a new request fails while the first download is still waiting for its
  // second half.
  await expect(fetchBackup(address, PASSWORD, signal)).rejects.toThrow('已经到时间关闭');
  content.end('second half');
  expect(await text(reply)).toBe('first half, second half');
  idle.destroy();
  await share.ended;
});

/** Other programs that may listen at the address that the user has typed. Each calls `asked` once it is waited for. */
const strangers: Record<string, (asked: () => void) => Promise<Server>> = {
  'a program that says nothing': async (asked) => createServer(asked),
  'a server that never replies': async (asked) => secureServer(asked),
  'a page without encryption': async () => createPlainServer((_, reply) => reply.end('hello')),
  'a page that leads elsewhere': async () =>
    secureServer((_, reply) => reply.writeHead(302, { location: `https://${ADDRESS}:1/` }).end()),
  'a page of any size': async () => secureServer((_, reply) => reply.writeHead(401).end('x'.repeat(1e6))),
};

async function secureServer(answer: RequestListener) {
  // The PEM text holds both the key and the certificate, hence its use for both.
  const pem = await openCertificate(folder, []);
  return createSecureServer({ key: pem, cert: pem }, answer);
}

/**
 * Closing a server only stops new connections, and some strangers never end theirs. The sockets
 * are therefore collected and destroyed at the end.
 */
async function listen(server: Server) {
  const sockets = new Set<Socket>();
  server.on('connection', (socket: Socket) => sockets.add(socket));
  running.push({
    close: () => {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  });
  await once(server.listen(0, ADDRESS), 'listening');
  return (server.address() as AddressInfo).port;
}

// The number is how many milliseconds the stranger is waited for before the sentence comes. With 0
// the answer comes without waiting, and the clock keeps running.
test.for<[keyof typeof strangers, number, string]>([
  ['a program that says nothing', 10_000, '连不上'],
  ['a server that never replies', 30_000, '太久没有回应'],
  ['a page without encryption', 0, '不是局域网共享'],
  ['a page that leads elsewhere', 0, '不是局域网共享'],
  ['a page of any size', 0, '不是局域网共享'],
])('a sentence about %s', async ([stranger, patience, sentence]) => {
  const target = await start('target');
  const asked = Promise.withResolvers<void>();
  const port = await listen(await strangers[stranger]!(asked.resolve));
  if (patience) stopTime();
  const answer = pull(target, port);
  if (patience) {
    // Time moves only once the stranger has been reached; moved earlier, it could pass before the
    // timer under test is set.
    await asked.promise;
    vi.advanceTimersByTime(patience - 1);
    // `setImmediate` isn't faked, so it wins the race exactly when the pull has no answer yet, one
    // millisecond before its patience ends.
    expect(await Promise.race([answer, new Promise((later) => setImmediate(later, 'waits'))])).toBe('waits');
    vi.advanceTimersByTime(1);
  }
  expect(await messageOf(await answer)).toContain(sentence);
});

test.for(['breaks off', 'falls silent'])('a backup that %s half-way never looks complete', async (how) => {
  const target = await start('target');
  const port = await listen(
    await secureServer((_, reply) => {
      reply.writeHead(200, { [BACKUP_NAME_HEADER]: 'backup.zip' }).write('half');
      // Breaking off a turn later lets the head and the first half go out, so the pull begins as a
      // good one.
      if (how === 'breaks off') setImmediate(() => reply.destroy());
    }),
  );
  if (how === 'falls silent') stopTime();
  const reply = await pull(target, port);
  // The status was sent before anybody knew how the backup would end. Only the body can show the
  // failure, so reading it has to reject.
  expect(reply.status).toBe(200);
  const whole = reply.arrayBuffer();
  if (how === 'falls silent') vi.advanceTimersByTime(30_000);
  await expect(whole).rejects.toThrow();
});
