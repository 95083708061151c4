import type { Parts, PlaceInList } from '../../../common/parts.ts';
import type { PartsSnapshot, StoreMessage, StorePatch, StoreWrite } from '../../../common/protocol/store.ts';

/** One delivery of changes, in parts. */
export interface Save {
  id: string;
  patch: StorePatch;
  bases?: StoreWrite['bases'];
  after?: StoreWrite['after'];
}

export type SaveOutcome =
  /** `late` holds the newer texts that the server has kept in place of the save's own. */
  | { kind: 'accepted'; rev: number; late: StorePatch }
  /** Without a code, the refusal comes from somebody on the way, and not from the server. */
  | { kind: 'refused'; status: number; code: string; message: string; key?: string }
  | { kind: 'unreachable' };

/** What a page asks the server for; the queries of `PartsSnapshot`. */
export type Question = { parts: number } | HistoryQuestion;
export type HistoryQuestion = { history: readonly string[] } | { after: string; limit?: number } | EarlierQuestion;
/** Asks for the last messages before a place in each of these histories, as many as have so many characters. */
export interface EarlierQuestion {
  before: Record<string, PlaceInList>;
  limit: number;
}

/** An answer to a load. The README tells what the words mean. */
export interface LoadedStore extends Omit<PartsSnapshot, 'ok' | 'whole' | 'cut'> {
  whole: boolean;
  cut: string[];
}

/** All values as the server had them at a revision. */
export interface ConfirmedState {
  parts: Parts;
  revision: number;
  damage: number;
  /** Whether the page has only the ends of some histories. */
  isCut: boolean;
}

/**
 * A message of another page, or the state of the connection. 'paused': the page has ended it by itself, since nobody looks
 * at it.
 */
export type LiveEvent = 'connected' | 'disconnected' | 'paused' | StoreMessage;

/** Where the values are kept; `index.ts` chooses the place. A load without an answer gives null. */
export interface StoreBackend {
  /** Set when nobody else writes there: the page's latest text then counts whatever it replaces. */
  readonly isAlone?: true;
  /**
   * The page's first load, where the page can do without its server: null then lets it start from nothing. Otherwise
   * `load` brings everything, and the page waits until that has succeeded.
   */
  start?(): Promise<LoadedStore | null>;
  load(question: Question): Promise<LoadedStore | null>;
  /**
   * Loads and blocks the page until the answer is there, for plug-ins, which read without waiting. Missing where the
   * page can't be blocked: they then get what the copy has, and the first load goes on.
   */
  loadNow?(question: Question): LoadedStore | null;
  /** Sends a save and completes with what became of it. Never rejects. */
  save(save: Save): Promise<SaveOutcome>;
  /** Sends a save while the page is being closed; nobody learns the outcome. */
  handOver(save: Save): void;
  /**
   * Calls `hear` with what other pages write from now on. What was written before each 'connected' doesn't come, so the
   * page then loads it. After 'disconnected' and 'paused', it loads before it sends anything.
   */
  listen(hear: (event: LiveEvent) => void): void;
  /**
   * To be called before a backup is imported. Deletes what a later page would take for newer than the backup. The
   * returned function ends that if nothing was imported.
   */
  hold?(): Promise<() => void>;
}
