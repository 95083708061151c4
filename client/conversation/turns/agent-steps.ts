/**
 * What the agent tells about a turn that goes on after its reply: the steps it takes, and what
 * becomes of a reply that called for them. A turn is named by the user's message that began it.
 */
import { turnEvents } from '../../chat/turn/turn.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { saveConversations } from '../../state/conversations.ts';
import { conversationOpened } from '../../state/view.ts';
import { keepTrace, knownTrace, liveTurnsChanged } from './live-turns.ts';
import * as trace from '../../chat/turn/trace.ts';

/** Null when the turn isn't known; the step then simply isn't shown. */
export function recordTurnTool(messageId: string, entry: trace.TurnToolEntry): trace.TurnToolItem | null {
  const known = knownTrace(messageId);
  const item = known && trace.recordTurnTool(known, entry);
  liveTurnsChanged.call(false);
  return item;
}

export function updateTurnTool(item: trace.TurnToolItem | null, patch: Parameters<typeof trace.updateTurnTool>[1]) {
  if (!item) return;
  trace.updateTurnTool(item, patch);
  liveTurnsChanged.call(false);
}

/** After each batch of steps. */
export function finishTurnTrace(conversationId: string, messageId: string) {
  const conversation = findConversation(conversationId);
  if (!conversation) return;
  keepTrace(conversation.messages, messageId);
  saveConversations();
}

interface PendingReply {
  conversationId: string;
  id: string;
  succeeded: boolean;
  settled: boolean;
}

/**
 * Replies that called for tools. They stay out of sight, since the agent may bring a better one,
 * until they are settled or the person opens the conversation anew.
 */
const pending = new Map<string, PendingReply>();

export const isPendingToolReply = (replyId: string) => [...pending.values()].some(({ id }) => id === replyId);

turnEvents.add((event) => {
  if (event.type !== 'commit' || !event.message.toolCalls || event.message.hidden) return;
  pending.set(event.messageId, {
    conversationId: event.conversationId,
    id: event.message.id,
    succeeded: false,
    settled: false,
  });
});

conversationOpened.add(() => {
  for (const [messageId, { conversationId }] of pending) {
    if (conversationId === state.currentConversationId) pending.delete(messageId);
  }
});

export function agentMarkPendingReply(messageId: string, anySucceeded: boolean) {
  const reply = pending.get(messageId);
  if (reply) reply.succeeded = anySucceeded;
}

/** With a new reply the pending one is dropped; without, it is shown if its tools brought anything. */
export function settlePendingToolReply(messageId: string, hasNewReply: boolean) {
  const reply = pending.get(messageId);
  if (!reply || reply.settled) return;
  reply.settled = true;
  const conversation = findConversation(reply.conversationId);
  if (hasNewReply && conversation) {
    conversation.messages = conversation.messages.filter(({ id }) => id !== reply.id);
    saveConversations();
  }
  if (hasNewReply || reply.succeeded) pending.delete(messageId);
  changes.conversations.call();
}
