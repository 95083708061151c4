/** Merges two copies of the memory, of which each may have changed. */
import { fingerprint } from './fingerprint.ts';
import { finderOf, type Forgotten, joinForgotten, stillWished, unknownTo, withoutNamed } from './forgotten.ts';
import {
  type DiaryEntry,
  isMemoryKind,
  MEMORY_KINDS,
  type MemoryCore,
  memoryCoreEntryId,
  type MemoryEntry,
  type MemoryKind,
  type PlanEntry,
} from './memory.ts';
import { SENTENCES, withoutEnd } from './text.ts';

/**
 * The ids of a copy's entries, in order, each with a fingerprint by which a later merge tells what has changed since. A
 * member that is no list of entries counts as one entry, under its name.
 */
export type MemoryBase = ReadonlyMap<string, string>;

const printOf = (entry: unknown) => fingerprint(JSON.stringify(entry));

const otherMembers = (core: MemoryCore) => Object.entries(core).filter(([member]) => !isMemoryKind(member));

export const memoryBaseOf = (core: MemoryCore): MemoryBase =>
  new Map([
    ...MEMORY_KINDS.flatMap((kind) =>
      core[kind].map((entry: MemoryEntry): [string, string] => [memoryCoreEntryId(kind, entry), printOf(entry)]),
    ),
    ...otherMembers(core).map(([member, value]): [string, string] => [member, printOf(value)]),
  ]);

/**
 * Merges `mine` into `theirs`, entry by entry: what is new, changed or deleted since `base`, and the order. If both
 * have changed an entry, `joined` makes one of the two. What one side has forgotten at the user's wish, the other
 * doesn't bring back.
 */
export function mergeMemoryCore(
  base: MemoryBase,
  mine: MemoryCore,
  theirs: MemoryCore,
  joined: (own: MemoryEntry, other: MemoryEntry) => MemoryEntry = joinEntries,
): MemoryCore {
  const places = new Map([...base.keys()].map((id, place) => [id, place]));
  const isChanged = (id: string, entry: unknown) => !base.has(id) || printOf(entry) !== base.get(id);
  const changed = otherMembers(mine).filter(([member, value]) => isChanged(member, value));
  const merged: MemoryCore = { ...theirs, ...Object.fromEntries(changed) };
  // A restored backup may have fewer wishes than `base`, and none of those comes back.
  const forgotten = isChanged('forgotten', mine.forgotten) ? mine.forgotten : undefined;
  if (forgotten) merged.forgotten = joinForgotten(theirs.forgotten, forgotten);
  const diary = [...mine.diary, ...theirs.diary];
  const withoutTheirs = withoutAll(stillWished(unknownTo(mine.forgotten, theirs.forgotten), diary));
  const withoutMine = withoutAll(stillWished(unknownTo(theirs.forgotten, forgotten), diary));
  for (const kind of MEMORY_KINDS) Object.assign(merged, { [kind]: mergeList(kind) });
  return merged;

  function mergeList(kind: MemoryKind): MemoryEntry[] {
    const [own, other] = [byId(kind, mine[kind]), byId(kind, theirs[kind])];
    const entries = new Map<string, MemoryEntry | null>();
    for (const [id, entry] of other) if (own.has(id) || !base.has(id)) entries.set(id, withoutMine(entry));
    for (const [id, entry] of own) {
      if (!isChanged(id, entry)) continue;
      const their = other.get(id);
      const kept = withoutTheirs(entry);
      const changedToo = their && !isSame(their, base.get(id)) && entries.get(id);
      entries.set(id, kept && changedToo ? joined(kept, changedToo) : kept || changedToo || null);
    }

    const theyReordered = !isAscending([...other.keys()].flatMap((id) => places.get(id) ?? []));
    const [lead, follow] = theyReordered ? [other, own] : [own, other];
    return inOrder([...lead.keys()], [...follow.keys()]).flatMap((id) => entries.get(id) ?? []);
  }
}

/** Gives a function that takes what was to be forgotten out of an entry; null when nothing is left. */
function withoutAll(forgotten: Forgotten): (entry: MemoryEntry) => MemoryEntry | null {
  const find = finderOf(forgotten);
  return (entry) => withoutNamed(entry, (text) => find(text).length > 0);
}

/** Whether an entry has this fingerprint. The id that the server gives it is no change. */
const isSame = (entry: MemoryEntry, print = '') =>
  printOf(entry) === print || (typeof entry !== 'string' && printOf({ ...entry, id: undefined }) === print);

/**
 * Joins the texts of two entries, the older one first. The result is the same on both devices, and however often they
 * are joined.
 */
function joinEntries(own: MemoryEntry, other: MemoryEntry): MemoryEntry {
  if (typeof own === 'string' || typeof other === 'string') return own;
  const placeOf = (entry: DiaryEntry | PlanEntry) =>
    JSON.stringify(['timestamp' in entry && entry.timestamp, entry.content, entry]);
  const [first, second] = placeOf(own) < placeOf(other) ? [own, other] : [other, own];
  const joined = { ...other, ...second, ...first, content: joinTexts(first.content, second.content) };
  if (!('essences' in first && 'essences' in second)) return joined;
  return { ...joined, essences: [...new Set([...first.essences, ...second.essences])] };
}

/** Joins two texts, the first one first. A sentence that stands in both is told once. */
export function joinTexts(first: string, second: string): string {
  const lackedBy = (text: string, other: string) =>
    [...other.matchAll(SENTENCES)].flatMap(([sentence, words]) => (text.includes(words!.trim()) ? [] : sentence));
  const more = withoutEnd(lackedBy(first, second).join(''), /[；;\s]/);
  if (!more) return first;
  return lackedBy(second, first).length > 0 ? `${first}；${more}` : second;
}

/** The entries by their ids. Of several with the same id the last counts, in the place of the first. */
const byId = (kind: MemoryKind, entries: readonly MemoryEntry[]): Map<string, MemoryEntry> =>
  new Map(entries.map((entry) => [memoryCoreEntryId(kind, entry), entry]));

const isAscending = (places: readonly number[]) => places.every((place, at) => at === 0 || place > places[at - 1]!);

/** Joins two lists of ids. Those that only `follow` has come behind the id that they follow there. */
function inOrder(lead: readonly string[], follow: readonly string[]): string[] {
  const known = new Set(lead);
  const behind = new Map<string, string[]>();
  let last = '';
  for (const id of follow) {
    if (known.has(id)) last = id;
    else if (!behind.get(last)?.push(id)) behind.set(last, [id]);
  }
  return [...(behind.get('') ?? []), ...lead.flatMap((id) => [id, ...(behind.get(id) ?? [])])];
}
