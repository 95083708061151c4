import { rmSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { isDamage, SQLITE, sqliteCode } from '../sqlite-errors.ts';

/** So many unreadable rows in a row are taken for the end. Trying them takes a second. */
const PATIENCE = 100_000;

/** Where SQLite keeps the last number that it gave out in each table that never gives one out again. */
const NUMBERING = 'sqlite_sequence';

/** More than the numbers that can be lost with their rows, so that none is given out twice. */
const LOST_NUMBERS = 1_000_000;

export interface Copied {
  rows: number;
  /** There was nothing that couldn't be read. */
  complete: boolean;
}

export const NOTHING: Copied = { rows: 0, complete: false };

interface Table {
  name: string;
  /** Its rows are numbered, so reading can go on behind a fault. */
  numbered: boolean;
}

/** Copies into a new database what can be read of a damaged one, whatever tables it has. */
export function copyReadable(damaged: string, rescued: string): Copied {
  const from = new DatabaseSync(damaged, { readOnly: true, defensive: false });
  const to = new DatabaseSync(rescued);
  let isFull = false;
  try {
    // With it, SQLite also reads a file that is shorter than it should be.
    from.exec('PRAGMA writable_schema = ON');
    to.exec('BEGIN EXCLUSIVE');
    to.exec(`PRAGMA user_version = ${from.prepare('PRAGMA user_version').get()?.user_version}`);
    // Counts the rescues, so that pages notice one.
    to.exec(`PRAGMA application_id = ${Number(from.prepare('PRAGMA application_id').get()?.application_id) + 1}`);
    const tables = copySchema(from, to);
    // The last numbers first: the rows carry them on.
    const isNumbered = to.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?').get(NUMBERING);
    const numbering = isNumbered && copyRows(from, to, { name: NUMBERING, numbered: true });
    const copied = tables.map((table) => copyRows(from, to, table));
    if (numbering?.complete === false) to.exec(`UPDATE ${NUMBERING} SET seq = seq + ${LOST_NUMBERS}`);
    to.exec('COMMIT');
    return {
      rows: copied.reduce((sum, { rows }) => sum + rows, 0),
      complete: copied.every(({ complete }) => complete),
    };
  } catch (error) {
    // Without its schema, the rest of a file says nothing.
    if (isDamage(error)) return NOTHING;
    isFull = sqliteCode(error) === SQLITE.FULL;
    throw error;
  } finally {
    from.close();
    to.close();
    // SQLite would only give back the room with the next try.
    if (isFull) for (const part of ['', '-journal']) rmSync(rescued + part, { force: true });
  }
}

/** Creates the tables with their indexes. */
function copySchema(from: DatabaseSync, to: DatabaseSync): Table[] {
  // Virtual tables create those in their shadow themselves.
  const tables = from
    .prepare(`
    SELECT name, sql, NOT wr AS numbered FROM sqlite_schema JOIN pragma_table_list USING (name)
    WHERE schema = 'main' AND pragma_table_list.type IN ('table', 'virtual') AND name NOT LIKE 'sqlite_%'
  `)
    .all() as { name: string; sql: string; numbered: number }[];
  const indexes = from.prepare("SELECT sql FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL").all();
  for (const { sql } of tables) to.exec(sql);
  for (const { sql } of indexes) to.exec(String(sql));
  return tables.map(({ name, numbered }) => ({ name, numbered: numbered === 1 }));
}

function copyRows(from: DatabaseSync, to: DatabaseSync, { name, numbered }: Table): Copied {
  const columns = from
    .prepare('SELECT name FROM pragma_table_info(?)')
    .all(name)
    .map((column) => quoted(column.name));
  // Unnumbered rows all count as number 1: behind a fault there is no second.
  const number = numbered ? 'rowid' : '1';
  const read = from.prepare(
    `SELECT ${number}, ${columns} FROM ${quoted(name)} WHERE ${number} >= ? ORDER BY ${number}`,
  );
  const written = numbered ? [number, ...columns] : columns;
  const write = to.prepare(`INSERT OR IGNORE INTO ${quoted(name)} (${written}) VALUES (${written.map(() => '?')})`);
  const copied = { rows: 0, complete: true };
  for (const row of readableRows(read, () => (copied.complete = false))) {
    copied.rows += Number(write.run(...row.slice(-written.length)).changes);
  }
  return copied;
}

/** Yields the rows, each behind its number, and feels its way over what can't be read. */
function* readableRows(read: StatementSync, onFault: () => void): Generator<SQLInputValue[]> {
  read.setReadBigInts(true);
  read.setReturnArrays(true);
  let next = 1n;
  for (let misses = 0; misses < PATIENCE; misses++, next++) {
    const start = next;
    try {
      for (const row of read.iterate(start) as Iterable<unknown> as Iterable<[bigint, ...SQLInputValue[]]>) {
        const [number] = row;
        if (number < start || row.some(endsInZeros)) {
          onFault();
          continue;
        }
        if (number >= next) {
          next = number + 1n;
          misses = 0;
        }
        yield row;
      }
      return;
    } catch (error) {
      if (!isDamage(error) && sqliteCode(error) !== SQLITE.IO_ERROR) throw error;
      onFault();
    }
  }
}

/** Where a file ends within a page, SQLite reads the rest of the page as zeros. */
const endsInZeros = (value: unknown) => typeof value === 'string' && value.endsWith('\0');

const quoted = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`;
