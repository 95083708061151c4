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
  const [answered, added] = [textsOf(tidied), textsOf(fresh)];
  const given = [...textsOf(shown), ...added];
  const told = toldBy(answered, given);
  const isAdded = new Set(added.map(keyOf));
  const coming = { ...shown, plan: shown.plan.filter((plan) => !planIsOver(plan)) };
  const oldIn = (kinds: readonly ListKind[]) => {
    const keys = textsOf(coming, kinds).map(keyOf);
    return keys.filter((key) => !isAdded.has(key));
  };

  const named = namedIn(tidied.removed ?? [], given, [...shown.plan, ...(fresh.plan ?? [])]);
  // Whoever answers with what is new alone may take all the rest for removed.
  const atMost = Math.max(1, oldIn(LIST_KINDS).length / 2) + Math.max(0, answered.length - added.length);
  const removed = new Set(named.length <= atMost ? named : []);

  const listed = LIST_KINDS.filter((kind) => tidied[kind]);
  const emptied = listed.filter((kind) => tidied[kind]!.length === 0);
  // Some models fill only the lists that change.
  const judged = oldIn(emptied).length > ENDED ? listed.filter((kind) => !emptied.includes(kind)) : listed;
  const rowOf = sourceAmong(answered);
  const isTold = (text: string) => told.has(keyOf(text)) || removed.has(keyOf(text)) || Boolean(rowOf(text));
  // An answer that lacks even what is new was cut short.
  const overall = textsOf(fresh, listed).every(isTold) ? weightOf(oldIn(judged), told, tidied) : LACKS_MOST;
  const weight = (kind: ListKind) => {
    if (!judged.includes(kind)) return LACKS_MOST;
    const old = oldIn([kind]);
    return old.length < LONG ? overall : Math.min(overall, weightOf(old, told, tidied));
  };
  return { told, removed, replaces: overall > 0 || removed.size > 0, weight };
}

function weightOf(old: readonly string[], told: ReadonlySet<string>, { removed }: Summary): number {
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
