/**
 * What went on behind a reply, in the order in which it happened. When the turn has ended, the
 * record stays with the user's message that began it.
 */
import { isRecord } from '../../base/json.ts';
import type { TurnPhase } from './turn.ts';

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

export type ToolState = 'running' | 'ok' | 'error' | 'stopped';

/** One thing that the persona did for the turn. */
export interface TurnToolItem {
  /** Which drawing stands for it. */
  kind: string;
  title: string;
  summary: string;
  /** Often a JSON object. */
  args: string;
  result: string;
  state: ToolState;
  key: string;
  at: number;
  /** Counts the changes. */
  rev: number;
  startedAt: number;
  /** How long it took; 0 until it ends. */
  ms: number;
}

export type TurnToolEntry = Partial<Pick<TurnToolItem, 'kind' | 'title' | 'summary' | 'args' | 'result' | 'state'>>;

export type TimelineEntry =
  | TurnReasoningItem
  | { kind: 'phase'; id: string; at: number; ref: TurnPhaseItem }
  | { kind: 'tool'; id: string; at: number; ref: TurnToolItem };

export interface TurnTrace {
  timeline: TimelineEntry[];
  phases: TurnPhaseItem[];
  /** All thoughts joined. */
  reasoning: string;
  tools: TurnToolItem[];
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
  else
    trace.timeline.push({
      kind: 'reasoning',
      id: `think-${nextId(trace)}`,
      at: Date.now(),
      phase,
      text: text.trimStart(),
    });
}

export function recordTurnPhase(trace: TurnTrace, phase: TurnPhase) {
  const item = { ...phase, key: `phase-${nextId(trace)}`, at: Date.now() };
  trace.phases.push(item);
  trace.timeline.push({ kind: 'phase', id: item.key, at: item.at, ref: item });
}

/** Whoever records it keeps the item, to say later how it went. */
export function recordTurnTool(trace: TurnTrace, entry: TurnToolEntry): TurnToolItem {
  const at = Date.now();
  const item: TurnToolItem = {
    kind: entry.kind || 'others',
    title: entry.title || '操作',
    summary: entry.summary || '',
    args: entry.args ?? '',
    result: entry.result ?? '',
    state: entry.state || 'ok',
    key: `tool-${nextId(trace)}`,
    at,
    rev: 0,
    startedAt: at,
    ms: 0,
  };
  trace.tools.push(item);
  trace.timeline.push({ kind: 'tool', id: item.key, at, ref: item });
  return item;
}

/** With `resetTimer` the time so far doesn't count, such as that of a question to the user. */
export function updateTurnTool(item: TurnToolItem, { resetTimer, ...patch }: TurnToolEntry & { resetTimer?: boolean }) {
  Object.assign(item, patch, { rev: item.rev + 1 });
  if (resetTimer) Object.assign(item, { startedAt: Date.now(), ms: 0 });
  if (item.state !== 'running' && item.ms === 0) item.ms = Math.max(0, Date.now() - item.startedAt);
}

function nextId(trace: TurnTrace): number {
  const id = trace.nextId ?? trace.timeline.length + 1;
  trace.nextId = id + 1;
  return id;
}

/** The form in which it is stored. It shares its lists with the running one, which may still grow. */
export function finishedTrace({ timeline, reasoning, tools, phases, startedAt }: TurnTrace): TurnTrace {
  return { timeline, reasoning, tools, phases, done: true, startedAt };
}

/** What a message was stored with, as far as it is sound; null where that is no trace. */
export function storedTrace(value: unknown): TurnTrace | null {
  if (!isRecord(value) || !Array.isArray(value.timeline)) return null;
  const timeline = value.timeline.filter(isRecord).flatMap((entry) => {
    const { kind, ref } = entry;
    if (kind === 'reasoning') return { ...entry, ...texts(entry, 'id', 'text') };
    return isRecord(ref) && (kind === 'tool' || kind === 'phase')
      ? { ...entry, ...texts(entry, 'id'), ref: soundItem(ref) }
      : [];
  });
  const tools = Array.isArray(value.tools) ? value.tools.filter(isRecord).map(soundItem) : [];
  return { ...value, timeline, tools, done: true } as unknown as TurnTrace;
}

const soundItem = (item: Record<string, unknown>) => ({
  ...item,
  ...texts(item, 'key', 'kind', 'title', 'summary', 'args', 'result', 'text', 'state'),
});

const texts = (record: Record<string, unknown>, ...members: string[]) =>
  Object.fromEntries(members.map((member) => [member, String(record[member] ?? '')]));
