/** What the store keeps in this browser: changes until the server has them, and the theme for the first frame. */
import type { StorePatch } from '../../../common/protocol/store.ts';
import { BOOT_THEME_KEY } from '../../base/boot-theme.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import type { Blind } from './blind.ts';

/** What the store needs of the browser's local storage. */
export interface LocalStore extends Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> {
  keys(): string[];
}

/** The browser's local storage. Where it is forbidden, even naming it throws; so each call does, not the whole page. */
export const browserStorage: LocalStore = {
  getItem: (key) => localStorage.getItem(key),
  setItem: (key, value) => localStorage.setItem(key, value),
  removeItem: (key) => localStorage.removeItem(key),
  keys: () => Object.keys(localStorage),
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
export function keptKeys(beginning: string, storage = browserStorage): string[] {
  try {
    return storage
      .keys()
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

/**
 * Removes from a record that is to be kept what has no room in that many characters, and returns its names. The newest
 * member is the last.
 */
export function dropOldest(all: Record<string, unknown>, room: number): string[] {
  const lengths = Object.entries(all).map(([id, value]) => ({ id, length: JSON.stringify(value).length }));
  let left = room;
  const dropped: string[] = [];
  for (const { id, length } of lengths.toReversed()) {
    if (length <= left) left -= length;
    else dropped.push(id);
  }
  for (const id of dropped) delete all[id];
  return dropped;
}

/** Before the page's name. Older versions kept the changes of all tabs under this key alone. */
const STAGED = 'ostrel_store_stage/';
const OLD_STAGED = 'ostrel_store_stage';
const OLD_BASES = 'ostrel_store_stage_bases';
const BLIND = 'ostrel_store_stage_blind';
const ORIGINS = 'ostrel_store_stage_blind_origins';

/** What has become of a part, as long as the server hasn't confirmed it. */
export interface Change {
  text: string | null;
  /** When it was written. The pages of one browser share its clock. */
  time: number;
  /** Of a change that was held back, fingerprints of the texts that it may replace: others may have written newer ones. */
  bases?: string[];
  /** When these were noted. The page may have heard of later texts since. */
  notedAt?: number;
  /** Whether the server is known to have a newer text. */
  isLate?: boolean;
}

/** The most texts of a part that are remembered. Only a part that is written over and over has as many. */
const MAX_BASES = 100;

/** Joins two lists of fingerprints. The later ones stand at the end, each once. */
export const joinBases = (earlier: string[], later: string[]): string[] =>
  [...new Set([...earlier, ...later].toReversed())].slice(0, MAX_BASES).toReversed();

/** What a page has staged. For the names, see `StoreWrite`. */
interface Staged {
  id: string;
  after: string[];
  changes: Record<string, Change>;
}

/** The longest values that are kept. The next length is tried if there is no room for the one before. */
const LENGTHS = [Infinity, 1_000_000, 100_000, 10_000, 1000, 0];

/**
 * What outlasts a page in its browser until the server has it. Each page has a place of its own, since tabs share the
 * storage without a lock. Blind changes are kept apart: pages made them before any load had succeeded, perhaps from
 * defaults.
 */
export class Staging {
  readonly #storage: LocalStore;
  /** What didn't fit into local storage. Lost with the page. */
  #blindOverflow: StorePatch = {};

  constructor(storage: LocalStore) {
    this.#storage = storage;
  }

  /** What each page has staged, by its name; '' stands for older versions. */
  saves(): Map<string, Staged> {
    const keys = keptKeys(STAGED, this.#storage);
    const staged = new Map(keys.map((key) => [key.slice(STAGED.length), this.#read(key) as Staged]));
    const bases = this.#read(OLD_BASES);
    const old = Object.entries(this.#read(OLD_STAGED)).map(([part, text]) => [
      part,
      { text, time: 0, bases: bases[part] },
    ]);
    if (old.length > 0) staged.set('', { id: '', after: [], changes: Object.fromEntries(old) });
    return staged;
  }

  /**
   * Keeps as much of a page's changes as there is room for, and returns whether that was all. One long value, such as a
   * recording, mustn't take the others with it when the page ends.
   */
  stage(page: string, { changes, ...staged }: Staged): boolean {
    const patch = Object.fromEntries(Object.entries(changes).map(([part, { text }]) => [part, text]));
    const fits = partsThatFit(patch, (isShort) =>
      this.#keep(STAGED + page, { ...staged, changes: pick(changes, isShort) }),
    );
    return Object.keys(patch).every(fits);
  }

  /** Removes what a page has staged; with `id` only that save, and not a later one. */
  remove(page: string, id?: string): boolean {
    if (!page) return this.#keep(OLD_STAGED, {}) && this.#keep(OLD_BASES, {});
    return (id !== undefined && this.#read(STAGED + page).id !== id) || this.#keep(STAGED + page, {});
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

  #read(key: string) {
    return readKept(key, this.#storage);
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
export function inOrder(patch: StorePatch): StorePatch {
  const depthOf = (part: string) => part.split('/').length;
  return Object.fromEntries(Object.entries(patch).toSorted(([one], [other]) => depthOf(one) - depthOf(other)));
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
