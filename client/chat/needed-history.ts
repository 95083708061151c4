/**
 * How far back a reply of the persona goes by what was said: the prompt, and the checks on what she then does. A page has
 * only the end of a long conversation, and nobody should wait for the rest.
 */
import { isReminder } from '../../common/message-time.ts';
import { loadHistoryUntil, requireHistory } from '../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { sentPicturesIn } from '../state/sent-pictures.ts';

/** How many spoken messages the model reads before the one that it answers. */
export const HISTORY_LENGTH = 12;

/** How many messages back the persona may quote what she has read. The results of her tools don't count. */
export const QUOTABLE_LENGTH = 50;

/** Whether the user or the persona has said it, and not as a reminder: those come by themselves, perhaps many. */
export const isSpoken = (message: ChatMessage): boolean =>
  message.role !== 'tool' && !message.hidden && !isReminder(message);

/** Tells whether these last messages of a conversation are as many as a reply needs. */
function enoughForReply({ id: conversationId }: Conversation) {
  const pictures = [...sentPicturesIn(conversationId).keys()];
  return (messages: readonly ChatMessage[]) => {
    const has = (count: number, isCounted: (message: ChatMessage) => boolean) =>
      messages.filter(isCounted).length >= count;
    return (
      has(HISTORY_LENGTH + 1, isSpoken) &&
      has(QUOTABLE_LENGTH, ({ role }) => role !== 'tool') &&
      // The one before the answered message may have begun a task that isn't done.
      has(2, ({ role }) => role === 'user') &&
      pictures.every((id) => has(1, (message) => message.id === id))
    );
  };
}

/** Waits until the page has as much of a conversation as a reply needs, or the server doesn't answer. Mostly, it is there. */
export const loadNeededHistory = (conversation: Conversation) =>
  loadHistoryUntil(conversation, enoughForReply(conversation));

/** The same, but rejects if the server doesn't answer. */
export const requireNeededHistory = (conversation: Conversation) =>
  requireHistory(conversation, enoughForReply(conversation));
