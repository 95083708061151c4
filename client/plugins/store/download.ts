/** Downloads a plug-in's package, whatever the network and the store's hosts do. */
import { MAX_PACKAGE_BYTES, packageTooLarge, readPackage } from '../../../common/plugins/package.ts';
import { PackageError, readZip } from '../../../common/plugins/zip.ts';
import { pause } from '../../base/pause.ts';
import { readStream } from '../../base/stream/read-stream.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { IS_MOBILE_DEVICE } from '../../platform/edition.ts';
import { fetchWithTimeout } from '../../platform/egress/fetch-with-timeout.ts';
import { fetchNameless } from '../../platform/egress/nameless.ts';
import type { MarketEntry } from './catalog/entry.ts';
import { packageNameOf } from './catalog/rules.ts';
import { packageMirrorUrls, rememberSource } from './package-sources.ts';

/** Tells the progress in bytes. The total is 0 when nobody knows it. (0, 0) says that the download begins anew. */
type OnProgress = (got: number, total: number) => void;

/** Downloads a package from the first source that has it. Rejects with a message for the user. */
export async function downloadZip(plugin: MarketEntry, onProgress: OnProgress, stop: AbortSignal): Promise<Blob> {
  let failure = new Error('下载失败');
  const urls = packageMirrorUrls(plugin.downloadUrl);
  for (const url of urls) {
    try {
      const zip = await downloadZipFrom(url, plugin, url === urls.at(-1), onProgress, stop);
      rememberSource(url);
      return zip;
    } catch (error) {
      stop.throwIfAborted();
      failure = error as Error;
      onProgress(0, 0);
    }
  }
  // Browsers tell no more than a TypeError of a failed connection.
  throw failure instanceof TypeError ? new Error('连不上下载地址，或者下载中途断开了', { cause: failure }) : failure;
}

/** Downloads from one source: in segments if the host can send them, else in one stream. */
async function downloadZipFrom(
  url: string,
  plugin: MarketEntry,
  isLast: boolean,
  onProgress: OnProgress,
  stop: AbortSignal,
): Promise<Blob> {
  const { zip, total } = await askHost(url, plugin.sizeBytes, onProgress, stop);
  if (zip) return checkPackage(zip, plugin);

  if (segmentCountFor(total) > 1 && total <= MAX_PACKAGE_BYTES) {
    try {
      return await checkPackage(await downloadZipSegmented(url, total, onProgress, stop), plugin);
    } catch (error) {
      stop.throwIfAborted();
      // If the index declares too small a size, segments lack the end of the package.
      if (error instanceof PackageError && !isLast) throw error;
      onProgress(0, 0);
    }
  }
  const whole = await withIdleLimit(stop, async (watch) => {
    const reply = await request(url, watch.signal);
    if (!reply.ok) throw new Error(`下载失败：HTTP ${reply.status}`);
    return readWhole(reply, watch, total || plugin.sizeBytes, onProgress);
  });
  return checkPackage(whole, plugin);
}

/** Asks whether a host can send segments, and of how many bytes in all. One that can't may send the package at once. */
async function askHost(
  url: string,
  sizeHint: number,
  onProgress: OnProgress,
  stop: AbortSignal,
): Promise<{ zip?: Blob; total: number }> {
  try {
    return await withIdleLimit(stop, async (watch) => {
      const reply = await probe(url, watch.signal);
      if (!reply.ok) return { total: 0 };
      if (reply.status !== 206) return { zip: await readWhole(reply, watch, 0, onProgress), total: 0 };
      // Hosts may hide this header from pages of other sites.
      const [, size] = /\/(\d+)\s*$/.exec(reply.headers.get('content-range') ?? '') ?? [];
      return { total: Number(size ?? sizeHint) };
    });
  } catch {
    stop.throwIfAborted();
    // The download in one stream fails for the same reason, and tells it.
    onProgress(0, 0);
    return { total: 0 };
  }
}

