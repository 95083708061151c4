/*
 * Checks when a stream is replaced after its device slept, and that the old one is closed then.
 * The stubbed EventSource classes record their instances, and setSystemTime moves the clock on
 * without firing a timer. The first test drives LiveStream directly, the second goes through the
 * web backend.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { LiveStream } from './live-worker.ts';
import { createWebBackend } from './web-backend.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

// A sleep of 60000 ms exceeds LATE_MS (4000), so a second stream opens; 3000 doesn't. Without a
// sign of life the time last heard stays Infinity, and the difference never exceeds the limit.
test.each([
  ['is opened anew at once when it died in the device’s sleep', true, 60_000, 2],
  ['stays when the server has just given a sign of life', true, 3000, 1],
  ['stays where an older server gives none', false, 60_000, 1],
])('a stream %s', (_, givesSigns, asleepMs, opened) => {
  vi.useFakeTimers();
  const streams: EventSource[] = [];
  vi.stubGlobal(
    'EventSource',
    class {
      close = vi.fn();
      constructor() {
        streams.push(this as unknown as EventSource);
      }
    },
  );
  const stream = new LiveStream('page', () => {});
  stream.open();
  streams[0]!.onopen!(new Event('open'));
  if (givesSigns) streams[0]!.onmessage!(new MessageEvent('message', { data: '{"type":"alive"}' }));
  // The clock goes on while the page's timers sleep.
  vi.setSystemTime(Date.now() + asleepMs);
  stream.check();
  expect(streams).toHaveLength(opened);
  expect(streams[0]!.close).toHaveBeenCalledTimes(opened - 1);
  stream.close();
});

test('a tab without SharedWorkers has one stream at a time, whatever sleeps', () => {
  vi.useFakeTimers();
  const open = new Set<EventSource>();
  vi.stubGlobal('SharedWorker', undefined);
  vi.stubGlobal(
    'EventSource',
    class {
      constructor() {
        open.add(this as unknown as EventSource);
      }
      close() {
        open.delete(this as unknown as EventSource);
      }
    },
  );
  createWebBackend('page', () => null).listen(() => {});
  const hearServer = () => {
    for (const stream of open) stream.onmessage!(new MessageEvent('message', { data: '{"type":"alive"}' }));
  };
  hearServer();
  vi.setSystemTime(Date.now() + 60_000);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(open.size).toBe(1);
  hearServer();
  // Silence outlasts SILENCE_MS several times here; each renewal must close the stream before it.
  vi.advanceTimersByTime(60_000);
  expect(open.size).toBe(1);
});
