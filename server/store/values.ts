import type { DatabaseSync } from 'node:sqlite';
import { isRecord, parseJson } from '../../common/json.ts';
import {
  changesToText,
  isWhole,
  joinPatches,
  NEVER_THERE,
  partAbove,
  partKey,
  Parts,
  type PlaceInList,
} from '../../common/parts.ts';
import { isAmong } from '../../common/pictures-apart.ts';
import type { ImportMode } from '../../common/protocol/backup.ts';
import { MOD_STORAGE_KEY, OPEN_CONVERSATION_KEY } from '../../common/protocol/store-keys.ts';
import { isEarlierSave, type PartTree, type StorePatch, type StoreWrite } from '../../common/protocol/store.ts';
import { CONVERSATIONS_KEY, recordListOf } from '../../common/record-lists.ts';
import { transaction } from '../database.ts';
import { withPictures } from './pictures.ts';
import { type RestoredValues, restoreValues } from './restore.ts';
import { type Child, type MessageForm, openRows, type PartRows } from './rows.ts';

/** The number of revisions for which tombstones are kept. A page that was offline for longer gets a full snapshot. */
const TOMBSTONE_REVISIONS = 100_000;

/** The number of saves that are remembered, to know one that comes late. */
const REMEMBERED_SAVES = 1000;

/** The number of histories whose end a page gets at its start: as many as a list shows, to say what was said last. */
const SHOWN_HISTORIES = 40;
const HISTORY_END = 2;

/** The number of messages that a page gets of the open conversation at its start: enough to fill a screen. */
const OPEN_HISTORY_END = 40;

export interface Written {
  /** The revision of the write; 0 when there was nothing to change. */
  rev: number;
  /** The written parts as they are now. */
  data: StorePatch;
  /** The written parts in whose place something newer stands. */
  late: StorePatch;
}

/** All stored values. Each write makes a revision. */
export class Values {
  /** How often the database was damaged and rescued. */
  readonly damage: number;
  readonly #database: DatabaseSync;
  readonly #rows: PartRows;
  /** The revisions of the last saves, by their names. A request can arrive twice, or after a later one. */
  readonly #arrivals = new Map<string, number>();
  readonly #watchers: { part: string; changed: () => void }[] = [];

  constructor(database: DatabaseSync) {
    this.#database = database;
    this.#rows = openRows(database);
    this.damage = Number(database.prepare('PRAGMA application_id').get()!.application_id);
    this.#takeRecordsApart();
  }

