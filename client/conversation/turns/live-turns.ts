/** The turns that are running, each with what it has brought so far. */
import { isRecord } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { turnEvents, type TurnEvent, type TurnKey } from '../../chat/turn/turn.ts';
import type { ChatMessage } from '../../state/records.ts';
import { sanitizeStreamingPreviewText } from './preview-text.ts';
import {
  appendTurnReasoning,
  createTurnTrace,
  finishedTrace,
  recordTurnPhase,
  storedTrace,
  type TurnTrace,
} from '../../chat/turn/trace.ts';

export interface LiveTurn extends TurnKey {
  /** As the model wrote it. */
  streamedReplyText: string;
  /** Why it takes longer; empty as long as all goes well. */
  notice: string;
  /** The reply stands in the conversation. */
  committed: boolean;
}

/** The agent may go on with a turn after its reply, so the latest stay known. Of older ones their messages tell. */
const KNOWN_TURNS = 50;

/** By the user's message. */
const liveTurns = new Map<string, LiveTurn>();
/** Messages that got no reply, by id, and whether the user stopped it. */
const unanswered = new Map<string, { stopped: boolean }>();
/** What happened in the turns, oldest first. */
const traces = new Map<string, TurnTrace>();
/** Those of earlier days, as soon as they were read. */
const storedTraces = new WeakMap<object, TurnTrace | null>();

/** A turn has something new to show. It may not run any more: the agent goes on after the reply. */
export const liveTurnsChanged = port<[isRunning: boolean]>('[Chat] 显示回合时出错:');

/** The turns of a conversation whose replies are still to come, oldest first. */
export function awaitedTurns(conversationId: string): LiveTurn[] {
  return [...liveTurns.values()].filter((turn) => turn.conversationId === conversationId && !turn.committed);
}

/** What happened behind the reply to a message; null when nothing is known. */
export function turnTrace({ id, turnTrace: stored }: ChatMessage): TurnTrace | null {
  const trace = traces.get(id);
  if (trace || !isRecord(stored)) return trace ?? null;
  if (!storedTraces.has(stored)) storedTraces.set(stored, storedTrace(stored));
  return storedTraces.get(stored)!;
}

/** Whether a message got no reply and gets none any more. A turn that runs on another device is not known here. */
export const isUnanswered = (messageId: string) => unanswered.has(messageId);

export const isReplyStopped = (messageId: string) => unanswered.get(messageId)?.stopped === true;

/** Unless a turn is at work on it. */
export function markUnanswered(messageId: string) {
  if (!liveTurns.has(messageId) && !unanswered.has(messageId)) unanswered.set(messageId, { stopped: false });
}

/** What of a reply may be shown by now. */
export const replySoFar = (turn: LiveTurn) => sanitizeStreamingPreviewText(turn.streamedReplyText);

turnEvents.add((event) => {
  if (event.type === 'begin') begin(event);
  const turn = liveTurns.get(event.messageId);
  if (!turn) return;
  follow(turn, traces.get(event.messageId)!, event);
  liveTurnsChanged.call(event.type !== 'commit' && event.type !== 'end');
});

function begin({ conversationId, messageId }: TurnKey) {
  unanswered.delete(messageId);
  traces.set(messageId, createTurnTrace());
  liveTurns.set(messageId, { conversationId, messageId, streamedReplyText: '', notice: '', committed: false });
  for (const id of traces.keys()) if (traces.size > KNOWN_TURNS && !liveTurns.has(id)) traces.delete(id);
}

function follow(turn: LiveTurn, trace: TurnTrace, event: TurnEvent) {
  switch (event.type) {
    case 'begin':
    case 'voice':
      return;
    case 'reasoning':
      return appendTurnReasoning(trace, event.text, event.phase);
    case 'phase':
      return recordTurnPhase(trace, event.phase);
    case 'text':
      turn.streamedReplyText += event.text;
      return;
    case 'notice':
      Object.assign(turn, { notice: event.text, streamedReplyText: '' });
      return;
    case 'commit':
      turn.committed = true;
      trace.done = !event.message.toolCalls;
      keepTrace(event.conversation.messages, turn.messageId);
      return;
    case 'end':
      liveTurns.delete(turn.messageId);
      trace.done = true;
      if (!turn.committed) unanswered.set(turn.messageId, { stopped: event.outcome === 'stopped' });
  }
}

/** Keeps what happened with the message that it happened for. */
export function keepTrace(messages: readonly ChatMessage[], messageId: string) {
  const asked = messages.find(({ id }) => id === messageId);
  const trace = traces.get(messageId);
  if (asked && trace?.timeline.length) asked.turnTrace = finishedTrace(trace);
}

/** Null for a turn of which this page knows nothing. */
export const knownTrace = (messageId: string) => traces.get(messageId) ?? null;
