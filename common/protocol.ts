/**
 * What the page and its local server say to each other.
 *
 * Members marked optional are spoken between our own page and our own server;
 * every route also works without them, for other pages and other servers.
 */

/** Route names, so that neither side spells one differently. */
export const ROUTES = {
  store: '/api/store',
  storeStream: '/api/store/stream',
  relay: '/api/relay',
  serverInfo: '/api/server-info',
  clientLog: '/api/client-log',
  logTail: '/api/logs/tail',
  authStatus: '/api/auth/status',
  changePassword: '/api/auth/change-password',
} as const;

/** Names the page that writes, so that the server leaves it out of the broadcast. */
export const STORE_CLIENT_HEADER = 'X-Store-Client';

/** Set by the relay on everything that came from the provider, so that a provider's body is never taken for the relay's own words. */
export const RELAYED_HEADER = 'X-Relayed';

/** Key to text; null deletes the key. */
export type StorePatch = Record<string, string | null>;

/** POST /api/store */
export interface StoreWrite {
  data: StorePatch;
  /** The patch names parts of values, see `parts.ts`. */
  parts?: true;
  /** As `<page>-<number>`: the server never applies a write over a later one of the same page. */
  save?: string;
  /** The writing page, for beacons, which carry no headers. */
  client?: string;
  /** For changes that were kept back: fingerprints of the texts that each may replace. What others have written since stands. */
  bases?: Record<string, string[]>;
}

/** The reply to an accepted write. */
export interface StoreWritten {
  ok: true;
  /** The revision that this write made, 0 for none; the next one is larger by one. */
  rev?: number;
  /** What stands in place of changes that something newer had already overtaken. */
  late?: StorePatch;
}

/**
 * GET /api/store. With `?parts=<revision>` it tells in parts what has changed since then, and from
 * 0 on everything, of long lists only the end. With `?below=<part>` it tells what lies below one.
 */
export interface StoreSnapshot {
  ok: true;
  data?: StorePatch;
  parts?: true;
  /** This is everything, whatever revision was asked for. */
  whole?: true;
  /** The lists of which only the end was sent. */
  cut?: string[];
  /** The revision that the snapshot shows. */
  rev?: number;
  /** How often damage has cost data. After one more, a page gives back what it still has; fewer are a backup's, which is the truth. */
  damage?: number;
}

/** The body of every refusal, of any route. */
export interface Refusal {
  ok: false;
  code: string;
  message: string;
  /** The store key that the refusal is about. */
  key?: string;
}

/** The data of one event of the live stream. */
export type StoreMessage =
  | { type: 'store-change'; data: StorePatch; parts?: true; from?: string; rev?: number }
  | { type: 'memory-change' };

/** GET /api/auth/status */
export interface AuthStatus {
  ok: boolean;
  /** The page runs on the server's own computer. */
  isAdmin: boolean;
  /** No access password has been set. */
  isDefaultPassword: boolean;
  /** It lies in the server's configuration file, and a new one is written there. */
  passwordManagedByConfig: boolean;
  /** Where other devices find the server. */
  addresses?: string[];
}

/** POST /api/relay */
export interface RelayRequest {
  url: string;
  method: 'POST' | 'GET';
  headers: Record<string, string>;
  body?: string;
  /** The longest silence allowed: before the reply's head, and between two pieces of its body. */
  timeoutMs?: number;
}

/** The relay's own reply when the provider could not be reached at all. */
export interface RelayFailure {
  ok: false;
  relayError: true;
  message: string;
}

export type LogLevel = 'DEBUG' | 'INFO' | 'WARN' | 'ERROR' | 'CRITICAL';

/** One line that the page forwards to the server's log. */
export interface ClientLogItem {
  level: 'error' | 'warn' | 'debug' | 'info';
  text: string;
  page: string;
}

/** One entry of the server's log. */
export interface LogEntry {
  /** Milliseconds since 1970 UTC. */
  ts: number;
  /** Write order among the entries of one millisecond. */
  seq: number;
  level: LogLevel;
  /** The module that wrote it. */
  tag: string;
  loc: string;
  message: string;
}

/** GET /api/logs/tail */
export interface LogTailReply {
  ok: true;
  /** Newest first. */
  entries: LogEntry[];
  tags: string[];
  total: number;
  dropped: number;
}

/** Whether both writes come from one page and `save` was made before `other`. */
export function isEarlierSave(save: string, other: string): boolean {
  const [page, number] = splitSave(save);
  const [otherPage, otherNumber] = splitSave(other);
  return page === otherPage && number < otherNumber;
}

function splitSave(save: string): [string, number] {
  const end = save.lastIndexOf('-');
  return [save.slice(0, end), Number(save.slice(end + 1))];
}
