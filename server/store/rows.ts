import type { DatabaseSync, StatementSync } from 'node:sqlite';
import { splitPart } from '../../common/parts.ts';
import type { PartTree } from '../../common/protocol/store.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';

type Row = [above: string, name: string, value: string];
type Child = [name: string, value: string];

export type PartRows = ReturnType<typeof openRows>;

/** The table of all parts. A row's `rev` is the revision of the last write that pages must hear of. */
export function openRows(database: DatabaseSync) {
  const find = (rest: string) => database.prepare(`SELECT above, name, value FROM store_parts WHERE ${rest}`);
  const inside = "value IS NOT NULL AND (above = :part OR above > :part || '/' AND above < :part || '0')";

  /** Rows as arrays are three times as fast as rows as objects. */
  function asArrays(statement: StatementSync) {
    statement.setReturnArrays(true);
    return statement;
  }
  const all = asArrays(find('value IS NOT NULL'));
  const news = asArrays(find('rev > ?'));
  const below = asArrays(find(inside));
  const children = asArrays(
    database.prepare('SELECT name, value FROM store_parts WHERE above = ? AND value IS NOT NULL'),
  );
  const end = asArrays(
    database.prepare(`
      SELECT name, value FROM store_parts WHERE above = ? AND value IS NOT NULL
      ORDER BY CAST(value AS REAL) DESC LIMIT ?`),
  );
  // Only what lies in a record of a list has two names above it.
  const nextHistory = asArrays(
    database.prepare(`
      SELECT above FROM store_parts WHERE above > ? AND above LIKE '%/%/%' AND value IS NOT NULL
      ORDER BY above LIMIT 1`),
  );
  const wholeHistories = asArrays(
    database.prepare(`
      SELECT above, value FROM store_parts WHERE above > '${CONVERSATIONS_KEY}/' AND above < '${CONVERSATIONS_KEY}0'
      AND above NOT LIKE '%/%/%' AND name = 'messages' AND value <> '[]'`),
  );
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

  return {
    revision: () => Number(newest.get()?.rev ?? 0),
    all: () => (all.all() as unknown as Row[]).map(entryOf),
    /** The histories that are one text, with the conversation above. */
    wholeHistories: () => wholeHistories.all() as unknown as Child[],
    /** The parts written after a revision, null for tombstones. */
    newsSince(rev: number): PartTree {
      const parts: PartTree = {};
      // Without a prototype, since a name may also be `__proto__`.
      for (const [above, name, value] of news.all(rev) as unknown as Row[])
        (parts[above] ??= Object.create(null) as PartTree[string])[name] = value;
      return parts;
    },
    /** All that lies below a part, at any depth. */
    below: (part: string) => (below.all({ part }) as unknown as Row[]).map(entryOf),
    /** What lies right below a part, by name; below '' lie the values. */
    children: (part: string) => children.all(part) as unknown as Child[],
    /** The last of a list, by name. */
    end: (part: string, count: number) => end.all(part, count) as unknown as Child[],
    /** Whole histories in the order of their keys, from behind `cursor` until they reach `limit` characters. */
    historiesAfter(cursor: string, limit: number): { parts: PartTree; next?: string } {
      const parts: PartTree = {};
      let length = 0;
      let last = cursor;
      while (length < limit) {
        const next = nextHistory.get(last) as unknown as [above: string] | undefined;
        if (!next) return { parts };
        [last] = next;
        const messages = children.all(last) as unknown as Child[];
        parts[last] = Object.fromEntries(messages);
        for (const [name, text] of messages) length += name.length + text.length;
      }
      return { parts, next: last };
    },
    /** A part's text, null for a tombstone, and the save that wrote it. */
    find: (part: string) => one.get(...splitPart(part)) as { value: string | null; save: string } | undefined,
    /** Null deletes the part and all below it. */
    put(part: string, text: string | null, save: string, rev: number) {
      if (text === null) clear.run({ part, rev });
      const [above, name] = splitPart(part);
      put.run({ above, name, text, save, rev });
    },
    /** Tells pages of a part once more, unchanged. */
    repeat: (part: string, rev: number) => void repeat.run(rev, ...splitPart(part)),
    /** The same for the part that was written last, if there is any. */
    repeatNewest: (rev: number) => void repeatNewest.run(rev),
    /** Removes old tombstones. A page that was offline since before `rev` gets a full snapshot. */
    dropTombstones: (rev: number) => void forget.run(rev),
  };
}

const entryOf = ([above, name, value]: Row): [part: string, text: string] => [above ? `${above}/${name}` : name, value];
