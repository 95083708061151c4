/** The news that the makers publish: `announcements.json` beside the plug-in store's index. */
import { STORE } from '../../../common/addresses.ts';
import { isRecord, textOf } from '../../base/json.ts';
import { readJsonStream } from '../../base/stream/read-stream.ts';
import { fetchNameless } from '../../platform/egress/nameless.ts';
import { addressIn, DEFAULT_INDEX_URL, marketIndexUrl } from '../../plugins/store/catalog/index.ts';

export interface Announcement {
  id: string;
  title: string;
  /** The text, without any markup. */
  content: string;
  /** The first and the last day, as `2025-10-17`. An empty one sets no limit. */
  start: string;
  end: string;
  /** Where the announcement's button leads; empty when it has none. */
  action: 'market' | '';
}

const FILE = 'announcements.json';
const ANNOUNCE_TIMEOUT_MS = 2500;
/** The largest feed that is read: enough for hundreds of announcements. */
const MAX_BYTES = 256 * 1024;

/**
 * The addresses of the feeds, in the order in which they are tried. A store that the user has entered has news of its
 * own.
 */
export function announceSourceUrls(): string[] {
  const store = marketIndexUrl();
  const custom = store === DEFAULT_INDEX_URL ? '' : siblingJsonUrl(store, FILE);
  return [...new Set([custom, addressIn(STORE.site, FILE), addressIn(STORE.cdn, FILE)])].filter(Boolean);
}

/** The address of a file beside a JSON file, or in a folder. */
const siblingJsonUrl = (address: string, file: string) => address.replace(/\/[^/]+\.json$|(?<!\/)\/*$/i, `/${file}`);

/** Reads the first feed that can be read, even when it is empty. Rejects when there is none. */
export async function fetchAnnouncements(): Promise<Announcement[]> {
  let failure: unknown = new Error('no feed');
  for (const url of announceSourceUrls()) {
    try {
      return await fetchAnnounceFrom(url);
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

async function fetchAnnounceFrom(url: string): Promise<Announcement[]> {
  const reply = await fetchNameless(url, { cache: 'no-store', signal: AbortSignal.timeout(ANNOUNCE_TIMEOUT_MS) });
  if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
  return normalizeAnnouncements(await readJsonStream(reply, MAX_BYTES, 'too long'));
}

/**
 * The announcements in a feed, which is a list, or a record with the list as `items`. Items that say nothing are left
 * out.
 */
function normalizeAnnouncements(feed: unknown): Announcement[] {
  const items = isRecord(feed) ? feed.items : feed;
  if (!Array.isArray(items)) return [];
  return items.filter(isRecord).flatMap(({ id, title, content, start, end, action }) => {
    const announcement: Announcement = {
      id: textOf(id).trim(),
      title: textOf(title),
      content: textOf(content),
      start: textOf(start),
      end: textOf(end),
      action: action === 'market' ? action : '',
    };
    return announcement.id && announcement.title && announcement.content ? [announcement] : [];
  });
}
