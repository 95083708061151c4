/*
 * Checks the access password in two layers: the password and its sessions straight through
 * `openAccess`, and the HTTP replies through a Hono app that holds the access routes. Every test
 * gets an empty data folder, so it starts without a password and sets one first where it needs it.
 * Devices are told apart by the socket addresses handed in with a request; no server listens.
 * Where waits or expiry matter, just the one clock concerned is faked, since the password hashing
 * runs for real.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { Hono } from 'hono';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Refused } from '../http.ts';
import { type Access, openAccess } from './access.ts';
import { openAttempts } from './attempts.ts';
import { accessRoutes } from './routes.ts';

const PASSWORD = 'moonlight 7';
/**
 * Both ends are loopback, so this is the computer itself, with its own limit on guesses. The
 * tablet falls under the limit that other devices share.
 */
const HERE = { remoteAddress: '127.0.0.1', localAddress: '127.0.0.1' };
const TABLET = { remoteAddress: '192.168.1.9', localAddress: '192.168.1.5' };

let dataDir: string;
beforeEach(async () => void (dataDir = await mkdtemp(join(tmpdir(), 'ostrel-access-'))));
afterEach(async () => {
  vi.useRealTimers();
  await rm(dataDir, { recursive: true });
});

/** The routes, called from different devices. */
function openRoutes(access: Access) {
  // The casts to `never` hide missing dependencies from the type checker: a route that comes to
  // use more than these fails only when a test runs it.
  const listener = { networkUrls: () => [], followPassword: async () => {} };
  const log = { info() {}, warn: vi.fn() };
  const app = new Hono().route(
    '/',
    accessRoutes({ access, attempts: openAttempts(log as never), listener, log } as never),
  );
  app.onError((error, c) => c.json((error as Refused).body, (error as Refused).status));
  const call = (path: string, socket: object, body: URLSearchParams | string) => {
    const headers = {
      'content-type': typeof body === 'string' ? 'application/json' : 'application/x-www-form-urlencoded',
    };
    // The body is given twice, in the request and as Node's own stream, which also carries the
    // socket whose address tells the device.
    const incoming = Object.assign(Readable.from([Buffer.from(String(body))]), { socket });
    return app.request(path, { method: 'POST', body: String(body), headers }, { incoming, outgoing: { once() {} } });
  };
  const enter = (socket: object, password: string) => call('/login', socket, new URLSearchParams({ password }));
  return {
    log,
    enter,
    get: (path: string, socket: object, cookie = '') =>
      app.request(path, { headers: { cookie } }, { incoming: { socket }, outgoing: {} }),
    logIn: async (socket: object, password: string) => (await enter(socket, password)).status,
    change: (socket: object, next: string) => call('/api/auth/change-password', socket, JSON.stringify({ next })),
  };
}

test('sessions survive a restart; a password change ends all but that of the device that made it', async () => {
  const access = openAccess(dataDir);
  // Without a stored password, even an empty one logs nobody in.
  expect([access.hasPassword(), await access.logIn('')]).toEqual([false, null]);
  const computer = await access.changePassword(PASSWORD);
  const tablet = (await access.logIn(PASSWORD))!;
  expect(await access.logIn('moonlight 8')).toBeNull();

  const restarted = openAccess(dataDir);
  expect([computer, tablet, `${tablet}x`, '', undefined].map(restarted.admits)).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  // Either may finish hashing first. If the login does, the change then drops its session; if the
  // change does, the login finds another password in place and returns null. So `late` gets in
  // neither way.
  const [changing, late] = await Promise.all([restarted.changePassword('sunlight 8'), restarted.logIn(PASSWORD)]);
  expect([computer, tablet, late ?? '', changing].map(restarted.admits)).toEqual([false, false, false, true]);
  expect(await restarted.logIn('sunlight 8')).not.toBeNull();
});

test('the file contains no password or token, and a damaged file doesn’t remove the password', async () => {
  const access = openAccess(dataDir);
  const token = await access.changePassword(PASSWORD);
  const text = await readFile(access.file, 'utf8');
  expect([text.includes(PASSWORD), text.includes(token), (await stat(access.file)).mode & 0o777]).toEqual([
    false,
    false,
    0o600,
  ]);
  // The cut leaves invalid JSON, which has to raise an error that names the file. Only a file that
  // is gone counts as no password.
  await writeFile(access.file, text.slice(0, 50));
  expect(() => openAccess(dataDir)).toThrow(access.file);
  await rm(access.file);
  expect(openAccess(dataDir).hasPassword()).toBe(false);
});

