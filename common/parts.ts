/**
 * Long values are kept and sent in parts, so that a change costs as much as what changed, and pages
 * that change different records don't overwrite each other.
 *
 * A record has a part for each member, a list of records one for each id, as deep as `LEVELS` says:
 * `ostrel_open_conversations/<id>/messages/<id>`. The text of a part is JSON, `{}` and `[]` where
 * there are parts below. The text of a record in a list begins with its place, a number.
 */
import { isRecord, parseJson } from './json.ts';
import { withOwnIds } from './own-ids.ts';
import type { PartTree, StorePatch } from './protocol/store.ts';

/** How many levels of each value are taken apart. Values that aren't listed stay whole. */
const LEVELS: Readonly<Record<string, number>> = {
  ostrel_open_conversations: 3,
  ostrel_open_character_cards: 2,
  ostrel_open_categories: 2,
  ostrel_open_tasks: 2,
  ostrel_open_favorites: 1,
  ostrel_open_settings: 1,
  didevurude_open_api_secrets: 1,
  ostrel_user_profile: 1,
  ostrel_achievements: 2,
  ostrel_mod_storage: 2,
  ostrel_mods_groups: 1,
  ostrel_mods_group_of: 1,
};

export const PARTED_KEYS: readonly string[] = Object.keys(LEVELS);

const encode = (name: string) => (/[%/]/.test(name) ? name.replace(/[%/]/g, encodeURIComponent) : name);
const decode = (name: string) => name.replaceAll('%2F', '/').replaceAll('%25', '%');

export const partKey = (above: string, name: string) => `${above}/${encode(name)}`;
export const nameOf = (part: string) => decode(part.slice(part.lastIndexOf('/') + 1));

/** The key of the value that a part belongs to. A value that stays whole is its own part. */
export function valueKeyOf(part: string): string {
  const end = part.indexOf('/');
  const key = end < 0 ? part : part.slice(0, end);
  return Object.hasOwn(LEVELS, key) ? key : part;
}

/** How many levels below a part are taken apart. */
function levelsBelow(part: string): number {
  const key = valueKeyOf(part);
  return Object.hasOwn(LEVELS, key) ? LEVELS[key]! - (part.split('/').length - 1) : 0;
}

/** Whether a text is a whole value, or a whole record in one, that belongs in parts. Older versions wrote such texts. */
export const isWhole = (part: string, text: string | null) =>
  text !== null &&
  (Object.hasOwn(LEVELS, part) ? !/^(\[\]|\{\})$/.test(text) : /^\{[^}]/.test(text) && levelsBelow(part) > 0);

/** The part above this one; '' for a value. */
export const partAbove = (part: string) =>
  part.includes('/') && valueKeyOf(part) !== part ? part.slice(0, part.lastIndexOf('/')) : '';

/** The key of the part above, and the part's name in there as it stands in the key. */
export function splitPart(part: string): [above: string, name: string] {
  const above = partAbove(part);
  return [above, above ? part.slice(above.length + 1) : part];
}

/** Whether a tree has a part, with all above it. */
function isIn(tree: PartTree, part: string): boolean {
  if (!part) return true;
  const [above, name] = splitPart(part);
  return Object.hasOwn(tree, above) && Object.hasOwn(tree[above]!, name) && isIn(tree, above);
}

/** The parts of a tree by their keys. */
export function partsIn(tree: PartTree): Map<string, string | null> {
  const parts = new Map<string, string | null>();
  for (const above in tree) {
    const children = tree[above]!;
    for (const name in children) parts.set(above ? `${above}/${name}` : name, children[name]!);
  }
  return parts;
}

/** Whole values as a tree of their parts. */
export function inParts(data: StorePatch = {}): PartTree {
  const parts: PartTree = {};
  for (const [key, text] of Object.entries(data)) {
    if (typeof text !== 'string') continue;
    for (const [part, value] of Object.entries(changesToText(new Parts(), key, text))) {
      const [above, name] = splitPart(part);
      (parts[above] ??= Object.create(null) as PartTree[string])[name] = value;
    }
  }
  return parts;
}

/** The place of a record in its list. It is kept finite: once written as "Infinity", it wouldn't be read as a place. */
const placeOf = (text: string) => Math.min(Number.MAX_VALUE, Math.max(-Number.MAX_VALUE, Number.parseFloat(text)));

