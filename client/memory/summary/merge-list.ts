/** Merges one list of the memory, but for the diary. */
import { memoryCoreEntryId } from '../../../common/memory.ts';
import { uniqueBy } from '../../base/unique.ts';
import { denies, keyOf, sourceAmong } from './wording.ts';
import type { ListKind, Verdict } from './verdict.ts';

export interface Lists<Entry> {
  kind: ListKind;
  now: readonly Entry[];
  /** The list as the model was shown it. */
  shown: readonly Entry[];
  /** What the model has noted down of the conversation. */
  fresh?: readonly Entry[];
  /** What the model has made of both, the list and the new entries. Missing when that failed. */
  tidied?: readonly Entry[];
  /** What the model has meant by its whole answer. Missing when there was none. */
  verdict?: Verdict;
  /** By entry, how much speaks against it (`MemoryCore`). Brought up to date by the merge. */
  leftOut: Map<string, number>;
  /** The most entries that one answer may add. */
  cap: number;
  textOf(entry: Entry): string;
  /** Whether the time of an entry has passed, so that nobody misses it. */
  isOver?(entry: Entry): boolean;
}

/** An entry goes once as much speaks against it. */
const ENOUGH = 4;
/** With more entries missing than this, each counts for less: some models cut every long list short. */
const SOME = 8;

/**
 * An entry stays if the tidied list has it, or if the model didn't know it. Of the others,
 * - one that is over, that a new entry denies, or that the answer names as removed or has in other words, goes at once;
 * - each of the others goes once two answers in a row lack it, though they have most of the rest, or later if they lack
 *   more.
 */
export function mergeList<Entry>(lists: Lists<Entry>): Entry[] {
  const { kind, now, shown, fresh = [], tidied, verdict, leftOut, cap, textOf, isOver = () => false } = lists;
  const key = (entry: Entry) => keyOf(textOf(entry));
  const keysOf = (entries: readonly Entry[]) => new Set(entries.map(key));

  const added = fresh.slice(0, cap);
  const isDenied = (entry: Entry) => added.some((other) => denies(textOf(other), textOf(entry)));
  const all = uniqueBy([...now.filter((entry) => !isDenied(entry)), ...added], key);
  if (!verdict) return all;

  const [given, kept] = [keysOf([...shown, ...added]), keysOf(tidied ?? [])];
  const weight = verdict.weight(kind);
  const isMissing = (entry: Entry) => given.has(key(entry)) && !kept.has(key(entry));
  const isReplaced = (entry: Entry) => isOver(entry) || (weight > 0 && verdict.told.has(key(entry)));
  const lost = shown.filter((entry) => isMissing(entry) && !isReplaced(entry)).length;
  const doubt = weight * Math.min(1, SOME / lost);

  for (const text of kept) leftOut.delete(memoryCoreEntryId(kind, text));
  const stays = (entry: Entry) => {
    if (!isMissing(entry)) return true;
    if (tidied && isReplaced(entry)) return false;
    const id = memoryCoreEntryId(kind, key(entry));
    const against = verdict.removed.has(key(entry)) ? ENOUGH : (leftOut.get(id) ?? 0) + doubt;
    if (against > 0) leftOut.set(id, against);
    return against < ENOUGH;
  };
  const reworded = verdict.replaces ? (tidied ?? []).filter((entry) => !given.has(key(entry))) : [];
  return uniqueBy([...all.filter(stays), ...reworded.slice(0, Math.max(cap, shown.length))], key);
}

/**
 * Adds what is older than the list. Nothing goes because of it, and it doesn't bring back what the list denies or has
 * dropped. It stands in front, since the newest entries come last.
 */
export function addOlder<Entry>(lists: Lists<Entry>): Entry[] {
  const { kind, now, fresh = [], leftOut, cap, textOf, isOver = () => false } = lists;
  const texts = now.map(textOf);
  const sourceOf = sourceAmong(texts);
  const isNews = (entry: Entry) => {
    const text = textOf(entry);
    const isDropped = (leftOut.get(memoryCoreEntryId(kind, keyOf(text))) ?? 0) >= ENOUGH;
    return !isDropped && !isOver(entry) && !sourceOf(text) && !texts.some((other) => denies(other, text));
  };
  return [...fresh.slice(0, cap).filter(isNews), ...now];
}
