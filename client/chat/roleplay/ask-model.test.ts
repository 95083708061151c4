import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../base/pause.ts';
import type { PhonePlugins } from '../../platform/phone/shell.ts';
import { askModel, withChatDeadline } from './ask-model.ts';

/**
 * Hoisted because the imports run before the rest of the module, and the shell must be there by
 * then. Tests put their plugins into this same object.
 */
const { plugins } = vi.hoisted(
  () => (globalThis.OstrelShell = { isNativePlatform: () => true, plugins: {} as PhonePlugins }),
);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

let request: AbortSignal;
const endless = (signal: AbortSignal) => {
  request = signal;
  return new Promise<string>((_, fail) =>
    signal.addEventListener('abort', () => fail(new DOMException('', 'AbortError'))),
  );
};

test('a request is aborted at its deadline', async () => {
  // 150,000 ms are 2.5 minutes, which `Math.round` turns into the 3 of the message. The
  // expectation is attached before the clock moves, so the rejection never goes unhandled.
  const outcome = expect(withChatDeadline(endless, 150_000)).rejects.toMatchObject({
    name: 'Error',
    code: 'REQUEST_TIMEOUT_HARD',
    message: '对话请求超过 3 分钟没有返回，已停止等待。',
  });
  await vi.advanceTimersByTimeAsync(149_999);
  expect(request.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  await outcome;
  expect(request.aborted).toBe(true);
});

test('a request that is still heard of isn’t aborted, however long it takes', async () => {
  const reply = withChatDeadline(async (signal, heard) => {
    // Nine waits of 999 ms make 8,991 ms, far beyond the limit of 1000, but each `heard` restarts
    // the timer.
    for (let piece = 0; piece < 9; piece++) {
      await pause(999);
      heard();
    }
    return signal.aborted;
  }, 1000);
  await vi.advanceTimersByTimeAsync(9 * 999);
  expect(await reply).toBe(false);
  expect(vi.getTimerCount()).toBe(0);
});

test('an abort ends the request and its timer', async () => {
  const turn = new AbortController();
  const stopped = expect(withChatDeadline(endless, 1000, turn.signal)).rejects.toMatchObject({ name: 'AbortError' });
  turn.abort();
  await stopped;
  expect(vi.getTimerCount()).toBe(0);
});

test('on a phone, a reply may take as long as a turn, and is asked for once', async () => {
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  const body = JSON.stringify({ choices: [{ message: { content: '写完了。' }, finish_reason: 'stop' }] });
  const lasts = (minutes: number) =>
    vi.fn(async ({ timeoutMs }: { timeoutMs: number }) => {
      await pause(Math.min(timeoutMs, minutes * 60_000));
      if (timeoutMs < minutes * 60_000) throw new Error('timeout');
      return { ok: true, status: 200, body };
    });
  const ask = (post: ReturnType<typeof lasts>) => {
    plugins.ByokHttp = { post };
    const target = { apiFormat: 'openai-compatible', baseUrl: 'https://a.test', model: 'm', apiKey: 'k' };
    return askModel(() => [{ role: 'user', content: '写一篇长的' }], {}, target);
  };

  const slow = lasts(7);
  const reply = ask(slow);
  await vi.advanceTimersByTimeAsync(7 * 60_000);
  expect([await reply, slow.mock.calls.length]).toEqual(['写完了。', 1]);

  // The deadline of 480,000 ms must fire before the connection's own limit, 10,000 ms later, whose
  // failure would lead to a second request.
  const endless = lasts(60);
  const failure = expect(ask(endless)).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT_HARD' });
  await vi.advanceTimersByTimeAsync(8 * 60_000);
  await failure;
  expect(endless).toHaveBeenCalledOnce();
  delete plugins.ByokHttp;
});
