/**
 * What happened behind a reply (thoughts, stages, tools) in its order. The turn records it and stores it with the
 * user's message that began it; screens only read it. The agent adds its steps after the reply, and names the turn by
 * that message.
 */
import { isRecord } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { findConversation } from '../../state/app-state.ts';
import { messagesHere } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';

interface TurnReasoningItem {
  kind: 'reasoning';
  id: string;
  /** The time of the entry in milliseconds since the epoch, like all times here. */
  at: number;
  /** The stage of a two-stage reply. */
  phase: number | null;
  text: string;
}

/** The result of one stage of a two-stage reply. */
export interface TurnPhase {
  index: number;
  title: string;
  text: string;
  state: 'ok' | 'error';
}

interface TurnPhaseItem extends TurnPhase {
  key: string;
  at: number;
}

/** "skipped": the step was never taken, as one that it builds on has failed. */
export type ToolState = 'running' | 'ok' | 'error' | 'stopped' | 'skipped';

/** One operation that the persona ran for the turn. */
export interface TurnToolItem {
  /** The kind of step, which selects the icon. */
  kind: string;
  title: string;
  summary: string;
  /** The arguments as text, often a JSON object. */
  args: string;
  result: string;
  state: ToolState;
  key: string;
  at: number;
  /** The number of changes so far. */
  rev: number;
  startedAt: number;
  /** How long the step took; 0 until it ends. */
  ms: number;
}

type TurnToolEntry = Partial<Pick<TurnToolItem, 'kind' | 'title' | 'summary' | 'args' | 'result' | 'state'>>;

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
  /** The number of the next entry in a running turn; not stored. */
  nextId?: number;
  /** How many entries of a running turn are stored. */
  storedLength?: number;
  startedAt: number;
  done?: boolean;
}

/**
 * How many traces stay in memory: the agent may go on with a turn after its reply. Older traces are read from their
 * messages.
 */
const KEPT_TRACES = 50;

/** The traces in memory by the id of the user's message, oldest first. */
const traces = new Map<string, TurnTrace>();
/** Stored traces that have been checked already. */
const storedTraces = new WeakMap<object, TurnTrace | null>();

/** The agent has recorded something after the reply. Before the reply, `turnEvents` tells of changes. */
export const turnTraceChanged = port<[messageId: string]>('[Chat] 显示回合时出错:');

/** What happened behind the reply to a message; null when nothing is known. */
export function turnTrace({ id, turnTrace: stored }: ChatMessage): TurnTrace | null {
  const trace = traces.get(id);
  if (trace || !isRecord(stored)) return trace ?? null;
  if (!storedTraces.has(stored)) storedTraces.set(stored, storedTrace(stored));
  return storedTraces.get(stored)!;
}

/** Begins a trace. What she did for the same message before, as in a task that was cut off, stays in it. */
export function createTurnTrace(before: TurnTrace | null = null): TurnTrace {
  if (before?.tools.length)
    return {
      ...before,
      timeline: [...before.timeline],
      tools: [...before.tools],
      phases: [...before.phases],
      done: false,
    };
  return { timeline: [], phases: [], reasoning: '', tools: [], nextId: 1, startedAt: Date.now() };
}

/** Puts the trace of a new turn into memory, where screens and the agent find it. */
export function beginTurnTrace(messageId: string, trace: TurnTrace) {
  traces.set(messageId, trace);
  for (const [id, { done }] of traces) if (done && traces.size > KEPT_TRACES) traces.delete(id);
}

/** Adds a thought. Thoughts that follow each other in one stage become one entry. */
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

/**
 * Records a step of the agent, which updates the returned item later. Null when the turn is no longer in memory; the
 * step is then not shown.
 */
export function recordTurnTool(messageId: string, entry: TurnToolEntry): TurnToolItem | null {
  const trace = traces.get(messageId);
  if (!trace) return null;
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
  turnTraceChanged.call(messageId);
  return item;
}

/** Changes a step. With `resetTimer` its time starts anew, for instance after a question to the user. */
export function updateTurnTool(
  item: TurnToolItem | null,
  { resetTimer, ...patch }: TurnToolEntry & { resetTimer?: boolean },
) {
  if (!item) return;
  Object.assign(item, patch, { rev: item.rev + 1 });
  if (resetTimer) Object.assign(item, { startedAt: Date.now(), ms: 0 });
  if (item.state !== 'running' && item.ms === 0) item.ms = Math.max(0, Date.now() - item.startedAt);
  for (const [messageId, { tools }] of traces) if (tools.includes(item)) turnTraceChanged.call(messageId);
}

/** Stores the trace once the agent is done with the turn. */
export function finishTurnTrace(conversationId: string, messageId: string) {
  const conversation = findConversation(conversationId);
  if (!conversation) return;
  keepTurnTrace(conversation, messageId);
  saveConversations();
}

/** How much longer a trace has become when it is stored again before its end: each time, all of it is sent. */
const GROWTH = 1.5;

/** Stores the trace now and then while the agent still works on the turn. */
export function storeGrowingTrace(conversationId: string, messageId: string) {
  const { timeline = [], storedLength = 0 } = traces.get(messageId) ?? {};
  if (timeline.length > storedLength && timeline.length >= GROWTH * storedLength)
    finishTurnTrace(conversationId, messageId);
}

/** Writes the trace into the user's message. The caller saves. */
export function keepTurnTrace(conversation: Conversation, messageId: string) {
  const trace = traces.get(messageId);
  if (!trace?.timeline.length) return;
  const message = messagesHere(conversation).findLast(({ id }) => id === messageId);
  const { timeline, reasoning, tools, phases, startedAt } = trace;
  // The message gets lists of its own. Those of the running trace grow, and would be saved again with each result.
  if (message)
    message.turnTrace = { timeline: [...timeline], reasoning, tools: [...tools], phases, done: true, startedAt };
  trace.storedLength = timeline.length;
}

function nextId(trace: TurnTrace): number {
  const id = trace.nextId ?? trace.timeline.length + 1;
  trace.nextId = id + 1;
  return id;
}

/** A stored trace without its damaged entries; null for anything else. */
function storedTrace(value: unknown): TurnTrace | null {
  if (!isRecord(value) || !Array.isArray(value.timeline)) return null;
  const timeline = value.timeline.filter(isRecord).flatMap((entry) => {
    const { kind, ref } = entry;
    if (kind === 'reasoning') return { ...simple(entry), ...texts(entry, 'id', 'text') };
    return isRecord(ref) && (kind === 'tool' || kind === 'phase')
      ? { ...entry, ...texts(entry, 'id'), ref: soundItem(ref) }
      : [];
  });
  const itemsOf = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord).map(soundItem) : []);
  const [phases, tools] = [itemsOf(value.phases), itemsOf(value.tools)];
  return { ...value, timeline, phases, tools, done: true } as unknown as TurnTrace;
}

const soundItem = (item: Record<string, unknown>) => ({
  ...simple(item),
  ...texts(item, 'key', 'kind', 'title', 'summary', 'args', 'result', 'text', 'state'),
  // The page that ran the step is gone.
  ...(item.state === 'running' && { state: 'stopped' }),
});

const texts = (record: Record<string, unknown>, ...members: string[]) =>
  Object.fromEntries(members.map((member) => [member, String(record[member] ?? '')]));

/** The record without what lies deeper: a screen that takes it for a number or a text would fail. */
const simple = (record: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(record).map(([member, value]) => [member, typeof value === 'object' ? null : value]),
  );
