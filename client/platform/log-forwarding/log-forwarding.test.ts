import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ClientLogItem } from '../../../common/protocol.ts';
import { installLogForwarding } from './index.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** A page whose browser takes beacons of up to `quota` bytes. */
function openPage(hash = '') {
  const written: unknown[][] = [];
  const beacons: Blob[] = [];
  const write = (...args: unknown[]) => void written.push(args);
  const page = Object.assign(new EventTarget(), {
    console: { error: write, warn: write, debug: write, log: write },
    document: Object.assign(new EventTarget(), { visibilityState: 'visible' }),
    location: { pathname: '/', hash },
    navigator: {
      sendBeacon(_url: string, body: Blob) {
        if (body.size > browser.quota) return false;
        beacons.push(body);
        return true;
      },
    },
  });
  const browser = {
    quota: 65_536,
    console: page.console,
    written,
    beacons,
    install: () => installLogForwarding(page as unknown as Window & typeof globalThis),
    dispatch: (type: string, detail: object) => page.dispatchEvent(Object.assign(new Event(type), detail)),
    hide() {
      page.document.visibilityState = 'hidden';
      page.document.dispatchEvent(new Event('visibilitychange'));
    },
    /** The items of every beacon sent so far. */
    sent: () =>
      Promise.all(beacons.map(async (body) => (JSON.parse(await body.text()) as { items: ClientLogItem[] }).items)),
    /** The text of every line sent so far. */
    lines: async () => (await browser.sent()).flat().map(({ text }) => text),
  };
  browser.install();
  return browser;
}

const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => `${from + i}`);

test('failures and the lines of plug-ins are forwarded, everything reaches the console', async () => {
  const page = openPage('#a-long-fragment-of-an-address');
  const { console } = page;
  page.install();
  console.error('坏了', { a: 1 });
  console.warn('注意');
  console.debug('细节');
  console.log('[Mod] 已加载');
  console.log('[Mod:宠物] 已加载');
  console.log('[mod] 别处');
  console.log({ toString: null });
  console.error('[RUM] 扩展');
  console.error('不是 [RUM]');
  console.error('');
  page.dispatch('error', { message: '崩了', filename: 'http://host/a/main.js', lineno: 3 });
  page.dispatch('unhandledrejection', { reason: new Error('没人接') });
  await vi.advanceTimersByTimeAsync(1200);

  expect(page.written).toHaveLength(10);
  const [items = []] = await page.sent();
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

test('a burst keeps its latest 40 lines and leaves in two windows', async () => {
  const page = openPage();
  for (const number of numbers(1, 50)) page.console.error(number);
  await vi.advanceTimersByTimeAsync(1200);
  expect(await page.lines()).toEqual(numbers(11, 30));
  await vi.advanceTimersByTimeAsync(1200);
  expect(await page.lines()).toEqual(numbers(11, 50));
});

test('a page that goes away sends all it holds at once', async () => {
  const page = openPage();
  for (const number of numbers(1, 40)) page.console.error(number);
  page.hide();
  expect(await page.lines()).toEqual(numbers(1, 40));
});

test('beacons stay small, and nothing is lost for it', async () => {
  const page = openPage();
  for (const number of numbers(1, 20)) page.console.error(number, '长'.repeat(1990));
  page.dispatch('error', { message: '\u0001'.repeat(100_000) });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await page.lines()).toHaveLength(21);
  expect(Math.max(...page.beacons.map(({ size }) => size))).toBeLessThan(60_000);
});

test('what the browser refuses waits for a better moment', async () => {
  const page = openPage();
  page.quota = 0;
  for (const number of numbers(1, 45)) page.console.error(number);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(page.beacons).toHaveLength(0);
  page.quota = 200;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await page.lines()).toEqual(numbers(6, 45));
});
