import type { DatabaseSync } from 'node:sqlite';
import { parseJson } from '../../common/json.ts';
import {
  MEMORY_KINDS,
  type MemoryCore,
  memoryCoreEntryId,
  type MemoryEntry,
  type MemoryKind,
  normalizeMemoryCoreShape,
} from '../../common/memory.ts';
import { mergeMemoryCore } from '../../common/memory-merge.ts';
import type { MemoryCoreWrite } from '../../common/protocol.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';

/** An entry, or a member of the memory that this version doesn't know, without an id. */
type Row = [number: number, member: string, id: string, place: number, value: string];

export type CoreStore = ReturnType<typeof openCore>;

/** The persona's memory. Each change makes a revision. */
export function openCore(database: DatabaseSync) {
  const all = database.prepare('SELECT number, member, id, place, value FROM memory_entries ORDER BY place');
  all.setReturnArrays(true);
  const add = database.prepare('INSERT INTO memory_entries (member, id, place, value) VALUES (?, ?, ?, ?)');
  const change = database.prepare('UPDATE memory_entries SET place = ?, value = ? WHERE number = ?');
  const remove = database.prepare('DELETE FROM memory_entries WHERE number = ?');
  const newest = database.prepare('SELECT max(rev) AS rev FROM memory_revisions');
  const raise = database.prepare('INSERT INTO memory_revisions DEFAULT VALUES');
  const forget = database.prepare('DELETE FROM memory_revisions WHERE rev < ?');

  /** What the rows say. Nobody else writes them, so it is read once. */
  let current: MemoryCore | undefined;

  const rows = () => all.all() as unknown as Row[];
  const read = () => (current ??= coreOf(rows()));
  const revision = () => Number(newest.get()!.rev ?? 0);

  /** Makes the rows say what `core` does. Returns whether they didn't. */
  function save(core: MemoryCore): boolean {
    const gone = new Map(rows().map((row) => [keyOf(row[1], row[2]), row]));
    let isChanged = false;
    for (const [member, value] of Object.entries(core)) {
      let last = 0;
      for (const entry of isKind(member) ? core[member] : [value]) {
        const id = isKind(member) ? memoryCoreEntryId(member, entry as MemoryEntry) : '';
        const [number, , , known = 0, text] = gone.get(keyOf(member, id)) ?? [];
        gone.delete(keyOf(member, id));
        const [place, json] = [known > last ? known : last + 1, JSON.stringify(entry)];
        last = place;
        if (place === known && json === text) continue;
        if (number) change.run(place, json, number);
        else add.run(member, id, place, json);
        isChanged = true;
      }
    }
    for (const [number] of gone.values()) remove.run(number);
    return isChanged || gone.size > 0;
  }

  return {
    /** 0 before the first change. */
    revision,
    read,
    /** Adds and changes entries, and deletes those that are named. Returns whether anything changed. */
    write({ core, dropIds, rev }: Omit<MemoryCoreWrite, 'client'>): boolean {
      if (rev !== undefined && rev !== revision())
        throw new Refused(409, 'MEMORY_CHANGED', '记忆已在别处改过，请先读取最新的。');
      const dropped = new Map(dropIds.map((id) => [id, '']));
      const merged = withIds(mergeMemoryCore(dropped, normalizeMemoryCoreShape(core), read()));
      const isChanged = transaction(database, () => {
        const isDifferent = save(merged);
        if (isDifferent) forget.run(raise.run().lastInsertRowid);
        return isDifferent;
      });
      if (isChanged) current = merged;
      return isChanged;
    },
  };
}

const keyOf = (member: string, id: string) => `${member} ${id}`;

const isKind = (member: string): member is MemoryKind => (MEMORY_KINDS as string[]).includes(member);

function coreOf(rows: readonly Row[]): MemoryCore {
  const members = new Map<string, unknown>(MEMORY_KINDS.map((kind) => [kind, []]));
  for (const [, member, , , value] of rows) {
    const entry: unknown = parseJson(value);
    if (isKind(member)) (members.get(member) as unknown[]).push(entry);
    else members.set(member, entry);
  }
  return normalizeMemoryCoreShape(Object.fromEntries(members));
}

const withIds = (core: MemoryCore): MemoryCore => ({
  ...core,
  diary: core.diary.map((entry) => ({ id: memoryCoreEntryId('diary', entry), ...entry })),
  plan: core.plan.map((entry) => ({ id: memoryCoreEntryId('plan', entry), ...entry })),
});
