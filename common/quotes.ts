/**
 * Chooses what to quote of all that was said. The server searches its database with this, and a page that has no server
 * its own messages.
 */
import { timeOfMessage } from './message-time.ts';
import { clueTo, isLatin, searchable } from './search-terms.ts';

/** The most quotes that a model reads, with what followed them. */
export const MAX_QUOTES = 15;
/** The other quotes are what followed: the reply to a good find tells more than a weak find. */
const MAX_FOUND = 8;
const MAX_LAST_WORDS = 6;

/** Texts that say less than this part of what the best one does are about something else. */
const LEAST_OF_BEST = 0.5;

/** A time from its first millisecond to the one behind its last. */
export type Span = readonly [from: number, to: number];

export interface MessagePlace {
  conversationId: string;
  messageId: string;
}

export interface QuoteSearch {
  /** The conversations to search, the one last used first. */
  conversations: readonly string[];
  /** The words to look for, in the form of `searchable`. */
  words: readonly string[];
  /** Without `words`: those of single conversations. The others aren't read. */
  wordsIn: readonly { conversationId: string; words: readonly string[] }[];
  /** Messages that fit by their meaning, best first. Without any of the words, they come last. */
  recalled: readonly MessagePlace[];
  /** The days in question. What is known to be of another time comes last. */
  time: readonly Span[] | null;
  /** Whether a word whose characters stand apart will do where nobody has said it whole. */
  inParts: boolean;
  /** If nothing is found, quotes what was said first at these times; null for how the conversations ended. */
  beginnings: readonly { conversationId: string; time: Span }[] | null;
  /** The question that is being answered. It contains the very words that it asks for, so nothing counts from there on. */
  question: MessagePlace | null;
}

export interface SaidMessage {
  id: string;
  role: 'user' | 'ai' | 'tool';
  text: string;
  timestamp: string;
  remindedAt?: number;
}

export interface Quote<Message = SaidMessage> {
  conversationId: string;
  /** The word around which a long message is quoted. */
  word?: string | undefined;
  /** The message, and what was said next. */
  said: readonly Message[];
}

/** Whether the text of a message, as it is stored, may be worth decoding. */
type Look = (stored: string, messageId: string) => boolean;

/** Where messages are read. Only those count that the user could read before the question. */
export interface Histories<Message> {
  /**
   * The messages of a conversation, newest first. One that only counts comes as null: its stored text doesn't pass `look`,
   * or is like none of these patterns, with which a database can tell before it reads a text.
   */
  backwards(conversationId: string, look: Look, patterns?: readonly string[]): AsyncIterable<Message | null>;
  /** A message and those behind it, so many in all. */
  from(place: MessagePlace, count: number): readonly Message[] | Promise<readonly Message[]>;
}

type Found = MessagePlace & { word?: string | undefined };

/** Finds what says most of the words, best first; of equal ones, what fits best by its meaning, then the newest. */
export async function findQuotes<Message extends SaidMessage>(
  search: QuoteSearch,
  histories: Histories<Message>,
): Promise<Quote<Message>[]> {
  const quotes: Quote<Message>[] = [];
  for (const { word, ...place } of await worthQuoting(search, histories)) {
    const said = await histories.from(place, 1 + MAX_QUOTES);
    if (said.length > 0) quotes.push({ conversationId: place.conversationId, word, said });
  }
  return quotes;
}

async function worthQuoting(search: QuoteSearch, histories: Histories<SaidMessage>): Promise<Found[]> {
  const found = await withWords(search, histories);
  if (found.length > 0) return found;
  return search.beginnings ? firstWords(search.beginnings, histories) : lastWords(search, histories);
}

/** Finds the messages that have words whole or, if there are none, in parts. */
async function withWords(
  { conversations, words, wordsIn, recalled, time, inParts }: QuoteSearch,
  histories: Histories<SaidMessage>,
): Promise<Found[]> {
  let [then, otherwise] = [new Finds(), new Finds()];
  let acceptsParts = inParts;
  let searched = 0;
  for (const conversationId of conversations) {
    const wanted = words.length > 0 ? words : wordsIn.find((each) => each.conversationId === conversationId)?.words;
    if (!wanted?.length) continue;
    const ranks = new Map(
      recalled.flatMap((place, rank) => (place.conversationId === conversationId ? [[place.messageId, rank]] : [])),
    );
    const clues = new RegExp(wanted.map(clueTo).join('|'), 'i');
    const partClues = new RegExp(wanted.map(clueToParts).join('|'), 'i');
    const look: Look = (stored, id) => clues.test(stored) || ranks.has(id) || (acceptsParts && partClues.test(stored));
    const patterns = ranks.size > 0 ? [ANY] : patternsOf(wanted, acceptsParts);
    for await (const message of histories.backwards(conversationId, look, patterns)) {
      searched += 1;
      if (!message) continue;
      const text = searchable(message.text);
      const rank = ranks.get(message.id);
      let found = wanted.filter((word) => text.includes(word));
      if (found.length === 0 && rank === undefined) {
        found = acceptsParts ? wanted.filter((word) => hasInParts(text, word)) : [];
        if (found.length === 0) continue;
      } else if (acceptsParts) {
        acceptsParts = false;
        [then, otherwise] = [new Finds(), new Finds()];
      }
      const saidAt = timeOfMessage(message);
      const finds = time && saidAt && !isIn(time, saidAt) ? otherwise : then;
      finds.add({ conversationId, messageId: message.id }, found, rank);
    }
  }
  return [...then.best(searched), ...otherwise.best(searched)].slice(0, MAX_FOUND);
}

