/** Tells what the persona has begun for the user and not ended: a reply, or a task. */
import { Store } from '../../platform/store/index.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { lastSaid } from './last-said.ts';

/**
 * The user's message that has no reply, or whose task has no end. One that this page is at work on doesn't count. The
 * messages alone don't tell, since a task that was stopped may end with a result, too.
 */
export function messageWithoutEnd(
  { underWay }: Pick<Conversation, 'underWay'>,
  messages: readonly ChatMessage[],
): ChatMessage | undefined {
  const last = lastSaid(messages);
  if (last?.role === 'user') return last;
  if (!underWay || underWay.page === Store.clientId()) return undefined;
  const newest = messages.findLast(({ role }) => role === 'user');
  return newest?.id === underWay.messageId ? newest : undefined;
}
