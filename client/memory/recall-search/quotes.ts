/** Finds what was really said, in the histories themselves. */
import type { DiaryEntry } from '../../../common/memory.ts';
import { searchable } from '../../../common/search-terms.ts';
import { fullDate } from '../../base/days.ts';
import { inSlices } from '../../base/in-slices.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import { isObservation } from '../../chat/turn/agent-results.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { conversationTitle, loadHistory } from '../../state/conversation-records.ts';
import { isReminder, timeOfMessage } from '../../state/message-time.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import type { NamedTime } from '../day-hint.ts';
import { otherPersona, personaOf } from '../personas.ts';
import { bestMatches, type Match } from './words.ts';

const MAX_QUOTES = 15;
/** The other quotes are what followed: the reply to a good find tells more than a weak find. */
const MAX_FOUND = 8;
const MAX_LAST_WORDS = 6;
const EXCERPT_LENGTH = 160;
const BEFORE_WORD = 40;
/** What is said so long after something else hardly answers it. */
const SAME_TALK_MS = 6 * 60 * 60_000;

/** A message to be quoted. */
export interface Said {
  conversation: Conversation;
  message: ChatMessage;
  /** The word around which a long message is quoted. */
  word?: string;
}

interface QuoteSearch {
  conversations: readonly Conversation[];
  /** The conversation in which the user asks. */
  asking: Conversation | null;
  /** What is known to be of another time comes last. */
  time: NamedTime | null;
  /** Messages that fit by their meaning, best first. Without any of the words, they come last. */
  recalled: readonly { conversationId: string; messageId: string }[];
  /** The `searchable` words for which a conversation's messages are worth quoting. Without any, it isn't read. */
  wordsFor(conversation: Conversation): readonly string[];
  /** Whether a text, in the same form, has a word. */
  has(text: string, word: string): boolean;
}

/** Finds what says most of the words, best first; of equal ones, what fits best by its meaning, then the newest. */
export async function findQuotes(search: QuoteSearch): Promise<Said[]> {
  const { time, recalled } = search;
  const places = new Map(
    recalled.map(({ conversationId, messageId }, place) => [`${conversationId} ${messageId}`, place]),
  );
  const placeOf = ({ item }: Match<Said>) =>
    places.get(`${item.conversation.id} ${item.message.id}`) ?? recalled.length;
  const isRecalled = (match: Match<Said>) => placeOf(match) < recalled.length;
  const matches: Match<Said>[] = [];
  let searched = 0;
  for await (const match of inSlices(everythingSaid(search))) {
    searched += 1;
    if (match.words.length > 0 || isRecalled(match)) matches.push(match);
  }
  matches.sort((one, other) => placeOf(one) - placeOf(other));
  const isOfOtherTime = ({ item }: Match<Said>) => {
    const date = dateOf(item.message);
    return Boolean(date && time && !time.includes(date));
  };
  const { then = [], otherwise = [] } = Object.groupBy(matches, (one) => (isOfOtherTime(one) ? 'otherwise' : 'then'));
  return [then, otherwise]
    .flatMap((part) => uniqueBy([...bestMatches(part, searched), ...part.filter(isRecalled)], ({ item }) => item))
    .slice(0, MAX_FOUND)
    .map(({ item, words }) => ({ ...item, word: words[0] }));
}

/** The messages of all conversations that have to be read, newest first, each with the words that it has. */
async function* everythingSaid({ conversations, asking, wordsFor, has }: QuoteSearch): AsyncGenerator<Match<Said>> {
  for (const conversation of conversations) {
    const wanted = wordsFor(conversation);
    if (wanted.length === 0) continue;
    for (const message of (await saidIn(conversation, asking)).reverse()) {
      const text = searchable(message.text);
      yield { item: { conversation, message }, words: wanted.filter((word) => has(text, word)) };
    }
  }
}

