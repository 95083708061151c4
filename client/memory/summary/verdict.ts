/**
 * Tells what a model has meant by its tidied memory: some answer with the whole, as they are asked to, others with what
 * is new alone or with a list cut short, and many put it all in other words.
 */
import { type MemoryCore, type MemoryKind, type PlanEntry, planText, TEXT_KINDS } from '../../../common/memory.ts';
import { planIsOver } from '../day-hint.ts';
import type { Summary } from './answer.ts';
import { keyOf, sourceAmong } from './wording.ts';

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

export function verdictOf(tidied: Summary, fresh: Summary, shown: MemoryCore): Verdict {
  const oldIn = oldEntriesOf(shown, fresh);
  const told = toldBy(textsOf(tidied), [...textsOf(shown), ...textsOf(fresh)]);
  const removed = removedBy(tidied, fresh, shown, oldIn(LIST_KINDS).length);
  const judged = meantLists(tidied, oldIn);
  const rowOf = sourceAmong(textsOf(tidied));
  const isKnown = (text: string) => told.has(keyOf(text)) || removed.has(keyOf(text)) || rowOf(text) !== undefined;
  // An answer that lacks even what is new was cut short.
  const isWhole = textsOf(fresh, answeredLists(tidied)).every(isKnown);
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

/** The lists that the model has thought about. Some fill only those that change, and leave the others empty. */
function meantLists(tidied: Summary, oldIn: EntriesIn): ListKind[] {
  const answered = answeredLists(tidied);
  const filled = answered.filter((kind) => tidied[kind]!.length > 0);
  const emptied = answered.filter((kind) => !filled.includes(kind));
  return oldIn(emptied).length > ENDED ? filled : answered;
}

/** The entries that the answer names as removed; none if it names implausibly many of the `old` ones. */
function removedBy(tidied: Summary, fresh: Summary, shown: MemoryCore, old: number): ReadonlySet<string> {
  const given = [...textsOf(shown), ...textsOf(fresh)];
  const named = namedIn(tidied.removed ?? [], given, [...shown.plan, ...(fresh.plan ?? [])]);
  // Whoever answers with what is new alone may take all the rest for removed.
  const atMost = Math.max(1, old / 2) + Math.max(0, textsOf(tidied).length - textsOf(fresh).length);
  return new Set(named.length <= atMost ? named : []);
}

/** How much an answer speaks against what it lacks, by how many of the old entries it has. */
function weightOf(old: readonly string[], told: ReadonlySet<string>, { removed }: Summary): number {
  if (old.length === 0) return LACKS_MOST;
  const share = old.filter((key) => told.has(key)).length / old.length;
  // Whoever names what they remove has rather forgotten the rest.
  if (share >= 1 / 2) return removed ? LACKS_MANY : LACKS_FEW;
  return share >= 1 / 4 ? LACKS_MANY : LACKS_MOST;
}

const textsOf = (summary: Summary, kinds: readonly ListKind[] = LIST_KINDS): string[] =>
  kinds.flatMap((kind) => (kind === 'plan' ? (summary.plan ?? []).map(planText) : (summary[kind] ?? [])));

function toldBy(answered: readonly string[], given: readonly string[]): ReadonlySet<string> {
  const known = new Set(given.map(keyOf));
  const sourceOf = sourceAmong(given);
  return new Set(answered.map((text) => (known.has(keyOf(text)) ? keyOf(text) : keyOf(sourceOf(text) ?? ''))));
}

/** The entries that the names mean. A plan may be named without its date. */
function namedIn(names: readonly string[], given: readonly string[], plans: readonly PlanEntry[]): string[] {
  const keys = new Map([
    ...plans.toReversed().map((plan) => [keyOf(plan.content), keyOf(planText(plan))] as const),
    ...given.map((text) => [keyOf(text), keyOf(text)] as const),
  ]);
  return names.flatMap((name) => keys.get(keyOf(name)) ?? []);
}