/** The place of a record in its list, and its name, which decides between records with the same place. */
export type PlaceInList = readonly [place: number, name: string];

export const isBefore = ([place, name]: PlaceInList, [other, otherName]: PlaceInList) =>
  place < other || (place === other && name < otherName);

/** The place of the first of these records; behind all records when there is none. */
export function firstPlace(records: Readonly<Record<string, string | null>> = {}): PlaceInList {
  let first: PlaceInList = [Infinity, ''];
  for (const [name, text] of Object.entries(records)) {
    const place = placeInList(name, text!);
    if (isBefore(place, first)) first = place;
  }
  return first;
}

/** Like SQLite, takes a damaged text without a place for one at 0. */
export const placeInList = (name: string, text: string): PlaceInList => [placeOf(text) || 0, name];

/** A part's text without its place. In JSON itself, no leading number is followed by a space. */
export const jsonOf = (text: string) => (/^-?\d/.test(text) ? text.slice(text.indexOf(' ') + 1) : text);

/** The fingerprint of a part that has never been there. */
export const NEVER_THERE = '-';

/** A copy of decoded JSON that shares its texts. */
function copyOf(value: unknown): unknown {
  if (typeof value !== 'object' || !value) return value;
  if (Array.isArray(value)) return value.map(copyOf);
  const copy: Record<string, unknown> = { ...value };
  for (const name in copy) if (typeof copy[name] === 'object') copy[name] = copyOf(copy[name]);
  return copy;
}

/** Whether a value says the same as decoded JSON, in the same order. What isn't plain data never does. */
function isSame(value: unknown, json: unknown): boolean {
  if (value === json) return true;
  if (typeof value !== 'object' || typeof json !== 'object' || !value || !json) return false;
  if (value.constructor !== json.constructor) return false;
  const names = Object.keys(value);
  const known = Object.keys(json);
  // Much faster here than looking up each member by its name.
  const members = Object.values(value);
  const knownMembers = Object.values(json);
  if (names.length !== known.length) return false;
  for (let at = 0; at < names.length; at++)
    if (names[at] !== known[at] || !isSame(members[at], knownMembers[at])) return false;
  return true;
}

/** Stands for a member of a record that wasn't read with it. */
const UNREAD = Symbol('unread');

/** Like `isSame`, for a record whose members are parts. What was never read is still behind a getter, which isn't called. */
function hasSameMembers(record: Record<string, unknown>, read: unknown): boolean {
  if (!isRecord(read)) return false;
  const names = Object.keys(record);
  const known = Object.keys(read);
  const isKept = (name: string, at: number) =>
    name === known[at] &&
    (read[name] === UNREAD
      ? Object.getOwnPropertyDescriptor(record, name)!.get !== undefined
      : isSame(record[name], read[name]));
  return names.length === known.length && names.every(isKept);
}

const NONE: readonly string[] = [];
const NO_TEXTS: ReadonlyMap<string, string> = new Map();
const NOTHING_READ: ReadonlyMap<string, unknown> = new Map();

/** Values in parts, in memory. */
export class Parts {
  /** By part, the texts directly below it, by their names in the key. Below '' lie the values. */
  readonly #below = new Map<string, Map<string, string>>();
  /** The order of lists, kept once somebody has asked for it. */
  readonly #inOrder = new Map<string, string[]>();
  /** By list, its records by their names in the key, as they were when they were read: comparing these is fast. */
  readonly #read = new Map<string, Map<string, unknown>>();

  constructor(parts: Iterable<readonly [part: string, text: string]> = []) {
    for (const [part, text] of parts) this.put(part, text);
  }

  get(part: string): string | undefined {
    const [above, name] = splitPart(part);
    return this.#below.get(above)?.get(name);
  }

  /** Fills empty `Parts` with a whole tree, much faster than one by one. Parts without one above are skipped. */
  fill(tree: PartTree) {
    for (const above in tree) {
      if (!isIn(tree, above)) continue;
      this.#below.set(above, new Map(Object.entries(tree[above] as Record<string, string>)));
    }
  }

