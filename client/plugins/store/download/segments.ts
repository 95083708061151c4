/** Downloads one file over several connections: store hosts limit the speed of each. */
import { readStream } from '../../../base/stream/read-stream.ts';
import { unlessStopped } from '../../../base/unless-stopped.ts';
import { IS_MOBILE_DEVICE } from '../../../platform/edition.ts';
import { type IdleWatch, request, watched } from './transfer.ts';

const SEGMENT_RETRIES = 3;
/** Longer before each retry: a phone changes its network, and a computer that wakes up has none at first. */
const RETRY_PAUSE_MS = 1500;
const MIN_SEGMENT_BYTES = 512 * 1024;
const MAX_SEGMENTS = IS_MOBILE_DEVICE ? 6 : 16;

/** Small files aren't worth more than one. */
export const segmentCountFor = (size: number): number =>
  Math.max(1, Math.min(MAX_SEGMENTS, Math.ceil(size / MIN_SEGMENT_BYTES)));

/** The host would answer the next attempt in the same way. */
class NoRanges extends Error {}

/** Rejects as soon as one segment has failed for good. The others end with it. */
export async function downloadZipSegmented(
  url: string,
  total: number,
  onProgress: (got: number, total: number) => void,
  stop: AbortSignal,
): Promise<Blob> {
  const count = segmentCountFor(total);
  const length = Math.ceil(total / count);
  const over = new AbortController();
  const signal = AbortSignal.any([stop, over.signal]);
  // Browsers open only a few connections to a host, and hosts may send one reply after another. Whoever waits for its
  // turn isn't silent as long as others receive.
  const waiting = new Set<IdleWatch>();
  let got = 0;

  const fetchPart = (from: number, to: number) =>
    watched(signal, async (watch) => {
      const wanted = to - from + 1;
      let received = 0;
      const add = (bytes: number) => {
        if (signal.aborted) return;
        received += bytes;
        got += bytes;
        onProgress(got, total);
      };
      waiting.add(watch);
      try {
        const reply = await request(url, watch.signal, `${from}-${to}`);
        const range = reply.headers.get('content-range');
        if (reply.status !== 206 || (range && !range.startsWith(`bytes ${from}-`)))
          throw new NoRanges(`服务端不支持分片下载（HTTP ${reply.status}）`);
        const part = await readStream(reply, (bytes) => {
          if (received + bytes > wanted) throw new NoRanges(`分片长度不符（期望 ${wanted}，实收更多）`);
          waiting.delete(watch);
          for (const each of [watch, ...waiting]) each.kick();
          add(bytes);
        });
        if (received !== wanted) throw new Error(`分片长度不符（期望 ${wanted}，实收 ${received}）`);
        return part;
      } catch (error) {
        add(-received);
        throw error;
      } finally {
        waiting.delete(watch);
      }
    });

  async function fetchSegment(at: number): Promise<Blob> {
    for (let attempt = 0; ; attempt += 1) {
      try {
        return await fetchPart(at * length, Math.min(total, (at + 1) * length) - 1);
      } catch (error) {
        if (signal.aborted || error instanceof NoRanges || attempt === SEGMENT_RETRIES) throw error;
        const pauseMs = RETRY_PAUSE_MS * (attempt + 1);
        await unlessStopped(signal, () => new Promise((later) => setTimeout(later, pauseMs)));
      }
    }
  }

  try {
    return new Blob(await Promise.all(Array.from({ length: count }, (_, at) => fetchSegment(at))));
  } finally {
    over.abort();
  }
}
