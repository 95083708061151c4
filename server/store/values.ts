import type { DatabaseSync } from 'node:sqlite';
import { isEarlierSave, type LastWrite, type StorePatch } from '../../common/protocol.ts';
import { transaction } from '../database.ts';

/** How many writes are remembered, so that one that arrives again is recognised. */
const REMEMBERED_WRITES = 100_000;

/** A person's values: texts under keys, each write numbered. */
export interface Values {
  all(): Record<string, string>;
  /** The number of the newest write, 0 before the first. */
  revision(): number;
  /**
   * Applies a patch as a whole. A `save` may arrive twice, when a page could not see the answer
   * to its first try, or after a later one of its page: neither changes anything newer. `applied`
   * is what took effect, `late` are the keys that a later save had already written.
   */
  write(patch: StorePatch, save?: string): { rev: number; applied: StorePatch; late: string[] };
  /** Those of the named writes that have been applied. */
  accepted(saves: readonly string[]): string[];
  /** By key, the last write that has an identity. */
  lastWrites(): Record<string, LastWrite>;
}

export function openValues(database: DatabaseSync): Values {
  // A deleted key keeps its row, so that a late write can be told from a new one.
  database.exec(`
    CREATE TABLE IF NOT EXISTS store_values (key TEXT NOT NULL UNIQUE, value TEXT, save TEXT);
    CREATE TABLE IF NOT EXISTS store_writes (rev INTEGER PRIMARY KEY AUTOINCREMENT, save TEXT UNIQUE);
  `);
  const all = database.prepare('SELECT key, value FROM store_values WHERE value IS NOT NULL');
  const lastSave = database.prepare('SELECT save FROM store_values WHERE key = ?');
  const put = database.prepare(
    'INSERT INTO store_values (key, value, save) VALUES (?, ?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value, save = excluded.save',
  );
  const number = database.prepare('INSERT INTO store_writes (save) VALUES (?)');
  const forget = database.prepare('DELETE FROM store_writes WHERE rev <= ?');
  const revOf = database.prepare('SELECT rev FROM store_writes WHERE save = ?');
  const origins = database.prepare('SELECT key, rev, save FROM store_values JOIN store_writes USING (save)');
  const newest = database.prepare('SELECT max(rev) AS rev FROM store_writes');

  function isLate(key: string, save: string | undefined): boolean {
    const last = save && lastSave.get(key)?.save;
    return Boolean(last) && isEarlierSave(save as string, last as string);
  }

  return {
    all: () => Object.fromEntries(all.all().map(({ key, value }) => [key as string, value as string])),

    revision: () => Number(newest.get()?.rev ?? 0),

    write(patch, save) {
      return transaction(database, () => {
        const before = save ? revOf.get(save) : undefined;
        if (before) return { rev: Number(before.rev), applied: {}, late: [] };
        const late = Object.keys(patch).filter((key) => isLate(key, save));
        const applied = Object.entries(patch).filter(([key]) => !late.includes(key));
        for (const [key, value] of applied) put.run(key, value, save ?? null);
        const rev = Number(number.run(save ?? null).lastInsertRowid);
        forget.run(rev - REMEMBERED_WRITES);
        return { rev, applied: Object.fromEntries(applied), late };
      });
    },

    accepted: (saves) => saves.filter((save) => revOf.get(save)),

    lastWrites: () => Object.fromEntries(origins.all().map(({ key, rev, save }) => [key, { rev, save }])),
  };
}
