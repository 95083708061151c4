/** The database of a backup, beside that of the server. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { parseJson } from '../../common/json.ts';
import { PARTED_KEYS } from '../../common/parts.ts';
import { SECRETS_KEY } from '../../common/protocol/store-keys.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import { migrate } from '../database.ts';
import { hasShortSchema } from '../rescue/leaves.ts';
import { openPages } from '../rescue/pages.ts';
import { inThread } from '../sql-thread.ts';
import { bringUpToDate } from '../store/old-forms.ts';
import type { RestoredValues } from '../store/restore.ts';
import { openRows, type PartRows } from '../store/rows.ts';
import { Values } from '../store/values.ts';
import { STEPS } from '../tables.ts';
import { damaged, newerBackup, type Unpacked } from './unpack.ts';

export interface Staged {
  database: DatabaseSync;
  values: RestoredValues;
}

/** Copies a backup's rows into new tables in today's form. Rejects unless all of them are such as we write. */
export async function openStaged(
  { database, values, secrets }: Pick<Unpacked, 'database' | 'values' | 'secrets'>,
  work: string,
  stopped?: AbortSignal,
): Promise<Staged> {
  const file = join(work, 'staged.sqlite');
  if (database) await takeRows(database, file, stopped);
  const staged = new DatabaseSync(file);
  try {
    migrate(staged);
    const store = new Values(staged);
    const keys = { ...parseJson(store.texts([SECRETS_KEY])[SECRETS_KEY] ?? ''), ...secrets };
    const data = Object.keys(secrets).length > 0 ? { ...values, [SECRETS_KEY]: JSON.stringify(keys) } : values;
    store.write({ data });
    const rows = openRows(staged);
    const forms = bringUpToDate(rows);
    forgetTasks(rows);
    return { database: staged, values: { rows, ...forms } };
  } catch (error) {
    staged.close();
    throw error;
  }
}

/** Forgets what the persona was doing when the backup was made: she may be done by now, and isn't at work on it here. */
function forgetTasks(rows: PartRows) {
  for (const [name] of rows.children(CONVERSATIONS_KEY)) {
    const task = `${CONVERSATIONS_KEY}/${name}/underWay`;
    if (rows.find(task)) rows.put(task, null, '', rows.revision());
  }
}

async function takeRows(from: string, to: string, stopped?: AbortSignal) {
  const own = migrate(new DatabaseSync(to), versionOf(from));
  own.close();
  await inThread(copyRows, { from, to, partedKeys: PARTED_KEYS }, stopped);
  // The disk needs the room for what comes next.
  rmSync(from);
}

/** The version of a backup's tables, read without SQLite. */
function versionOf(file: string): number {
  const pages = openPages(file);
  try {
    const version = pages.header('userVersion');
    if (version < 1 || !hasShortSchema(pages)) throw damaged();
    if (version > STEPS.length) throw newerBackup();
    return version;
  } finally {
    pages.close();
  }
}

/**
 * Copies all rows into our own tables, in a thread. Nothing that a schema can make SQLite do is ever reached: it has to be
 * ours to the letter. Pages that lead in circles, or to no end, bring a row twice, which our tables refuse. SQLite's own
 * check of a file would follow a long enough chain of pages until the whole server crashes.
 */
function copyRows(
  { from, to, partedKeys }: { from: string; to: string; partedKeys: readonly string[] },
  { DatabaseSync: Database }: typeof import('node:sqlite'),
) {
  const theirs = new Database(from, { readOnly: true });
  const ours = new Database(to);
  try {
    const schemas = [theirs, ours].map((database) =>
      JSON.stringify(database.prepare('SELECT type, name, tbl_name, sql FROM sqlite_schema ORDER BY name').all()),
    );
    if (schemas[0] !== schemas[1]) throw new Error('the tables are not ours');
    ours.exec('PRAGMA synchronous = OFF; BEGIN');
    const tables = ours.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'");
    for (const { name } of tables.all()) copy(String(name));
    checkNames();
    checkPlaces();
    checkDepth();
    dropOrphans();
    ours.exec('COMMIT');
  } finally {
    theirs.close();
    ours.close();
  }

  function copy(table: string) {
    const columns = ours.prepare('SELECT name, type, pk FROM pragma_table_info(?)').all(table);
    // A table has either a column for the row's number or a hidden one.
    if (!columns.some(({ pk }) => pk)) columns.unshift({ name: 'rowid', type: 'INTEGER' });
    const names = columns.map(({ name }) => name).join();
    const put = ours.prepare(`INSERT INTO ${table} (${names}) VALUES (${columns.map(() => '?').join()})`);
    const rows = theirs.prepare(`SELECT ${names} FROM ${table} NOT INDEXED`);
    rows.setReturnArrays(true);
    const isText = columns.map(({ type }) => type === 'TEXT');
    for (const row of rows.iterate() as Iterable<unknown> as Iterable<(string | number | null)[]>) {
      // SQLite keeps bytes, fractions and the infinite in any column.
      const isSound = (value: unknown, at: number) =>
        value === null || (isText[at] ? typeof value === 'string' : Number.isSafeInteger(value) && Number(value) >= 0);
      if (!row.every(isSound)) throw new Error('a value is of another kind than its column');
      put.run(...row);
    }
  }

  /** Refuses keys that would lead to another part, which nobody has compared with what is here. */
  function checkNames() {
    const stray = ours.prepare(`
      SELECT 1 FROM store_parts WHERE instr(name, '/') > 0
      AND (above <> '' OR substr(name, 1, instr(name, '/') - 1) IN (SELECT value FROM json_each(?)))`);
    if (stray.get(JSON.stringify(partedKeys))) throw new Error('a part has a key of another one');
  }

  /** Refuses places in a list behind which there are no others: what is added later would be unreadable. */
  function checkPlaces() {
    const last = ours.prepare(`
      SELECT 1 FROM store_parts WHERE abs(CAST(value AS REAL)) > ? AND above <> '' AND value GLOB '[-0-9]* *'`);
    if (last.get(Number.MAX_SAFE_INTEGER)) throw new Error('a record has a place without end');
  }

  /** Refuses long texts with brackets without end, which would hold up this server and each page. SQLite reads 1000 of them. */
  function checkDepth() {
    const json = "iif(value GLOB '[-0-9]* *', substr(value, instr(value, ' ') + 1), value)";
    const deep = ours.prepare(`
      SELECT 1 FROM store_parts WHERE octet_length(value) > 100000
      AND json_error_position(${json}) > 1000 AND substr(${json}, json_error_position(${json}), 1) IN ('[', '{')`);
    if (deep.get()) throw new Error('a text is nested without end');
  }

  /** Deletes parts without one above: here, they might come below something that this computer has. */
  function dropOrphans() {
    // No part has more than three above it, so the deletion of an orphan leaves others at most so many times.
    ours.exec("DELETE FROM store_parts WHERE value IS NULL OR above LIKE '%/%/%/%'");
    const drop = ours.prepare(`
      DELETE FROM store_parts WHERE above <> '' AND above NOT IN (
        SELECT CASE above WHEN '' THEN name ELSE above || '/' || name END FROM store_parts
        WHERE octet_length(value) < 32 AND substr(value, -2) IN ('[]', '{}'))`);
    while (drop.run().changes > 0);
  }
}
