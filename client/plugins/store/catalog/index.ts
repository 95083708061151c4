/** What the plug-in store offers. */
import { STORE } from '../../../../common/addresses.ts';
import { MARKET_URL_KEY } from '../../../../common/plugins/switches.ts';
import { port } from '../../../base/port.ts';
import { readJsonStream } from '../../../base/stream/read-stream.ts';
import { fetchNameless } from '../../../platform/egress/nameless.ts';
import { Store } from '../../../platform/store/index.ts';
import { readMarketIndex, type MarketEntry } from './entry.ts';

const MARKET_INDEX_TIMEOUT_MS = 8000;
/** The largest index that is read: enough for tens of thousands of plug-ins. */
const MAX_INDEX_BYTES = 16 * 1024 * 1024;

interface MarketIndex {
  /** The entries of the last index that could be read. */
  entries: readonly MarketEntry[];
  /** Why this isn't the index whose address the user has entered; empty when it is. */
  customFailure: string;
}

let latest: MarketIndex = { entries: [], customFailure: '' };

export const marketIndex = () => latest;

/** Called when another index has been read. */
export const marketIndexChanged = port<[]>('[Market] 插件商店的列表没有更新:');

/** The address of a file of the store; empty for a base that isn't published yet. */
export const addressIn = (base: string, path: string) =>
  base && new URL(`${base}/store/${path}`, document.baseURI).href;

export const DEFAULT_INDEX_URL = addressIn(STORE.site, 'index.json');

/** The address that the user has entered; empty when there is none. */
export const customIndexUrl = (): string => (Store.getItem(MARKET_URL_KEY) ?? '').trim();

/** Ends the reading of an index when the user enters another address. */
let reading = new AbortController();

export function saveIndexUrl(url: string) {
  if (url.trim()) Store.setItem(MARKET_URL_KEY, url.trim());
  else Store.removeItem(MARKET_URL_KEY);
  Store._flush();
  reading.abort();
}

export const marketIndexUrl = (): string => customIndexUrl() || DEFAULT_INDEX_URL;

/** The addresses of the store's index, in the order in which they are tried. */
function marketIndexUrls(): string[] {
  const published = [STORE.cdn, ...STORE.mirrors].map((base) => addressIn(base, 'index.json'));
  return [...new Set([customIndexUrl(), DEFAULT_INDEX_URL, ...published])].filter(Boolean);
}

let running: Promise<void> | undefined;

/**
 * Reads the store's index. Concurrent callers share one attempt, and don't wait twice for a source that hangs. Rejects
 * with a message for the user when no source has an index.
 */
export const fetchMarketIndex = (): Promise<void> =>
  (running ??= readFirstSource().finally(() => (running = undefined)));

async function readFirstSource(): Promise<void> {
  reading = new AbortController();
  const { signal } = reading;
  const custom = customIndexUrl();
  let failure = new Error('没有可用的商店源');
  let customFailure = '';
  for (const url of marketIndexUrls()) {
    try {
      latest = { entries: await readSource(url, signal), customFailure };
      return marketIndexChanged.call();
    } catch (error) {
      // The user has entered another address: callers get the index from there.
      if (signal.aborted) return readFirstSource();
      failure = error as Error;
      if (url === custom) customFailure = failure.message;
    }
  }
  throw failure;
}

async function readSource(url: string, stop: AbortSignal): Promise<MarketEntry[]> {
  // Without a scheme, the address would lead to this server, or with a port nowhere.
  if (!url.includes('://')) throw new Error('地址要以 https:// 开头');
  const limit = AbortSignal.timeout(MARKET_INDEX_TIMEOUT_MS);
  try {
    const reply = await fetchNameless(url, { cache: 'no-cache', signal: AbortSignal.any([stop, limit]) });
    if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
    return readMarketIndex(await readJsonStream(reply, MAX_INDEX_BYTES, '索引太大，读不了'), reply.url || url);
  } catch (error) {
    if (limit.aborted) throw new Error(`商店源响应超时（${MARKET_INDEX_TIMEOUT_MS / 1000}s）`, { cause: error });
    if (error instanceof TypeError) throw new Error('连不上这个地址', { cause: error });
    if (error instanceof SyntaxError) throw new Error('这个地址给的不是插件索引', { cause: error });
    throw error;
  }
}
