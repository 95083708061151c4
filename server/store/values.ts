import type { DatabaseSync } from 'node:sqlite';
import { changesToText, partAbove, Parts } from '../../common/parts.ts';
import { isEarlierSave, pageOf, type Base, type StorePatch, type StoreWrite } from '../../common/protocol.ts';
import { transaction } from '../database.ts';
import { openRows, type PartRows } from './rows.ts';

/** How many writes are remembered, so that one that arrives again is recognised. */
const REMEMBERED_WRITES = 100_000;

/** So much of each long list a page gets at its start: enough to say what was said last. */
const LIST_END = 2;

export interface Written {
  rev: number;
  /** What stands now in the written parts. */
  data: StorePatch;
  /** That of it which was newer than the write. */
  late: StorePatch;
  /** The write had arrived before. */
  again?: true;
}

/** A person's values, each write numbered. */
export interface Values {
  /** The values as texts, all or the named; null for one that doesn't exist. */
  texts(keys?: readonly string[]): StorePatch;
  /** The number of the newest write, 0 before the first. */
  revision(): number;
  /** What a page needs at its start: all parts, but of long lists only the end. `cut` names those lists. */
  outline(): { data: StorePatch; cut: string[] };
  /** All parts below one. */
  below(part: string): StorePatch;
  /** The parts that changed after a revision; null when that is too long ago to tell. */
  since(rev: number): StorePatch | null;
  /**
   * Applies a patch as a whole. A save may arrive twice, when a page could not see the answer
   * to its first try, or after a later one of its page: neither changes anything newer.
   */
  write(write: Pick<StoreWrite, 'data' | 'parts' | 'save' | 'bases'>): Written;
}

export function openValues(database: DatabaseSync): Values {
  const rows = openRows(database);
  const number = database.prepare('INSERT INTO store_writes (save) VALUES (?)');
  const forget = database.prepare('DELETE FROM store_writes WHERE rev <= ?');
  const revOf = database.prepare('SELECT rev FROM store_writes WHERE save = ?');
  const newest = database.prepare('SELECT max(rev) AS rev FROM store_writes');
  const revision = () => Number(newest.get()?.rev ?? 0);

  function partsOf(key: string): Parts {
    const text = rows.text(key);
    return new Parts(text === null ? [] : [[key, text], ...rows.below(key)]);
  }

  /** The texts of those parts of a patch that don't take effect. */
  function standing(patch: StorePatch, isLate: (part: string, text: string | null) => boolean): StorePatch {
    const late = Object.entries(patch).filter(([part, text]) => isLate(part, text));
    return Object.fromEntries(late.map(([part]) => [part, rows.text(part)]));
  }

  function apply(patch: StorePatch, save = '', bases: Record<string, Base> = {}): Written {
    const before = save && revOf.get(save);
    if (before) {
      const late = standing(patch, (part) => rows.origin(part)?.rev !== Number(before.rev));
      return { rev: revision(), data: {}, late, again: true };
    }
    const rev = Number(number.run(save || null).lastInsertRowid);
    const late = standing(patch, (part, text) => {
      const above = text === null ? '' : partAbove(part);
      // Whatever is said in a deleted conversation is deleted with it.
      if (above && !rows.origin(above)?.stands) return true;
      if (isOvertaken(rows.origin(part), save, bases[part])) return true;
      rows.put(part, text, rev);
      return false;
    });
    // Other pages may show what came too late, if they have it from the same browser.
    for (const part of Object.keys(late)) rows.repeat(part, rev);
    forget.run(rev - REMEMBERED_WRITES);
    rows.forgetDeleted(rev - REMEMBERED_WRITES);
    return { rev, data: { ...patch, ...late }, late };
  }

  const values: Values = {
    texts(keys) {
      if (keys) return Object.fromEntries(keys.map((key) => [key, partsOf(key).read(key)]));
      const parts = new Parts(rows.all());
      return Object.fromEntries([...parts.keys()].filter((part) => !partAbove(part)).map((key) => [key, parts.read(key)]));
    },
    revision,
    outline: () => outlineOf(rows),
    below: (part) => Object.fromEntries(rows.below(part)),
    since: (rev) => (rev < revision() - REMEMBERED_WRITES || rev > revision() ? null : Object.fromEntries(rows.newsSince(rev))),
    write: ({ data, parts, save, bases }) =>
      transaction(database, () => {
        const isPart = (key: string, text: string | null) => parts && (partAbove(key) || text === null || /^(\[\]|\{\})$/.test(text));
        const changes = Object.entries(data).map(([key, text]) => (isPart(key, text) ? { [key]: text } : changesToText(partsOf(key), key, text)));
        return apply(Object.assign({}, ...changes), save, bases);
      }),
  };
  takeOver(database, values);
  return values;
}

function isOvertaken(known: { rev: number; save: string } | undefined, save: string, base: Base | undefined): boolean {
  if (!known) return false;
  if (save && isEarlierSave(save, known.save)) return true;
  return base !== undefined && known.rev > base.rev && !base.pages.includes(pageOf(known.save));
}

function outlineOf(rows: PartRows) {
  const found = rows.upTo(2);
  const cut: string[] = [];
  // The lists in a list's records are those that grow for years.
  const lists = found.filter(([part, text]) => text === '[]' && partAbove(partAbove(part)));
  for (const [part] of lists) {
    const end = rows.end(part, LIST_END);
    found.push(...end);
    if (end.length === LIST_END) cut.push(part);
  }
  return { data: Object.fromEntries(found), cut };
}

/** Earlier versions kept each value as one text. */
function takeOver(database: DatabaseSync, values: Values) {
  if (!database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'store_values'").get()) return;
  const rows = database.prepare('SELECT key, value FROM store_values WHERE value IS NOT NULL').all();
  values.write({ data: Object.fromEntries(rows.map(({ key, value }) => [key as string, value as string])) });
  database.exec('DROP TABLE store_values');
}
