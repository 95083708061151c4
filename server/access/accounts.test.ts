/*
 * Checks how `openAccounts` decides whether another person's account on this computer has opened a
 * connection. On Linux, as root, it uses real connections from processes under other user ids. The
 * Mac and Windows cases run anywhere: the platform is overridden and the output of the system's
 * programs is made up, so they hold only as far as these texts have the form that the real
 * programs print. The last two tests look at the cost of many lookups and at a request whose
 * sender hangs up during one.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs/promises';
import http from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { outputOf } from '../programs/system.ts';
import { openAccounts } from './accounts.ts';

// Vitest moves these mocks above the imports, so `accounts.ts` gets them and starts no system
// program.
vi.mock('../programs/system.ts', () => ({ inSystem32: (name: string) => name, outputOf: vi.fn() }));
vi.mock('node:os', async (original) => ({ ...(await original<object>()), userInfo: () => ({ username: 'me' }) }));

afterEach(() => {
  vi.restoreAllMocks();
  // Named imports of built-in modules see the restored functions only after this call, so it must
  // come second.
  syncBuiltinESMExports();
});

// Only root can act as somebody else.
test.skipIf(process.platform !== 'linux' || process.getuid?.() !== 0)('Linux names the account itself', async () => {
  // The real id is root's, which doesn't count as a person's, so every answer would be false.
  vi.spyOn(process, 'getuid').mockReturnValue(1234);
  // Keeps Node from ending this side by itself once the client has hung up.
  const server = createServer({ allowHalfOpen: true });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // Only 1235 is both a person's id and another one: 33 and 0 lie below 1000, and 61,200 lies in
  // the system's range from 61,184 to 65,535.
  for (const [uid, expected] of [
    [1234, false],
    [1235, true],
    [33, false],
    [61_200, false],
    [0, false],
  ] as const) {
    // `read` waits until the server destroys the socket, so the connection is still open while its
    // owner is looked up.
    const client = spawn('bash', ['-c', `exec 3<>/dev/tcp/127.0.0.1/${port}; read -r <&3`], { uid });
    const [socket] = (await once(server, 'connection')) as [Socket];
    expect(await openAccounts()(socket), `account ${uid}`).toBe(expected);
    socket.destroy();
    await once(client, 'exit');
  }

  // It no longer tells whose connection it was once the client has hung up.
  const neighbour = spawn('sleep', ['100'], { uid: 1235 });
  // This client belongs to root, which would give false while connected. So true can only come
  // from the fallback, which finds the neighbour among the accounts with running programs.
  const client = connect(port, '127.0.0.1');
  const [socket] = (await once(server, 'connection')) as [Socket];
  await once(client.destroy(), 'close');
  expect(await openAccounts()(socket), 'a client that has hung up').toBe(true);
  socket.destroy();
  neighbour.kill();
  server.close();
});

const CONNECTION = {
  remoteAddress: '127.0.0.1',
  remotePort: 50123,
  localAddress: '127.0.0.1',
  localPort: 3999,
  pause: vi.fn(),
  resume: vi.fn(),
};
/**
 * The server's end as lsof lists it. The browser's end, below, is listed only if the user's own
 * program opened it.
 */
const HERE = 'n127.0.0.1:3999->127.0.0.1:50123';
const THERE = 'n127.0.0.1:50123->127.0.0.1:3999';
const program = (name: string, pid: number, session: number) => `"${name}","${pid}","Console","${session}","9,999 K"`;
/** What `reg query HKU` prints while these people are logged in. */
const users = (...ids: number[]) =>
  ['.DEFAULT', 'S-1-5-18', ...ids.flatMap((id) => [`S-1-5-21-7-8-9-${id}`, `S-1-5-21-7-8-9-${id}_Classes`])]
    .map((name) => `HKEY_USERS\\${name}`)
    .join('\r\n');
