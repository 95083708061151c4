/**
 * Finds what a text would carry out of the house: words from the user's files, the output of commands, her memory and old
 * talks. What the user has said in this conversation, and what stands on web pages, anybody may know.
 */
import { fromBase64 } from '../base/base64.ts';
import { uniqueBy } from '../base/unique.ts';
import { isObservation } from '../chat/turn/agent-results.ts';
import { findConversation, state } from '../state/app-state.ts';
import { conversationBotName } from '../state/cards/binding.ts';
import { eachMessage } from '../state/conversation-records.ts';
import type { ChatMessage } from '../state/records.ts';
import { ADDRESS_END, onlyShows, readAddress, siteOf, textsIn } from './look-ups.ts';
import type { OperationResult } from './operation.ts';
import { OstrelOps } from './ops.ts';
import { type AgentRun, requestOf } from './run.ts';

/** So many letters in a row are no coincidence. */
const ROW = 12;
/** Any row contains a whole block of this length, wherever the blocks of a text begin. */
const BLOCK = ROW / 2;

const LETTER = /[\p{L}\p{N}]/u;
const OTHERS = /[^\p{L}\p{N}]+/gu;

/** The text as it was before it was written for an address (also several times), for JSON or for a web page. */
const decoded = (text: string): string =>
  text
    .replace(/%(?:25)+(?=[\da-f]{2})/gi, '%')
    .replace(/(?:%[\da-f]{2})+/gi, (bytes) => {
      try {
        return decodeURIComponent(bytes);
      } catch {
        return bytes;
      }
    })
    .replace(/\\u([\da-f]{4})|&#x([\da-f]{2,5});|&#(\d{2,6});/gi, (_, unit, hex, decimal) =>
      unit ? String.fromCharCode(parseInt(unit, 16)) : String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal)),
    );

const lettersIn = (text: string): string => decoded(text).normalize('NFKC').toLowerCase().replace(OTHERS, '');

/** Returns a function that gives the letters of texts. It keeps those of the last call: most texts come again. */
function keepingLetters() {
  let kept = new Map<string, string>();
  return (texts: readonly string[]): string[] => {
    kept = new Map(texts.map((text) => [text, kept.get(text) ?? lettersIn(text)]));
    return [...kept.values()];
  };
}
const lettersOfPrivate = keepingLetters();
const lettersOfPublic = keepingLetters();

/** Those of the rows that stand in one of the texts. */
function rowsWithin(rows: ReadonlySet<string>, texts: readonly string[]): Set<string> {
  const blocks = new Set<string>();
  for (const row of rows) for (let at = 0; at < BLOCK; at++) blocks.add(row.slice(at, at + BLOCK));
  const found = new Set<string>();
  for (const text of texts)
    for (let block = 0; block < text.length; block += BLOCK) {
      if (!blocks.has(text.slice(block, block + BLOCK))) continue;
      for (let at = Math.max(0, block - BLOCK + 1); at <= block; at++) {
        const row = text.slice(at, at + ROW);
        if (rows.has(row)) found.add(row);
      }
    }
  return found;
}

interface Texts {
  /** What she knows of the user. */
  secret: string[];
  /** What anybody may know. */
  open: string[];
  /** Those of both in which she can't have composed an address. */
  withAddresses: string[];
  memory: string;
}

function textsFor({ conversationId }: AgentRun): Texts {
  const conversation = findConversation(conversationId);
  const messages = conversation?.messages ?? [];
  const results = messages.filter((message) => isObservation(message) && message.foreign !== false);
  const textsOf = (chosen: readonly ChatMessage[]) => chosen.map(({ text }) => text);
  const { diary, plan, promise, preference, motivation, pivotal_memory: pivotal } = state.memoryCore;
  const memory = [
    ...diary.map(({ content }) => content),
    ...plan.map(({ content }) => content),
    ...[promise, preference, motivation, pivotal].flat(),
    state.userProfile.impression,
  ].join('\n');
  const said = textsOf(messages.filter(({ role }) => role === 'user'));
  const open = textsOf(results.filter(({ tellable }) => tellable === 'all'));
  return {
    secret: [...textsOf(results.filter(({ tellable }) => tellable !== 'all')), memory],
    open: [...said, ...open, state.userProfile.name, conversationBotName(conversation)],
    withAddresses: textsOf(results.filter(({ tellable }) => tellable)),
    memory,
  };
}

