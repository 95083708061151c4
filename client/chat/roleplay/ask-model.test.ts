import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../base/pause.ts';
import { withChatDeadline } from './ask-model.ts';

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