function readWhole(reply: Response, watch: IdleWatch, sizeHint: number, onProgress: OnProgress): Promise<Blob> {
  const declared = Number(reply.headers.get('content-length'));
  const total = declared || sizeHint;
  let got = 0;
  return readStream(reply, (length) => {
    watch.kick();
    got += length;
    if (Math.max(got, declared) > MAX_PACKAGE_BYTES) throw packageTooLarge();
    // A host that has compressed the package sends another number of bytes than it declares.
    onProgress(got, total && Math.max(got, total));
  });
}

/**
 * Checks a package and returns it. Rejects with a `PackageError` when it isn't the one that the store has published.
 */
async function checkPackage(zip: Blob, plugin: MarketEntry): Promise<Blob> {
  const bytes = new Uint8Array(await zip.arrayBuffer());
  if (readZip(bytes).length === 0) throw new PackageError('下载结果不完整（zip 尾部缺失），换源重试');
  // Browsers have `subtle` only on HTTPS pages and on the server's own computer.
  if (plugin.sha256 && crypto.subtle) {
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
    const hex = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
    if (hex !== plugin.sha256) throw new PackageError('下载的安装包和商店里登记的不一致');
  }
  // The files in the package have checksums of their own. The server would refuse a damaged one, but can't ask another
  // source.
  const { id } = await readPackage(bytes, packageNameOf(plugin));
  if (id !== plugin.id) throw new PackageError(`安装包里是另一个插件：${id}`);
  return zip;
}

const SEGMENT_RETRIES = 3;
/** The pause grows with each retry: a phone changes its network, and a computer that wakes up has none at first. */
const RETRY_PAUSE_MS = 1500;
const MIN_SEGMENT_BYTES = 512 * 1024;
const MAX_SEGMENTS = IS_MOBILE_DEVICE ? 6 : 16;

/** Small files aren't worth more than one segment. */
const segmentCountFor = (size: number): number =>
  Math.max(1, Math.min(MAX_SEGMENTS, Math.ceil(size / MIN_SEGMENT_BYTES)));

/** Thrown when a host can't send a part of a file: it would answer the next attempt in the same way. */
class NoRanges extends Error {}

/**
 * Downloads over several connections: store hosts limit the speed of each. Rejects as soon as one segment has failed
 * for good, which ends the others.
 */
async function downloadZipSegmented(
  url: string,
  total: number,
  onProgress: (got: number, total: number) => void,
  stop: AbortSignal,
): Promise<Blob> {
  const count = segmentCountFor(total);
  const length = Math.ceil(total / count);
  const over = new AbortController();
  const signal = AbortSignal.any([stop, over.signal]);
  // Browsers open only a few connections to a host, and hosts may send one reply after another. A segment that waits
  // for its turn doesn't count as silent while others receive.
  const waiting = new Set<IdleWatch>();
  let got = 0;

  const fetchPart = (from: number, to: number) =>
    withIdleLimit(signal, async (watch) => {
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
        await unlessStopped(signal, () => pause(pauseMs));
      }
    }
  }

  try {
    return new Blob(await Promise.all(Array.from({ length: count }, (_, at) => fetchSegment(at))));
  } finally {
    over.abort();
  }
}

const PROBE_TIMEOUT_MS = 8000;
const IDLE_TIMEOUT_MS = 20_000;

/** Asks for a package or a part of it, without the browser's cache: packages are large, and each is needed once. */
const request = (url: string, signal: AbortSignal, range?: string) =>
  fetchNameless(url, { cache: 'no-store', signal, headers: range ? { Range: `bytes=${range}` } : {} });

/** Asks for a single byte. The time limit is for the beginning of the answer: it may be the whole file. */
const probe = (url: string, signal: AbortSignal) =>
  fetchWithTimeout(
    url,
    { cache: 'no-store', headers: { Range: 'bytes=0-0' } },
    PROBE_TIMEOUT_MS,
    signal,
    fetchNameless,
  );

interface IdleWatch {
  /** The signal for the transfer's request. */
  signal: AbortSignal;
  /** To be called when something has arrived. */
  kick(): void;
}

/** Ends a transfer that is silent for too long. Afterwards no timer goes on, and no reply that nobody reads. */
async function withIdleLimit<T>(stop: AbortSignal, transfer: (watch: IdleWatch) => Promise<T>): Promise<T> {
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
    // Not every browser rejects with the signal's reason.
    signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(timer);
    over.abort();
  }
}
