/** Has the server find what was really said, and quotes it. */
import { isObservation } from '../../../common/agent-results.ts';
import { isReminder, timeOfMessage } from '../../../common/message-time.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { TalksFound, TalksSearch } from '../../../common/protocol/talks.ts';
import { findQuotes, type Histories, MAX_QUOTES, type QuoteSearch, type SaidMessage } from '../../../common/quotes.ts';
import { searchable } from '../../../common/search-terms.ts';
import { fullDate } from '../../base/days.ts';
import { inSlices } from '../../base/in-slices.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { hasServer } from '../../platform/edition.ts';
import { askServer } from '../../platform/server/ask.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { conversationTitle, eachMessage } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { otherPersona, personaOf } from '../personas.ts';

const EXCERPT_LENGTH = 160;
const BEFORE_WORD = 40;
/** What is said so long after something else hardly answers it. */
const SAME_TALK_MS = 6 * 60 * 60_000;

/** A message to be quoted. */
export interface Said {
  conversation: Conversation;
  message: SaidMessage;
  /** The word around which a long message is quoted. */
  word?: string | undefined;
}

/** A message that was found, with what was said next. */
export interface Find extends Said {
  next: readonly SaidMessage[];
}

/**
 * Finds what was said, in the server's database or, in a page that has everything itself, among its messages. Null when
 * the server hasn't searched: other pages have only a few messages.
 */
export async function findSaid(search: QuoteSearch, stopped?: AbortSignal): Promise<Find[] | null> {
  const isEverywhere = search.conversations.length === state.conversations.length;
  const json: TalksSearch = { ...search, conversations: isEverywhere ? null : search.conversations };
  const answer = await askServer<TalksFound>(ROUTES.searchTalks, { json, signal: stopped ?? null }).catch(() => null);
  stopped?.throwIfAborted();
  if (!answer?.ok && hasServer()) return null;
  const quotes = answer?.ok ? answer.quotes : await findQuotes(search, historiesBefore(search.question));
  return quotes.flatMap(({ conversationId, word, said: [message, ...next] }) => {
    const conversation = findConversation(conversationId);
    return conversation && message ? { conversation, message, word, next } : [];
  });
}

/** The histories that the page has, as far as they lie before the question. */
function historiesBefore(question: QuoteSearch['question']): Histories<ChatMessage> {
  async function saidIn(conversationId: string): Promise<ChatMessage[]> {
    const conversation = findConversation(conversationId);
    const said: ChatMessage[] = [];
    for await (const message of inSlices(conversation ? eachMessage(conversation) : [])) {
      if (conversationId === question?.conversationId && message.id === question.messageId) break;
      if (!message.hidden && message.text.trim()) said.push(message);
    }
    return said;
  }
  return {
    async *backwards(conversationId) {
      yield* inSlices((await saidIn(conversationId)).reverse());
    },
    async from({ conversationId, messageId }, count) {
      const said = await saidIn(conversationId);
      const start = said.findIndex(({ id }) => id === messageId);
      return said.slice(start, start + count);
    },
  };
}

const keyOf = ({ conversation, message }: Said) => `${conversation.id}/${message.id}`;

/**
 * Puts behind the quotes what was said next, as far as there is room: an answer often lacks the words of its question.
 * The replies to the user come first, then whatever followed, round by round.
 */
export function withWhatFollowed(quotes: readonly Find[]): Said[] {
  const quoted = new Set(quotes.map(keyOf));
  const runs = quotes.map(({ conversation, message, next }) => {
    const isQuoted = (each: Said) => quoted.has(keyOf(each));
    const after = next
      .map((each): Said => ({ conversation, message: each }))
      .filter((each) => isQuoted(each) || isTalk(each.message));
    const end = after.findIndex((each) => isQuoted(each) || !isSameTalk(message, each.message));
    return end < 0 ? after : after.slice(0, end);
  });
  const firstRounds = quotes.map(({ message }) => (message.role === 'user' ? 0 : 1));
  const next = runs.flatMap((run, at) => run.map((said, round) => ({ said, round: round || firstRounds[at]! })));
  next.sort((one, other) => one.round - other.round).splice(MAX_QUOTES - quotes.length);
  const chosen = new Set(next.map(({ said }) => said));
  return quotes.flatMap((quote, at) => [quote, ...runs[at]!.filter((each) => chosen.has(each))]);
}

const isTalk = (message: SaidMessage) => !isReminder(message) && !isObservation(message);

const isSameTalk = (one: SaidMessage, other: SaidMessage) =>
  Math.abs(timeOfMessage(other) - timeOfMessage(one)) < SAME_TALK_MS;

/** Where a quote is from: conversation, speaker and time. */
export function sourceOf({ conversation, message }: Said, asking: Conversation | null): string {
  const other = otherPersonaIn(conversation, message, asking);
  const speaker =
    message.role === 'user' ? `用户${other && `对${other}说`}` : other || conversationBotName(conversation);
  const time = [dateOf(message), message.timestamp].filter(Boolean).join(' ');
  return [conversationTitle(conversation), speaker, time].filter(Boolean).join(' · ');
}

/** The name of the persona in a conversation then, if another one asks; empty also when that isn't known. */
function otherPersonaIn({ id }: Conversation, message: SaidMessage, asking: Conversation | null): string {
  const date = dateOf(message);
  const entry = state.memoryCore.diary.find((one) => one.conversationId === id && one.date === date);
  return otherPersona(entry ?? { conversationId: id, date, timestamp: '' }, personaOf(asking));
}

/** The day of a message; empty when it isn't known. */
function dateOf(message: SaidMessage): string {
  const time = timeOfMessage(message);
  return time ? fullDate(new Date(time)) : '';
}

/** The text around the word, in one line. */
export function excerptOf({ message, word = '' }: Said): string {
  const line = inOneLine(message.text);
  if (line.length <= EXCERPT_LENGTH) return line;
  const start = Math.max(0, searchable(line).indexOf(word) - BEFORE_WORD);
  // Providers refuse half an emoji.
  const rest = line.slice(start).replace(/^[\uDC00-\uDFFF]/, '');
  const cut = cutText(rest, EXCERPT_LENGTH);
  return `${start > 0 ? '…' : ''}${cut}${cut.length < rest.length ? '…' : ''}`;
}
