/*
 * Follows lines all the way from console calls and window events to the beacons, on fake timers.
 * Forwarding is installed once for the whole file, so all tests share one queue, and each must
 * leave it empty for the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ClientLogItem } from '../../../common/protocol/log.ts';
import { lookForServer, noteConnection } from '../server/contact.ts';
import { installLogForwarding } from './index.ts';

const written: unknown[][] = [];
// These spies must be in place before `installLogForwarding`, which wraps whatever functions the
// console has at that moment. `written` thus shows what still reaches the console.
for (const method of ['error', 'warn', 'debug', 'log'] as const) {
  vi.spyOn(console, method).mockImplementation((...args) => void written.push(args));
}

/** The size up to which the browser accepts beacons. */
let quota: number;
const beacons: Blob[] = [];
navigator.sendBeacon = (_url, body) => {
  if ((body as Blob).size > quota) return false;
  beacons.push(body as Blob);
  return true;
};

installLogForwarding();

beforeEach(() => {
  vi.useFakeTimers();
  quota = 65_536;
  // Emptied in place, since the spies and the fake `sendBeacon` keep pushing to these same arrays.
  for (const list of [written, beacons]) list.length = 0;
});
afterEach(async () => {
  // Runs the queue dry while its timer is still a fake one. A timer thrown away before it fires
  // would stay noted in the queue, which would then never start another.
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
});

const sent = () =>
  Promise.all(beacons.map(async (body) => (JSON.parse(await body.text()) as { items: ClientLogItem[] }).items));

/** The text of every line sent so far. */
const lines = async () => (await sent()).flat().map(({ text }) => text);

const dispatch = (type: string, detail: object) => window.dispatchEvent(Object.assign(new Event(type), detail));

const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => `${from + i}`);

test('failures and plug-in lines are forwarded, and all lines reach the console', async () => {
  location.hash = '#a-long-fragment-of-an-address';
  // The second call must do nothing, or each line would be forwarded twice.
  installLogForwarding();
  console.error('坏了', { a: 1 });
  console.warn('注意');
  console.debug('细节');
  console.log('[Mod] 已加载');
  console.log('[Mod:宠物] 已加载');
  console.log('[mod] 别处');
  // Turning this object into a string throws, so the filter for plug-in lines has to check the
  // type before it tries its pattern.
  console.log({ toString: null });
  console.error('[RUM] 扩展');
  console.error('不是 [RUM]');
  console.error('');
  dispatch('error', { message: '崩了', filename: 'http://host/a/main.js', lineno: 3 });
  dispatch('error', { message: 'ResizeObserver loop completed with undelivered notifications.' });
  dispatch('unhandledrejection', { reason: new Error('没人接') });
  await vi.advanceTimersByTimeAsync(1200);

  // The ten console calls. The three dispatched events write nothing there.
  expect(written).toHaveLength(10);
  const [items = []] = await sent();
  expect(items.map(({ level, text }) => [level, text])).toEqual([
    ['error', '坏了 {"a":1}'],
    ['warn', '注意'],
    ['debug', '细节'],
    ['info', '[Mod] 已加载'],
    ['info', '[Mod:宠物] 已加载'],
    ['error', '不是 [RUM]'],
    ['error', '未捕获异常: 崩了  @main.js:3'],
    ['error', '未处理的 Promise 拒绝: 没人接'],
  ]);
  expect(items[0]?.page).toBe('/#a-long-fragment-of-');
});

test('the latest 40 lines of a burst are sent, in two batches', async () => {
  for (const number of numbers(1, 50)) console.error(number);
  await vi.advanceTimersByTimeAsync(1200);
  expect(await lines()).toEqual(numbers(11, 30));
  await vi.advanceTimersByTimeAsync(1200);
  expect(await lines()).toEqual(numbers(11, 50));
});

test('a hidden page sends all lines at once', async () => {
  for (const number of numbers(1, 40)) console.error(number);
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  document.dispatchEvent(new Event('visibilitychange'));
  expect(await lines()).toEqual(numbers(1, 40));
});

test('long lines are spread over small beacons, and none is lost', async () => {
  // Each character takes three bytes, so 20 lines come to over 119,400 bytes. Even ten pass 60,000
  // with the JSON around them, so the first beacon takes five.
  for (const number of numbers(1, 20)) console.error(number, '长'.repeat(1990));
  // Cut to 9000 characters, of which each control character becomes six bytes in JSON: about
  // 54,000, which just fits into a beacon of its own.
  dispatch('error', { message: '\u0001'.repeat(100_000) });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await lines()).toHaveLength(21);
  expect(Math.max(...beacons.map(({ size }) => size))).toBeLessThan(60_000);
});

test('lines that the browser refuses are sent later', async () => {
  quota = 0;
  for (const number of numbers(1, 45)) console.error(number);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(beacons).toHaveLength(0);
  quota = 200;
  // That is 50 windows, enough for the 40 kept lines even if each beacon held only one.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await lines()).toEqual(numbers(6, 45));
});

test('lines wait while the server is out of reach', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  await lookForServer();
  console.error('断了');
  await vi.advanceTimersByTimeAsync(5000);
  expect(beacons).toHaveLength(0);
  // Nothing wakes the queue here. Its timer starts anew as long as lines wait, so the next window
  // sends them.
  noteConnection(true);
  await vi.advanceTimersByTimeAsync(1200);
  expect(await lines()).toEqual(['断了']);
  vi.unstubAllGlobals();
});
