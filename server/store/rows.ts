import type { DatabaseSync, StatementSync } from 'node:sqlite';
import { partAbove } from '../../common/parts.ts';

type Row = { above: string; name: string; value: string };
type Entry = readonly [part: string, text: string];

/** Where a part's text comes from. */
interface Origin {
  /** False once it was deleted. */
  stands: boolean;
  rev: number;
  /** The identity of the write, if it had one. */
  save: string;
}

export type PartRows = ReturnType<typeof openRows>;

/** The parts of all values in their table, each with the revision that wrote it. */
export function openRows(database: DatabaseSync) {
  // A deleted part keeps its row without a value, so that pages that slept hear of it.
  database.exec(`
    CREATE TABLE IF NOT EXISTS store_writes (rev INTEGER PRIMARY KEY AUTOINCREMENT, save TEXT UNIQUE);
    CREATE TABLE IF NOT EXISTS store_parts (above TEXT NOT NULL, name TEXT NOT NULL, value TEXT, rev INTEGER NOT NULL, told INTEGER NOT NULL, UNIQUE (above, name));
    CREATE INDEX IF NOT EXISTS store_places ON store_parts (above, CAST(value AS REAL));
    CREATE INDEX IF NOT EXISTS store_news ON store_parts (told);
  `);
  const find = (rest: string) => database.prepare(`SELECT above, name, value FROM store_parts WHERE ${rest}`);
  const inside = "value IS NOT NULL AND (above = :part OR above > :part || '/' AND above < :part || '0')";

  const all = find('value IS NOT NULL');
  const news = find('told > ?');
  const below = find(inside);
  const upper = database.prepare(`
    WITH RECURSIVE upper (part, above, name, value, depth) AS (
      SELECT name, above, name, value, 0 FROM store_parts WHERE above = '' AND value IS NOT NULL
      UNION ALL
      SELECT inner.above || '/' || inner.name, inner.above, inner.name, inner.value, depth + 1
      FROM upper JOIN store_parts AS inner ON inner.above = upper.part
      WHERE depth < ? AND inner.value IS NOT NULL
    ) SELECT above, name, value FROM upper`);
  const end = find('above = ? AND value IS NOT NULL ORDER BY CAST(value AS REAL) DESC LIMIT ?');
  const one = find('above = ? AND name = ?');
  const origin = database.prepare(
    "SELECT value IS NOT NULL AS stands, rev, ifnull(save, '') AS save FROM store_parts LEFT JOIN store_writes USING (rev) WHERE above = ? AND name = ?",
  );
  const put = database.prepare(
    `INSERT INTO store_parts VALUES (:above, :name, :text, :rev, :rev)
     ON CONFLICT (above, name) DO UPDATE SET value = excluded.value, rev = excluded.rev, told = excluded.told`,
  );
  const tell = database.prepare('UPDATE store_parts SET told = ? WHERE above = ? AND name = ?');
  const clear = database.prepare(`UPDATE store_parts SET value = NULL, rev = :rev, told = :rev WHERE ${inside}`);
  const forget = database.prepare('DELETE FROM store_parts WHERE value IS NULL AND told <= ?');

  const entries = (found: StatementSync, ...values: (string | number)[]): Entry[] =>
    (found.all(...values) as unknown[] as Row[]).map(({ above, name, value }) => [above ? `${above}/${name}` : name, value]);

  return {
    all: () => entries(all),
    /** What pages that know everything up to a revision have to hear; deletions as null. */
    newsSince: (rev: number) => entries(news, rev),
    below: (part: string) => (below.all({ part }) as unknown[] as Row[]).map(({ above, name, value }): Entry => [`${above}/${name}`, value]),
    /** The values and what lies up to so many steps below them. */
    upTo: (depth: number) => entries(upper, depth),
    /** The last of a list. */
    end: (part: string, count: number) => entries(end, part, count),
    text: (part: string) => (one.get(...columnsOf(part))?.value ?? null) as string | null,
    origin: (part: string) => origin.get(...columnsOf(part)) as Origin | undefined,
    /** Null deletes the part with all that lies below. */
    put(part: string, text: string | null, rev: number) {
      if (text === null) clear.run({ part, rev });
      const [above, name] = columnsOf(part);
      put.run({ above, name, text, rev });
    },
    /** Somebody believed otherwise: what stands is said once more. */
    repeat: (part: string, rev: number) => void tell.run(rev, ...columnsOf(part)),
    /** Whoever slept since before `rev` reads everything anew. */
    forgetDeleted: (rev: number) => void forget.run(rev),
  };
}

function columnsOf(part: string): [above: string, name: string] {
  const above = partAbove(part);
  return [above, above ? part.slice(above.length + 1) : part];
}
