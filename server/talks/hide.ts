/**
 * Leaves out of the log what was said in conversations. Some lines mark it (`common/log-quotations.ts`). Services and
 * plug-ins quote it without marks, so all lines are compared with what was said.
 */
import { QUOTED_TALK } from '../../common/log-quotations.ts';
import { withoutPercentSigns } from '../../common/percent-signs.ts';
import type { LogEntry } from '../../common/protocol/log.ts';
import { openPauses } from './pauses.ts';

export interface Saying {
  text: string;
  /** When it was said, in milliseconds. */
  time: number;
}

/** What was said in a row, as numbers: while somebody reads the log, it is compared again and again. */
export interface Said {
  words: Int32Array;
  /** The number of words up to the end of each part of a sentence. */
  parts: Int32Array;
  /** When each text was said, with the number of words up to its end. */
  texts: { end: number; time: number }[];
}

/** A text that has so many words in a row from a conversation quotes it. */
const RUN = 6;
/** Fewer words count between quotation marks, and from this length also where somebody has said nothing else. */
const LEAST = 3;
/** Nobody copies an error from the log into a conversation faster. */
const COPYING_MS = 5000;

/** These entries, the newest first, with a mark and its length in place of what was said. */
export async function hideTalk(entries: readonly LogEntry[], said: readonly Said[]): Promise<LogEntry[]> {
  const pause = openPauses();
  const times = new PhraseTimes(entries.reduce((sum, { message }) => sum + message.length, 0));
  const lines: Line[] = [];
  // The oldest line comes first: it tells what the log had before anybody said it.
  for (const entry of entries.toReversed()) {
    const line = lineOf(entry);
    lines.push(line);
    times.lookFor(line);
    await pause();
  }
  for (const talk of said) {
    times.note(talk);
    await pause();
  }
  const hidden: LogEntry[] = [];
  for (const line of lines) {
    hidden.push({ ...line.entry, message: withoutSaid(line, times) });
    await pause();
  }
  return hidden.reverse();
}

function lineOf(entry: LogEntry): Line {
  const message = withoutMarked(inPlainLetters(entry.message));
  const words = wordsIn(message);
  return { entry: { ...entry, message }, words, quotes: quotesIn(message, words) };
}

const markOf = (quoted: string) => `〔对话 ${quoted.length} 字〕`;

const withoutMarked = (message: string) => message.replace(QUOTED_TALK, (_, quoted: string) => markOf(quoted));

/** Text as people read it: some services escape all but English letters. */
const inPlainLetters = (message: string) =>
  withoutPercentSigns(
    // Looking only where the backslashes begin takes no longer for a row of them.
    message.replace(/(?<!\\)\\+u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))),
  );

/** A text as numbers: one for each word, or letter where scripts don't part words. */
interface Words {
  words: number[];
  /** Where each word begins in the text and where it ends, in turns. */
  places: number[];
  /** The number of words up to the end of each part of a sentence. */
  parts: number[];
}

