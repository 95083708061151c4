/** The header with the writing page's name, so that the server doesn't send it its own change back. */
export const STORE_CLIENT_HEADER = 'X-Store-Client';

/** Changed texts by key; null deletes the key. */
export type StorePatch = Record<string, string | null>;

/** A patch in parts, grouped by the part above, '' for values. With thousands of parts, this takes half the room. */
export type PartTree = Record<string, Record<string, string | null>>;

/** POST /api/store */
export interface StoreWrite {
  data: StorePatch;
  /** Set when the patch names parts of values, see `parts.ts`. */
  parts?: true;
  /** The save's name, as `<page>-<number>`: the server never applies a write over a later one of the same page. */
  save?: string;
  /** The writing page, for beacons, which carry no headers. */
  client?: string;
  /**
   * For changes that were kept back, the fingerprints of the texts that each may replace. What others have written
   * since stays.
   */
  bases?: Record<string, string[]>;
  /** Saves of pages that have ended, whose changes are in this one: should they still arrive, they come too late. */
  after?: string[];
}

/** The reply to an accepted write. */
export interface StoreWritten {
  ok: true;
  /** The revision that this write made, 0 for none; the next one is larger by one. */
  rev?: number;
  /** What newer writes had already put in the place of some changes. */
  late?: StorePatch;
}

/** GET /api/store: all values, or with `key` one of them. */
export interface StoreSnapshot {
  ok: true;
  data?: StorePatch;
  /** The revision that the snapshot shows. */
  rev?: number;
}

/**
 * GET /api/store, in parts:
 * - `?parts=<revision>`: what has changed since then; since 0 everything, but of long histories only the end.
 * - `?history=<part>`: all messages of one conversation. With `&before=<place> <name>&limit=<characters>` only those
 *   before that message, from the newest on: `cut` names the history if there are more. All may be repeated, for several
 *   conversations, each of which may have so many characters.
 * - `?after=<cursor>&limit=<characters>`: whole histories, one after the other, '' being the first cursor.
 *   Without a limit all that are left.
 *
 * With `&pictures=apart`, the users' pictures stay on the server: messages bear their addresses instead.
 */
export interface PartsSnapshot {
  ok: true;
  parts: PartTree;
  /** Set when the reply has everything, whatever revision was asked for. */
  whole?: true;
  /** The histories of which only the end was sent. */
  cut?: string[];
  /** The histories of which the reply has messages without their pictures. */
  bare?: string[];
  /** The cursor for the histories that are left. */
  next?: string;
  /** The revision that the snapshot shows. */
  rev: number;
  /**
   * How often damage has cost data. After one more, a page gives back what it still has. A smaller number comes from a
   * backup, whose data then count.
   */
  damage: number;
}

/** The data of one event of the live stream. */
export type StoreMessage =
  | { type: 'store-change'; data: StorePatch; parts?: true; from?: string; rev?: number }
  | { type: 'memory-change'; from?: string };

/**
 * With `alive` in the query, the first event of the live stream, which then comes every few seconds: a stream that falls
 * silent has lost its server. Pages that were loaded before an update also notice that by it.
 */
export interface ServerAlive {
  type: 'alive';
  /** The version of the server that runs. */
  version: string;
  /** The build of the page that it serves now; empty while there is none. */
  page: string;
  /** The ids of the user's messages that any page is having answered. */
  answering: string[];
}

/** Whether both saves come from the same page and `save` was made first. */
export function isEarlierSave(save: string, other: string): boolean {
  const [page, number] = splitSave(save);
  const [otherPage, otherNumber] = splitSave(other);
  return page === otherPage && number < otherNumber;
}

function splitSave(save: string): [string, number] {
  const end = save.lastIndexOf('-');
  return [save.slice(0, end), Number(save.slice(end + 1))];
}
