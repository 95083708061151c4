import type { LastWrite, StorePatch } from '../../../common/protocol.ts';

/** One delivery of changes. Its id lets the server recognise it when it arrives again. */
export interface Save {
  id: string;
  patch: StorePatch;
}

export type SaveOutcome =
  /** `late` are keys for which the server had something newer. */
  | { kind: 'accepted'; rev: number; late: string[] }
  | { kind: 'refused'; status: number; code: string; message: string; key?: string }
  | { kind: 'unreachable' };

/** What the page asks along with a load. */
export interface LoadQuestion {
  /** Deliveries whose outcome this browser never saw. */
  saves: string[];
  /** The revision that the page already shows; 0 for none. */
  rev: number;
}

export interface LoadedStore {
  /** Everything the server holds; absent when the page already shows it. */
  data?: Record<string, string>;
  /** 0 for a server that doesn't number its changes. */
  rev: number;
  accepted: string[];
  /** By key, when and by whom the value was written last. */
  writes: Record<string, LastWrite>;
}

/** The road between the store and the authority for its values. */
export interface StoreBackend {
  /** Blocks until the answer is there, for the one load whose callers rely on a full copy. */
  loadNow(question: LoadQuestion): LoadedStore | null;
  load(question: LoadQuestion): Promise<LoadedStore | null>;
  /** Never fails; every ending is an outcome. */
  save(save: Save): Promise<SaveOutcome>;
  /** A last try while the page goes away; nobody will see the outcome. */
  handOver(save: Save): void;
}
