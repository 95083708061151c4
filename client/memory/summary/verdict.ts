/**
 * Tells what a model has meant by its tidied memory: some answer with the whole, as they are asked to, others with what
 * is new alone or with a list cut short, and many put it all in other words.
 */
import { type MemoryCore, type MemoryKind, type PlanEntry, planText, TEXT_KINDS } from '../../../common/memory.ts';
import { planIsOver } from '../plan-dates.ts';
import type { Summary } from './answer.ts';
import { keyOf, NOT, sourceAmong } from './wording.ts';

export type ListKind = Exclude<MemoryKind, 'diary'>;

/** Entries go by their keys (`keyOf`). */
export interface Verdict {
  /** The entries that the answer tells, in whichever list and words. */
  told: ReadonlySet<string>;
  /** The entries that it names as removed. */
  removed: ReadonlySet<string>;
  /** Whether its own wordings take the place of something, and wouldn't only stand beside it. */
  replaces: boolean;
  /** How much it speaks against an entry that this list lacks (`MemoryCore.leftOut`). */
  weight(kind: ListKind): number;
}

const LIST_KINDS = [...TEXT_KINDS, 'plan'] as const;

const LACKS_FEW = 2;
const LACKS_MANY = 1;
const LACKS_MOST = 0;

/** A shorter list is judged by the whole answer. */
const LONG = 6;
/** So many entries may end at once that their lists are rightly empty. */
const ENDED = 2;
/** So many entries may rightly be missing, though the answer doesn't name each of them as removed. */
const UNNAMED = 2;

export function verdictOf(tidied: Summary, fresh: Summary, shown: MemoryCore): Verdict {
  const oldIn = oldEntriesOf(shown, fresh);
  const told = new Set(toldBy(tidied, [...textsOf(shown), ...textsOf(fresh)]));
  const removed = removedBy(tidied, fresh, shown, oldIn(LIST_KINDS), told);
  const judged = meantLists(tidied, fresh, oldIn, told);
  // An answer that lacks even what is new was cut short. That something has ended needn't be told any more.
  const news = textsOf(fresh, answeredLists(tidied)).filter((text) => !NOT.test(text));
  const isKnown = (text: string) => told.has(keyOf(text)) || removed.has(keyOf(text));
  const isWhole = news.filter(isKnown).length >= news.length / 2;
  const overall = isWhole ? weightOf(oldIn(judged), told, tidied) : LACKS_MOST;
  const weight = (kind: ListKind) => {
    if (!judged.includes(kind)) return LACKS_MOST;
    const old = oldIn([kind]);
    return old.length < LONG ? overall : Math.min(overall, weightOf(old, told, tidied));
  };
  return { told, removed, replaces: overall > 0 || removed.size > 0, weight };
}

type EntriesIn = (kinds: readonly ListKind[]) => string[];

/** Gives the entries of some lists that an answer should still have: those that aren't new, nor over. */
function oldEntriesOf(shown: MemoryCore, fresh: Summary): EntriesIn {
  const added = new Set(textsOf(fresh).map(keyOf));
  const coming = { ...shown, plan: shown.plan.filter((plan) => !planIsOver(plan)) };
  return (kinds) =>
    textsOf(coming, kinds)
      .map(keyOf)
      .filter((key) => !added.has(key));
}

const answeredLists = (tidied: Summary) => LIST_KINDS.filter((kind) => tidied[kind]);

/**
 * The lists that the model has thought about. Some fill only those that change, and leave the others empty, so an empty
 * list counts only beside one that is told again though nothing in it is new.
 */
function meantLists(tidied: Summary, fresh: Summary, oldIn: EntriesIn, told: ReadonlySet<string>): ListKind[] {
  const answered = answeredLists(tidied);
  const filled = answered.filter((kind) => tidied[kind]!.length > 0);
  const emptied = answered.filter((kind) => !filled.includes(kind));
  const tellsUnchanged = filled.some((kind) => !fresh[kind]?.length && oldIn([kind]).some((key) => told.has(key)));
  return tellsUnchanged && oldIn(emptied).length <= ENDED ? answered : filled;
}

/** The entries that the answer names as removed; none if it names implausibly many of the `old` ones. */
function removedBy(
  tidied: Summary,
  fresh: Summary,
  shown: MemoryCore,
  old: readonly string[],
  told: ReadonlySet<string>,
): ReadonlySet<string> {
  const given = [...textsOf(shown), ...textsOf(fresh)];
  const named = new Set(namedIn(tidied.removed ?? [], given, [...shown.plan, ...(fresh.plan ?? [])]));
  // Whoever answers with what is new alone may take all the rest for removed.
  const atMost = Math.max(1, old.length / 2) + old.filter((key) => told.has(key)).length;
  return old.filter((key) => named.has(key)).length <= atMost ? named : new Set();
}

/** How much an answer speaks against what it lacks, by how many of the old entries it tells. */
function weightOf(old: readonly string[], told: ReadonlySet<string>, { removed }: Summary): number {
  if (old.length === 0) return LACKS_MOST;
  const missing = old.filter((key) => !told.has(key)).length;
  const share = 1 - missing / old.length;
  // Whoever names what they remove has rather forgotten the rest, if that is much.
  if (share >= 1 / 2) return removed && missing > UNNAMED ? LACKS_MANY : LACKS_FEW;
  return share >= 1 / 4 ? LACKS_MANY : LACKS_MOST;
}

const textsOf = (summary: Summary, kinds: readonly ListKind[] = LIST_KINDS): string[] =>
  kinds.flatMap((kind) => (kind === 'plan' ? (summary.plan ?? []).map(planText) : (summary[kind] ?? [])));

/** The given texts that the answer has in these or other words, at most one for each of its own. */
function toldBy(tidied: Summary, given: readonly string[]): string[] {
  const sourceOf = sourceAmong(given);
  return textsOf(tidied)
    .flatMap((text) => sourceOf(text) ?? [])
    .map(keyOf);
}

/** The entries that the names mean, which may be in other words. A plan may be named without its date. */
function namedIn(names: readonly string[], given: readonly string[], plans: readonly PlanEntry[]): string[] {
  const sourceOf = sourceAmong(given);
  const keys = new Map([
    ...plans.toReversed().map((plan) => [keyOf(plan.content), keyOf(planText(plan))] as const),
    ...given.map((text) => [keyOf(text), keyOf(text)] as const),
  ]);
  return names.flatMap((name) => keys.get(keyOf(name)) ?? keys.get(keyOf(sourceOf(name) ?? '')) ?? []);
}
