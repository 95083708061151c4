/** Finds what was really said, in the histories themselves. */
import { fullDate } from '../../base/days.ts';
import { inSlices } from '../../base/in-slices.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { uniqueBy } from '../../base/unique.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { conversationTitle, loadHistory } from '../../state/conversation-records.ts';
import { timeOfMessage } from '../../state/message-time.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { type DayHint, recallDiaryDateMatches } from '../day-hint.ts';
import { otherPersona, personaOf } from '../personas.ts';
import { bestMatches, type Match } from './words.ts';

const MAX_QUOTES = 15;
const MAX_LAST_WORDS = 6;
const EXCERPT_LENGTH = 160;
const BEFORE_WORD = 40;

export interface Quote {
  /** Where the quote is from: conversation, speaker and time. */
  source: string;
  excerpt: string;
}

interface QuoteSearch {
  conversations: readonly Conversation[];
  /** The conversation in which the user asks. */
  asking: Conversation | null;
  /** Quotes that are known to be of another day come last. */
  day: DayHint | null;
  /** Messages that fit by their meaning, best first. Without any of the words, they come last. */
  recalled: readonly { conversationId: string; messageId: string }[];
  /** The words for which a conversation's messages are worth quoting, in lower case. Without any, it isn't read. */
  wordsFor(conversation: Conversation): readonly string[];
}

interface Said {
  conversation: Conversation;
  message: ChatMessage;
}

/** Quotes what says most of the words, best first; of equal ones, what fits best by its meaning, then the newest. */
export async function findQuotes(search: QuoteSearch): Promise<Quote[]> {
  const { day, recalled } = search;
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
  const isOfOtherDay = ({ item }: Match<Said>) => {
    const date = day && dateOf(item.message);
    return Boolean(date && !recallDiaryDateMatches(day, date));
  };
  const { then = [], otherwise = [] } = Object.groupBy(matches, (one) => (isOfOtherDay(one) ? 'otherwise' : 'then'));
  return [then, otherwise]
    .flatMap((part) => uniqueBy([...bestMatches(part, searched), ...part.filter(isRecalled)], ({ item }) => item))
    .slice(0, MAX_QUOTES)
    .map(({ item, words }) => quote(item, search.asking, words[0]));
}

/** The messages of all conversations that have to be read, newest first, each with the words that it has. */
async function* everythingSaid({ conversations, asking, wordsFor }: QuoteSearch): AsyncGenerator<Match<Said>> {
  for (const conversation of conversations) {
    const wanted = wordsFor(conversation);
    if (wanted.length === 0) continue;
    for (const message of (await saidIn(conversation, asking)).reverse()) {
      const text = message.text.toLowerCase();
      yield { item: { conversation, message }, words: wanted.filter((word) => text.includes(word)) };
    }
  }
}

/** How each of the conversations ended, altogether or on a day. */
export async function lastWords(
  conversations: readonly Conversation[],
  asking: Conversation | null,
  day: DayHint | null,
): Promise<Quote[]> {
  const isAsked = (message: ChatMessage) => !day || recallDiaryDateMatches(day, dateOf(message));
  const quotes: Quote[] = [];
  for (const conversation of conversations) {
    if (quotes.length >= MAX_QUOTES) break;
    const last = (await saidIn(conversation, asking)).filter(isAsked).slice(-MAX_LAST_WORDS);
    quotes.push(...last.map((message) => quote({ conversation, message }, asking)));
  }
  return quotes.slice(0, MAX_QUOTES);
}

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

function quote({ conversation, message }: Said, asking: Conversation | null, word = ''): Quote {
  const other = otherPersonaIn(conversation, message, asking);
  const speaker =
    message.role === 'user' ? `用户${other && `对${other}说`}` : other || conversationBotName(conversation);
  const time = [dateOf(message), message.timestamp].filter(Boolean).join(' ');
  return {
    source: [conversationTitle(conversation), speaker, time].filter(Boolean).join(' · '),
    excerpt: recallExcerpt(message.text, word, EXCERPT_LENGTH),
  };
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
function recallExcerpt(text: string, word: string, max: number): string {
  const line = inOneLine(text);
  if (line.length <= max) return line;
  const start = Math.max(0, line.toLowerCase().indexOf(word.toLowerCase()) - BEFORE_WORD);
  // Providers refuse half an emoji.
  const rest = line.slice(start).replace(/^[\uDC00-\uDFFF]/, '');
  const cut = cutText(rest, max);
  return `${start > 0 ? '…' : ''}${cut}${cut.length < rest.length ? '…' : ''}`;
}
