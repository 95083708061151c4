import type { DatabaseSync } from 'node:sqlite';
import { changesToText, partAbove, Parts } from '../common/parts.ts';

/**
 * The migrations that lead from an empty database to today's tables. `openDatabase` runs those that a file hasn't had
 * yet, in order. To add or change a table, append a step. Never edit a released step: existing files wouldn't get the
 * change, and would be taken for damaged.
 *
 * Damage can also lower the number of steps that a file says it has had, so a step must do no harm when it is repeated.
 * Rows without a schema are recognised by the number and the types of their values: no two tables may have the same.
 */
export const STEPS: readonly ((database: DatabaseSync) => void)[] = [createStore, createMemory, createImports];

/** No newer version is so many steps ahead. A higher number is damage. */
const STEPS_AHEAD = 100;

/** Whether a file with this number of steps is of a newer version. */
export const isNewer = (version: number) => version > STEPS.length && version <= STEPS.length + STEPS_AHEAD;

/** Tells the user about a file of a newer version. */
export const TOO_NEW = '它来自更新的版本，这个版本读不了。文件没有改动，请更新程序后再启动。';

/**
 * Creates the store's tables. The first versions kept no number, so a file may have them already, or those of an
 * earlier form.
 */
function createStore(database: DatabaseSync) {
  // A deleted part keeps its row as a tombstone without a value, for pages that were offline.
  database.exec(`
    CREATE TABLE IF NOT EXISTS store_parts (above TEXT NOT NULL, name TEXT NOT NULL, value TEXT, save TEXT NOT NULL, rev INTEGER NOT NULL, UNIQUE (above, name));
    CREATE INDEX IF NOT EXISTS store_places ON store_parts (above, CAST(value AS REAL));
    CREATE INDEX IF NOT EXISTS store_news ON store_parts (rev);
  `);
  if (database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'store_values'").get()) splitValues(database);
}

/** Moves values that were kept as one text each into parts. */
function splitValues(database: DatabaseSync) {
  const put = database.prepare("REPLACE INTO store_parts (above, name, value, save, rev) VALUES (?, ?, ?, '', 1)");
  const values = database.prepare('SELECT key, value FROM store_values WHERE value IS NOT NULL').iterate();
  for (const { key, value } of values as Iterable<Record<string, unknown>> as Iterable<Record<string, string>>) {
    for (const [part, text] of Object.entries(changesToText(new Parts(), key!, value!))) {
      const above = partAbove(part);
      put.run(above, above ? part.slice(above.length + 1) : part, text);
    }
  }
  database.exec('DROP TABLE store_values; DROP TABLE IF EXISTS store_writes');
}

function createMemory(database: DatabaseSync) {
  // With AUTOINCREMENT no revision or build is used twice, even after a rescue.
  database.exec(`
    CREATE TABLE IF NOT EXISTS memory_entries (member TEXT NOT NULL, id TEXT NOT NULL, place INTEGER NOT NULL, value TEXT NOT NULL, UNIQUE (member, id));
    CREATE TABLE IF NOT EXISTS memory_revisions (rev INTEGER PRIMARY KEY AUTOINCREMENT, save TEXT);
    CREATE TABLE IF NOT EXISTS memory_buckets (build INTEGER PRIMARY KEY AUTOINCREMENT, fingerprint TEXT NOT NULL UNIQUE, dims INTEGER NOT NULL);
    CREATE TABLE IF NOT EXISTS memory_vectors (fingerprint TEXT NOT NULL, id TEXT NOT NULL, hash TEXT NOT NULL, vector TEXT NOT NULL, UNIQUE (fingerprint, id));
  `);
}

/**
 * Creates the record of the last backup that was taken over: its name tells an interrupted import from one that has to
 * be finished.
 */
function createImports(database: DatabaseSync) {
  database.exec('CREATE TABLE IF NOT EXISTS last_import (id TEXT NOT NULL, rev INTEGER NOT NULL)');
}
