/**
 * What went on behind a reply, in the order in which it happened. When the turn has ended, the
 * record stays with the user's message that began it.
 */
import type { TurnPhase } from '../chat/turn/events.ts';

export interface TurnReasoningItem {
  kind: 'reasoning';
  id: string;
  /** Milliseconds since the epoch, as all times here. */
  at: number;
  /** The stage of a two-stage reply. */
  phase: number | null;
  text: string;
}

export interface TurnPhaseItem extends TurnPhase {
  key: string;
  at: number;
}

export type TimelineEntry = TurnReasoningItem | { kind: 'phase'; id: string; at: number; ref: TurnPhaseItem };

export interface TurnTrace {
  timeline: TimelineEntry[];
  phases: TurnPhaseItem[];
  /** All thoughts joined. */
  reasoning: string;
  /** What the persona did for the turn. */
  tools: unknown[];
  /** Counts the entries of a running turn; not stored. */
  nextId?: number;
  startedAt: number;
  done?: boolean;
}

export function createTurnTrace(): TurnTrace {
  return { timeline: [], phases: [], reasoning: '', tools: [], nextId: 1, startedAt: Date.now() };
}

/** Thoughts that follow each other in one stage are one entry. */
export function appendTurnReasoning(trace: TurnTrace, text: string, phase: number | null = null) {
  if (!text) return;
  trace.reasoning += text;
  const last = trace.timeline.at(-1);
  if (last?.kind === 'reasoning' && last.phase === phase) last.text += text;
  else trace.timeline.push({ kind: 'reasoning', id: `think-${nextId(trace)}`, at: Date.now(), phase, text: text.trimStart() });
}

export function recordTurnPhase(trace: TurnTrace, phase: TurnPhase) {
  const item = { ...phase, key: `phase-${nextId(trace)}`, at: Date.now() };
  trace.phases.push(item);
  trace.timeline.push({ kind: 'phase', id: item.key, at: item.at, ref: item });
}

function nextId(trace: TurnTrace): number {
  const id = trace.nextId ?? 1;
  trace.nextId = id + 1;
  return id;
}

/** The form in which it is stored. */
export function finishedTrace({ timeline, reasoning, tools, phases, startedAt }: TurnTrace): TurnTrace {
  return { timeline, reasoning, tools, phases, done: true, startedAt };
}