  /** Sets the text of a part; null removes the part and all below it. Returns whether anything changed. */
  put(part: string, text: string | null): boolean {
    const [above, name] = splitPart(part);
    const siblings = this.#below.get(above) ?? new Map<string, string>();
    if (text === null) {
      for (const inner of siblings.has(name) ? (this.#below.get(part)?.keys() ?? NONE) : NONE)
        this.put(`${part}/${inner}`, null);
      this.#below.delete(part);
      this.#read.delete(part);
      this.#forgetRead(part);
      this.#inOrder.delete(above);
      return siblings.delete(name);
    }
    const known = siblings.get(name);
    if (known === text) return false;
    this.#forgetRead(part);
    this.#keepOrder(part, above, text, known);
    this.#below.set(above, siblings.set(name, text));
    return true;
  }

  /** Forgets how a part was read, and each record around it: they change with it. */
  #forgetRead(part: string) {
    if (!part || this.#read.size === 0) return;
    const [above, name] = splitPart(part);
    this.#read.get(above)?.delete(name);
    this.#forgetRead(above);
  }

  /** Adds records, in their order, to a list that begins behind them, without sorting it anew. */
  putBefore(list: string, records: readonly (readonly [name: string, text: string])[]) {
    const order = this.#inOrder.get(list);
    const siblings = this.#below.get(list) ?? new Map<string, string>();
    const known = siblings.size;
    const first = this.get(order?.[0] ?? '');
    const last = records.at(-1);
    for (const [name, text] of records) siblings.set(name, text);
    this.#below.set(list, siblings);
    const areBefore = last && first && siblings.size === known + records.length && placeOf(last[1]) < placeOf(first);
    if (areBefore) this.#inOrder.set(list, [...records.map(([name]) => `${list}/${name}`), ...order!]);
    else this.#inOrder.delete(list);
  }

  /** Keeps the cached order of a list when a record is appended or keeps its place, else drops it. */
  #keepOrder(part: string, above: string, text: string, known: string | undefined) {
    const order = this.#inOrder.get(above);
    if (!order || (known !== undefined && Object.is(placeOf(known), placeOf(text)))) return;
    const last = this.get(order.at(-1) ?? '');
    if (known === undefined && last !== undefined && placeOf(text) > placeOf(last)) order.push(part);
    else this.#inOrder.delete(above);
  }

  /** The parts directly below, in the order of their list. */
  below(part: string): readonly string[] {
    const known = this.#inOrder.get(part);
    if (known) return known;
    const texts = this.textsBelow(part);
    const names = [...texts.keys()];
    if (this.get(part)?.endsWith('[]')) {
      const places = new Map(names.map((name) => [name, placeOf(texts.get(name)!)]));
      names.sort((a, b) => places.get(a)! - places.get(b)! || (a < b ? -1 : 1));
    }
    const parts = names.map((name) => `${part}/${name}`);
    if (parts.length > 0) this.#inOrder.set(part, parts);
    return parts;
  }

  /** The texts directly below a part, by their names in the key. */
  textsBelow(part: string): ReadonlyMap<string, string> {
    return this.#below.get(part) ?? NO_TEXTS;
  }

  /** The JSON of a part with all below it, except the member `leaveOut`. */
  read(part: string, leaveOut?: string): string | null {
    const text = this.get(part);
    if (text === undefined) return null;
    return this.#json(part, partAbove(part) ? jsonOf(text) : text, leaveOut);
  }

  #json(part: string, json: string, leaveOut?: string): string {
    const texts = json.length === 2 ? this.textsBelow(part) : NO_TEXTS;
    if (texts.size === 0) return json;
    if (json === '[]') {
      const records = this.below(part).map((inner) => this.#json(inner, jsonOf(this.get(inner)!)));
      return `[${records.join(',')}]`;
    }
    const members: string[] = [];
    for (const [name, text] of texts) {
      const inner = `${part}/${name}`;
      if (inner !== leaveOut) members.push(`${JSON.stringify(decode(name))}:${this.#json(inner, jsonOf(text))}`);
    }
    return `{${members.join(',')}}`;
  }

  /**
   * The record that a part holds, except the member `leaveOut`. As long as it isn't changed, saving it again costs next to
   * nothing.
   */
  readRecord(part: string, leaveOut?: string): unknown {
    const [above, name] = splitPart(part);
    const record = parseJson(this.#json(part, jsonOf(this.#below.get(above)?.get(name) ?? ''), leaveOut));
    const copy = copyOf(record);
    if (leaveOut && isRecord(copy)) copy[nameOf(leaveOut)] = UNREAD;
    const read = this.#read.get(above) ?? new Map<string, unknown>();
    this.#read.set(above, read.set(name, copy));
    return record;
  }

  /** The records of a list that were read and haven't been written since, by their names in the key. */
  readBelow(list: string): ReadonlyMap<string, unknown> {
    return this.#read.get(list) ?? NOTHING_READ;
  }

  get isEmpty(): boolean {
    return this.textsBelow('').size === 0;
  }

  /** The keys of all parts, each behind the part above it. */
  *keys(): Generator<string> {
    for (const [above, texts] of this.#below) for (const name of texts.keys()) yield above ? `${above}/${name}` : name;
  }
}

/** The patch after which the value under `key`, or the record under a part's, is `text`. */
export function changesToText(parts: Parts, key: string, text: string | null): StorePatch {
  // The server may have the value even if this page doesn't.
  if (text === null) return { [key]: null, ...removalBelow(parts, key) };
  if (levelsBelow(key) === 0) return parts.get(key) === text ? {} : { [key]: text };
  try {
    const value: unknown = JSON.parse(text);
    // Values must read back to the letter, so other spellings of JSON stay whole.
    if (JSON.stringify(value) === text) return changesTo(parts, key, value);
  } catch {
    // A text that isn't JSON stays whole.
  }
  return { ...removalBelow(parts, key), ...(parts.get(key) !== text && { [key]: text }) };
}

/**
 * The patch after which `part` is `value`. A member behind a getter hasn't been decoded yet, so it hasn't changed. In a
 * list that is kept in parts, records without an id get one.
 */
export function changesTo(parts: Parts, part: string, value: unknown): StorePatch {
  const patch: StorePatch = {};
  write(part, parts.get(part), value, levelsBelow(part), '');
  return patch;

  /** `known` is the text of the part so far. */
  function write(at: string, known: string | undefined, it: unknown, levels: number, place: string) {
    const records = levels > 0 && Array.isArray(it) ? listInParts(at, known, it) : null;
    const isApart = records !== null || (levels > 0 && isRecord(it));
    const text = place + (isApart ? (records ? '[]' : '{}') : JSON.stringify(it));
    if (known !== text) patch[at] = text;
    if (records) writeRecords(at, records, levels - 1);
    else if (isApart) writeMembers(at, it as object, levels - 1);
    else if (known !== text) for (const inner of parts.below(at)) remove(inner);
  }

  function remove(at: string) {
    Object.assign(patch, removal(parts, at));
  }

  function writeMembers(at: string, record: object, levels: number) {
    const texts = parts.textsBelow(at);
    const written = new Set<string>();
    for (const name of Object.keys(record)) {
      const { get, value: member } = Object.getOwnPropertyDescriptor(record, name)!;
      if (!get && !isJson(member)) continue;
      const inKey = encode(name);
      written.add(inKey);
      if (!get) write(`${at}/${inKey}`, texts.get(inKey), member, levels, '');
    }
    for (const inKey of texts.keys()) if (!written.has(inKey)) remove(`${at}/${inKey}`);
  }

  /** The records of a list that can be kept in parts: those that are where they were, and the others by their ids. */
  function listInParts(at: string, known: string | undefined, list: readonly unknown[]) {
    const below = parts.below(at);
    // Most records of a list stay where they are.
    const kept = countInPlace(parts, at, list);
    const gone = new Set(below.slice(kept));
    const isTaken = (id: string) => parts.get(partKey(at, id)) !== undefined && !gone.has(partKey(at, id));
    let others = recordsById(list, kept, isTaken);
    // A list that is kept in parts stays so, since other pages may add to it.
    if (!others && known?.endsWith('[]') && list.every(isRecord)) others = recordsById(withOwnIds(list), kept, isTaken);
    return others && { inPlace: list.slice(0, kept) as { id: string }[], others, gone };
  }

  function writeRecords(
    at: string,
    { inPlace, others, gone }: NonNullable<ReturnType<typeof listInParts>>,
    levels: number,
  ) {
    const below = parts.below(at);
    const read = parts.readBelow(at);
    const isAsRead = levels > 0 ? hasSameMembers : isSame;
    inPlace.forEach((record, index) => {
      if (isAsRead(record, read.get(record.id))) return;
      const known = parts.get(below[index]!)!;
      write(below[index]!, known, record, levels, `${placeOf(known) || 0} `);
    });
    const keys = [...others.keys()].map((id) => partKey(at, id));
    const places = placesFor(parts, at, keys, below[inPlace.length - 1]);
    for (const [index, record] of [...others.values()].entries()) {
      const key = keys[index]!;
      gone.delete(key);
      write(key, parts.get(key), record, levels, `${places[index]} `);
    }
    for (const key of gone) remove(key);
  }
}

/** How many records at the beginning of a list are where they were. */
function countInPlace(parts: Parts, at: string, list: readonly unknown[]): number {
  const below = parts.below(at);
  const moved = below.findIndex((part, index) => {
    const record = list[index];
    const id = isRecord(record) && record.id;
    return typeof id !== 'string' || !id || part.length !== at.length + 1 + id.length || !part.endsWith(id);
  });
  return moved < 0 ? below.length : moved;
}

/**
 * Removes a part. A record of a list takes everything below with it, since its id isn't used again. Other members may
 * be written again before the server has seen the removal, so each is removed by its own key.
 */
function removal(parts: Parts, part: string): StorePatch {
  if (parts.get(part) === undefined) return {};
  const isRecordOfList = parts.get(partAbove(part))?.endsWith('[]');
  return { [part]: null, ...(!isRecordOfList && removalBelow(parts, part)) };
}

function removalBelow(parts: Parts, part: string): StorePatch {
  return joinPatches(parts.below(part).map((inner) => removal(parts, inner)));
}

/** Joins several patches. `Object.assign(...patches)` can't: there may be more than a call takes arguments. */
export const joinPatches = (patches: readonly StorePatch[]): StorePatch =>
  Object.fromEntries(patches.flatMap(Object.entries<string | null>));

/** Gives records their places in this order. As many as possible keep the place that they have. */
function placesFor(parts: Parts, list: string, keys: readonly string[], before: string | undefined): number[] {
  const known = keys.map((key) => placeOf(parts.get(key) ?? ''));
  if (before === undefined && known.every(Number.isNaN)) {
    // An empty list may have earlier records that this page hasn't loaded yet.
    const first = parts.get(list) === undefined ? 0 : Date.now();
    return known.map((_none, index) => first + index);
  }
  // The place of the nearest known record behind each one.
  const next: number[] = [];
  for (let index = keys.length - 1, nearest = NaN; index >= 0; index--) {
    next[index] = nearest;
    if (!Number.isNaN(known[index])) nearest = known[index]!;
  }
  let last = placeOf(parts.get(before ?? '') ?? '');
  return keys.map((key, index) => {
    const place = known[index]!;
    const stands =
      place > last ||
      (place === last && key > (keys[index - 1] ?? before!)) ||
      (Number.isNaN(last) && !Number.isNaN(place));
    last = stands ? place : placeBetween(last, next[index]!);
    return last;
  });
}

/**
 * A place between two others. At the ends of a list, places are times: what two devices append while offline is merged
 * in the order in which it happened.
 */
function placeBetween(last: number, next: number): number {
  if (Number.isNaN(last)) return Number.isNaN(next) ? 0 : Math.min(next - 1, -Date.now());
  const middle = (last + next) / 2;
  return middle > last && middle < next ? middle : Math.max(last + 1, Date.now());
}

/** The records of a list from an index on, by id. Null when it is no list, or an id is missing or not unique. */
function recordsById(value: unknown, from: number, isTaken: (id: string) => boolean): Map<string, object> | null {
  if (!Array.isArray(value)) return null;
  const records = new Map<string, object>();
  for (const entry of value.slice(from)) {
    const id: unknown = isRecord(entry) && entry.id;
    if (typeof id !== 'string' || !id || records.has(id) || (from > 0 && isTaken(id))) return null;
    records.set(id, entry);
  }
  return records;
}

const isJson = (value: unknown) => value !== undefined && typeof value !== 'function' && typeof value !== 'symbol';
