/** What pages download in her browser: what of it lands in the user's folder, and what she reads about it. */
import { join, parse } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserContext } from 'playwright-core';
import { explained } from '../agent/errors.ts';
import { DEVICE_NAME } from '../agent/files/paths.ts';
import { DOCUMENT, INSTRUCTIONS, LOADED } from '../agent/free-places.ts';
import { fileWorkerFor } from '../ask-file-worker.ts';
import { quoted } from './quoted.ts';
import type * as work from './save-download.ts';

const inFileWorker = fileWorkerFor<typeof work>();

/** The most files for each step of hers. One press may bring dozens. */
const MAX_FILES = 10;
/** How long a step waits for what it has begun to download, and for the next file, since a page may bring several. */
const SETTLE_MS = 3000;
const NEXT_MS = 700;
/** A download that brings nothing more, or never ends, is given up after this time. */
const STALLED_MS = 60_000;
const LONGEST_MS = 60 * 60_000;
/** The most bytes that may be on their way. Some computers keep temporary files in their memory. */
const MAX_BYTES = 4e9;
/** How long it may take to copy a large file to another disk. */
const SAVE_MS = 10 * 60_000;

/** What users download beside documents, and only they open. */
const ALSO_TAKEN = /\.(doc|xls|ppt|zip|rar|7z)$/i;

/**
 * The name that a file gets in the user's folder: its own, unless programs or the system would take that for something of
 * theirs. Null for kinds of files that aren't taken.
 */
