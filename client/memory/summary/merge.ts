/**
 * Lays what a model has noted down into the memory. Models forget, repeat themselves and mix things up, so only what
 * they were shown can vanish, and not by an answer that lacks nearly everything.
 */
import {
  emptyMemoryCore,
  MEMORY_KINDS,
  type MemoryCore,
  type MemoryEntry,
  planText,
  TEXT_KINDS,
} from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { saveMemoryCore } from '../core.ts';
import { planIsOver } from '../plan-dates.ts';
import type { Summary } from './answer.ts';
import { mergeDiary, type SummarySource } from './merge-diary.ts';
import { addOlder, mergeList } from './merge-list.ts';
import { verdictOf } from './verdict.ts';

interface Notes {
  /** What the model has noted down of the conversation. */
  fresh: Summary;
  /** The part of the memory that the model was shown. */
  shown: MemoryCore;
  /** What the model has made of both, the memory and what is new; null when that failed. */
  tidied: Summary | null;
  /** The conversation. Null when it was deleted meanwhile: it gets no diary. */
  source: SummarySource | null;
  /** Whether the memory is newer than the conversation: then the memory is right where both differ. */
  isOutdated?: boolean;
}

/** For each list, how many of its newest entries the model is shown, and how many it may add. */
export const CAPS = { promise: 60, preference: 100, motivation: 60, pivotal_memory: 60, plan: 80 };

/** Merges the notes into the memory. Returns the entries that are new in it, and those that it no longer has. */
export function saveMemoryCoreFromSummary({ fresh, shown, tidied, source, isOutdated }: Notes) {
  const verdict = tidied ? verdictOf(tidied, fresh, shown) : undefined;
  const before = state.memoryCore;
  const core = { ...before };
  const leftOut = new Map(Object.entries(core.leftOut ?? {}));
  const merge = isOutdated && !tidied ? addOlder : mergeList;
  for (const kind of TEXT_KINDS) {
    const lists = { kind, now: core[kind], shown: shown[kind], fresh: fresh[kind], tidied: tidied?.[kind] };
    core[kind] = merge({ ...lists, verdict, leftOut, cap: CAPS[kind], textOf: (text) => text });
  }
  const plans = { now: core.plan, shown: shown.plan, fresh: fresh.plan, tidied: tidied?.plan };
  const isOver = (entry: MemoryCore['plan'][number]) => planIsOver(entry);
  core.plan = merge({ ...plans, verdict, kind: 'plan', leftOut, cap: CAPS.plan, textOf: planText, isOver });
  if (source) {
    const diaries = { now: core.diary, shown: shown.diary, fresh: fresh.diary ?? [], tidied: tidied?.diary ?? [] };
    core.diary = mergeDiary(diaries, source);
  }
  if (tidied) core.leftOut = Object.fromEntries(leftOut);
  state.memoryCore = core;
  void saveMemoryCore();
  return { added: without(core, before), gone: without(before, core) };
}

/** The entries of a memory that the other one doesn't have, or not in these words. */
function without(core: MemoryCore, other: MemoryCore): MemoryCore {
  const textOf = (entry: MemoryEntry) => (typeof entry === 'string' ? entry : planText(entry));
  const lists = MEMORY_KINDS.map((kind) => {
    const known = new Set(other[kind].map(textOf));
    return [kind, core[kind].filter((entry: MemoryEntry) => !known.has(textOf(entry)))];
  });
  return { ...emptyMemoryCore(), ...Object.fromEntries(lists) };
}
