import { Store } from '../../platform/store/index.ts';
import { currentAgentAccess } from '../../state/agent-access.ts';
import { findConversation } from '../../state/app-state.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage } from '../../state/records.ts';
import { agent } from '../services.ts';
import { summariseWhenDue } from './auto-memory.ts';
import type { Turn } from './turn.ts';

/** Puts the reply into its conversation. One that was deleted meanwhile stays deleted. */
export function commitReply(turn: Turn, reply: ChatMessage) {
  const conversation = findConversation(turn.conversationId);
  if (!conversation) return turn.settle('dropped');

  conversation.messages.push(reply);
  conversation.updatedAt = new Date().toISOString();
  turn.tell({ type: 'commit', message: reply, conversation });
  saveConversations();
  // It has cost time and money, and doesn't wait for the next window.
  Store._flush();
  turn.settle('replied', Boolean(reply.toolCalls));

  if (reply.toolCalls)
    void agent.current?.runToolCalls(reply.toolCalls, {
      access: currentAgentAccess(),
      conversationId: conversation.id,
    });
  summariseWhenDue(conversation);
}
