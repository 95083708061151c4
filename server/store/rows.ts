import type { DatabaseSync, StatementSync } from 'node:sqlite';
import { partAbove } from '../../common/parts.ts';

type Entry = readonly [part: string, text: string];

export type PartRows = ReturnType<typeof openRows>;

/** The parts of all values in their table. Each row bears the number of the newest write that pages have to hear of. */
export function openRows(database: DatabaseSync) {
  const find = (rest: string) => database.prepare(`SELECT above, name, value FROM store_parts WHERE ${rest}`);
  const inside = "value IS NOT NULL AND (above = :part OR above > :part || '/' AND above < :part || '0')";

  const all = find('value IS NOT NULL');
  const news = find('rev > ?');
  const below = find(inside);
  const upper = database.prepare(`
    WITH RECURSIVE upper (part, above, name, value, depth) AS (
      SELECT name, above, name, value, 0 FROM store_parts WHERE above = '' AND value IS NOT NULL
      UNION ALL
      SELECT inner.above || '/' || inner.name, inner.above, inner.name, inner.value, depth + 1
      FROM upper JOIN store_parts AS inner ON inner.above = upper.part
      WHERE (depth < ? OR upper.value = '{}') AND inner.value IS NOT NULL
    ) SELECT above, name, value FROM upper`);
  const end = find('above = ? AND value IS NOT NULL ORDER BY CAST(value AS REAL) DESC LIMIT ?');
  const one = database.prepare('SELECT value, save FROM store_parts WHERE above = ? AND name = ?');
  const newest = database.prepare('SELECT max(rev) AS rev FROM store_parts');
  const put = database.prepare(`
    INSERT INTO store_parts VALUES (:above, :name, :text, :save, :rev)
    ON CONFLICT (above, name) DO UPDATE SET value = excluded.value, save = excluded.save, rev = excluded.rev`);
  const clear = database.prepare(`UPDATE store_parts SET value = NULL, rev = :rev WHERE ${inside}`);
  const repeat = database.prepare('UPDATE store_parts SET rev = ? WHERE above = ? AND name = ?');
  const repeatNewest = database.prepare(
    'UPDATE store_parts SET rev = ? WHERE rowid = (SELECT rowid FROM store_parts ORDER BY rev DESC LIMIT 1)',
  );
  const forget = database.prepare('DELETE FROM store_parts WHERE value IS NULL AND rev <= ?');

  const entries = (statement: StatementSync, ...values: (string | number)[]): Entry[] =>
    statement
      .all(...values)
      .map(({ above, name, value }) => [above ? `${above}/${name}` : String(name), value as string]);

  return {
    revision: () => Number(newest.get()?.rev ?? 0),
    all: () => entries(all),
    /** What pages that know everything up to a revision have to hear; deletions as null. */
    newsSince: (rev: number) => entries(news, rev),
    below: (part: string): Entry[] =>
      below.all({ part }).map(({ above, name, value }) => [`${above}/${name}`, value as string]),
    /** The values and what lies up to so many steps below them. Records come with their members, only lists are cut there. */
    upTo: (depth: number) => entries(upper, depth),
    /** The last of a list. */
    end: (part: string, count: number) => entries(end, part, count),
    /** A part's text, null once it was deleted, and the write that it stems from. */
    find: (part: string) => one.get(...columnsOf(part)) as { value: string | null; save: string } | undefined,
    /** Null deletes the part with all that lies below. */
    put(part: string, text: string | null, save: string, rev: number) {
      if (text === null) clear.run({ part, rev });
      const [above, name] = columnsOf(part);
      put.run({ above, name, text, save, rev });
    },
    /** What stands is said once more. */
    repeat: (part: string, rev: number) => void repeat.run(rev, ...columnsOf(part)),
    /** The same for whatever was said last, if there is anything yet. */
    repeatNewest: (rev: number) => void repeatNewest.run(rev),
    /** Whoever slept since before `rev` reads everything anew. */
    forgetDeleted: (rev: number) => void forget.run(rev),
  };
}

function columnsOf(part: string): [above: string, name: string] {
  const above = partAbove(part);
  return [above, above ? part.slice(above.length + 1) : part];
}
