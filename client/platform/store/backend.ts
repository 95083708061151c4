import type { StorePatch, StoreWrite } from '../../../common/protocol.ts';

/** One delivery of changes, in parts. */
export interface Save {
  id: string;
  patch: StorePatch;
  bases?: StoreWrite['bases'];
}

export type SaveOutcome =
  /** `late` is what the server had that was newer. */
  | { kind: 'accepted'; rev: number; late: StorePatch }
  | { kind: 'refused'; status: number; code: string; message: string; key?: string }
  | { kind: 'unreachable' };

/** What has changed since a revision (0 asks for everything), or all that lies below a part. */
export type Question = { since: number } | { below: string };

export interface LoadedStore {
  data: StorePatch;
  /** What the data lack isn't there. */
  whole: boolean;
  /** Lists of which only the end is here. */
  cut: string[];
  /** 0 for a server that doesn't number its changes. */
  rev: number;
  /** How often damage has cost the server data. */
  damage: number;
}

/** The road between the store and the authority for its values. */
export interface StoreBackend {
  /** Blocks until the answer is there, for callers that rely on what they read. */
  loadNow(question: Question): LoadedStore | null;
  load(question: Question): Promise<LoadedStore | null>;
  /** Never fails; every ending is an outcome. */
  save(save: Save): Promise<SaveOutcome>;
  /** A last try while the page goes away; nobody will see the outcome. */
  handOver(save: Save): void;
}
