/** What the store keeps in this browser: changes until the server has them, and the theme for the first frame. */
import type { StorePatch } from '../../../common/protocol/store.ts';
import { BOOT_THEME_KEY } from '../../base/boot-theme.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import type { Save } from './backend.ts';
import type { Blind } from './blind.ts';

/** What the store needs of the browser's local storage. */
export type LocalStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** The browser's local storage. Where it is forbidden, even naming it throws; so each call does, not the whole page. */
export const browserStorage: LocalStore = {
  getItem: (key) => localStorage.getItem(key),
  setItem: (key, value) => localStorage.setItem(key, value),
  removeItem: (key) => localStorage.removeItem(key),
};

/** A record that is kept in this browser; empty when there is none, or where local storage is forbidden. */
export function readKept(key: string, storage = browserStorage): Record<string, any> {
  try {
    const record: unknown = parseJson(storage.getItem(key) ?? '');
    return isRecord(record) ? record : {};
  } catch {
    return {};
  }
}

/** The keys of the records that are kept under names with this beginning, sorted. */
export function keptKeys(beginning: string): string[] {
  try {
    return Object.keys(localStorage)
      .filter((key) => key.startsWith(beginning))
      .toSorted();
  } catch {
    return [];
  }
}

/**
 * Replaces a kept record in one step: the page may be ended at any moment. Returns false where local storage is forbidden
 * or full.
 */
export function keep(key: string, record: object, storage = browserStorage): boolean {
  try {
    if (Object.keys(record).length > 0) storage.setItem(key, JSON.stringify(record));
    else storage.removeItem(key);
    return true;
  } catch {
    return false;
  }
}

const STAGED = 'ostrel_store_stage';
/** The key of the fingerprints of the texts that each staged part may replace. */
const BASES = 'ostrel_store_stage_bases';
const BLIND = 'ostrel_store_stage_blind';
const ORIGINS = 'ostrel_store_stage_blind_origins';

/** Staged changes by part. A text without its bases would replace whatever is newer on the server. */
type Staged = Required<Omit<Save, 'id'>>;

/** The longest values that are kept. The next length is tried if there is no room for the one before. */
const LENGTHS = [Infinity, 1_000_000, 100_000, 10_000, 1000, 0];

/**
 * Changes that the server hasn't confirmed, kept in the browser until it has. Blind changes are
 * kept apart: pages made them before any load had succeeded, perhaps from defaults.
 */
export class Staging {
  readonly #storage: LocalStore;
  /** What didn't fit into local storage. Lost with the page. */
  #overflow: Staged = { patch: {}, bases: {} };
  #blindOverflow: StorePatch = {};

  constructor(storage: LocalStore) {
    this.#storage = storage;
  }

  patch(): StorePatch {
    return { ...this.#read(STAGED), ...this.#overflow.patch };
  }

  /** Keeps changes. `basesOf` gives fingerprints of the texts that a change may replace. */
  stage(patch: StorePatch, basesOf: (part: string, text: string | null) => string[]) {
    if (Object.keys(patch).length === 0) return;
    const stored = this.#stored();
    const added = this.#overflow;
    for (const [part, text] of Object.entries(patch)) {
      const bases = added.bases[part] ?? stored.bases[part] ?? [];
      added.bases[part] = [...new Set([...bases, ...basesOf(part, text)])];
      added.patch[part] = text;
      delete stored.patch[part];
      delete stored.bases[part];
    }
    this.#write(stored, added);
  }

  /** Everything staged, as one save. It stays staged until the server has confirmed it. */
  take(): Staged | null {
    const patch = inOrder(this.patch());
    if (Object.keys(patch).length === 0) return null;
    return { patch, bases: { ...this.#stored().bases, ...this.#overflow.bases } };
  }

  /** Removes what the server has confirmed. Texts that were staged since stay. */
  forget(patch: StorePatch) {
    const stored = this.#stored();
    removeArrived(this.#overflow, patch);
    if (!removeArrived(stored, patch)) return;
    this.#keep(STAGED, stored.patch);
    this.#keep(BASES, stored.bases);
  }

  blind(): Blind {
    const patch = inOrder({ ...this.#read(BLIND), ...this.#blindOverflow });
    return { patch, origins: this.#read(ORIGINS) };
  }

  setBlind({ patch, origins }: Blind) {
    // First: the page may end in between, and without its origin a change counts as a default.
    this.#keep(ORIGINS, origins);
    const fits = partsThatFit(patch, (isShort) => this.#keep(BLIND, pick(patch, isShort)));
    this.#blindOverflow = pick(patch, (part) => !fits(part));
  }

  #stored(): Staged {
    return { patch: this.#read(STAGED), bases: this.#read(BASES) };
  }

  #read(key: string) {
    return readKept(key, this.#storage);
  }

  /**
   * Adds to local storage what there is room for. One long value, such as a recording, mustn't take the others with it when
   * the page ends, and what stands there already may come from another tab.
   */
  #write(stored: Staged, { patch, bases }: Staged) {
    const fits = partsThatFit(
      patch,
      (isShort) =>
        // The page may end in between.
        this.#keep(BASES, { ...stored.bases, ...pick(bases, isShort) }) &&
        this.#keep(STAGED, { ...stored.patch, ...pick(patch, isShort) }),
    );
    const isLong = (part: string) => !fits(part);
    this.#overflow = { patch: pick(patch, isLong), bases: pick(bases, isLong) };
  }

  #keep(key: string, record: object): boolean {
    return keep(key, record, this.#storage);
  }
}

type Choice = (part: string) => boolean;

const pick = <Value>(record: Record<string, Value>, isChosen: Choice) =>
  Object.fromEntries(Object.entries(record).filter(([part]) => isChosen(part)));

/** Has as many parts kept as there is room for, the short ones first, and tells which. `keep` returns whether it could. */
function partsThatFit(patch: StorePatch, keep: (isShort: Choice) => boolean): Choice {
  const upTo = (length: number) => (part: string) => String(patch[part]).length <= length;
  return upTo(LENGTHS.find((length) => keep(upTo(length))) ?? -1);
}

/** Puts each record before what lies in it: nothing can be added to a record that isn't there. */
function inOrder(patch: StorePatch): StorePatch {
  const depthOf = (part: string) => part.split('/').length;
  return Object.fromEntries(Object.entries(patch).toSorted(([one], [other]) => depthOf(one) - depthOf(other)));
}

/** Removes the texts that have arrived, and returns whether there were any. */
function removeArrived({ patch, bases }: Staged, arrived: StorePatch): boolean {
  const parts = Object.keys(arrived).filter((part) => part in patch && patch[part] === arrived[part]);
  for (const part of parts) {
    delete patch[part];
    delete bases[part];
  }
  return parts.length > 0;
}

/** The members of `Store` for what stays in this browser. */
export function createLocalMembers(storage: LocalStore) {
  return {
    /** Lets other subsystems stage their changes; failures reach the caller. */
    rawStage: {
      get: (key: string) => storage.getItem(key),
      set: (key: string, value: string) => storage.setItem(key, value),
      remove: (key: string) => storage.removeItem(key),
    },
    /** The theme of the last visit, for the first frame of the next. Failures are ignored. */
    bootThemeSnapshot: {
      get(): string {
        try {
          return storage.getItem(BOOT_THEME_KEY) ?? '';
        } catch {
          return '';
        }
      },
      set(text: string) {
        try {
          storage.setItem(BOOT_THEME_KEY, text || '');
        } catch {
          // Local storage is forbidden or full.
        }
      },
    },
  };
}
