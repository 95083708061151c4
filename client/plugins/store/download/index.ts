/** Downloads a plug-in's package, whatever the network and the store's hosts do. */
import { MAX_PACKAGE_BYTES, packageTooLarge, readPackage } from '../../../../common/plugins/package.ts';
import { PackageError, readZip } from '../../../../common/plugins/zip.ts';
import { readStream } from '../../../base/stream/read-stream.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import { packageNameOf } from '../catalog/rules.ts';
import { downloadZipSegmented, segmentCountFor } from './segments.ts';
import { packageMirrorUrls, rememberSource } from './sources.ts';
import { type IdleWatch, probe, request, watched } from './transfer.ts';

/** In bytes. The total is 0 when nobody knows it. (0, 0) says that the download begins anew. */
type OnProgress = (got: number, total: number) => void;

/** Rejects with a message for the user. */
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
  // All that browsers tell of a failed connection.
  throw failure instanceof TypeError ? new Error('连不上下载地址，或者下载中途断开了', { cause: failure }) : failure;
}

/** In segments if the host can send them, else in one stream. */
async function downloadZipFrom(
  url: string,
  plugin: MarketEntry,
  isLast: boolean,
  onProgress: OnProgress,
  stop: AbortSignal,
): Promise<Blob> {
  const { zip, total } = await askHost(url, plugin.sizeBytes, onProgress, stop);
  if (zip) return checked(zip, plugin);

  if (segmentCountFor(total) > 1 && total <= MAX_PACKAGE_BYTES) {
    try {
      return await checked(await downloadZipSegmented(url, total, onProgress, stop), plugin);
    } catch (error) {
      stop.throwIfAborted();
      // Where the index declares too small a size, every download in segments is cut off.
      if (error instanceof PackageError && !isLast) throw error;
      onProgress(0, 0);
    }
  }
  const whole = await watched(stop, async (watch) => {
    const reply = await request(url, watch.signal);
    if (!reply.ok) throw new Error(`下载失败：HTTP ${reply.status}`);
    return readWhole(reply, watch, total || plugin.sizeBytes, onProgress);
  });
  return checked(whole, plugin);
}

/** Whether it can send segments, and of how many bytes in all. A host that can't may send the package at once. */
async function askHost(
  url: string,
  sizeHint: number,
  onProgress: OnProgress,
  stop: AbortSignal,
): Promise<{ zip?: Blob; total: number }> {
  try {
    return await watched(stop, async (watch) => {
      const reply = await probe(url, watch.signal);
      if (!reply.ok) return { total: 0 };
      if (reply.status !== 206) return { zip: await readWhole(reply, watch, 0, onProgress), total: 0 };
      // Hosts may hide it from pages of other sites.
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
    // More arrives than is declared when the host has compressed it for the way.
    onProgress(got, total && Math.max(got, total));
  });
}

/** Rejects with a `PackageError` when it isn't the package that the store has published. */
async function checked(zip: Blob, plugin: MarketEntry): Promise<Blob> {
  const bytes = new Uint8Array(await zip.arrayBuffer());
  if (readZip(bytes).length === 0) throw new PackageError('下载结果不完整（zip 尾部缺失），换源重试');
  // Browsers have `subtle` only on HTTPS pages and on the server's own computer.
  if (plugin.sha256 && crypto.subtle) {
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
    const hex = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
    if (hex !== plugin.sha256) throw new PackageError('下载的安装包和商店里登记的不一致');
  }
  // Its files have checksums of their own. The server would refuse it, but can't ask another source.
  const { id } = await readPackage(bytes, packageNameOf(plugin));
  if (id !== plugin.id) throw new PackageError(`安装包里是另一个插件：${id}`);
  return zip;
}
