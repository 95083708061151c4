/** The turns that are running, each with what it has brought so far and with how much of that is typed out. */
import { port } from '../base/port.ts';
import { cutText } from '../base/text.ts';
import { turnEvents, type TurnEvent, type TurnKey } from '../chat/turn/events.ts';
import { revealMore, sanitizeStreamingPreviewText } from './preview-text.ts';
import { appendTurnReasoning, createTurnTrace, finishedTrace, recordTurnPhase, type TurnTrace } from './turn-trace.ts';

export interface LiveTurn extends TurnKey {
  /** As the model wrote it. */
  streamedReplyText: string;
  /** How many characters of the visible text are typed out. */
  revealedCount: number;
  /** Why it takes longer; empty as long as all goes well. */
  notice: string;
  trace: TurnTrace;
  /** The reply stands in the conversation. */
  committed: boolean;
}

/** By the user's message. */
const liveTurns = new Map<string, LiveTurn>();
const unanswered = new Set<string>();

export const liveTurnsChanged = port<[]>('[Chat] 显示回合时出错:');

export const liveTurn = (messageId: string) => liveTurns.get(messageId);

/** The turns of a conversation whose replies are still to come, oldest first. */
export function awaitedTurns(conversationId: string): LiveTurn[] {
  return [...liveTurns.values()].filter((turn) => turn.conversationId === conversationId && !turn.committed);
}

/** Whether a message got no reply and gets none any more. A turn that runs on another device is not known here. */
export const isUnanswered = (messageId: string) => unanswered.has(messageId);

export function markUnanswered(messageId: string) {
  unanswered.add(messageId);
}

/** Types a little more of the reply. `done` when nothing waits. */
export function typeOn(turn: LiveTurn): { text: string; done: boolean } {
  const text = sanitizeStreamingPreviewText(turn.streamedReplyText);
  turn.revealedCount = revealMore(turn.revealedCount, text.length);
  return { text: cutText(text, turn.revealedCount), done: turn.revealedCount === text.length };
}

turnEvents.add((event) => {
  if (event.type === 'begin') begin(event);
  const turn = liveTurns.get(event.messageId);
  if (!turn) return;
  follow(turn, event);
  liveTurnsChanged.call();
});

function begin({ conversationId, messageId }: TurnKey) {
  unanswered.delete(messageId);
  liveTurns.set(messageId, {
    conversationId,
    messageId,
    streamedReplyText: '',
    revealedCount: 0,
    notice: '',
    trace: createTurnTrace(),
    committed: false,
  });
}

function follow(turn: LiveTurn, event: TurnEvent) {
  switch (event.type) {
    case 'reasoning':
      return appendTurnReasoning(turn.trace, event.text, event.phase);
    case 'phase':
      return recordTurnPhase(turn.trace, event.phase);
    case 'text':
      turn.streamedReplyText += event.text;
      return;
    case 'notice':
      Object.assign(turn, { notice: event.text, streamedReplyText: '', revealedCount: 0 });
      return;
    case 'commit': {
      turn.committed = true;
      const asked = event.conversation.messages.find(({ id }) => id === turn.messageId);
      if (asked && turn.trace.timeline.length > 0) asked.turnTrace = finishedTrace(turn.trace);
      return;
    }
    case 'end':
      liveTurns.delete(turn.messageId);
      if (!turn.committed) markUnanswered(turn.messageId);
  }
}
