/** Finds what was really said, in the histories themselves. */
import { inSlices } from '../../base/in-slices.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { conversationTitle, loadHistory } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { type DayHint, recallDiaryDateMatches } from '../day-hint.ts';
import { diaryDateOf, timeOfMessage } from '../days.ts';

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
  /**
   * Gives a function that finds the word for which a text, in lower case, is worth quoting. Null for a conversation
   * that needn't be read.
   */
  finderFor(conversation: Conversation): ((text: string) => string | undefined) | null;
}

export async function findQuotes(search: QuoteSearch): Promise<Quote[]> {
  const { day } = search;
  const found = new Map<ChatMessage, Quote>();
  const ofOtherDays = new Map<ChatMessage, Quote>();
  for await (const { conversation, message, word } of inSlices(candidates(search))) {
    if (word === undefined) continue;
    const date = dateOf(message);
    const quotes = day && date && !recallDiaryDateMatches(day, date) ? ofOtherDays : found;
    if (quotes.size < MAX_QUOTES && !quotes.has(message)) quotes.set(message, quote(conversation, message, word));
    if (found.size === MAX_QUOTES) break;
  }
  return [...found.values(), ...ofOtherDays.values()].slice(0, MAX_QUOTES);
}

interface Candidate {
  conversation: Conversation;
  message: ChatMessage;
  /** The word for which the message is worth quoting; undefined when it isn't. */
  word: string | undefined;
}

async function* candidates({ conversations, asking, recalled, finderFor }: QuoteSearch): AsyncGenerator<Candidate> {
  const byMeaning: Candidate[] = [];
  for (const { conversationId, messageId } of recalled) {
    const conversation = conversations.find(({ id }) => id === conversationId);
    const message = conversation && (await saidIn(conversation, asking)).find(({ id }) => id === messageId);
    if (message) byMeaning.push({ conversation, message, word: finderFor(conversation)?.(message.text.toLowerCase()) });
  }
  yield* byMeaning;
  for (const conversation of conversations) {
    const find = finderFor(conversation);
    if (!find) continue;
    // A common word is found more often than there is room, so the search begins with the newest messages.
    for (const message of (await saidIn(conversation, asking)).reverse())
      yield { conversation, message, word: find(message.text.toLowerCase()) };
  }
  for (const candidate of byMeaning) yield { ...candidate, word: candidate.word ?? '' };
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
    quotes.push(...last.map((message) => quote(conversation, message)));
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

function quote(conversation: Conversation, message: ChatMessage, word = ''): Quote {
  const speaker = message.role === 'user' ? '用户' : conversationBotName(conversation);
  const time = [dateOf(message), message.timestamp].filter(Boolean).join(' ');
  return {
    source: [conversationTitle(conversation), speaker, time].filter(Boolean).join(' · '),
    excerpt: recallExcerpt(message.text, word, EXCERPT_LENGTH),
  };
}

/** The day of a message; empty when it isn't known. */
function dateOf(message: ChatMessage): string {
  const time = timeOfMessage(message);
  return time ? diaryDateOf(new Date(time)) : '';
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