const JOINS_WORDS = /[\s'’]/;

function wordsIn(text: string): Words {
  const found: Words = { words: [], places: [], parts: [] };
  readWords(
    text,
    (word, from, to) => {
      found.words.push(word);
      found.places.push(from, to);
    },
    () => found.parts.push(found.words.length),
  );
  return found;
}

/** Calls `onWord` for each word of a text, with its place, and `onPart` at the end of each part of a sentence. */
function readWords(text: string, onWord: (word: number, from: number, to: number) => void, onPart: () => void) {
  for (let at = 0; at < text.length;) {
    const from = at;
    let code = text.charCodeAt(at);
    let word = 0;
    if (isIdeograph(code)) [word, at] = [code, at + 1];
    else for (; isPartOfWord(code); code = text.charCodeAt(++at)) word = added(word, code | 32);
    if (at > from) {
      onWord(word, from, at);
      continue;
    }
    if (text[at] === '\n' || !JOINS_WORDS.test(text[at]!)) onPart();
    // In JSON, a letter after a backslash belongs to no word.
    at += text[at] === '\\' && /[nrt]/.test(text[at + 1] ?? '') ? 2 : 1;
  }
  onPart();
}

/** Chinese, Japanese and Korean letters */
const isIdeograph = (code: number) => code >= 0x3040 && code <= 0xd7a3;
const isPartOfWord = (code: number) =>
  code < 128 ? (code >= 48 && code < 58) || ((code | 32) >= 97 && (code | 32) < 123) : code < 0x3000 && isLetter(code);
const isLetter = (code: number) => /[\p{L}\p{N}]/u.test(String.fromCharCode(code));

/** A hash of words in their order. It fits what engines store without an object of its own. */
const added = (hash: number, word: number) => Math.imul(hash ^ word, 0x01000193) >>> 2;

/** Two hashes of some words in their order, as one number: among millions of phrases, one hash would find wrong ones. */
function keyOf(words: ArrayLike<number>, from: number, to: number): number {
  let [one, other] = [0, 0];
  for (let at = from; at < to; at += 1) {
    one = Math.imul(one ^ words[at]!, 0x01000193);
    one ^= one >>> 15;
    other = Math.imul(other + words[at]!, 0x85ebca6b);
    other ^= other >>> 13;
  }
  return (one >>> 0) * 2 ** 20 + (other >>> 12) + 1;
}

/** A line that was copied from the log, or from a service's reply, and pasted into a conversation. */
const PASTED = /^[^\S\n]*(?:\[[\d:. -]+\] \[|HTTP \d{3}\b|\{\s*"error").*/gm;

export function asSaid(sayings: readonly Saying[]): Said {
  const most = sayings.reduce((sum, { text }) => sum + text.length + 1, 0);
  const [words, parts] = [new Int32Array(most), new Int32Array(most)];
  let [end, part] = [0, 0];
  const texts = sayings.map(({ text, time }) => {
    readWords(
      text.replace(PASTED, ''),
      (word) => (words[end++] = word),
      () => (parts[part++] = end),
    );
    return { end, time };
  });
  return { words: words.slice(0, end), parts: parts.slice(0, part), texts };
}

interface Line {
  entry: LogEntry;
  words: Words;
  quotes: Quote[];
}

/** A few words between quotation marks. */
interface Quote {
  from: number;
  to: number;
  /** The key of these words wherever they were said. */
  key: number;
}

const OPENING = '"\'“‘「`';

/** Whether a text stands between quotation marks, and isn't the name of a member in JSON. */
const isInQuotes = (message: string, from: number, to: number) =>
  OPENING.includes(message[from - 1] ?? ' ') && /^[!?.！？。]?\\*["'”’」`](?!\s*:)/.test(message.slice(to, to + 9));

/** A name in programs, such as "error" or "gpt-5-mini", which people also say. A telephone number is none. */
const PROGRAM_NAME = /^(?![\d-]{7})[\w.:/-]+$/;

function quotesIn(message: string, { words, places }: Words): Quote[] {
  const quotes: Quote[] = [];
  for (let from = 0; from < words.length; from += 1) {
    const start = places[2 * from]!;
    if (!OPENING.includes(message[start - 1] ?? ' ')) continue;
    for (let to = from + 1; to < Math.min(from + RUN, words.length + 1); to += 1) {
      const end = places[2 * to - 1]!;
      if (!isInQuotes(message, start, end)) continue;
      if (!PROGRAM_NAME.test(message.slice(start, end))) quotes.push({ from, to, key: -keyOf(words, from, to) });
      break;
    }
  }
  return quotes;
}

/** Whether a Chinese, Japanese or Korean word may go on over a place: programs use the same short words as people. */
const goesOn = (message: string, at: number) =>
  isIdeograph(message.charCodeAt(at - 1)) && isIdeograph(message.charCodeAt(at));

/**
 * Whether words in a row quote a conversation where somebody has said them: a run anywhere, fewer where that was all
 * between two marks.
 */
function isQuotation({ entry: { message }, words: { places } }: Line, from: number, to: number): boolean {
  if (to - from === RUN) return true;
  const [start, end] = [places[2 * from]!, places[2 * to - 1]!];
  return to - from < LEAST ? isInQuotes(message, start, end) : !goesOn(message, start) && !goesOn(message, end);
}

/** When the phrases of some lines were first said. */
class PhraseTimes {
  readonly #times = new Map<number, number>();
  /**
   * A quick test for phrases that certainly aren't in the lines, by their first words and then by all, since conversations
   * have millions. Most of the table is empty.
   */
  readonly #known: Uint8Array;

  /** `length`: that of all lines. */
  constructor(length: number) {
    this.#known = new Uint8Array(2 ** Math.min(25, Math.max(18, Math.ceil(Math.log2(16 * length + 1)))));
  }

  lookFor(line: Line) {
    const { words } = line.words;
    for (let from = 0; from < words.length; from += 1)
      for (let to = from + 1; to <= Math.min(from + RUN, words.length); to += 1)
        if (isQuotation(line, from, to)) this.#expect(words, from, to, keyOf(words, from, to));
    for (const { from, to, key } of line.quotes) this.#expect(words, from, to, key);
  }

  #expect(words: ArrayLike<number>, from: number, to: number, key: number) {
    this.#known[this.#placeOf(words[from]!, to - from > 1 ? words[from + 1]! : 0)] = 1;
    this.#known[this.#placeOf(key, 1)] = 1;
  }

  /** The place in the table for a phrase's key and 1, for its first two words, or for its only word and 0. */
  #placeOf(first: number, second: number): number {
    const hash = Math.imul(Math.imul(first, 0x9e3779b1) ^ second, 0x85ebca6b);
    return (hash ^ (hash >>> 15)) & (this.#known.length - 1);
  }

  note({ words, parts, texts }: Said) {
    const add = (key: number, at: number) => {
      if (!this.#known[this.#placeOf(key, 1)]) return;
      const { time } = texts.find(({ end }) => at < end)!;
      this.#times.set(key, Math.min(time, this.#times.get(key) ?? Infinity));
    };
    const mayBegin = (from: number, to: number) =>
      this.#known[this.#placeOf(words[from]!, to - from > 1 ? words[from + 1]! : 0)] === 1;
    const { length } = words;
    for (let from = 0; from < length; from += 1) {
      if (mayBegin(from, from + 1)) add(-keyOf(words, from, from + 1), from);
      if (from + 1 === length || !mayBegin(from, from + 2)) continue;
      for (let to = from + 2; to < from + RUN && to <= length; to += 1) add(-keyOf(words, from, to), from);
      if (from + RUN <= length) add(keyOf(words, from, from + RUN), from);
    }
    let from = 0;
    for (const to of parts) {
      if (to > from && to - from < RUN && mayBegin(from, to)) add(keyOf(words, from, to), from);
      from = to;
    }
  }

  /** Whether a line of this time may quote the words with this key. */
  wasSaid(key: number, ts: number): boolean {
    const time = this.#times.get(key);
    if (time === undefined) return false;
    if (ts >= time - COPYING_MS) return true;
    // What the log had before anybody said it are the words of a program, about which the user has asked.
    this.#times.delete(key);
    return false;
  }
}

function withoutSaid(line: Line, times: PhraseTimes) {
  const {
    entry: { message, ts },
    words: { words, places },
    quotes,
  } = line;
  const isSaid = new Uint8Array(words.length);
  for (let from = 0; from < words.length; from += 1)
    for (let to = from + 1; to <= Math.min(from + RUN, words.length); to += 1)
      if (times.wasSaid(keyOf(words, from, to), ts) && isQuotation(line, from, to)) isSaid.fill(1, from, to);
  for (const { from, to, key } of quotes) if (times.wasSaid(key, ts)) isSaid.fill(1, from, to);
  let left = '';
  let end = 0;
  for (let at = 0; at < words.length; at += 1) {
    if (!isSaid[at]) continue;
    const from = places[2 * at]!;
    while (isSaid[at + 1]) at += 1;
    const to = places[2 * at + 1]!;
    left += message.slice(end, from) + markOf(message.slice(from, to));
    end = to;
  }
  return left + message.slice(end);
}
