/** One request for a package, or for a part of it. */
import { fetchWithTimeout } from '../../../platform/egress/fetch-with-timeout.ts';

const PROBE_TIMEOUT_MS = 8000;
const IDLE_TIMEOUT_MS = 20_000;

/** Never from the browser's cache, and never kept there: packages are large, and each is needed once. */
export const request = (url: string, signal: AbortSignal, range?: string) =>
  fetch(url, { cache: 'no-store', signal, headers: range ? { Range: `bytes=${range}` } : {} });

/** Asks for a single byte. The limit is for the answer's begin: it may be the whole file. */
export const probe = (url: string, signal: AbortSignal) =>
  fetchWithTimeout(url, { cache: 'no-store', headers: { Range: 'bytes=0-0' } }, PROBE_TIMEOUT_MS, signal);

export interface IdleWatch {
  /** For the transfer's request. */
  signal: AbortSignal;
  /** Something has arrived. */
  kick(): void;
}

/** Ends a transfer that is silent for too long. Of one that has ended, nothing goes on: no timer, and no reply that nobody reads. */
export async function watched<T>(stop: AbortSignal, transfer: (watch: IdleWatch) => Promise<T>): Promise<T> {
  const over = new AbortController();
  const signal = AbortSignal.any([stop, over.signal]);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const kick = () => {
    clearTimeout(timer);
    timer = setTimeout(() => over.abort(new Error('下载停住了，很久没有收到数据')), IDLE_TIMEOUT_MS);
  };
  kick();
  try {
    return await transfer({ signal, kick });
  } catch (error) {
    // Not every browser tells the signal's reason.
    signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(timer);
    over.abort();
  }
}
