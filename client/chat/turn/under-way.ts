/** Tells what the persona has begun for the user and not ended: a reply, or a task. */
import { Store } from '../../platform/store/index.ts';
import type { ChatMessage, Conversation, TaskUnderWay } from '../../state/records.ts';
import { lastSaid } from './agent-results.ts';

/**
 * The task for the user's newest message among these, if it has no end: its page has been closed or ended by the system,
 * or is still at work. The messages alone don't tell, since a task that was stopped may end with a result, too.
 */
export function taskWithoutEnd(
  { underWay }: Pick<Conversation, 'underWay'>,
  messages: readonly ChatMessage[],
): { task: TaskUnderWay; message: ChatMessage } | undefined {
  const message = underWay && messages.findLast(({ role }) => role === 'user');
  return message && message.id === underWay.messageId ? { task: underWay, message } : undefined;
}

/** The user's message that has no reply, or whose task has no end. One that this page is at work on doesn't count. */
export function messageWithoutEnd(
  conversation: Pick<Conversation, 'underWay'>,
  messages: readonly ChatMessage[],
): ChatMessage | undefined {
  const last = lastSaid(messages);
  if (last?.role === 'user') return last;
  const left = taskWithoutEnd(conversation, messages);
  return left && left.task.page !== Store.clientId() ? left.message : undefined;
}
