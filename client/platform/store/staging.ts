import { partAbove } from '../../../common/parts.ts';
import type { StorePatch } from '../../../common/protocol/store.ts';
import type { Save } from './backend.ts';
import type { LocalStore } from './local.ts';

const STAGED = 'ostrel_store_stage';
/** By part, fingerprints of the texts that it may replace. */
const BASES = 'ostrel_store_stage_bases';
const BLIND = 'ostrel_store_stage_blind';

type Bases = NonNullable<Save['bases']>;

/** The longest values that are tried to keep, one after the other, when there is no room for all. */
const SHORTER = [1_000_000, 100_000, 10_000, 1000];

/**
 * Changes that the server hasn't confirmed, kept in the browser until it has. Blind changes are
 * kept apart: pages made them before any load had succeeded, perhaps from defaults.
 */
export function createStaging(storage: LocalStore) {
  /** By key, what the local storage had no room for. Lives as long as the page. */
  const overflow = new Map<string, string>();

  function read<T extends object>(key: string): T {
    try {
      const value = JSON.parse(overflow.get(key) ?? storage.getItem(key) ?? '{}');
      return value && typeof value === 'object' ? value : ({} as T);
    } catch {
      return {} as T;
    }
  }

  function write(key: string, record: object) {
    overflow.delete(key);
    if (keep(key, record)) return;
    overflow.set(key, JSON.stringify(record));
    // A long value, such as a recording, doesn't take the others with it when the page ends.
    for (const length of SHORTER) {
      const short = Object.entries(record).filter(([, value]) => String(value).length <= length);
      if (keep(key, Object.fromEntries(short))) return;
    }
  }

  function keep(key: string, record: object): boolean {
    try {
      storage.removeItem(key);
      if (Object.keys(record).length > 0) storage.setItem(key, JSON.stringify(record));
      return true;
    } catch {
      return false;
    }
  }

  return {
    patch: () => read<StorePatch>(STAGED),

    /** `basesOf` gives fingerprints of what a text may replace. */
    stage(patch: StorePatch, basesOf: (part: string, text: string | null) => string[]) {
      if (Object.keys(patch).length === 0) return;
      const staged = read<StorePatch>(STAGED);
      const bases = read<Bases>(BASES);
      for (const [part, text] of Object.entries(patch)) {
        // Added again at the end: a record that comes back must stand before what lies in it.
        if (staged[part] === null) delete staged[part];
        staged[part] = text;
        bases[part] = [...new Set([...(bases[part] ?? []), ...basesOf(part, text)])];
      }
      write(STAGED, staged);
      write(BASES, bases);
    },

    /** Everything staged, as one save. It stays staged until the server has confirmed it. */
    take(): Omit<Save, 'id'> | null {
      const patch = read<StorePatch>(STAGED);
      if (Object.keys(patch).length === 0) return null;
      return { patch, bases: read<Bases>(BASES) };
    },

    /** Removes what the server has confirmed. What was staged over it since stays. */
    forget(patch: StorePatch) {
      const staged = read<StorePatch>(STAGED);
      const bases = read<Bases>(BASES);
      const arrived = Object.keys(patch).filter((part) => part in staged && staged[part] === patch[part]);
      if (arrived.length === 0) return;
      for (const part of arrived) {
        delete staged[part];
        delete bases[part];
      }
      write(STAGED, staged);
      write(BASES, bases);
    },

    blind: () => read<StorePatch>(BLIND),
    setBlind: (patch: StorePatch) => write(BLIND, patch),
  };
}

export type Staging = ReturnType<typeof createStaging>;

/**
 * The changes that replace nothing in `data`: new values, and new records of lists. Deletions and
 * new members of a known record are not among them.
 */
export function additionsTo(data: StorePatch, changes: StorePatch): StorePatch {
  const added: StorePatch = {};
  for (const [part, text] of Object.entries(changes)) {
    const above = partAbove(part);
    const fits = !above || above in added || data[above]?.endsWith('[]');
    if (text !== null && fits && !(part in data)) added[part] = text;
  }
  return added;
}
