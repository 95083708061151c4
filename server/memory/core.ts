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

/** An entry, or a member of the memory that this version doesn't know. */
interface Row {
  number: number;
  member: string;
  /** Empty if it isn't an entry. */
  id: string;
  place: number;
  value: string;
}

export type CoreStore = ReturnType<typeof openCore>;

/** The persona's memory. Each change makes a revision. */
export function openCore(database: DatabaseSync) {
  const all = database.prepare('SELECT number, member, id, place, value FROM memory_entries ORDER BY place');
  const add = database.prepare('INSERT INTO memory_entries (member, id, place, value) VALUES (?, ?, ?, ?)');
  const change = database.prepare('UPDATE memory_entries SET place = ?, value = ? WHERE number = ?');
  const remove = database.prepare('DELETE FROM memory_entries WHERE number = ?');
  const newest = database.prepare('SELECT max(rev) AS rev FROM memory_revisions');
  const raise = database.prepare('INSERT INTO memory_revisions DEFAULT VALUES');
  const forget = database.prepare('DELETE FROM memory_revisions WHERE rev < ?');

  const rows = () => all.all() as unknown as Row[];
  const revision = () => Number(newest.get()!.rev ?? 0);

  /** Makes the rows say what `core` does. Returns whether they didn't. */
  function save(core: MemoryCore, stored: readonly Row[]): boolean {
    const known = new Map(stored.map((row) => [`${row.member} ${row.id}`, row]));
    const gone = new Set(stored);
    let isChanged = false;
    for (const [member, value] of Object.entries(core)) {
      let last = 0;
      for (const entry of isKind(member) ? core[member] : [value]) {
        const id = isKind(member) ? memoryCoreEntryId(member, entry as MemoryEntry) : '';
        const row = known.get(`${member} ${id}`);
        const text = JSON.stringify(entry);
        const place = row && row.place > last ? row.place : last + 1;
        last = place;
        if (row) gone.delete(row);
        if (row?.place === place && row.value === text) continue;
        if (row) change.run(place, text, row.number);
        else add.run(member, id, place, text);
        isChanged = true;
      }
    }
    for (const { number } of gone) remove.run(number);
    return isChanged || gone.size > 0;
  }

  return {
    /** 0 before the first change. */
    revision,
    read: () => coreOf(rows()),
    /** Adds and changes entries, and deletes those that are named. */
    write: ({ core, dropIds, rev }: Omit<MemoryCoreWrite, 'client'>): { core: MemoryCore; isChanged: boolean } =>
      transaction(database, () => {
        if (rev !== undefined && rev !== revision())
          throw new Refused(409, 'MEMORY_CHANGED', '记忆已在别处改过，请先读取最新的。');
        const stored = rows();
        const dropped = new Map(dropIds.map((id) => [id, '']));
        const merged = withIds(mergeMemoryCore(dropped, normalizeMemoryCoreShape(core), coreOf(stored)));
        const isChanged = save(merged, stored);
        if (isChanged) forget.run(raise.run().lastInsertRowid);
        return { core: merged, isChanged };
      }),
  };
}

const isKind = (member: string): member is MemoryKind => (MEMORY_KINDS as string[]).includes(member);

function coreOf(rows: readonly Row[]): MemoryCore {
  const members = new Map<string, unknown>(MEMORY_KINDS.map((kind) => [kind, []]));
  for (const { member, value } of rows) {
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
