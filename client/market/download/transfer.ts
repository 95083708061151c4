/** One request for a package, or for a part of it. */
import { fetchWithTimeout } from '../../platform/egress/fetch-with-timeout.ts';
import { MAX_PACKAGE_BYTES, packageTooLarge } from '../../../common/plugins/package.ts';

const PROBE_TIMEOUT_MS = 8000;
const IDLE_TIMEOUT_MS = 20_000;

/** Never from the browser's cache, and never kept there: packages are large, and each is needed once. */
export const request = (url: string, signal: AbortSignal, range?: string) =>
  fetch(url, { cache: 'no-store', signal, headers: range ? { Range: `bytes=${range}` } : {} });

/** Asks for a single byte. The limit is for the answer's begin: it may be the whole file. */
export const probe = (url: string, signal: AbortSignal) =>
  fetchWithTimeout(url, { cache: 'no-store', headers: { Range: 'bytes=0-0' } }, PROBE_TIMEOUT_MS, signal);

export type IdleWatch = ReturnType<typeof idleWatch>;

/** Its signal ends a transfer that has been silent for too long. */
export function idleWatch(stop: AbortSignal) {
  const silent = new AbortController();
  let timer: ReturnType<typeof setTimeout>;
  const watch = {
    signal: AbortSignal.any([stop, silent.signal]),
    /** Something has arrived. */
    kick() {
      clearTimeout(timer);
      timer = setTimeout(() => silent.abort(new Error('下载停住了，很久没有收到数据')), IDLE_TIMEOUT_MS);
    },
    done: () => clearTimeout(timer),
  };
  watch.kick();
  return watch;
}

/** Reads a body to its end. `onPiece` gets the length of each piece. */
export async function readStream(reply: Response, onPiece: (length: number) => void): Promise<Blob> {
  const reader = reply.body!.getReader();
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  for (let got = 0; ;) {
    const { done, value } = await reader.read();
    if (done) return new Blob(pieces);
    pieces.push(value);
    got += value.length;
    if (got > MAX_PACKAGE_BYTES) {
      void reader.cancel();
      throw packageTooLarge();
    }
    onPiece(value.length);
  }
}
