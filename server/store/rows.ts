import type { DatabaseSync, SQLInputValue } from 'node:sqlite';
import { splitPart, type PlaceInList } from '../../common/parts.ts';
import type { PartTree } from '../../common/protocol/store.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';

type Entry = [part: string, text: string];
export type Child = [name: string, text: string];

/** Gives messages of a history as somebody wants to read them. */
export type MessageForm = (history: string, messages: Child[]) => Child[];

/** Comparing a text with more patterns takes longer than reading it. */
const MOST_PATTERNS = 4;

export type PartRows = ReturnType<typeof openRows>;

/** The queries of the table of all parts. A row's `rev` is the revision of the last write that pages must hear of. */
export function openRows(database: DatabaseSync) {
  /** Prepares a query whose rows are arrays, which are three times as fast as objects. */
  function query<Given extends SQLInputValue[], Row>(sql: string) {
    const statement = database.prepare(sql);
    statement.setReturnArrays(true);
    return (...given: Given) => statement.all(...given) as unknown as Row[];
  }
  function command<Given extends SQLInputValue[]>(sql: string) {
    const statement = database.prepare(sql);
    return (...given: Given) => void statement.run(...given);
  }
  const entries = "SELECT iif(above = '', name, above || '/' || name), value FROM store_parts WHERE value IS NOT NULL";
  const isBelow = "(above = ?1 OR above > ?1 || '/' AND above < ?1 || '0')";
  const isLike = Array.from({ length: MOST_PATTERNS }, (_, at) => `value LIKE ?${4 + at}`).join(' OR ');
  const earlier = database.prepare(`
    SELECT name, iif(${isLike}, value, substr(value, 1, instr(value, ' '))) FROM store_parts
    WHERE above = ?1 AND value IS NOT NULL AND CAST(value AS REAL) <= ?2 AND (CAST(value AS REAL) < ?2 OR name < ?3) ORDER BY CAST(value AS REAL) DESC, name DESC`);
  earlier.setReturnArrays(true);
  const later = database.prepare(`
    SELECT name, value FROM store_parts WHERE above = ?1 AND value IS NOT NULL
    AND CAST(value AS REAL) >= ?2 AND (CAST(value AS REAL) > ?2 OR name >= ?3) ORDER BY CAST(value AS REAL), name`);
  later.setReturnArrays(true);
  const newest = database.prepare('SELECT max(rev) AS rev FROM store_parts');
  const one = database.prepare('SELECT value, save, rev FROM store_parts WHERE above = ? AND name = ?');
  const news = query<[rev: number], [above: string, name: string, text: string | null]>(
    'SELECT above, name, value FROM store_parts WHERE rev > ?',
  );
  const putRow = command<[above: string, name: string, text: string | null, save: string, rev: number]>(`
    INSERT INTO store_parts VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (above, name) DO UPDATE SET value = excluded.value, save = excluded.save, rev = excluded.rev`);
  const clearBelow = command<[part: string, rev: number]>(
    `UPDATE store_parts SET value = NULL, rev = ?2 WHERE value IS NOT NULL AND ${isBelow}`,
  );
  const repeatRow = command<[rev: number, above: string, name: string]>(
    'UPDATE store_parts SET rev = ? WHERE above = ? AND name = ?',
  );

  return {
    revision: () => Number(newest.get()?.rev ?? 0),
    /** A part's text, null for a tombstone, the save that wrote it, and its revision. */
    find: (part: string) =>
      one.get(...splitPart(part)) as { value: string | null; save: string; rev: number } | undefined,
    all: query<[], Entry>(entries),
    /** All that lies below a part, at any depth. */
    below: query<[part: string], Entry>(`${entries} AND ${isBelow}`),
    /** The parts right below a part, by name; below '' lie the values. */
    children: query<[part: string], Child>('SELECT name, value FROM store_parts WHERE above = ? AND value IS NOT NULL'),
    /** The parts right below a part as JSON. Decoding and encoding long histories would take most of the time. */
    json: query<[part: string], [json: Uint8Array]>(`
      SELECT CAST('{' || coalesce(group_concat(json_quote(name) || ':' || json_quote(value)), '') || '}' AS BLOB)
      FROM store_parts WHERE above = ? AND value IS NOT NULL`),
    size: query<[part: string], [count: number]>(
      'SELECT count(*) FROM store_parts WHERE above = ? AND value IS NOT NULL',
    ),
    /** The records of a list in whose text these words stand, in small or capital letters. */
    holding: query<[list: string, words: string], Child>(`
      SELECT name, value FROM store_parts WHERE above = ? AND value LIKE '%' || ? || '%'`),
    /** All that the records of a list have as this member, each value once. */
    members: query<[list: string, path: string], [value: unknown]>(`
      SELECT DISTINCT json_extract(json, ?2) FROM
      (SELECT substr(value, instr(value, ' ') + 1) AS json FROM store_parts WHERE above = ?1) WHERE json_valid(json)`),
    /** The last records of a list, by name. */
    end: query<[part: string, count: number], Child>(`
      SELECT name, value FROM store_parts WHERE above = ? AND value IS NOT NULL
      ORDER BY CAST(value AS REAL) DESC, name DESC LIMIT ?`),
    /**
     * The records of a list before a place in it, from the last to the first. Those that are like none of the patterns come
     * without their JSON, which would take most of the time.
     */
    *before(list: string, [place, name]: PlaceInList, patterns: readonly string[] = []): Generator<Child> {
      const isFew = patterns.length > 0 && patterns.length <= MOST_PATTERNS;
      const like = Array.from({ length: MOST_PATTERNS }, (_, at) => (isFew ? (patterns[at] ?? null) : '%'));
      const rows = earlier.iterate(list, place, name, ...like) as unknown as Iterable<Child>;
      yield* rows;
    },
    /** The records of a list from a place in it on. */
    *from(list: string, [place, name]: PlaceInList): Generator<Child> {
      const rows = later.iterate(list, place, name) as unknown as Iterable<Child>;
      yield* rows;
    },
    /** The first history behind another one. Only parts in a record of a list have two names above them. */
    nextHistory: query<[history: string], [history: string]>(`
      SELECT above FROM store_parts WHERE above > ? AND above LIKE '%/%/%' AND value IS NOT NULL
      ORDER BY above LIMIT 1`),
    /** The histories that are one text, with the conversation above. */
    wholeHistories: query<[], [conversation: string, text: string]>(`
      SELECT above, value FROM store_parts WHERE above > '${CONVERSATIONS_KEY}/' AND above < '${CONVERSATIONS_KEY}0'
      AND above NOT LIKE '%/%/%' AND name = 'messages' AND value <> '[]'`),
    /** The parts written after a revision, null for tombstones. */
    newsSince(rev: number): PartTree {
      const parts: PartTree = {};
      // The record has no prototype, since a name may also be `__proto__`.
      for (const [above, name, text] of news(rev))
        (parts[above] ??= Object.create(null) as PartTree[string])[name] = text;
      return parts;
    },
    /** Writes a part. Null deletes it and all below. */
    put(part: string, text: string | null, save: string, rev: number) {
      if (text === null) clearBelow(part, rev);
      putRow(...splitPart(part), text, save, rev);
    },
    /** Tells pages of a part once more, unchanged. */
    repeat: (part: string, rev: number) => repeatRow(rev, ...splitPart(part)),
    /** Tells pages once more of the part that was written last, if there is any. */
    repeatNewest: command<[rev: number]>(
      'UPDATE store_parts SET rev = ? WHERE rowid = (SELECT rowid FROM store_parts ORDER BY rev DESC LIMIT 1)',
    ),
    /**
     * Removes the tombstones that have just grown too old. Each write calls this, so it doesn't look through all earlier
     * parts once more. A page that was offline since before `rev` gets a full snapshot.
     */
    dropTombstones: command<[rev: number]>('DELETE FROM store_parts WHERE value IS NULL AND rev = ?'),
  };
}
