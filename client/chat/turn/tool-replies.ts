/**
 * Replies that called tools. They stay hidden until the agent has run the tools, since a better reply may replace them.
 * If the user has read such a reply while it was typed, it stays visible until then. When the conversation is opened
 * again, all of them show. Each belongs to the turn of a user message.
 */
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { messagesIn } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import { conversationOpened } from '../../state/view.ts';
import type { TurnKey } from '../services.ts';

interface PendingReply {
  conversationId: string;
  id: string;
  isRead: boolean;
  succeeded: boolean;
  settled: boolean;
}

const pending = new Map<string, PendingReply>();

export const isPendingToolReply = (replyId: string) =>
  pending.size > 0 && [...pending.values()].some(({ id, isRead }) => id === replyId && !isRead);

export function holdToolReply({ conversationId, messageId }: TurnKey, id: string, isTyped: boolean) {
  const isRead = isTyped && conversationId === state.currentConversationId;
  pending.set(messageId, { conversationId, id, isRead, succeeded: false, settled: false });
}

conversationOpened.add(() => {
  for (const [messageId, { conversationId }] of pending) {
    if (conversationId === state.currentConversationId) pending.delete(messageId);
  }
});

export function agentMarkPendingReply(messageId: string, anySucceeded: boolean) {
  const reply = pending.get(messageId);
  if (reply) reply.succeeded = anySucceeded;
}

/** Shows a held-back reply whatever came of its tools: a notice follows, and no better reply. */
export function showToolReply(messageId: string) {
  if (pending.delete(messageId)) changes.conversations.call();
}

/** Hides the pending reply for good when there is a new one; otherwise shows it if one of its tools succeeded. */
export function settlePendingToolReply(messageId: string, hasNewReply: boolean) {
  const reply = pending.get(messageId);
  if (!reply || reply.settled) return;
  reply.settled = true;
  if (hasNewReply || reply.succeeded) pending.delete(messageId);
  const message = messagesIn(reply.conversationId).findLast(({ id }) => id === reply.id);
  if (hasNewReply && message) {
    // The hidden reply stays for the model: without its calls, the tools' results would look like the user's words.
    message.hidden = true;
    saveConversations();
  } else changes.conversations.call();
}
