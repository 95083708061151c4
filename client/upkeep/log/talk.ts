/**
 * Leaves out of the log what was said in conversations. Some lines mark it (`common/log-quotations.ts`). Services and
 * plug-ins quote it without marks, so all lines are compared with what was said.
 */
import { QUOTED_TALK } from '../../../common/log-quotations.ts';
import { memoryContents } from '../../../common/memory.ts';
import type { LogEntry } from '../../../common/protocol/log.ts';
import { timeOfId } from '../../base/ids.ts';
import { withoutPercentSigns } from '../../base/percent-signs.ts';
import { isObservation } from '../../chat/turn/agent-results.ts';
import { state } from '../../state/app-state.ts';
import { eachMessage, historyArrived } from '../../state/conversation-records.ts';

interface Saying {
  text: string;
  /** When it was said, in milliseconds. */
  time: number;
}

/** A text that has so many words in a row from a conversation quotes it. */
const RUN = 6;
/** Fewer words count between quotation marks, and from this length also where somebody has said nothing else. */
const LEAST = 3;
/** Nobody copies an error from the log into a conversation faster. */
const COPYING_MS = 5000;

/** These entries, the newest first, with a mark and its length in place of what was said. */
export async function withoutTalk(entries: readonly LogEntry[]): Promise<LogEntry[]> {
  // The open log asks every two seconds, and mostly nothing is new.
  if (entries.length === 0) return [];
  await Promise.all(state.conversations.map(historyArrived));
  return hideTalk(entries, sayings());
}

/** What was said, seen in pictures, and remembered of that. */
function* sayings(): Generator<Saying> {
  for (const conversation of state.conversations) {
    for (const message of eachMessage(conversation)) {
      if (isObservation(message)) continue;
      // The words of a reminder are older than the message.
      const time = message.remindedAt ? 0 : timeOfId(message.id);
      for (const text of [message.text, message.voiceJp, message.imageDescription]) if (text) yield { text, time };
    }
  }
  for (const text of [...memoryContents(state.memoryCore), state.userProfile.impression]) yield { text, time: 0 };
}

function hideTalk(entries: readonly LogEntry[], said: Iterable<Saying>): LogEntry[] {
  // The oldest line comes first: it tells what the log had before anybody said it.
  const lines = entries.toReversed().map((entry) => {
    const message = withoutMarked(inPlainLetters(entry.message));
    const words = wordsIn(message);
    return { entry: { ...entry, message }, words, quotes: quotesIn(message, words) };
  });
  const times = timesOf(said, filterOf(lines));
  return lines.map((line) => ({ ...line.entry, message: withoutSaid(line, times) })).reverse();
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
  const [words, places, parts]: [number[], number[], number[]] = [[], [], []];
  for (let at = 0; at < text.length;) {
    const from = at;
    let code = text.charCodeAt(at);
    let word = 0;
    // Chinese, Japanese and Korean letters
    if (code >= 0x3040 && code <= 0xd7a3) [word, at] = [code, at + 1];
    else for (; isPartOfWord(code); code = text.charCodeAt(++at)) word = added(word, code | 32);
    if (at > from) {
      words.push(word);
      places.push(from, at);
      continue;
    }
    if (text[at] === '\n' || !JOINS_WORDS.test(text[at]!)) parts.push(words.length);
    // In JSON, a letter after a backslash belongs to no word.
    at += text[at] === '\\' && /[nrt]/.test(text[at + 1] ?? '') ? 2 : 1;
  }
  parts.push(words.length);
  return { words, places, parts };
}

const isPartOfWord = (code: number) =>
  code < 128 ? (code >= 48 && code < 58) || ((code | 32) >= 97 && (code | 32) < 123) : code < 0x3000 && isLetter(code);
const isLetter = (code: number) => /[\p{L}\p{N}]/u.test(String.fromCharCode(code));

/** A hash of words in their order. It fits what engines store without an object of its own. */
const added = (hash: number, word: number) => Math.imul(hash ^ word, 0x01000193) >>> 2;

function hashOf(words: readonly number[], from: number, to: number): number {
  let hash = 0;
  for (let at = from; at < to; at += 1) hash = added(hash, words[at]!);
  return hash;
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
  /** The key of these words wherever they were said. It is no hash of a run. */
  key: number;
}

const OPENING = '"\'“‘「`';