export function nameFor(suggested: string): string | null {
  const { name, ext } = parse(suggested.replace(/[<>:"/\\|?*\p{Cc}]/gu, '_'));
  if (!DOCUMENT.test(ext) && !ALSO_TAKEN.test(ext)) return null;
  const isSpecial = [LOADED, INSTRUCTIONS, DEVICE_NAME].some((special) => special.test(name + ext));
  return `${isSpecial ? '_' : ''}${name}${ext}`;
}

interface Download {
  name: string;
  begunAt: number;
  /** When the last bytes have come. */
  movedAt: number;
  received: number;
  /** The size of the whole file; 0 if the browser doesn't know it. */
  total: number;
  /** Whether it only has to be put into the user's folder. */
  isWhole: boolean;
}

export interface Downloads {
  /** Begins a step of hers. What pages download from now on is its doing. */
  beginStep(): void;
  /** Whether a page has wanted to download something since the step began. */
  haveBegun(): boolean;
  isLoading(): boolean;
  /** Gives what the step has begun to download, or all that is loading, a moment to come to its end. */
  settle(isForAll: boolean): Promise<void>;
  /** Completes when all that the browser has loaded is in the user's folder. */
  saved(): Promise<unknown>;
  /** What has come of the downloads since the last call, and how far the others are. */
  news(): string[];
}

/** Where downloads go. */
export interface DownloadTarget {
  /** The user's folder; undefined where a window can't download. */
  folder: string | undefined;
  /** Whether the user's access level lets her download now. */
  isAllowed(): boolean;
}

/** Watches the downloads of a window. They lie in its `profile` until they are whole. */
export async function watchDownloads(
  context: BrowserContext,
  profile: string,
  { folder, isAllowed }: DownloadTarget,
): Promise<Downloads> {
  const loading = new Map<string, Download>();
  /** The first of the refused files and their number, by the reason. */
  const refused = new Map<string, { first: string; count: number }>();
  const ended: string[] = [];
  let saving: Promise<unknown> = Promise.resolve();
  /** When the latest step has begun, and how many files pages have wanted to download since. */
  let stepAt = 0;
  let count = 0;
  let lastBegun = -Infinity;

  // The driver's own events tell neither how far a download is, nor of those in some new tabs.
  const browser = await context.browser()!.newBrowserCDPSession();
  const cancel = (guid: string) => void browser.send('Browser.cancelDownload', { guid }).catch(() => {});

  function whyNot(name: string | null): string | undefined {
    if (!isAllowed())
      return '「逐条确认」时浏览器不下载文件，可以请用户用自己的浏览器下载，或在「设置 → 能力 → AI 权限」里换一档';
    if (!folder) return '这个窗口不能下载，关掉浏览器再打开也许就可以';
    if (!name) return '浏览器不下载这种文件';
    return count > MAX_FILES ? `一步最多下载 ${MAX_FILES} 个文件` : undefined;
  }

  browser.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
    void closeIfEmpty(context).catch(() => {});
    count++;
    lastBegun = performance.now();
    const name = nameFor(suggestedFilename);
    const reason = whyNot(name);
    if (reason) {
      const others = refused.get(reason);
      refused.set(reason, { first: others?.first ?? suggestedFilename, count: (others?.count ?? 0) + 1 });
      return cancel(guid);
    }
    loading.set(guid, { name: name!, begunAt: Date.now(), movedAt: Date.now(), received: 0, total: 0, isWhole: false });
  });

  browser.on('Browser.downloadProgress', ({ guid, state, receivedBytes, totalBytes }) => {
    const download = loading.get(guid);
    if (!download) return;
    if (receivedBytes > download.received) download.movedAt = Date.now();
    Object.assign(download, { received: receivedBytes, total: totalBytes });
    download.isWhole = state === 'completed';
    if (download.isWhole) {
      saving = saving.then(() => save(guid, download.name));
    } else if (state === 'canceled') noteLoss(guid, download);
    else if (!isAllowed() || isEndless(download)) cancel(guid);
  });

  function isEndless({ movedAt, begunAt }: Download): boolean {
    const received = [...loading.values()].reduce((sum, each) => sum + each.received, 0);
    return Date.now() - movedAt > STALLED_MS || Date.now() - begunAt > LONGEST_MS || received > MAX_BYTES;
  }

  function noteLoss(guid: string, { name }: Download) {
    loading.delete(guid);
    ended.push(
      `${quoted(name)}没有下载完，什么也没有留下：连接断了、文件太大、磁盘满了，或者有人取消了它、关掉了浏览器。`,
    );
  }
  context.on('close', () => {
    for (const [guid, download] of loading) if (!download.isWhole) noteLoss(guid, download);
  });

  async function save(guid: string, name: string) {
    const file = join(profile, guid);
    const saved = () => inFileWorker('saveDownload', [file, folder!, name], { longestSilenceMs: SAVE_MS });
    ended.push(
      await explained(folder!, saved).then(
        // No name holds these quotation marks.
        (path) => `文件已经下载到 "${path}"。`,
        (error: Error) => `${quoted(name)}下载了，但是没有存下来。${error.message}`,
      ),
    );
    loading.delete(guid);
  }

  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: profile,
    eventsEnabled: true,
  });

  return {
    beginStep() {
      stepAt = Date.now();
      count = 0;
    },
    haveBegun: () => count > 0,
    isLoading: () => loading.size > 0,
    async settle(isForAll) {
      const start = performance.now();
      const isUnderWay = () =>
        [...loading.values()].some(({ begunAt }) => isForAll || begunAt >= stepAt) ||
        performance.now() - lastBegun < NEXT_MS;
      while (isUnderWay() && performance.now() - start < SETTLE_MS) await wait(50);
    },
    saved: () => saving,
    news() {
      const refusals = [...refused].map(([reason, { first, count }]) => {
        const files = count > 1 ? `等 ${count} 个文件` : '';
        return `页面想下载${quoted(first)}${files}，已经拒绝：${reason}。`;
      });
      refused.clear();
      const underWay = [...loading.values()].map(
        ({ name, received, total }) =>
          `${quoted(name)}还在下载，${progress(received, total)}。再看页面时会知道它好了没有。`,
      );
      return [...ended.splice(0), ...refusals, ...underWay];
    },
  };
}

const progress = (received: number, total: number) =>
  total > 0 ? `已经有 ${Math.floor((received / total) * 100)}%` : `已经有 ${(received / 1e6).toFixed(1)} MB`;

/** Closes a tab that a page has opened for the download alone. The browser itself closes only some of them. */
async function closeIfEmpty(context: BrowserContext) {
  for (const page of context.pages())
    if (page.url() === 'about:blank' && (await page.opener()) && !(await page.innerText('body'))) await page.close();
}
