/**
 * Lays what a model has noted down into the memory. Models forget, repeat themselves and mix things up, so only what
 * they were shown can vanish, and no list by one bad answer.
 */
import { type MemoryCore, planText, TEXT_KINDS } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { saveMemoryCore } from '../core.ts';
import { planIsOver } from '../day-hint.ts';
import type { Summary } from './answer.ts';
import { mergeDiary, type SummarySource } from './merge-diary.ts';
import { mergeList } from './merge-list.ts';

interface Notes {
  /** What the conversation has brought. */
  fresh: Summary;
  /** The memory that the model was shown beside it. */
  shown: MemoryCore;
  /** What the model has made of both; null when that failed. */
  tidied: Summary | null;
  /** Null when the conversation was deleted meanwhile: it gets no diary. */
  source: SummarySource | null;
}

/** So many entries of each list the model is shown, and may add. */
export const CAPS = { promise: 60, preference: 100, motivation: 60, pivotal_memory: 60, plan: 80 };

export function saveMemoryCoreFromSummary({ fresh, shown, tidied, source }: Notes) {
  const core = { ...state.memoryCore };
  const leftOut = new Set(core.leftOut);
  for (const kind of TEXT_KINDS) {
    const lists = { now: core[kind], shown: shown[kind], fresh: fresh[kind], tidied: tidied?.[kind] };
    core[kind] = mergeList({ ...lists, leftOut, cap: CAPS[kind], textOf: (text) => text });
  }
  const plans = { now: core.plan, shown: shown.plan, fresh: fresh.plan, tidied: tidied?.plan };
  core.plan = mergeList({ ...plans, leftOut, cap: CAPS.plan, textOf: planText, isOver: (entry) => planIsOver(entry) });
  if (source) {
    const diaries = { now: core.diary, shown: shown.diary, fresh: fresh.diary ?? [], tidied: tidied?.diary ?? [] };
    core.diary = mergeDiary(diaries, source);
  }
  core.leftOut = [...leftOut];
  state.memoryCore = core;
  void saveMemoryCore();
}
