import { rmSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { isDamage, SQLITE, sqliteCode } from '../sqlite-errors.ts';

/** The number of unreadable row numbers in a row after which the rest counts as lost. Trying them takes a second. */
const MAX_MISSES = 100_000;

/** SQLite's table of the last row number of each table with AUTOINCREMENT. */
const SEQUENCES = 'sqlite_sequence';

/**
 * Added to last row numbers that can't be trusted: more than can be lost with their rows, so no number is used twice.
 */
const SEQUENCE_GAP = 1_000_000;

interface Copied {
  rows: number;
  /** Whether everything could be read. */
  complete: boolean;
}

export const NOTHING: Copied = { rows: 0, complete: false };

interface Table {
  name: string;
  /** Whether the table has row numbers, so that reading can go on after a damaged row. */
  numbered: boolean;
}

/** Copies what can be read of a damaged database into a new one, whatever tables it has. */
export function copyReadable(damaged: string, rescued: string): Copied {
  const from = new DatabaseSync(damaged, { readOnly: true, defensive: false });
  const to = new DatabaseSync(rescued);
  let isFull = false;
  try {
    // With `writable_schema`, SQLite also reads a truncated file.
    from.exec('PRAGMA writable_schema = ON');
    to.exec('BEGIN EXCLUSIVE');
    to.exec(`PRAGMA user_version = ${from.prepare('PRAGMA user_version').get()?.user_version}`);
    // The number counts the rescues, so that open pages notice one and send what they still have.
    to.exec(`PRAGMA application_id = ${Number(from.prepare('PRAGMA application_id').get()?.application_id) + 1}`);
    const tables = copySchema(from, to);
    // The last row numbers are copied before the rows, which raise them where needed.
    const hasSequences = to.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?').get(SEQUENCES);
    const sequences = hasSequences && copyRows(from, to, { name: SEQUENCES, numbered: true });
    const copied = tables.map((table) => copyRows(from, to, table));
    if (sequences?.complete === false) to.exec(`UPDATE ${SEQUENCES} SET seq = seq + ${SEQUENCE_GAP}`);
    to.exec('COMMIT');
    return {
      rows: copied.reduce((sum, { rows }) => sum + rows, 0),
      complete: copied.every(({ complete }) => complete),
    };
  } catch (error) {
    // Without a readable schema there is nothing to copy.
    if (isDamage(error)) return NOTHING;
    isFull = sqliteCode(error) === SQLITE.FULL;
    throw error;
  } finally {
    from.close();
    to.close();
    // Deleting the copy now frees the disk at once instead of at the next try.
    if (isFull) for (const part of ['', '-journal']) rmSync(rescued + part, { force: true });
  }
}

/** Creates the tables with their indexes. */
function copySchema(from: DatabaseSync, to: DatabaseSync): Table[] {
  // Shadow tables are left out: their virtual tables create them.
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
  // In a table WITHOUT ROWID every row counts as number 1, so reading ends at the first damaged row.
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

/** Yields rows with their row number in front, and skips damaged ones by trying each next number. */
function* readableRows(read: StatementSync, onFault: () => void): Generator<SQLInputValue[]> {
  read.setReadBigInts(true);
  read.setReturnArrays(true);
  let next = 1n;
  for (let misses = 0; misses < MAX_MISSES; misses++, next++) {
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

/** Whether a text has lost its end: in a truncated file, SQLite reads the missing rest of the last page as zeros. */
const endsInZeros = (value: unknown) => typeof value === 'string' && value.endsWith('\0');

const quoted = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`;
