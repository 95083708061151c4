/**
 * What the user wants forgotten. Only hashes of the words are kept: enough to recognise them when an old conversation or
 * an old copy of the memory brings them back. That keeps the names out of sight of people and of AI services, but it is
 * no secret: whoever guesses a name can check it.
 */
import { fnv1a } from './fnv1a.ts';
import type { DiaryEntry } from './memory.ts';
import { SENTENCES, withoutEnd } from './text.ts';

/** By the length and hash of each word, when the user wanted it forgotten, in milliseconds. */
export type Forgotten = Readonly<Record<string, number>>;

function keyOf(word: string): string {
  const small = word.toLowerCase();
  return `${small.length}:${fnv1a(small)}`;
}

/** The note that these words are forgotten from `time` on. */
export const forgottenAt = (words: readonly string[], time: number): Forgotten =>
  Object.fromEntries(words.map((word) => [keyOf(word), time]));

/** When a word was to be forgotten; 0 if never. */
export const forgottenSince = (word: string, forgotten: Forgotten): number => forgotten[keyOf(word)] ?? 0;

/** Joins two notes. The later wish counts. */
export function joinForgotten(one: Forgotten = {}, other: Forgotten = {}): Record<string, number> {
  const joined = { ...one };
  for (const [key, time] of Object.entries(other)) joined[key] = Math.max(time, joined[key] ?? 0);
  return joined;
}

/** The part of a note that another copy doesn't know yet. */
export const unknownTo = (known: Forgotten = {}, all: Forgotten = {}): Forgotten =>
  Object.fromEntries(Object.entries(all).filter(([key, time]) => time > (known[key] ?? 0)));

/**
 * The wishes that still hold. Whoever the diary names on a later day is known again, and an old wish that turns up only
 * now deletes nothing of them.
 */
export function stillWished(wishes: Forgotten, diary: readonly DiaryEntry[]): Forgotten {
  const find = finderOf(wishes);
  const first = Math.min(...Object.values(wishes));
  const again = new Set<string>();
  for (const { date, content, essences } of diary) {
    const day = startOf(date);
    if (day <= first) continue;
    for (const word of find([content, ...essences].join('\n')))
      if (day > forgottenSince(word, wishes)) again.add(keyOf(word));
  }
  return Object.fromEntries(Object.entries(wishes).filter(([key]) => !again.has(key)));
}

/** When a day of the diary began; 0 if its date lacks the year. */
function startOf(date: string): number {
  const [, year, month, day] = /(\d{4})年(\d{1,2})月(\d{1,2})日/.exec(date) ?? [];
  return year ? new Date(Number(year), Number(month) - 1, Number(day)).getTime() : 0;
}

/** Gives a function that finds the forgotten words in a text. */
export function finderOf(forgotten: Forgotten): (text: string) => string[] {
  const hashes = new Map<number, Set<number>>();
  for (const key of Object.keys(forgotten)) {
    const [length = 0, hash = 0] = key.split(':').map(Number);
    if (length > 0 && !hashes.get(length)?.add(hash)) hashes.set(length, new Set([hash]));
  }
  return (text) => {
    const found = new Set<string>();
    const lower = hashes.size > 0 ? text.toLowerCase() : '';
    for (const [length, known] of hashes) {
      for (let at = 0; at + length <= lower.length; at += 1) {
        const word = lower.slice(at, at + length);
        if (known.has(fnv1a(word)) && standsAt(lower, word, at)) found.add(word);
      }
    }
    return [...found];
  };
}

/** Whether a text, in small letters as the word, has the word. */
export function hasWord(text: string, word: string): boolean {
  let at = text.indexOf(word);
  while (at >= 0 && !standsAt(text, word, at)) at = text.indexOf(word, at + 1);
  return at >= 0;
}

/** Whether the word at this place is a whole one: "Tom" isn't in "tomato". Chinese has no such borders. */
const standsAt = (text: string, word: string, at: number) =>
  [at, at + word.length].every((border) => !/^[a-z\d]{2}$/.test(text.slice(Math.max(0, border - 1), border + 1)));

/** A memory of any kind, or what a model has made of one. */
export type Memory =
  | string
  | { date: string; content: string }
  | { content: string; essences: string[]; conversationTitle?: string };

/**
 * A memory without what `names` finds. The diary loses only the sentences and keywords concerned, never the rest of the
 * day. Null when nothing is left.
 */
export function withoutNamed<Entry extends Memory>(entry: Entry, names: (text: string) => boolean): Entry | null {
  const memory: Memory = entry;
  if (typeof memory === 'string') return names(memory) ? null : entry;
  if (!('essences' in memory)) return names(memory.content) || names(memory.date) ? null : entry;
  const { content, essences, conversationTitle = '' } = memory;
  if (![content, conversationTitle, ...essences].some(names)) return entry;
  const left = textWithout(content, names);
  const title = names(conversationTitle) ? { conversationTitle: '' } : {};
  const keywords = essences.filter((essence) => !names(essence));
  return left ? ({ ...memory, ...title, content: left, essences: keywords } as Memory as Entry) : null;
}

/** A text without the sentences that name something. */
export function textWithout(text: string, names: (text: string) => boolean): string {
  if (!names(text)) return text;
  const left = text.replace(SENTENCES, (sentence) => (names(sentence) ? '' : sentence)).trim();
  return withoutEnd(left, /[；;\s]/);
}
