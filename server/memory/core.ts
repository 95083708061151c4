import type { DatabaseSync } from 'node:sqlite';
import { mergeMemoryCore } from '../../common/memory-merge.ts';
import {
  isMemoryKind,
  MEMORY_KINDS,
  type MemoryCore,
  memoryCoreEntryId,
  type MemoryEntry,
  normalizeMemoryCoreShape,
} from '../../common/memory.ts';
import type { ImportMode } from '../../common/protocol/backup.ts';
import type { MemoryCoreWrite } from '../../common/protocol/memory.ts';
import { transaction } from '../database.ts';
import { Refused } from '../http.ts';

/** An entry, or a member of the memory that this version doesn't know, which has no id. */
interface Row {
  member: string;
  id: string;
  place: number;
  json: string;
}

/** The entries by member and id, in order. */
type Rows = ReadonlyMap<string, Row>;

/**
 * The number of saves whose names are kept: a page that was closed before its save was answered may come back after
 * weeks.
 */
const KEPT_SAVES = 1000;

export type CoreStore = ReturnType<typeof openCore>;

/** The persona's memory. Each change makes a revision. */
export function openCore(database: DatabaseSync) {
  // After damage, only half of a text may be left.
  const all = database.prepare(`
    SELECT member, id, place, value AS json FROM memory_entries WHERE json_valid(value) ORDER BY place`);
  const put = database.prepare(`
    INSERT INTO memory_entries (member, id, place, value) VALUES (?, ?, ?, ?)
    ON CONFLICT (member, id) DO UPDATE SET place = excluded.place, value = excluded.value`);
  const remove = database.prepare('DELETE FROM memory_entries WHERE member = ? AND id = ?');
  const newest = database.prepare('SELECT max(rev) AS rev FROM memory_revisions');
  const raise = database.prepare('INSERT INTO memory_revisions (save) VALUES (?)');
  const removeAll = database.prepare('DELETE FROM memory_entries');
  const forget = database.prepare('DELETE FROM memory_revisions WHERE rev <= ?');
  const findSave = database.prepare('SELECT 1 FROM memory_revisions WHERE save = ?');

  const revision = () => Number(newest.get()!.rev ?? 0);

  /** The memory as it is in the table, read only once since nobody else writes there. */
  let stored: { rows: Rows; core: MemoryCore } | undefined;
  const load = () => (stored ??= loaded());

  function loaded() {
    const rows = new Map((all.all() as unknown as Row[]).map((row) => [keyOf(row.member, row.id), row]));
    return { rows, core: coreOf(rows) };
  }

  /** Writes the rows that differ. Returns whether there were any. */
  function save(rows: Rows, known: Rows, name: string): boolean {
    const gone = [...known].filter(([key]) => !rows.has(key));
    const changed = [...rows].filter(([key, row]) => known.get(key) !== row);
    for (const [, { member, id }] of gone) remove.run(member, id);
    for (const [, { member, id, place, json }] of changed) put.run(member, id, place, json);
    if (gone.length + changed.length === 0) return false;
    forget.run(Number(raise.run(name).lastInsertRowid) - KEPT_SAVES);
    return true;
  }

  return {
    /** The number of the last change; 0 before the first. */
    revision,
    hasSave: (name: string) => name !== '' && findSave.get(name) !== undefined,
    read: () => load().core,
    json: () => jsonOf(load().rows),
    /**
     * Adds and changes entries, and deletes those that are named. A page has joined its texts with those that are here, so
     * they replace them. Returns whether anything changed.
     */
    write({ core, dropIds, rev, save: name = '' }: Omit<MemoryCoreWrite, 'client'>): boolean {
      if (rev !== undefined && rev !== revision())
        throw new Refused(409, 'MEMORY_CHANGED', '记忆已在别处改过，请先读取最新的。');
      const known = load();
      const dropped = new Map(dropIds.map((id) => [id, '']));
      const merged = withIds(mergeMemoryCore(dropped, normalizeMemoryCoreShape(core), known.core, (own) => own));
      const rows = rowsOf(merged, known.rows);
      const isChanged = transaction(database, () => save(rows, known.rows, name));
      if (isChanged) stored = { rows, core: merged };
      return isChanged;
    },
    /** Takes the memory of a backup, within its caller's transaction. */
    restore(core: MemoryCore, mode: ImportMode) {
      if (mode === 'replace') {
        removeAll.run();
        stored = undefined;
      }
      this.write({ core: mergeMemoryCore(new Map(), core, this.read()), dropIds: [] });
      // Pages must hear of the change also when the memory is empty now.
      raise.run('');
    },
    /** Reads the memory anew. To be called after the transaction of `restore`, which may have failed. */
    reload: () => (stored = undefined),
  };
}

const keyOf = (member: string, id: string) => `${member} ${id}`;

/** The memory as rows. Those that say the same as before are the known ones. */
function rowsOf(core: MemoryCore, known: Rows): Rows {
  const rows = new Map<string, Row>();
  for (const [member, value] of Object.entries(core)) {
    let place = 0;
    for (const entry of isMemoryKind(member) ? core[member] : [value]) {
      const id = isMemoryKind(member) ? memoryCoreEntryId(member, entry as MemoryEntry) : '';
      const old = known.get(keyOf(member, id));
      place = Math.max(place + 1, old?.place ?? 0);
      const row = { member, id, place, json: JSON.stringify(entry) };
      rows.set(keyOf(member, id), old?.place === place && old.json === row.json ? old : row);
    }
  }
  return rows;
}

/** What the rows of each member say, as JSON. */
function textsOf(rows: Rows): Map<string, string[]> {
  const texts = new Map<string, string[]>(MEMORY_KINDS.map((kind) => [kind, []]));
  for (const { member, json } of rows.values()) {
    if (isMemoryKind(member)) texts.get(member)!.push(json);
    else texts.set(member, [json]);
  }
  return texts;
}

function coreOf(rows: Rows): MemoryCore {
  const members = Array.from(textsOf(rows), ([member, texts]) => {
    const values: unknown[] = texts.map((text) => JSON.parse(text));
    return [member, isMemoryKind(member) ? values : values[0]];
  });
  return normalizeMemoryCoreShape(Object.fromEntries(members));
}

/** The memory as JSON in pieces: Node encodes short texts several times faster than a long one. */
function jsonOf(rows: Rows): Buffer[] {
  const pieces: string[] = [];
  for (const [member, texts] of textsOf(rows)) {
    const [open, close] = isMemoryKind(member) ? ['[', ']'] : ['', ''];
    pieces.push(`${pieces.length === 0 ? '{' : ','}${JSON.stringify(member)}:${open}`);
    for (const [at, text] of texts.entries()) pieces.push(at === 0 ? text : `,${text}`);
    pieces.push(close);
  }
  return [...pieces, '}'].map((piece) => Buffer.from(piece));
}

const withIds = (core: MemoryCore): MemoryCore => ({
  ...core,
  diary: core.diary.map((entry) => ({ id: memoryCoreEntryId('diary', entry), ...entry })),
  plan: core.plan.map((entry) => ({ id: memoryCoreEntryId('plan', entry), ...entry })),
});