/** How each of the conversations ended, altogether or on a day. */
export async function lastWords(
  conversations: readonly Conversation[],
  asking: Conversation | null,
  time: NamedTime | null,
): Promise<Said[]> {
  const isAsked = (message: ChatMessage) => !time || time.includes(dateOf(message));
  const quotes: Said[] = [];
  for (const conversation of conversations) {
    if (quotes.length >= MAX_QUOTES) break;
    const last = (await saidIn(conversation, asking)).filter(isAsked).slice(-MAX_LAST_WORDS);
    quotes.push(...last.map((message) => ({ conversation, message })));
  }
  return quotes.slice(0, MAX_QUOTES);
}

/** With what the user and the persona began on the days of which these diary entries tell. */
export async function firstWords(diary: readonly DiaryEntry[], asking: Conversation | null): Promise<Said[]> {
  const quotes: Said[] = [];
  for (const { conversationId, date } of diary) {
    const conversation = findConversation(conversationId ?? '');
    const said = conversation ? await saidIn(conversation, asking) : [];
    const message = said.find((one) => dateOf(one) === date);
    if (message) quotes.push({ conversation: conversation!, message });
  }
  return quotes;
}

/**
 * Puts behind the quotes what was said next, as far as there is room: an answer often lacks the words of its question.
 * The replies to the user come first, then whatever followed, round by round.
 */
export async function withWhatFollowed(quotes: readonly Said[], asking: Conversation | null): Promise<Said[]> {
  const quoted = new Set(quotes.map(({ message }) => message));
  const runs: ChatMessage[][] = [];
  for (const { conversation, message } of quotes) {
    const said = await saidIn(conversation, asking);
    const start = said.indexOf(message) + 1;
    const after = said.slice(start, start + MAX_QUOTES).filter((next) => quoted.has(next) || isTalk(next));
    const end = after.findIndex((next) => quoted.has(next) || !isSameTalk(message, next));
    runs.push(end < 0 ? after : after.slice(0, end));
  }
  const firstRounds = quotes.map(({ message }) => (message.role === 'user' ? 0 : 1));
  const next = runs.flatMap((run, at) => run.map((message, round) => ({ message, round: round || firstRounds[at]! })));
  next.sort((one, other) => one.round - other.round).splice(MAX_QUOTES - quotes.length);
  const chosen = new Set(next.map(({ message }) => message));
  return quotes.flatMap((quote, at) => [
    quote,
    ...runs[at]!.filter((each) => chosen.has(each)).map((message) => ({ conversation: quote.conversation, message })),
  ]);
}

const isTalk = (message: ChatMessage) => !isReminder(message) && !isObservation(message);

const isSameTalk = (one: ChatMessage, other: ChatMessage) =>
  Math.abs(timeOfMessage(other) - timeOfMessage(one)) < SAME_TALK_MS;

/**
 * The messages that the user could read, without the question that is being answered: it contains the very words that
 * it asks for.
 */
async function saidIn(conversation: Conversation, asking: Conversation | null): Promise<ChatMessage[]> {
  const messages = await loadHistory(conversation);
  const question = conversation.id === asking?.id ? messages.findLastIndex(({ role }) => role === 'user') : -1;
  const before = question < 0 ? messages : messages.slice(0, question);
  return before.filter(({ hidden, text }) => !hidden && text.trim());
}

/** Where a quote is from: conversation, speaker and time. */
export function sourceOf({ conversation, message }: Said, asking: Conversation | null): string {
  const other = otherPersonaIn(conversation, message, asking);
  const speaker =
    message.role === 'user' ? `用户${other && `对${other}说`}` : other || conversationBotName(conversation);
  const time = [dateOf(message), message.timestamp].filter(Boolean).join(' ');
  return [conversationTitle(conversation), speaker, time].filter(Boolean).join(' · ');
}

/** The name of the persona in a conversation then, if another one asks; empty also when that isn't known. */
function otherPersonaIn({ id }: Conversation, message: ChatMessage, asking: Conversation | null): string {
  const date = dateOf(message);
  const entry = state.memoryCore.diary.find((one) => one.conversationId === id && one.date === date);
  return otherPersona(entry ?? { conversationId: id, date, timestamp: '' }, personaOf(asking));
}

/** The day of a message; empty when it isn't known. */
function dateOf(message: ChatMessage): string {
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
