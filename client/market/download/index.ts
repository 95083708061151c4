/** Downloads a plug-in's package, whatever the network and the store's hosts do. */
import { readZip } from '../../../common/plugins/zip.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import { downloadZipSegmented, segmentCountFor } from './segments.ts';
import { packageMirrorUrls, rememberSource } from './sources.ts';
import { idleWatch, type IdleWatch, probe, readStream, request } from './transfer.ts';

/** In bytes. The total is 0 when nobody knows it. (0, 0) says that the download begins anew. */
type OnProgress = (got: number, total: number) => void;

/** What has arrived isn't the package. */
class Damaged extends Error {}

/** Rejects with a message for the user. */
export async function downloadZip(
  { downloadUrl, sizeBytes, sha256 }: Pick<MarketEntry, 'downloadUrl' | 'sizeBytes' | 'sha256'>,
  onProgress: OnProgress,
  stop: AbortSignal,
): Promise<Blob> {
  let failure = new Error('下载失败');
  async function attempt(url: string, download: typeof downloadZipFrom): Promise<Blob | null> {
    try {
      const zip = await download(url, sizeBytes, onProgress, stop);
      await check(zip, sha256);
      rememberSource(url);
      return zip;
    } catch (error) {
      stop.throwIfAborted();
      failure = error as Error;
      onProgress(0, 0);
      return null;
    }
  }

  const urls = packageMirrorUrls(downloadUrl);
  for (const url of urls) {
    const zip = await attempt(url, downloadZipFrom);
    if (zip) return zip;
  }
  // Where the index declares too small a size, every download in segments is cut off.
  const zip = failure instanceof Damaged && (await attempt(urls.at(-1)!, downloadWhole));
  if (zip) return zip;
  throw failure instanceof TypeError ? new Error('连不上下载地址', { cause: failure }) : failure;
}

/** In segments if the host can send them, else in one stream. */
async function downloadZipFrom(url: string, sizeHint: number, onProgress: OnProgress, stop: AbortSignal) {
  let total = 0;
  const watch = idleWatch(stop);
  try {
    const reply = await probe(url, watch.signal);
    if (reply.status === 206) {
      // Hosts may hide it from pages of other sites.
      total = Number(/\/(\d+)\s*$/.exec(reply.headers.get('content-range') ?? '')?.[1] ?? sizeHint);
    } else if (reply.ok) {
      return await readWhole(reply, watch, 0, onProgress);
    }
    void reply.body?.cancel();
  } catch {
    // The stream below fails for the same reason, and tells it.
    stop.throwIfAborted();
  } finally {
    watch.done();
  }

  if (segmentCountFor(total) > 1) {
    try {
      return await downloadZipSegmented(url, total, onProgress, stop);
    } catch {
      stop.throwIfAborted();
      onProgress(0, 0);
    }
  }
  return downloadWhole(url, total || sizeHint, onProgress, stop);
}

async function downloadWhole(url: string, sizeHint: number, onProgress: OnProgress, stop: AbortSignal) {
  const watch = idleWatch(stop);
  try {
    const reply = await request(url, watch.signal);
    if (!reply.ok) throw new Error(`下载失败：HTTP ${reply.status}`);
    return await readWhole(reply, watch, sizeHint, onProgress);
  } finally {
    watch.done();
  }
}

function readWhole(reply: Response, watch: IdleWatch, sizeHint: number, onProgress: OnProgress) {
  const total = Number(reply.headers.get('content-length')) || sizeHint;
  let got = 0;
  return readStream(reply, (length) => {
    watch.kick();
    got += length;
    onProgress(got, total);
  });
}

async function check(zip: Blob, sha256: string) {
  const bytes = new Uint8Array(await zip.arrayBuffer());
  if (readZip(bytes).length === 0) throw new Damaged('下载结果不完整（zip 尾部缺失），换源重试');
  // Browsers have it only on HTTPS pages and on the server's own computer.
  if (!sha256 || !crypto.subtle) return;
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  const hex = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
  if (hex !== sha256) throw new Damaged('下载的安装包和商店里登记的不一致');
}
