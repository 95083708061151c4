import type { DatabaseSync } from 'node:sqlite';
import { changesToText, fingerprint, isWhole, joined, NEVER_THERE, partAbove, Parts } from '../../common/parts.ts';
import { isEarlierSave, type StorePatch, type StoreWrite } from '../../common/protocol.ts';
import { transaction } from '../database.ts';
import { openRows, type PartRows } from './rows.ts';

/** So many writes back, pages that slept can still be told what was deleted. */
const REMEMBERED_WRITES = 100_000;

/** So much of each long list a page gets at its start: enough to say what was said last. */
const LIST_END = 2;

export interface Written {
  /** 0 when there was nothing to change. */
  rev: number;
  /** What stands now in the written parts. */
  data: StorePatch;
  /** That of it which was newer than the write. */
  late: StorePatch;
}

/** A person's values, each write numbered. */
export interface Values {
  /** The values as texts, all or the named; null for one that doesn't exist. */
  texts(keys?: readonly string[]): StorePatch;
  /** The number of the newest write, 0 before the first. */
  revision(): number;
  /** How often the database was rescued. */
  damage: number;
  /** What a page needs at its start: all parts, but of long lists only the end. `cut` names those lists. */
  outline(): { data: StorePatch; cut: string[] };
  /** All parts below one. */
  below(part: string): StorePatch;
  /** The parts that changed after a revision; null when that is too long ago to tell. */
  since(rev: number): StorePatch | null;
  /** Applies a patch as a whole, except where something newer stands. */
  write(write: Pick<StoreWrite, 'data' | 'parts' | 'save' | 'bases'>): Written;
}

export function openValues(database: DatabaseSync): Values {
  const rows = openRows(database);
  const { revision } = rows;

  function partsOf(key: string): Parts {
    const text = rows.find(key)?.value ?? null;
    return new Parts(text === null ? [] : [[key, text], ...rows.below(key)]);
  }

  function apply(patch: StorePatch, save = '', bases: StoreWrite['bases'] = {}): Written {
    const late: StorePatch = {};
    if (Object.keys(patch).length === 0) return { rev: 0, data: patch, late };
    const rev = revision() + 1;
    for (const [part, text] of Object.entries(patch)) {
      const known = rows.find(part);
      const standing = known?.value ?? null;
      const above = text === null ? '' : partAbove(part);
      const replaceable = Object.hasOwn(bases, part) ? bases[part] : undefined;
      const isLate =
        isEarlierSave(save, known?.save ?? '') ||
        (replaceable &&
          !replaceable.includes(fingerprint(standing)) &&
          (known || !replaceable.includes(NEVER_THERE))) ||
        // Whatever is said in a deleted conversation is deleted with it.
        (above && typeof rows.find(above)?.value !== 'string');
      if (isLate) late[part] = standing;
      // Other pages of the writer's browser may show what came too late.
      if (known && (isLate || text === standing)) rows.repeat(part, rev);
      else if (!isLate) rows.put(part, text, save, rev);
    }
    // The next write must not get the same number: a page that heard this one would think that it knows the next, too.
    if (revision() < rev) rows.repeatNewest(rev);
    rows.forgetDeleted(rev - REMEMBERED_WRITES);
    return { rev: revision(), data: { ...patch, ...late }, late };
  }

  return {
    texts(keys) {
      if (keys) return Object.fromEntries(keys.map((key) => [key, partsOf(key).read(key)]));
      const parts = new Parts(rows.all());
      return Object.fromEntries(
        [...parts.keys()].filter((part) => !partAbove(part)).map((key) => [key, parts.read(key)]),
      );
    },
    revision,
    damage: Number(database.prepare('PRAGMA application_id').get()!.application_id),
    outline: () => outlineOf(rows),
    below: (part) => Object.fromEntries(rows.below(part)),
    since: (rev) =>
      rev < revision() - REMEMBERED_WRITES || rev > revision() ? null : Object.fromEntries(rows.newsSince(rev)),
    write: ({ data, parts, save, bases }) =>
      transaction(database, () => {
        const changes = Object.entries(data).map(([key, text]) =>
          parts && !isWhole(key, text) ? { [key]: text } : changesToText(partsOf(key), key, text),
        );
        return apply(joined(changes), save, bases);
      }),
  };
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