  /** Takes apart what older versions have kept of each plug-in as one text: pages would overwrite each other's changes. */
  #takeRecordsApart() {
    const records = this.#rows.children(MOD_STORAGE_KEY).map(([name, text]) => [`${MOD_STORAGE_KEY}/${name}`, text]);
    const data = Object.fromEntries(records.filter(([part, text]) => isWhole(part!, text!)));
    try {
      if (Object.keys(data).length > 0) this.write({ data });
    } catch {
      // The disk may be full. They can be read all the same, and the next start tries again.
    }
  }

  /** The values as texts, all or the named; null for one that doesn't exist. */
  texts(keys?: readonly string[]): StorePatch {
    if (keys) return Object.fromEntries(keys.map((key) => [key, this.#partsOf(key).read(key)]));
    const parts = new Parts(this.#rows.all());
    return Object.fromEntries(
      [...parts.keys()].filter((part) => !partAbove(part)).map((key) => [key, parts.read(key)]),
    );
  }

  /** The text of one part; null when there is none. */
  part(part: string): string | null {
    return this.#rows.find(part)?.value ?? null;
  }

  /** The number of records in a list. */
  count(key: string): number {
    const text = this.part(key) ?? '';
    // Without ids, the list is one text.
    return text === '[]' ? this.#rows.size(key)[0]![0] : (parseJson(text)?.length ?? 0);
  }

  /** The records of a list in whose JSON these words stand, in small or capital letters. */
  recordsWith(list: string, words: string): PartTree {
    return { [list]: Object.fromEntries(this.#rows.holding(list, words)) };
  }

  /** All that the records of a list have as this member, each value once. */
  members(list: string, member: string): unknown[] {
    return this.#rows.members(list, `$.${member}`).map(([value]) => value);
  }

  /** The number of the last write; 0 before the first. */
  revision(): number {
    return this.#rows.revision();
  }

  /** What a page needs at its start: all parts, but of histories only the end. `cut` names those that have more. */
  outline(form = asStored): { parts: PartTree; cut: string[] } {
    return outlineOf(this.#rows, form);
  }

  /** Whole histories as the JSON of a tree. */
  *historiesJson(histories: Iterable<string>): Generator<Uint8Array> {
    let mark = '{';
    for (const history of histories) {
      yield Buffer.from(`${mark}${JSON.stringify(history)}:`);
      yield this.#rows.json(history)[0]![0];
      mark = ',';
    }
    yield Buffer.from(mark === '{' ? '{}' : '}');
  }

  /** The names of the histories behind a cursor. */
  *historyNames(cursor: string): Generator<string> {
    for (let [next] = this.#rows.nextHistory(cursor); next; [next] = this.#rows.nextHistory(next[0])) yield next[0];
  }

  /**
   * The messages of one conversation before a place, the newest first, until they reach so many characters, and whether
   * there are more. Those that are like none of the patterns come without their JSON.
   */
  earlier(
    history: string,
    before: PlaceInList,
    limit: number,
    form = asStored,
    patterns?: readonly string[],
  ): { messages: [name: string, text: string][]; hasMore: boolean } {
    const messages: [string, string][] = [];
    let length = 0;
    for (const message of this.#rows.before(history, before, patterns)) {
      if (length >= limit) return { messages, hasMore: true };
      const [[name, text]] = form(history, [message]) as [Child];
      messages.push([name, text]);
      length += name.length + text.length;
    }
    return { messages, hasMore: false };
  }

  /** The messages of one conversation from a place on, to be read in one task. */
  from(history: string, place: PlaceInList): Iterable<[name: string, text: string]> {
    return this.#rows.from(history, place);
  }

  /** The names of the records in a list, in its order. */
  names(list: string): string[] {
    return inOrder(this.#rows.children(list)).map(([name]) => name);
  }

  /** Whole histories from behind a cursor, until they reach so many characters. `next` is the cursor for what remains. */
  historiesAfter(cursor: string, limit: number, form = asStored): { parts: PartTree; next?: string } {
    const parts: PartTree = {};
    let length = 0;
    let last = cursor;
    while (length < limit) {
      const [next] = this.#rows.nextHistory(last);
      if (!next) return { parts };
      [last] = next;
      const messages = form(last, this.#rows.children(last));
      parts[last] = Object.fromEntries(messages);
      for (const [name, text] of messages) length += name.length + text.length;
    }
    return { parts, next: last };
  }

  /** The parts that changed after a revision; null when that is too long ago to tell. */
  since(rev: number): PartTree | null {
    const newest = this.revision();
    // An import has changed too much to be told part by part.
    const oldest = Math.max(newest - TOMBSTONE_REVISIONS, Number(this.#importRow()?.rev ?? 0));
    return rev >= oldest && rev <= newest ? this.#rows.newsSince(rev) : null;
  }

  /** Calls `changed` after each write that may have changed the part or one below it. */
  watch(part: string, changed: () => void) {
    this.#watchers.push({ part, changed });
  }

  /** Applies a patch as a whole, except where something newer stands. */
  write({ data, parts, save, bases, after = [] }: Omit<StoreWrite, 'client'>): Written {
    const written = transaction(this.#database, () => {
      const changes = Object.entries(data).map(([key, text]) => {
        if (!parts) return changesToText(this.#partsOf(key), key, text);
        const above = partAbove(key);
        // A page of an older version writes the record above as one text.
        if (text === null && isWhole(above, data[above] ?? null)) return {};
        return isWhole(key, text) ? this.#keptBack(key, text!) : { [key]: text };
      });
      return this.#apply(
        withPictures(joinPatches(changes), (part) => this.part(part)),
        save,
        bases,
      );
    });
    for (const name of [...after, save]) if (name && written.rev > 0) this.#noteArrival(name, written.rev);
    // An import may yet be taken back. It tells of its end with `restored`.
    if (this.#database.isTransaction) return written;
    for (const { part, changed } of this.#watchers)
      // A deleted value takes its parts with it.
      if (Object.keys(written.data).some((each) => `${each}/`.startsWith(`${part}/`) || each === partAbove(part)))
        changed();
    return written;
  }

  /**
   * The changes in a whole value that a browser has kept back: an older version has staged it, or its records had no
   * ids. What the value lacks may have been added since, and what only it has may have been deleted.
   */
  #keptBack(key: string, text: string): StorePatch {
    const standing = this.part(key);
    const changes = changesToText(this.#partsOf(key), key, standing === '[]' ? withIds(key, text) : text);
    if (isWhole(key, changes[key] ?? null)) return changes;
    const isDeleted = (part: string) => partAbove(part) !== '' && this.#rows.find(part)?.value === null;
    const kept = Object.entries(changes).filter(([part, change]) => change !== null && !isDeleted(part));
    // The page has to hear that the value is in parts, also where it was before.
    return { [key]: standing, ...Object.fromEntries(kept) };
  }

  #apply(patch: StorePatch, save = '', bases: StoreWrite['bases'] = {}): Written {
    const late: StorePatch = {};
    if (Object.keys(patch).length === 0) return { rev: 0, data: patch, late };
    const rev = this.revision() + 1;
    const overtaken = this.#overtaken(save);
    for (const [part, text] of Object.entries(patch)) {
      const known = this.#rows.find(part);
      const standing = known?.value ?? null;
      const above = text === null ? '' : partAbove(part);
      const replaceable = Object.hasOwn(bases, part) ? bases[part] : undefined;
      const isLate =
        isEarlierSave(save, known?.save ?? '') ||
        (known && known.rev >= overtaken) ||
        (replaceable && !isAmong(replaceable, standing) && (known || !replaceable.includes(NEVER_THERE))) ||
        // What is added to a deleted record is deleted with it.
        (above && typeof this.#rows.find(above)?.value !== 'string');
      if (isLate) late[part] = standing;
      // Other tabs of the writer's browser may show the staged text that came too late.
      if (known && (isLate || text === standing)) this.#rows.repeat(part, rev);
      else if (!isLate) this.#rows.put(part, text, save, rev);
    }
    // Each write needs a revision of its own, or a page that heard this one would take the next for known.
    if (this.revision() < rev) this.#rows.repeatNewest(rev);
    this.#rows.dropTombstones(rev - TOMBSTONE_REVISIONS);
    return { rev: this.revision(), data: { ...patch, ...late }, late };
  }

  #noteArrival(save: string, rev: number) {
    if (!this.#arrivals.has(save)) this.#arrivals.set(save, rev);
    const [oldest] = this.#arrivals.keys();
    if (this.#arrivals.size > REMEMBERED_SAVES) this.#arrivals.delete(oldest!);
  }

  /** The revision since which a save comes too late: it has arrived before, or a later one of its page has. */
  #overtaken(save: string): number {
    const arrived = [...this.#arrivals].find(([other]) => other === save || isEarlierSave(save, other));
    return arrived?.[1] ?? Infinity;
  }

  #partsOf(key: string): Parts {
    const text = this.part(key);
    return new Parts(text === null ? [] : [[key, text], ...this.#rows.below(key)]);
  }

  /**
   * Takes the values of a backup, whose database is also attached as `backup`, for the import named `id`. Its caller tells
   * afterwards with `restored`.
   */
  restore(backup: RestoredValues, mode: ImportMode, id: string) {
    const rev = restoreValues(this.#database, this.#rows, backup, mode);
    this.#database.exec('DELETE FROM last_import');
    this.#database.prepare('INSERT INTO last_import (id, rev) VALUES (?, ?)').run(id, rev);
  }

  /** Notes that the import is complete. */
  restored() {
    for (const { changed } of this.#watchers) changed();
  }

  /** The name of the last import; empty before the first. */
  lastImport(): string {
    return String(this.#importRow()?.id ?? '');
  }

  #importRow() {
    return this.#database.prepare('SELECT id, rev FROM last_import').get();
  }
}

/** Gives records of an older version the same ids as a page does. */
function withIds(key: string, text: string): string {
  const stored = parseJson(text);
  const list = recordListOf(key);
  return list && Array.isArray(stored) ? JSON.stringify(list.read(stored.filter(isRecord))) : text;
}

const asStored: MessageForm = (_history, messages) => messages;

function outlineOf(rows: PartRows, form: MessageForm) {
  const parts: PartTree = {};
  const cut: string[] = [];
  const open = partKey(partKey(CONVERSATIONS_KEY, rows.find(OPEN_CONVERSATION_KEY)?.value ?? ''), 'messages');

  function take(above: string, children: readonly (readonly [name: string, text: string])[]) {
    parts[above] = Object.fromEntries(children);
    for (const [index, [name, text]] of children.entries()) {
      const isList = text === '[]';
      if (!isList && !text.endsWith('{}')) continue;
      const part = above ? `${above}/${name}` : name;
      // Another list in a conversation, such as a plug-in's, is sent whole: the page would save it as it came.
      if (isList && partAbove(above) && name === 'messages') continue;
      const below = rows.children(part);
      take(part, isList ? inOrder(below) : below);
      // Messages without ids are one text, which is here already.
      const isHistory = ([child, list]: readonly [string, string]) => child === 'messages' && list === '[]';
      if (above === CONVERSATIONS_KEY && below.some(isHistory)) takeEnd(`${part}/messages`, index);
    }
  }
  function takeEnd(history: string, index: number) {
    const count = history === open ? OPEN_HISTORY_END : index < SHOWN_HISTORIES ? HISTORY_END : 0;
    const end = rows.end(history, count + 1);
    if (end.length > count) cut.push(history);
    if (end.length > 0 && count > 0) parts[history] = Object.fromEntries(form(history, end.slice(0, count)));
  }
  take('', rows.children(''));
  return { parts, cut };
}

/** Sorts the records of a list by their places, with which their texts begin. */
const inOrder = (records: readonly (readonly [name: string, text: string])[]) =>
  records.toSorted(([, one], [, other]) => Number.parseFloat(one) - Number.parseFloat(other));