/** The messages found at a time. Of those that have the same words, only so many are kept as can be quoted. */
class Finds {
  readonly #recalled: (Match<MessagePlace> & { rank: number })[] = [];
  readonly #others: Match<MessagePlace>[] = [];
  readonly #counts = new Map<string, number>();
  /** How many have the same words. */
  readonly #equal = new Map<string, number>();

  /** `rank` is the message's place among those that fit by their meaning. */
  add(item: MessagePlace, words: readonly string[], rank?: number) {
    count(words, this.#counts);
    if (rank !== undefined) return void this.#recalled.push({ item, words, rank });
    const key = words.join('\n');
    count([key], this.#equal);
    if (this.#equal.get(key)! <= MAX_FOUND) this.#others.push({ item, words });
  }

  /** Those that say most of the words, and behind them those that only fit by their meaning. */
  best(searched: number): Found[] {
    const recalled = this.#recalled.toSorted((one, other) => one.rank - other.rank);
    const best = bestMatches([...recalled, ...this.#others], searched, this.#counts);
    const known = new Set(best.map(({ item }) => item));
    return [...best, ...recalled.filter(({ item }) => !known.has(item))].map(({ item, words: [word] }) => ({
      ...item,
      word,
    }));
  }
}

/** Adds to the numbers of all words. */
function count(words: readonly string[], counts = new Map<string, number>()): Map<string, number> {
  for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1);
  return counts;
}

/** How each of the conversations ended, altogether or at a time. */
async function lastWords({ conversations, time }: QuoteSearch, histories: Histories<SaidMessage>): Promise<Found[]> {
  const found: Found[] = [];
  for (const conversationId of conversations) {
    if (found.length >= MAX_QUOTES) break;
    const last: Found[] = [];
    for await (const message of histories.backwards(conversationId, time ? mayBeOf(time) : () => true)) {
      if (message && (!time || isIn(time, timeOfMessage(message))))
        last.push({ conversationId, messageId: message.id });
      if (last.length === MAX_LAST_WORDS) break;
    }
    found.push(...last.reverse());
  }
  return found.slice(0, MAX_QUOTES);
}

/** With what the user and the persona began at each of these times. */
async function firstWords(
  beginnings: readonly { conversationId: string; time: Span }[],
  histories: Histories<SaidMessage>,
): Promise<Found[]> {
  const found: Found[] = [];
  for (const { conversationId, time } of beginnings) {
    let first: SaidMessage | null = null;
    for await (const message of histories.backwards(conversationId, mayBeOf([time])))
      if (message && isIn([time], timeOfMessage(message))) first = message;
    if (first) found.push({ conversationId, messageId: first.id });
  }
  return found;
}

const isIn = (spans: readonly Span[], time: number) => spans.some(([from, to]) => from <= time && time < to);

/** Most messages have their time in the id alone. */
const mayBeOf =
  (spans: readonly Span[]): Look =>
  (stored, id) =>
    isIn(spans, timeOfMessage({ id, timestamp: '' })) || /"(?:timestamp":"\d{4}-|remindedAt":)/.test(stored);

/** How many characters may stand between those of a verb and its object. */
const BETWEEN = 4;

/** Whether a text has a word of two characters in parts, as 熬小米粥 has 熬粥 and 吵了一架 has 吵架. */
function hasInParts(text: string, word: string): boolean {
  if (word.length !== 2 || isLatin(word)) return false;
  const [first, second] = [word[0]!, word[1]!];
  for (let at = text.indexOf(first); at >= 0; at = text.indexOf(first, at + 1))
    if (text.slice(at + 1, at + 2 + BETWEEN).includes(second)) return true;
  return false;
}

/** The clue to a word whose first characters may stand apart. Where JSON writes one with a backslash, there are more between. */
const clueToParts = (word: string) => `${clueTo(word[0]!)}[^]{0,${3 * BETWEEN}}${clueTo(word[1] ?? '')}`;

/** Matches any text. */
const ANY = '%';

/** Patterns of SQL's LIKE, of which each stored text fits one that has any of the words, whole or in parts. */
function patternsOf(words: readonly string[], inParts: boolean): string[] {
  const shortest = words.filter((word) => !words.some((other) => other !== word && word.includes(other)));
  return shortest.map((word) => {
    const clues = (inParts && word.length === 2 && !isLatin(word) ? [...word] : [word]).map(clueTo);
    // LIKE knows no alternatives, and the two cases of English letters only.
    return clues.every((clue) => /^[a-z\d\p{Lo}]{1,99}$/u.test(clue)) ? `%${clues.join('%')}%` : ANY;
  });
}

interface Match<T> {
  item: T;
  /** The words that the text has. */
  words: readonly string[];
}

/**
 * The matches that say most of the words, best first, each with its rarest word in front. `texts` is the number of all
 * texts that were searched, and `counts` says how many of them have each word.
 */
export function bestMatches<T>(
  matches: readonly Match<T>[],
  texts: number,
  counts: ReadonlyMap<string, number> = count(matches.flatMap(({ words }) => words)),
): Match<T>[] {
  // The rarer a word, the more it tells.
  const weightOf = (word: string) => Math.log(1 + texts / counts.get(word)!);
  const scored = matches
    .map(({ item, words }) => ({
      item,
      words: words.toSorted((one, other) => counts.get(one)! - counts.get(other)!),
      score: words.reduce((score, word) => score + weightOf(word), 0),
    }))
    .sort((one, other) => other.score - one.score);
  return scored.filter(({ score }) => score > 0 && score >= scored[0]!.score * LEAST_OF_BEST);
}
