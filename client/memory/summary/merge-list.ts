/** Merges one list of the memory, but for the diary. */
import { likeness, ownPairs, pairsOf } from './likeness.ts';

export interface Lists<Entry> {
  now: readonly Entry[];
  /** As it was when the model tidied it. */
  shown: readonly Entry[];
  /** What the conversation has brought. */
  fresh?: readonly Entry[];
  /** What the model has made of both. Missing when that failed. */
  tidied?: readonly Entry[];
  /** What the last tidied lists lacked without a reason, which is brought up to date. */
  leftOut: Set<string>;
  /** So many entries may come of one answer. */
  cap: number;
  textOf(entry: Entry): string;
  /** Nobody misses such an entry. */
  isOver?(entry: Entry): boolean;
}

const REWORDED = 0.5;
/** A text much shorter than an entry tells something else, or nothing. */
const SHORTEST = 1 / 3;

export function mergeList<Entry>(lists: Lists<Entry>): Entry[] {
  const { now, shown, fresh = [], tidied, leftOut, cap, textOf, isOver = () => false } = lists;
  const keyOf = (entry: Entry) =>
    textOf(entry)
      .replace(/\s|[。.！!]+$/g, '')
      .toLowerCase();
  const isIn = (entries: readonly Entry[]) => {
    const keys = new Set(entries.map(keyOf));
    return (entry: Entry) => keys.has(keyOf(entry));
  };
  const unique = (entries: readonly Entry[]) => {
    const known = new Set<string>();
    return entries.filter((entry) => !known.has(keyOf(entry)) && known.add(keyOf(entry)));
  };

  const added = fresh.slice(0, cap);
  const all = unique([...now, ...added]);
  if (!tidied) return all;

  const [wasGiven, isKept, isNew] = [isIn([...shown, ...added]), isIn(tidied), isIn(added)];
  const reworded = tidied.filter((entry) => !wasGiven(entry));
  const rewordings = reworded.map((entry) => pairsOf(textOf(entry)));
  const own = ownPairs(all.map(textOf));
  const isReworded = (entry: Entry) => {
    const pairs = own(textOf(entry));
    const isOther = (other: ReadonlySet<string>) =>
      other.size >= pairs.size * SHORTEST && likeness(pairs, other) >= REWORDED;
    return pairs.size > 0 && rewordings.some(isOther);
  };
  // To tidy is to leave out a few entries. This answer lacks all the old ones, or more than half.
  const given = all.filter((entry) => wasGiven(entry) && !isOver(entry));
  const isForgetful = given.length > 1 && (tidied.every(isNew) || tidied.length * 2 < Math.min(given.length, cap));

  const stays = (entry: Entry) => {
    const wasLeftOut = leftOut.delete(keyOf(entry));
    if (isKept(entry) || !wasGiven(entry)) return true;
    if (isOver(entry) || isReworded(entry)) return false;
    if (isForgetful) return true;
    if (!wasLeftOut) leftOut.add(keyOf(entry));
    return !wasLeftOut;
  };
  return unique([...all.filter(stays), ...reworded.slice(0, cap)]);
}
