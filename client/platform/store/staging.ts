import { pageOf, type Base, type StorePatch } from '../../../common/protocol.ts';
import type { Save } from './backend.ts';
import type { LocalStore } from './local.ts';

const STAGED = 'ostrel_store_stage';
/** Which delivery each staged value belongs to. */
const SAVES = 'ostrel_store_stage_saves';
/** What each staged value was built on. */
const BASES = 'ostrel_store_stage_bases';
const BLIND = 'ostrel_store_stage_blind';

/**
 * Changes that the server hasn't confirmed, kept in the browser until it has.
 *
 * Blind changes stand apart: they were made before any load had succeeded, so they may
 * rest on defaults instead of on the person's data.
 */
export function createStaging(storage: LocalStore, baseOf: (key: string) => number) {
  /** What the local storage had no room for lives as long as the page. */
  const overflow = new Map<string, string>();
  /** This page and those whose undelivered changes it shows: what it writes holds theirs. */
  const pages = new Set<string>();

  function read<T extends object>(key: string): T {
    try {
      const value = JSON.parse(overflow.get(key) ?? storage.getItem(key) ?? '{}');
      return value && typeof value === 'object' ? value : ({} as T);
    } catch {
      return {} as T;
    }
  }

  function write(key: string, record: object) {
    const text = Object.keys(record).length > 0 ? JSON.stringify(record) : null;
    overflow.delete(key);
    try {
      storage.removeItem(key);
      if (text) storage.setItem(key, text);
    } catch {
      if (text) overflow.set(key, text);
    }
  }

  function drop(matches: (key: string, save: string | undefined) => boolean) {
    const patch = read<StorePatch>(STAGED);
    const saves = read<Record<string, string>>(SAVES);
    const bases = read<Record<string, Base>>(BASES);
    const gone = Object.keys(patch).filter((key) => matches(key, saves[key]));
    if (gone.length === 0) return;
    for (const key of gone) {
      delete patch[key];
      delete saves[key];
      delete bases[key];
    }
    write(STAGED, patch);
    write(SAVES, saves);
    write(BASES, bases);
  }

  return {
    /** All staged values, the newest of each key. */
    patch: () => read<StorePatch>(STAGED),

    /** The staged values as deliveries, the oldest first. */
    saves(): Save[] {
      const saves = read<Record<string, string>>(SAVES);
      const bases = read<Record<string, Base>>(BASES);
      const found = new Map<string, Required<Save>>();
      for (const [key, value] of Object.entries(read<StorePatch>(STAGED))) {
        const id = saves[key] ?? '';
        const save = found.get(id) ?? { id, patch: {}, bases: {} };
        save.patch[key] = value;
        if (bases[key]) save.bases[key] = bases[key];
        found.set(id, save);
      }
      return [...found.values()];
    },

    stage({ id, patch }: Save) {
      const staged = read<StorePatch>(STAGED);
      const saves = read<Record<string, string>>(SAVES);
      const bases = read<Record<string, Base>>(BASES);
      pages.add(pageOf(id));
      for (const [key, value] of Object.entries(patch)) {
        // Set anew, so that the order of keys is the order of deliveries.
        delete staged[key];
        staged[key] = value;
        saves[key] = id;
        bases[key] = { rev: baseOf(key), pages: [...pages] };
      }
      write(STAGED, staged);
      write(SAVES, saves);
      write(BASES, bases);
    },

    /** These deliveries have arrived; what was staged over them since stays. */
    forget: (ids: readonly string[]) => drop((_key, save) => ids.includes(save ?? '')),

    /** Newer values of these keys have arrived. */
    supersede: (keys: readonly string[]) => drop((key) => keys.includes(key)),

    /** This page shows the staged values of these keys. */
    takeOver(keys: readonly string[]) {
      const bases = read<Record<string, Base>>(BASES);
      for (const page of keys.flatMap((key) => bases[key]?.pages ?? [])) pages.add(page);
    },

    blind: () => read<StorePatch>(BLIND),
    setBlind: (patch: StorePatch) => write(BLIND, patch),
  };
}

export type Staging = ReturnType<typeof createStaging>;