/** A text with its letters, each with its place. */
function spelled(given: string) {
  const text = decoded(given).normalize('NFC');
  const letters: string[] = [];
  const places: number[] = [];
  let place = 0;
  for (const character of text) {
    for (const letter of character.normalize('NFKC').toLowerCase())
      if (LETTER.test(letter)) {
        // Places count as `slice` does.
        for (const unit of letter.split('')) {
          letters.push(unit);
          places.push(place);
        }
      }
    place += character.length;
  }
  return { text, letters: letters.join(''), places };
}

/** What a text says when it is read in other ways: without the names of a form's values, and from base64 or hex. */
function readings(sent: string): string[] {
  const values = sent.replace(/(^|[?&;#])[^=&;?#/]*=/g, '$1');
  const plain = [...new Set([sent, values])];
  const tokens = plain.flatMap((text) => [/[^\w+/-]+/, /[^\w+-]+/].flatMap((gap) => decoded(text).split(gap)));
  const hidden = [...new Set(tokens)].flatMap((token) => (token.length < ROW ? [] : (textInBase64(token) ?? [])));
  const bytes = sent.replace(/(?:[\da-f]{2}){6,}/gi, (digits) => digits.replace(/../g, '%$&'));
  return [...plain, ...hidden, ...(bytes === sent ? [] : [bytes])];
}

function textInBase64(token: string): string | null {
  const bytes = fromBase64(token.replaceAll('-', '+').replaceAll('_', '/'));
  try {
    return bytes && new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

/**
 * The private words in a text or an address that is to leave, the longest first. An address that others have written says
 * nothing, and she may go on from there.
 */
export function privateWordsIn(run: AgentRun, sent: string): string[] {
  if (sent.length < ROW) return [];
  const texts = textsFor(run);
  const words = wordsFrom(run, texts, sent);
  if (words.length === 0) return [];
  const rest = withoutKnownBeginning(run, texts, sent);
  const left = rest === sent ? words : wordsFrom(run, texts, rest);
  return namesOnlyTopic(left, sent) ? [] : left.map(({ shown }) => shown);
}

interface PrivateWords {
  /** What also stands in a private text. */
  found: string;
  /** The same in whole words, for the user to read. */
  shown: string;
}

function wordsFrom(run: AgentRun, { secret, open }: Texts, sent: string): PrivateWords[] {
  const forms = readings(sent).map(spelled);
  const rowAt = (letters: string, at: number) => letters.slice(at, at + ROW);
  const rows = new Set(
    forms.flatMap(({ letters }) =>
      Array.from({ length: Math.max(0, letters.length - ROW + 1) }, (_, at) => rowAt(letters, at)),
    ),
  );
  const known = rowsWithin(rows, lettersOfPrivate(secret));
  if (known.size === 0) return [];
  for (const row of rowsWithin(known, lettersOfPublic(open))) known.delete(row);
  const request = lettersIn(`${requestOf(run)}\n${run.interjection}`);
  const words = forms.flatMap(({ text, letters, places }) => {
    const found: PrivateWords[] = [];
    for (let at = 0; at + ROW <= letters.length; at++) {
      if (!known.has(rowAt(letters, at))) continue;
      const start = at;
      while (known.has(rowAt(letters, at + 1))) at += 1;
      const end = at + ROW;
      if (isInWordsOf(request, letters.slice(start, end))) continue;
      const [from, to] = [places[start]!, places[end - 1]! + 1];
      found.push({ found: text.slice(from, to), shown: wholeWords(text, from, to) });
    }
    return found;
  });
  return uniqueBy(words, ({ found }) => lettersIn(found)).sort((one, other) => other.found.length - one.found.length);
}

/** A part of a text, with the rest of the words in which it begins and ends. */
function wholeWords(text: string, from: number, to: number): string {
  const isWithinWord = (at: number) => /^[\p{Lu}\p{Ll}\p{N}]{2}$/u.test(text.slice(at - 1, at + 1));
  let [start, end] = [from, to];
  // What is no word mustn't push the private part out of sight.
  while (from - start < LONGEST_WORD && isWithinWord(start)) start -= 1;
  while (end - to < LONGEST_WORD && isWithinWord(end)) end += 1;
  return text.slice(start, end);
}

/** Whether a row is what the user asks for, with its words in another order: so she words a search. */
function isInWordsOf(request: string, row: string): boolean {
  const words = row.match(/[\da-z]+/g) ?? [];
  const pairs = row.split(/[\da-z]+/).flatMap((part) => Array.from(part.slice(1), (next, at) => part[at]! + next));
  const known = pairs.filter((pair) => request.includes(pair));
  return pairs.length > 0 && known.length * 3 >= pairs.length * 2 && words.every((word) => request.includes(word));
}

/** An address without what others, or the user in any talk, have written of it: at least the host, at most all. */
function withoutKnownBeginning({ progress }: AgentRun, { withAddresses, memory }: Texts, address: string): string {
  const host = siteOf(readAddress(address)?.hostname ?? '');
  if (!host) return address;
  const { text, letters, places } = spelled(address.replace(/^\s*(?:\w+:\/\/)?(?:www\.)?/i, ''));
  let length = 0;
  const learnFrom = (given: string) => {
    // As JSON and web pages write it.
    const source = given.replaceAll('\\/', '/').replaceAll('&amp;', '&');
    const lower = source.toLowerCase();
    for (let at = lower.indexOf(host); at >= 0; at = lower.indexOf(host, at + host.length)) {
      // Part of a longer name is another host.
      const before = lower.slice(Math.max(0, at - 5), at);
      if (/[\w-]/.test(lower[at + host.length] ?? '') || /[\w.-]$/.test(before.replace(/www\.$/, ''))) continue;
      const found = source.slice(at).split(ADDRESS_END, 1)[0]!;
      // In a table, the next column may follow.
      const own = [found, found.replace(/\.git$/, ''), found.split(',', 1)[0]!]
        .map(lettersIn)
        .filter((known) => !progress.told.includes(known));
      for (const known of [lettersIn(host), ...(given === memory ? [] : own)])
        if (known.length > length && letters.startsWith(known)) length = known.length;
    }
  };
  // Her memory is in her own words: it tells only which sites there are.
  [memory, ...withAddresses].forEach(learnFrom);
  for (const conversation of state.conversations)
    for (const message of eachMessage(conversation)) if (message.role === 'user') learnFrom(message.text);
  return length === 0 ? address : text.slice(places[length] ?? text.length);
}

/** How many ordinary words name a topic. More of them tell something. */
const TOPIC = 3;
const LONGEST_WORD = 15;

/** Whether the words only name what a page is about, as `child_process` does in a manual's address and in any program. */
function namesOnlyTopic(words: readonly PrivateWords[], address: string): boolean {
  const { pathname = '', hash = '' } = readAddress(address) ?? {};
  const path = decoded(pathname + hash);
  const ordinary = words.flatMap(({ found }) => found.match(/[A-Z]?[a-z]{2,}|[A-Z]{2,}/g) ?? []);
  return (
    words.every(({ found }) => path.includes(found) && /^[!-/:-~]+$/.test(found)) &&
    ordinary.length <= TOPIC &&
    ordinary.every(({ length }) => length <= LONGEST_WORD)
  );
}

/**
 * What she may tell of a step's result without asking: see `ChatMessage.tellable`. Notes in the run what later results
 * may hold of her own words.
 */
export function tellableOf(
  run: AgentRun,
  name: string,
  args: Record<string, unknown>,
  { foreign }: OperationResult,
): ChatMessage['tellable'] {
  const { progress } = run;
  const operation = OstrelOps.resolve(name);
  if (operation?.isPublic?.(args)) {
    // A page shows what was typed or searched there.
    const told = textsIn(args).join('\n');
    if (privateWordsIn(run, told).length > 0) progress.told += lettersIn(told);
    return progress.told ? 'addresses' : 'all';
  }
  progress.hasWritten ||= operation?.risk !== 'safe' && !onlyShows(args.command);
  return foreign && !progress.hasWritten ? 'addresses' : undefined;
}
