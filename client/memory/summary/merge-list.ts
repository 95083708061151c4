/** Merges one list of the memory, but for the diary. */
import { type MemoryKind, memoryCoreEntryId } from '../../../common/memory.ts';
import { uniqueBy } from '../../base/unique.ts';
import { likeness, ownPairs, pairsOf } from './likeness.ts';

export interface Lists<Entry> {
  kind: Exclude<MemoryKind, 'diary'>;
  now: readonly Entry[];
  /** The list as the model was shown it. */
  shown: readonly Entry[];
  /** What the model has noted down of the conversation. */
  fresh?: readonly Entry[];
  /** What the model has made of both, the list and the new entries. Missing when that failed. */
  tidied?: readonly Entry[];
  /** By entry, how much speaks against it (`MemoryCore`). Brought up to date by the merge. */
  leftOut: Map<string, number>;
  /** The most entries that are taken from one answer. */
  cap: number;
  textOf(entry: Entry): string;
  /** Whether the time of an entry has passed, so that nobody misses it. */
  isOver?(entry: Entry): boolean;
}

const REWORDED = 0.5;
/** The least length of a new wording, compared to the entry: a much shorter text tells something else, or nothing. */
const SHORTEST = 1 / 3;

/**
 * An entry goes once as much speaks against it. A list that lacks half of the old ones or more may be a bad answer, and
 * counts for less.
 */
const ENOUGH = 4;
const LACKS_FEW = 2;
const LACKS_MANY = 1;
/** With more entries missing than this, each counts for less: some models cut every long list short. */
const SOME = 8;

/**
 * An entry stays if the tidied list has it, or if the model didn't know it. Of those that the list lacks,
 * - one that is over, or that a new entry tells in other words, goes at once;
 * - each of the others goes once two such lists in a row lack it, or four if they lack half of the old ones, and
 *   later still if that is a lot.
 */
export function mergeList<Entry>(lists: Lists<Entry>): Entry[] {
  const { kind, now, shown, fresh = [], tidied, leftOut, cap, textOf, isOver = () => false } = lists;
  const keyOf = (entry: Entry) =>
    textOf(entry)
      .replace(/\s|[。.！!]+$/g, '')
      .toLowerCase();
  const keysOf = (entries: readonly Entry[]) => new Set(entries.map(keyOf));

  const added = fresh.slice(0, cap);
  const all = uniqueBy([...now, ...added], keyOf);
  if (!tidied) return all;

  const [given, kept] = [keysOf([...shown, ...added]), keysOf(tidied)];
  const isMissing = (entry: Entry) => given.has(keyOf(entry)) && !kept.has(keyOf(entry));

  const reworded = tidied.filter((entry) => !given.has(keyOf(entry))).slice(0, cap);
  const rewordings = reworded.map((entry) => pairsOf(textOf(entry)));
  const own = ownPairs(all.map(textOf));
  const isReworded = (entry: Entry) => {
    const pairs = own(textOf(entry));
    const isSame = (other: ReadonlySet<string>) =>
      other.size >= pairs.size * SHORTEST && likeness(pairs, other) >= REWORDED;
    return pairs.size > 0 && rewordings.some(isSame);
  };

  const old = shown.filter((entry) => !isOver(entry));
  const lost = old.filter((entry) => isMissing(entry) && !isReworded(entry));
  const share = lost.length > 1 && lost.length * 2 >= old.length ? LACKS_MANY : LACKS_FEW;
  const weight = share * Math.min(1, SOME / lost.length);

  for (const key of kept) leftOut.delete(memoryCoreEntryId(kind, key));
  const stays = (entry: Entry) => {
    if (!isMissing(entry)) return true;
    if (isOver(entry) || isReworded(entry)) return false;
    const id = memoryCoreEntryId(kind, keyOf(entry));
    const doubt = (leftOut.get(id) ?? 0) + weight;
    leftOut.set(id, doubt);
    return doubt < ENOUGH;
  };
  return uniqueBy([...all.filter(stays), ...reworded], keyOf);
}
