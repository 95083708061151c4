/** The database of a backup, beside that of the server. */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { parseJson } from '../../common/json.ts';
import { migrate } from '../database.ts';
import { openValues } from '../store/values.ts';
import { STEPS } from '../tables.ts';
import { DATABASE } from './format.ts';
import { damaged, newerBackup, type Unpacked } from './unpack.ts';

/** Where pages look for keys. */
const SECRETS_KEY = 'didevurude_open_api_secrets';

/** Opens it in today's form. Throws a message for the user unless it is one of ours, whole and without anything that runs. */
export function openStaged({ database, values, secrets }: Unpacked, work: string): DatabaseSync {
  const staged = new DatabaseSync(database ?? join(work, DATABASE));
  try {
    if (database) check(staged);
    migrate(staged);
    if (!hasOurTables(staged)) throw damaged();
    const store = openValues(staged);
    const keys = { ...parseJson(store.texts([SECRETS_KEY])[SECRETS_KEY] ?? ''), ...secrets };
    const data = Object.keys(secrets).length > 0 ? { ...values, [SECRETS_KEY]: JSON.stringify(keys) } : values;
    store.write({ data });
    return staged;
  } catch (error) {
    staged.close();
    throw error;
  }
}

function check(staged: DatabaseSync) {
  const first = (sql: string) => Object.values(staged.prepare(sql).get() ?? {})[0];
  const version = Number(first('PRAGMA user_version'));
  if (version > STEPS.length) throw newerBackup();
  const isOurs =
    version > 0 &&
    first('PRAGMA quick_check(1)') === 'ok' &&
    // The migrations would set off its triggers.
    !first("SELECT 1 FROM sqlite_schema WHERE type NOT IN ('table', 'index')") &&
    !first("SELECT 1 FROM store_parts WHERE typeof(value) NOT IN ('text', 'null')");
  if (!isOurs) throw damaged();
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