/** Whether a text stands between quotation marks, and isn't the name of a member in JSON. */
const isInQuotes = (message: string, from: number, to: number) =>
  OPENING.includes(message[from - 1] ?? ' ') && /^[!?.！？。]?\\*["'”’」`](?!\s*:)/.test(message.slice(to, to + 9));

const keyOfQuote = (hash: number) => ~hash;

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
      if (!PROGRAM_NAME.test(message.slice(start, end)))
        quotes.push({ from, to, key: keyOfQuote(hashOf(words, from, to)) });
      break;
    }
  }
  return quotes;
}

/** Gives a quick test for runs and quotes that certainly aren't in the log: conversations have millions of them. */
function filterOf(lines: readonly Line[]): (key: number) => boolean {
  const count = lines.reduce((sum, { words }) => sum + words.words.length, 0);
  const known = new Uint8Array(2 ** Math.max(20, Math.ceil(Math.log2(8 * count + 1))));
  for (const { words, quotes } of lines) {
    for (let at = 0; at + RUN <= words.words.length; at += 1)
      known[hashOf(words.words, at, at + RUN) & (known.length - 1)] = 1;
    // How a quote begins is known as well, so that most words are looked up only once.
    for (const { from, to } of quotes)
      for (let end = from + 1; end <= to; end += 1)
        known[keyOfQuote(hashOf(words.words, from, end)) & (known.length - 1)] = 1;
  }
  return (key) => known[key & (known.length - 1)] === 1;
}

/** A line that was copied from the log, or from a service's reply, and pasted into a conversation. */
const PASTED = /^[^\S\n]*(?:\[[\d:. -]+\] \[|HTTP \d{3}\b|\{\s*"error").*/gm;

/** When each run of words, each quote, and each short part of a sentence was first said. */
function timesOf(said: Iterable<Saying>, mayBeInLog: (run: number) => boolean): Map<number, number> {
  const times = new Map<number, number>();
  for (const { text, time } of said) {
    const { words, parts } = wordsIn(text.replace(PASTED, ''));
    const add = (key: number) => times.set(key, Math.min(time, times.get(key) ?? Infinity));
    for (let at = 0; at + RUN <= words.length; at += 1) {
      const run = hashOf(words, at, at + RUN);
      if (mayBeInLog(run)) add(run);
    }
    for (let from = 0; from < words.length; from += 1) {
      let hash = 0;
      for (let to = from; to < words.length; to += 1) {
        hash = added(hash, words[to]!);
        if (!mayBeInLog(keyOfQuote(hash))) break;
        add(keyOfQuote(hash));
      }
    }
    let from = 0;
    for (const to of parts) {
      if (to > from && to - from < RUN) add(hashOf(words, from, to));
      from = to;
    }
  }
  return times;
}

/** Two letters between which Chinese, Japanese or Korean words may go on. */
const GOES_ON = /^[\u3040-\ud7a3]{2}$/;

/** Whether a text isn't the middle of a longer one: programs use the same short words as people. */
const standsAlone = (message: string, from: number, to: number) =>
  ![from, to].some((border) => GOES_ON.test(message.slice(Math.max(0, border - 1), border + 1)));

function withoutSaid({ entry: { message, ts }, words: { words, places }, quotes }: Line, times: Map<number, number>) {
  const isSaid = new Uint8Array(words.length);
  const isQuotation = (from: number, to: number) => {
    if (to - from === RUN) return true;
    const isWhole = to - from >= LEAST ? standsAlone : isInQuotes;
    return isWhole(message, places[2 * from]!, places[2 * to - 1]!);
  };
  const wasSaid = (key: number) => {
    const time = times.get(key);
    if (time === undefined) return false;
    if (ts >= time - COPYING_MS) return true;
    // What the log had before anybody said it are the words of a program, about which the user has asked.
    times.delete(key);
    return false;
  };
  for (let from = 0; from < words.length; from += 1) {
    let hash = 0;
    for (let to = from + 1; to <= Math.min(from + RUN, words.length); to += 1) {
      hash = added(hash, words[to - 1]!);
      if (wasSaid(hash) && isQuotation(from, to)) isSaid.fill(1, from, to);
    }
  }
  for (const { from, to, key } of quotes) if (wasSaid(key)) isSaid.fill(1, from, to);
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