test('wrong passwords lock the network for longer each time, never the computer itself', async () => {
  // The limit on guesses measures by `performance.now()`. Real timers stay for the rest.
  vi.useFakeTimers({ toFake: ['performance'] });
  const access = openAccess(dataDir);
  await access.changePassword(PASSWORD);
  const { logIn, change, log } = openRoutes(access);
  // A program that guesses would ask in parallel.
  const guesses = await Promise.all(Array.from({ length: 8 }, (_, index) => logIn(TABLET, `guess ${index}`)));
  // Tries count before the password is checked: the fifth starts a lock of 30 seconds, so the
  // other three are turned away unchecked.
  expect(guesses.sort()).toEqual([401, 401, 401, 401, 401, 429, 429, 429]);
  expect(await logIn({ ...TABLET, remoteAddress: '192.168.1.10' }, PASSWORD)).toBe(429);
  expect(await logIn(HERE, PASSWORD)).toBe(303);

  // The first lock has just ended. This sixth try doubles the wait to 60 seconds: after 59, even
  // the right password is refused, and after one more it is accepted.
  vi.advanceTimersByTime(30_000);
  expect(await logIn(TABLET, 'guess')).toBe(401);
  vi.advanceTimersByTime(59_000);
  expect(await logIn(TABLET, PASSWORD)).toBe(429);
  vi.advanceTimersByTime(1000);
  // Phone keyboards often append a space.
  expect(await logIn(TABLET, `${PASSWORD} `)).toBe(303);
  // The success has cleared the count, so this is the first of the free tries again and locks
  // nothing.
  expect(await logIn(TABLET, 'guess')).toBe(401);
  expect(await logIn(TABLET, PASSWORD)).toBe(303);
  expect(JSON.stringify(log.warn.mock.calls)).not.toContain('guess');

  for (let guess = 0; guess < 5; guess++) await logIn(TABLET, 'guess');
  expect(await logIn(TABLET, PASSWORD)).toBe(429);
  // A new password clears the limits. The faked clock stands still here, so the lock of 30 seconds
  // would otherwise still hold.
  await change(HERE, 'sunlight 8');
  expect(await logIn(TABLET, 'sunlight 8')).toBe(303);
});

test('whose browser keeps no cookies reads so after the right password, and anybody else comes in', async () => {
  const access = openAccess(dataDir);
  await access.changePassword(PASSWORD);
  const { enter, get } = openRoutes(access);
  const { headers } = await enter(TABLET, PASSWORD);
  const next = headers.get('location')!;
  // The first and last requests carry no cookie and differ only in their address: the one given
  // after a login leads to the advice on cookies, plain `/login` doesn't.
  const [without, withCookie, before] = await Promise.all([
    get(next, TABLET),
    get(next, TABLET, headers.get('set-cookie')!.split(';', 1)[0]),
    get('/login', TABLET),
  ]);
  expect(await without.text()).toContain('允许这个网址使用 Cookie');
  expect([withCookie.status, withCookie.headers.get('location')]).toEqual([302, '/']);
  expect(await before.text()).not.toContain('Cookie');
});

test('a login while the clock is ahead ends no other session', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const access = openAccess(dataDir);
  const computer = await access.changePassword(PASSWORD);
  const today = Date.now();
  // By this clock, the computer's session has long expired. The login must keep it all the same,
  // as sessions are dropped by count, and once the clock is right again it is valid.
  vi.setSystemTime('2099-01-01');
  await access.logIn(PASSWORD);
  vi.setSystemTime(today);
  expect(access.admits(computer)).toBe(true);
});

// Blanks at the ends don't count: the first password has eight characters left and passes, the
// second has seven and fails. The tablet sends a good password, so only its address can explain
// the 403.
test.for<[string, object, string, number]>([
  ['good', HERE, ' 1234567x ', 200],
  ['too short without its blanks', HERE, ' 123456x ', 400],
  ['digits alone', HERE, '12345678', 400],
  ['no digit', HERE, 'moonlight', 400],
  ['from another device', TABLET, PASSWORD, 403],
])('a new password: %s', async ([, socket, next, status]) => {
  const access = openAccess(dataDir);
  const reply = await openRoutes(access).change(socket, next);
  // A refused password must leave nothing stored.
  expect([reply.status, access.hasPassword()]).toEqual([status, status === 200]);
  expect(await reply.json()).toMatchObject(status === 200 ? { ok: true } : { ok: false, message: expect.any(String) });
});
