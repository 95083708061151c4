import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { isDamage, SQLITE, sqliteCode } from '../sqlite-errors.ts';
import { isNewer, STEPS } from '../tables.ts';

/** Where the file says which format a program has to know to write to it, and the last one that there is. */
const WRITE_FORMAT = 18;
const LAST_FORMAT = 2;

/**
 * Whether the database is damaged. The whole file is read (0.2 s for 200 MB), so that damage is found before it spreads
 * and gets into backups.
 */
export function isDamaged(file: string): boolean {
  // SQLite would open an empty file as a new database.
  if (statSync(file).size === 0 || !isWritable(file)) return true;
  // A connection that can write would change the file when it closes.
  const database = new DatabaseSync(file, { readOnly: true });
  try {
    return !hasSoundTables(database) || database.prepare('PRAGMA quick_check(1)').get()?.quick_check !== 'ok';
  } catch (error) {
    // SQLite calls some damage of the schema a mistake in SQL.
    return isDamage(error) || sqliteCode(error) === SQLITE.ERROR;
  } finally {
    database.close();
  }
}

/** Whether the schema has what this version's steps have made, to the letter. `quick_check` takes any other for good. */
function hasSoundTables(database: DatabaseSync): boolean {
  const version = Number(database.prepare('PRAGMA user_version').get()!.user_version);
  if (isNewer(version)) return true;
  if (version < 0 || version > STEPS.length) return false;
  const fresh = new DatabaseSync(':memory:');
  for (const step of STEPS.slice(0, version)) step(fresh);
  const [ours, theirs] = [fresh, database].map((each) =>
    each
      .prepare('SELECT type, name, tbl_name, sql FROM sqlite_schema')
      .all()
      .map((row) => JSON.stringify(row)),
  );
  fresh.close();
  return ours!.every((row) => theirs!.includes(row));
}

/** Whether SQLite would write to the file. With an unknown format, it only says so when something is to be saved. */
function isWritable(file: string): boolean {
  const descriptor = openSync(file, 'r');
  const format = Buffer.alloc(1);
  readSync(descriptor, format, 0, 1, WRITE_FORMAT);
  closeSync(descriptor);
  return format[0]! <= LAST_FORMAT;
}
