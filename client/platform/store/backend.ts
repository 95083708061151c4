import type { PartsSnapshot, StoreMessage, StorePatch, StoreWrite } from '../../../common/protocol/store.ts';

/** One delivery of changes, in parts. */
export interface Save {
  id: string;
  patch: StorePatch;
  bases?: StoreWrite['bases'];
}

export type SaveOutcome =
  /** `late` holds what newer writes had already put in its place. */
  | { kind: 'accepted'; rev: number; late: StorePatch }
  /** Without a code, somebody on the way has refused, and not the server. */
  | { kind: 'refused'; status: number; code: string; message: string; key?: string }
  | { kind: 'unreachable' };

/** The queries of `PartsSnapshot`. */
export type Question = { parts: number } | { history: string } | { after: string; limit?: number };

/** An answer to a load. The README tells what the words mean. */
export interface LoadedStore extends Omit<PartsSnapshot, 'ok' | 'whole' | 'cut'> {
  whole: boolean;
  cut: string[];
}

/** A message of another page, or the state of the connection. */
export type LiveEvent = 'connected' | 'cutOff' | StoreMessage;

/** Where the values are kept. `index.ts` chooses it. A load without an answer gives null. */
export interface StoreBackend {
  load(question: Question): Promise<LoadedStore | null>;
  /** Blocks the page until the answer is there, for plug-ins, which read without waiting. */
  loadNow(question: Question): LoadedStore | null;
  /** Never rejects. */
  save(save: Save): Promise<SaveOutcome>;
  /** A last try while the page is being closed; nobody learns the outcome. */
  handOver(save: Save): void;
  /**
   * Tells what other pages write, from now on. What was written before each 'connected' doesn't come, so the page then
   * loads it. After 'cutOff', it loads before it sends anything.
   */
  listen(hear: (event: LiveEvent) => void): void;
}
