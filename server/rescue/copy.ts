import { rmSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue } from 'node:sqlite';
import { SQLITE, sqliteCode } from '../sqlite-errors.ts';
import { isNewer, STEPS, TOO_NEW } from '../tables.ts';
import { findLeaves, type Leaves, type Row } from './leaves.ts';
import { openPages, type Pages } from './pages.ts';
import { type Table, tablesIn } from './recognition.ts';

/** SQLite's table of the last row number of each table with AUTOINCREMENT. */
const SEQUENCES = 'sqlite_sequence';

/** Added to last row numbers that can't be trusted: more than can be lost with their rows, so no number is used twice. */
const SEQUENCE_GAP = 1_000_000;

/** Added to the number of rescues when it can't be trusted, since pages must see a higher one than before. */
const RESCUES_GAP = 1000;
const MOST_RESCUES = 1_000_000;

interface Copied {
  rows: number;
  /** Whether everything could be read. */
  complete: boolean;
}

export const NOTHING: Copied = { rows: 0, complete: false };

/** What the damaged schema still says of a table or an index. */
interface Named {
  type: 'table' | 'index';
  name: string;
  table: string;
  sql: string;
  /** The page with which it begins. */
  root: number;
}

/**
 * Copies what can be read of a damaged database into a new one. Our own tables are made anew, and their rows recognised
 * wherever they lie. The damaged schema is asked for all others.
 */
export function copyReadable(damaged: string, rescued: string): Copied {
  const pages = openPages(damaged);
  const to = new DatabaseSync(rescued);
  let isFull = false;
  try {
    const leaves = findLeaves(pages);
    const named = readSchema(leaves);
    const version = versionOf(pages, named);
    if (isNewer(version)) throw new Error(TOO_NEW);
    to.exec('BEGIN EXCLUSIVE');
    // Files from before the first version have the first step's tables, or those from which it makes them.
    for (const step of STEPS.slice(0, Math.max(version, 1))) step(to);
    const copied = copyRows(leaves, named, to);
    to.exec(`PRAGMA user_version = ${version}; PRAGMA application_id = ${rescuesAfter(pages, named)}; COMMIT`);
    return copied;
  } catch (error) {
    isFull = sqliteCode(error) === SQLITE.FULL;
    throw error;
  } finally {
    pages.close();
    to.close();
    // Deleting the copy now frees the disk at once instead of at the next try.
    if (isFull) for (const part of ['', '-journal']) rmSync(rescued + part, { force: true });
  }
}

function readSchema(leaves: Leaves): Named[] {
  const rows = leaves.below(1).flatMap((leaf) => [...leaves.rows(leaf)]);
  return rows.flatMap((row) => {
    if (!row || !isSchema(row)) return [];
    const [, type, name, table, root, sql] = row;
    return typeof sql === 'string' ? [{ type, name, table, root, sql } as Named] : [];
  });
}

const isSchema = ([, type, name, table, root]: Row) =>
  (type === 'table' || type === 'index') &&
  typeof name === 'string' &&
  typeof table === 'string' &&
  typeof root === 'number';

/** The version of the damaged file's tables; this program's own when the number can't be trusted. */
function versionOf(pages: Pages, named: readonly Named[]): number {
  const version = pages.header('userVersion');
  const isSound = named.length > 0 && version >= 0 && (version <= STEPS.length || isNewer(version));
  return isSound ? version : STEPS.length;
}

/** The number of rescues, by which open pages notice one and send what they still have. */
function rescuesAfter(pages: Pages, named: readonly Named[]): number {
  const before = pages.header('applicationId');
  const isSound = before >= 0 && before < MOST_RESCUES;
  return (isSound ? before : 0) + (isSound && named.length > 0 ? 1 : RESCUES_GAP);
}

function copyRows(leaves: Leaves, named: readonly Named[], to: DatabaseSync): Copied {
  const ours = tablesIn(to);
  for (const { table, sql } of named) if (!ours.has(table)) create(to, sql);
  const tables = tablesIn(to);
  const copied = { rows: 0, complete: true };
  const sequences = new Map<string, number>();

  function copy(row: Row | null, owner?: Table) {
    if (!row || row.some(isGarbled)) copied.complete = false;
    if (!row || row.some(endsInZeros)) return;
    if (isSequence(row)) sequences.set(row[1], row[2]);
    else if (!isSchema(row)) {
      const table = owner?.fits(row) ? owner : [...ours.values()].find((each) => each.isLike(row));
      if (table?.write(row)) copied.rows++;
      else copied.complete = false;
    }
  }
  const isSequence = (row: Row): row is [number, string, number] =>
    row.length === 3 && typeof row[2] === 'number' && tables.has(row[1] as string);

  // What surely is in use comes first: of two rows with one name, the first stays.
  const left = new Set(leaves.all);
  left.delete(1);
  const roots = named.filter(({ type }) => type === 'table');
  for (const { name, root } of roots) {
    for (const leaf of leaves.below(root))
      if (left.delete(leaf)) for (const row of leaves.rows(leaf)) copy(row, tables.get(name));
  }
  for (const leaf of left) for (const row of leaves.rows(leaf)) copy(row);

  const isNamed = [...ours.keys()].every((name) => roots.some((table) => table.name === name));
  copied.complete &&= leaves.isWhole(isNamed ? roots.map(({ root }) => root) : null);
  continueSequences(to, sequences, copied.complete);
  return copied;
}

/** Creates what the damaged schema says, if that is possible. */
function create(to: DatabaseSync, sql: string) {
  try {
    to.exec(sql);
  } catch (error) {
    if (sqliteCode(error) === SQLITE.FULL) throw error;
  }
}

/** Keeps the last row numbers of tables with AUTOINCREMENT, so that none is used twice. */
function continueSequences(to: DatabaseSync, sequences: ReadonlyMap<string, number>, complete: boolean) {
  const automatic = to
    .prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%AUTOINCREMENT%'")
    .all();
  // SQLite makes its own table with the first of them.
  if (automatic.length === 0) return;
  const highest = to.prepare(`SELECT seq FROM ${SEQUENCES} WHERE name = ?`);
  const clear = to.prepare(`DELETE FROM ${SEQUENCES} WHERE name = ?`);
  const put = to.prepare(`INSERT INTO ${SEQUENCES} (name, seq) VALUES (?, CAST(? AS INTEGER))`);
  for (const { name } of automatic) {
    const last = Math.max(Number(highest.get(name!)?.seq ?? 0), sequences.get(String(name)) ?? 0);
    const isCertain = complete || sequences.has(String(name));
    clear.run(name!);
    put.run(name!, isCertain ? last : last + SEQUENCE_GAP);
  }
}

/** Whether a text has bytes that are no characters. Most of it may still be readable. */
const isGarbled = (value: SQLInputValue) => typeof value === 'string' && /[\0\ufffd]/.test(value);

/** Whether a text has lost its end: what is missing of a page that was cut off is read as zeros. */
const endsInZeros = (value: SQLInputValue) => typeof value === 'string' && value.endsWith('\0');
