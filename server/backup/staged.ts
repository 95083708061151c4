/** The database of a backup, beside that of the server. */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { parseJson } from '../../common/json.ts';
import { partAbove } from '../../common/parts.ts';
import { SECRETS_KEY } from '../../common/protocol/store-keys.ts';
import { migrate } from '../database.ts';
import { bringUpToDate } from '../store/old-forms.ts';
import type { RestoredValues } from '../store/restore.ts';
import { openRows } from '../store/rows.ts';
import { Values } from '../store/values.ts';
import { STEPS } from '../tables.ts';
import { DATABASE } from './format.ts';
import { runInThread } from './sql-thread.ts';
import { damaged, newerBackup, type Unpacked } from './unpack.ts';

export interface Staged {
  database: DatabaseSync;
  values: RestoredValues;
}

/**
 * Opens a backup's database in today's form. Rejects unless it is one of ours, whole and without anything that runs.
 */
export async function openStaged({ database, values, secrets }: Unpacked, work: string): Promise<Staged> {
  if (database && (await runInThread(database, 'PRAGMA integrity_check(1)'))[0]?.integrity_check !== 'ok')
    throw damaged();
  const staged = new DatabaseSync(database ?? join(work, DATABASE));
  try {
    if (database) checkForm(staged);
    migrate(staged);
    if (!hasOurTables(staged) || hasBytes(staged) || hasStrayParts(staged)) throw damaged();
    const store = new Values(staged);
    const keys = { ...parseJson(store.texts([SECRETS_KEY])[SECRETS_KEY] ?? ''), ...secrets };
    const data = Object.keys(secrets).length > 0 ? { ...values, [SECRETS_KEY]: JSON.stringify(keys) } : values;
    store.write({ data });
    dropOrphans(staged);
    const rows = openRows(staged);
    return { database: staged, values: { rows, ...bringUpToDate(rows) } };
  } catch (error) {
    staged.close();
    throw error;
  }
}

function checkForm(staged: DatabaseSync) {
  const version = Number(staged.prepare('PRAGMA user_version').get()!.user_version);
  if (version > STEPS.length) throw newerBackup();
  // Triggers, which the migrations would set off, views and virtual tables have no pages of their own.
  const hasCode = staged.prepare('SELECT 1 FROM sqlite_schema WHERE ifnull(rootpage, 0) = 0').get();
  if (version === 0 || hasCode) throw damaged();
}

/** Deletes parts without one above: here, they might come below something that this computer has. */
function dropOrphans(staged: DatabaseSync) {
  const drop = staged.prepare(`
    DELETE FROM store_parts WHERE value IS NULL OR above <> '' AND above NOT IN (
      SELECT CASE above WHEN '' THEN name ELSE above || '/' || name END FROM store_parts
      WHERE octet_length(value) < 32 AND substr(value, -2) IN ('[]', '{}'))`);
  while (drop.run().changes > 0);
}

function hasOurTables(staged: DatabaseSync): boolean {
  const fresh = migrate(new DatabaseSync(':memory:'));
  const [theirs, ours] = [staged, fresh].map((database) =>
    JSON.stringify(
      database
        .prepare(`
          SELECT name, (SELECT group_concat(name) FROM pragma_table_info(tables.name)) AS columns
          FROM sqlite_schema AS tables WHERE type = 'table' AND name NOT LIKE 'sqlite_%' ORDER BY name`)
        .all(),
    ),
  );
  fresh.close();
  return theirs === ours;
}

/** Whether a part has a key that would lead to another one, which nobody has compared with what is here. */
function hasStrayParts(staged: DatabaseSync): boolean {
  const named = staged.prepare("SELECT above, name FROM store_parts WHERE above = '' OR instr(name, '/') > 0").all();
  return named.some(({ above, name }) => above !== '' || partAbove(String(name)) !== '');
}

/** Whether a column for texts or numbers holds bytes, which SQLite allows and we never write. */
function hasBytes(staged: DatabaseSync): boolean {
  const tables = staged.prepare(`
    SELECT tables.name, group_concat('typeof("' || columns.name || '")') AS types
    FROM sqlite_schema AS tables JOIN pragma_table_info(tables.name) AS columns WHERE tables.type = 'table' GROUP BY tables.name`);
  return tables
    .all()
    .some(({ name, types }) => staged.prepare(`SELECT 1 FROM "${name}" WHERE 'blob' IN (${types})`).get());
}
