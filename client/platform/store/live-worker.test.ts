import { afterEach, expect, test, vi } from 'vitest';
import { LiveStream } from './live-worker.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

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