const netstat = `
  Proto  Local Address          Foreign Address        State           PID
  TCP    127.0.0.1:3999         127.0.0.1:50123        ESTABLISHED     ${process.pid}
  TCP    127.0.0.1:50123        127.0.0.1:3999         ESTABLISHED     77`;

// Each key is part of a command line, each value what that command prints. For example, with 1001
// and 1002 logged in, netstat gives process 77 for the browser's end, and its session 2 against
// the server's 1 means somebody else. What can't be found out, as with an empty lsof list, gives
// false.
test.for<[string, NodeJS.Platform, Record<string, string>, boolean]>([
  ['nobody else on a Mac', 'darwin', { users: 'root me', lsof: HERE }, false],
  ["the user's own program on a Mac", 'darwin', { users: 'me anna', lsof: `${HERE}\n${THERE}` }, false],
  ['somebody else’s on a Mac', 'darwin', { users: 'me anna', lsof: HERE }, true],
  ['what a Mac doesn’t tell', 'darwin', { users: 'me anna', lsof: '' }, false],
  ['nobody else on Windows', 'win32', { HKU: users(1001), 'eq 77': program('a', 77, 2) }, false],
  ["the user's own program on Windows", 'win32', { HKU: users(1001, 1002), 'eq 77': program('a', 77, 1) }, false],
  ['somebody else’s on Windows', 'win32', { HKU: users(1001, 1002), 'eq 77': program('a', 77, 2) }, true],
  [
    'anybody’s where this server is a service on Windows',
    'win32',
    {
      HKU: users(1001, 1002),
      'eq 77': program('a', 77, 1),
      [`eq ${process.pid}`]: program('node.exe', process.pid, 0),
    },
    false,
  ],
  ['the system’s on Windows', 'win32', { HKU: users(1001, 1002), 'eq 77': program('a', 77, 0) }, false],
])('tells whose a connection is: %s', async ([, platform, answers, expected]) => {
  // Inherits everything but the platform from the real `process`.
  vi.stubGlobal('process', Object.create(process, { platform: { value: platform } }));
  // Later entries win, so a case can move this server from session 1 to session 0, where services
  // run.
  const known = { netstat, [`eq ${process.pid}`]: program('node.exe', process.pid, 1), ...answers };
  vi.mocked(outputOf).mockImplementation(async (...command) => {
    const found = Object.entries(known).find(([name]) => command.join(' ').includes(name));
    return found?.[1] ?? '';
  });
  expect(await openAccounts()(CONNECTION)).toBe(expected);
  vi.unstubAllGlobals();
});

test.skipIf(process.platform !== 'linux')('many connections at once cost few looks', async () => {
  vi.spyOn(process, 'getuid').mockReturnValue(1234);
  const looks = vi.spyOn(fs, 'readFile');
  syncBuiltinESMExports();
  const isFromAnother = openAccounts();
  // Each copy is a connection of its own, so no remembered answer helps. With a reading for each,
  // there would be 200 looks, as a reading takes two lists.
  await Promise.all(Array.from({ length: 100 }, () => isFromAnother({ ...CONNECTION })));
  // Shows that the spy is in place: without any look, the next line would pass as well.
  expect(looks.mock.calls.length).toBeGreaterThan(0);
  expect(looks.mock.calls.length).toBeLessThan(10);
});

test('what a browser saves while it closes arrives', async () => {
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }));
  // The lookup takes 50 ms, which leaves the client time to hang up meanwhile.
  vi.mocked(outputOf).mockImplementation(() => wait(50, 'me'));
  const isFromAnother = openAccounts();
  const saved = Promise.withResolvers<string>();
  const server = http.createServer(async (request) => {
    await isFromAnother(request.socket);
    saved.resolve(text(request));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // Sends everything and hangs up at once. The body arrives only if the lookup keeps the socket
  // paused until the handler can read it.
  connect(port, '127.0.0.1').end('POST / HTTP/1.1\r\nHost: here\r\nContent-Length: 10\r\n\r\nlast words');
  expect(await saved.promise).toBe('last words');
  server.close();
  vi.unstubAllGlobals();
});
