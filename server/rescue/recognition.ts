import type { DatabaseSync } from 'node:sqlite';
import type { Row } from './leaves.ts';

export type Table = ReturnType<typeof openTable>;

/** The tables of a new database, which recognise the rows that a damaged one had in them. */
export function tablesIn(database: DatabaseSync): ReadonlyMap<string, Table> {
  const names = database.prepare(`
    SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND NOT wr AND name NOT LIKE 'sqlite_%'`);
  return new Map(names.all().map(({ name }) => [String(name), openTable(database, String(name))]));
}

function openTable(database: DatabaseSync, name: string) {
  // An integer primary key is the row's number, and the row has null in its place.
  const columns = database
    .prepare(`
      SELECT name, type, "notnull" AS needed, type = 'INTEGER' AND pk = 1 AS isNumber FROM pragma_table_info(?)`)
    .all(name);

  /** Rows from before a column was added are shorter. */
  const writers = columns.map((_, last) => {
    const written = columns.slice(0, last + 1).filter(({ isNumber }) => !isNumber);
    const names = ['rowid', ...written.map((column) => quoted(column.name))];
    return database.prepare(`INSERT OR IGNORE INTO ${quoted(name)} (${names}) VALUES (${names.map(() => '?')})`);
  });

  const fits = ([, ...values]: Row) =>
    values.length > 0 &&
    values.length <= columns.length &&
    values.every((value, at) => {
      const { type, needed, isNumber } = columns[at]!;
      if (value === null || isNumber) return value === null && !needed;
      return type === 'TEXT' ? typeof value === 'string' : type !== 'INTEGER' || typeof value === 'number';
    });

  return {
    /** Whether a row can be one of this table's. */
    fits,
    /** Whether a row has the number and the types of values that only this table's rows have. */
    isLike: (row: Row) => row.length === columns.length + 1 && fits(row),
    /** Returns false when there is a row with the same number or name. */
    write([number, ...values]: Row): boolean {
      const written = values.filter((_, at) => !columns[at]!.isNumber);
      return writers[values.length - 1]!.run(number, ...written).changes === 1;
    },
  };
}

const quoted = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`;
