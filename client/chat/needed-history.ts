/**
 * How far back a reply of the persona goes by what was said: the prompt, and the checks on what she then does. A page has
 * only the end of a long conversation, and nobody should wait for the rest.
 */
import { isReminder } from '../../common/message-time.ts';
import { state } from '../state/app-state.ts';
import { loadHistoryUntil, messagesHere, requireHistory } from '../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { sentPicturesIn } from '../state/sent-pictures.ts';
import { numberFor } from '../state/settings/normalize.ts';

/** How many spoken messages the model reads at least before the one that it answers. */
export const HISTORY_LENGTH = 12;

/** How many more it reads before the dialogue begins later: services charge less for a beginning that they know. */
const GROWTH = 12;

/** How many messages back the persona may quote at least. The results of her tools don't count. */
const QUOTABLE_LENGTH = 50;

/** Whether the user or the persona has said it, and not as a reminder: those come by themselves, perhaps many. */
export const isSpoken = (message: ChatMessage): boolean =>
  message.role !== 'tool' && !message.hidden && !isReminder(message);

/** By conversation, the id of the message with which its dialogue has begun the last time. */
const beginnings = new Map<string, string>();

/** The end of what was spoken in a conversation, as far as a reply goes by it. Mostly, it begins as the last time. */
export function continueDialogue(conversation: Conversation, spoken: readonly ChatMessage[]): readonly ChatMessage[] {
  const start = latestStart(conversation, spoken);
  const known = spoken.findLastIndex(({ id }) => id === beginnings.get(conversation.id));
  if (known >= 0 && known <= start && start < known + GROWTH) return spoken.slice(known);
  if (spoken[start]) beginnings.set(conversation.id, spoken[start].id);
  return spoken.slice(start);
}

/**
 * Where a dialogue has to begin at the latest: with what no summary has read, but no more rounds back than there are between
 * two summaries.
 */
function latestStart({ summarisedTo }: Conversation, spoken: readonly ChatMessage[]): number {
  const rounds = spoken.flatMap(({ role }, at) => (role === 'user' ? at : []));
  const read = spoken.findLastIndex(({ id }) => id === summarisedTo);
  const unread = read < 0 ? 0 : (rounds.find((at) => at > read) ?? spoken.length);
  const furthest = rounds.at(-numberFor('memoryEvery', state.settings.memoryEvery)) ?? 0;
  return Math.max(0, Math.min(spoken.length - HISTORY_LENGTH, Math.max(unread, furthest)));
}

/** The place of the first message that a dialogue may begin with, or that she may quote; -1 if that is an earlier one. */
function firstNeeded(conversation: Conversation, messages: readonly ChatMessage[]): number {
  let said = 0;
  const quotable = messages.findLastIndex(({ role }) => role !== 'tool' && ++said === QUOTABLE_LENGTH);
  const spoken = messages.filter(isSpoken);
  // A summary that has ended since the last prompt takes nothing from what she has read there.
  const known = spoken.findIndex(({ id }) => id === beginnings.get(conversation.id));
  const latest = latestStart(conversation, spoken) - GROWTH;
  const first = spoken[known < 0 ? latest : Math.min(known, latest)];
  return first ? Math.min(quotable, messages.indexOf(first)) : -1;
}

/** The messages on this page that the persona may quote: all that she may have read lately. */
export function quotableMessages(conversation: Conversation): readonly ChatMessage[] {
  const messages = messagesHere(conversation);
  return messages.slice(Math.max(0, firstNeeded(conversation, messages)));
}

/** Tells whether these last messages of a conversation are as many as a reply needs. */
function enoughForReply(conversation: Conversation) {
  const pictures = [...sentPicturesIn(conversation.id).keys()];
  return (messages: readonly ChatMessage[]) =>
    firstNeeded(conversation, messages) >= 0 &&
    // The one before the answered message may have begun a task that isn't done.
    messages.filter(({ role }) => role === 'user').length >= 2 &&
    pictures.every((picture) => messages.some(({ id }) => id === picture));
}

/** Waits until the page has as much of a conversation as a reply needs, or the server doesn't answer. Mostly, it is there. */
export const loadNeededHistory = (conversation: Conversation) =>
  loadHistoryUntil(conversation, enoughForReply(conversation));

/** The same, but rejects if the server doesn't answer. */
export const requireNeededHistory = (conversation: Conversation) =>
  requireHistory(conversation, enoughForReply(conversation));
