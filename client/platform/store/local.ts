/** What the store keeps in this browser: changes until the server has them, and the theme for the first frame. */
import type { StorePatch } from '../../../common/protocol/store.ts';
import { BOOT_THEME_KEY } from '../../base/boot-theme.ts';
import type { Save } from './backend.ts';

/** What the store needs of the browser's local storage. */
export type LocalStore = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** The browser's local storage. Where it is forbidden, even naming it throws; so each call does, not the whole page. */
export const browserStorage: LocalStore = {
  getItem: (key) => localStorage.getItem(key),
  setItem: (key, value) => localStorage.setItem(key, value),
  removeItem: (key) => localStorage.removeItem(key),
};

const STAGED = 'ostrel_store_stage';
/** The key of the fingerprints of the texts that each staged part may replace. */
const BASES = 'ostrel_store_stage_bases';
const BLIND = 'ostrel_store_stage_blind';

type Bases = NonNullable<Save['bases']>;

/**
 * The longest values that are kept when there is no room for all. The next length is tried if the one before is still
 * too much.
 */
const SHORTER = [1_000_000, 100_000, 10_000, 1000];

/**
 * Changes that the server hasn't confirmed, kept in the browser until it has. Blind changes are
 * kept apart: pages made them before any load had succeeded, perhaps from defaults.
 */
export class Staging {
  readonly #storage: LocalStore;
  /** By key, what didn't fit into local storage. Lost with the page. */
  readonly #overflow = new Map<string, string>();

  constructor(storage: LocalStore) {
    this.#storage = storage;
  }

  patch(): StorePatch {
    return this.#read(STAGED);
  }

  /** Keeps changes. `basesOf` gives fingerprints of the texts that a change may replace. */
  stage(patch: StorePatch, basesOf: (part: string, text: string | null) => string[]) {
    if (Object.keys(patch).length === 0) return;
    const staged = this.patch();
    const bases = this.#read<Bases>(BASES);
    for (const [part, text] of Object.entries(patch)) {
      // The part moves to the end: a record that comes back must stand before what lies in it.
      if (staged[part] === null) delete staged[part];
      staged[part] = text;
      bases[part] = [...new Set([...(bases[part] ?? []), ...basesOf(part, text)])];
    }
    this.#write(STAGED, staged);
    this.#write(BASES, bases);
  }

  /** Everything staged, as one save. It stays staged until the server has confirmed it. */
  take(): Omit<Save, 'id'> | null {
    const patch = this.patch();
    if (Object.keys(patch).length === 0) return null;
    return { patch, bases: this.#read<Bases>(BASES) };
  }

  /** Removes what the server has confirmed. Texts that were staged since stay. */
  forget(patch: StorePatch) {
    const staged = this.patch();
    const bases = this.#read<Bases>(BASES);
    const arrived = Object.keys(patch).filter((part) => part in staged && staged[part] === patch[part]);
    if (arrived.length === 0) return;
    for (const part of arrived) {
      delete staged[part];
      delete bases[part];
    }
    this.#write(STAGED, staged);
    this.#write(BASES, bases);
  }

  blind(): StorePatch {
    return this.#read(BLIND);
  }

  setBlind(patch: StorePatch) {
    this.#write(BLIND, patch);
  }

  #read<T extends object>(key: string): T {
    try {
      const value = JSON.parse(this.#overflow.get(key) ?? this.#storage.getItem(key) ?? '{}');
      return value && typeof value === 'object' ? value : ({} as T);
    } catch {
      return {} as T;
    }
  }

  #write(key: string, record: object) {
    this.#overflow.delete(key);
    if (this.#keep(key, record)) return;
    this.#overflow.set(key, JSON.stringify(record));
    // One long value, such as a recording, mustn't take the others with it when the page ends.
    for (const length of SHORTER) {
      const short = Object.entries(record).filter(([, value]) => String(value).length <= length);
      if (this.#keep(key, Object.fromEntries(short))) return;
    }
    // What stands there still is older.
    this.#keep(key, {});
  }

  /** Replaces the text in one step: the page may be ended at any moment. */
  #keep(key: string, record: object): boolean {
    try {
      if (Object.keys(record).length > 0) this.#storage.setItem(key, JSON.stringify(record));
      else this.#storage.removeItem(key);
      return true;
    } catch {
      return false;
    }
  }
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
