/**
 * Finds what a text would carry out of the house: words from the user's files, the output of commands, her memory and old
 * talks. What the user has said in this conversation, and what stands on web pages, anybody may know.
 */
import { isObservation } from '../../common/agent-results.ts';
import { addressesWith } from '../../common/given-addresses.ts';
import { memoryContents } from '../../common/memory.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { GivenAddresses } from '../../common/protocol/talks.ts';
import { uniqueBy } from '../base/unique.ts';
import { askServer } from '../platform/server/ask.ts';
import { findConversation, state } from '../state/app-state.ts';
import { conversationBotName } from '../state/cards/binding.ts';
import { eachMessage, requireHistory } from '../state/conversation-records.ts';
import type { ChatMessage } from '../state/records.ts';
import { readAddress, siteOf } from './addresses.ts';
import { decoded, keepingLetters, lettersIn, readings, ROW, rowsWithin, spelled } from './letters.ts';
import { materialIn } from './results.ts';
import { type AgentRun, wishesOf } from './run.ts';

const lettersOfPrivate = keepingLetters();
const lettersOfPublic = keepingLetters();

/** The end of the line that names a file, before what the file says. Both side by side would make up words of their own. */
const FILE_HEAD = /(?<=^文件内容（.*）：)\n/m;

interface Texts {
  /** What the user has said in this conversation. */
  said: string[];
  /** What she knows of the user. */
  secret: string[];
  /** What anybody may know. */
  open: string[];
  /** Those of both in which she can't have composed an address. */
  withAddresses: string[];
  memory: string;
}

async function textsFor({ conversationId }: AgentRun): Promise<Texts> {
  const conversation = findConversation(conversationId);
  // She may have carried a secret on in her own words since she read it, so even the oldest result counts.
  const messages = conversation ? await requireHistory(conversation) : [];
  const results = messages.filter((message) => isObservation(message) && message.foreign !== false);
  const textsOf = (chosen: readonly ChatMessage[]) => chosen.map(({ text }) => text);
  const memory = [...memoryContents(state.memoryCore), state.userProfile.impression].join('\n');
  const said = textsOf(messages.filter(({ role }) => role === 'user'));
  const open = textsOf(results.filter(({ tellable }) => tellable === 'all'));
  const secret = textsOf(results.filter(({ tellable }) => tellable !== 'all' && tellable !== 'rest'));
  return {
    said,
    secret: [...secret.flatMap((text) => text.split(FILE_HEAD)), memory],
    open: [...said, ...open, state.userProfile.name, conversationBotName(conversation)],
    // She may have named the file, or a folder above it.
    withAddresses: textsOf(results.filter(({ tellable }) => tellable)).map((text) =>
      materialIn(text).split(FILE_HEAD).at(-1)!,
    ),
    memory,
  };
}

/**
 * The private words in a text or an address that is to leave, the longest first. An address that others have written says
 * nothing, and she may go on from there. Rejects if the server doesn't give the whole conversation.
 */
export async function privateWordsIn(run: AgentRun, sent: string): Promise<string[]> {
  if (sent.length < ROW) return [];
  const texts = await textsFor(run);
  const words = wordsFrom(run, texts, sent);
  if (words.length === 0) return [];
  const rest = await withoutKnownBeginning(run, texts, sent);
  const left = rest === sent ? words : wordsFrom(run, texts, rest);
  return namesOnlyTopic(left, sent) ? [] : left.map(({ shown }) => shown);
}

/** Ordinary words are no longer. */
const LONGEST_WORD = 15;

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
  const request = lettersIn(wishesOf(run));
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

/** How many letters two texts have in common from the beginning. */
function sharedLength(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length += 1;
  return length;
}

/** An address without what others, or the user in any talk, have written of it: at least the host, at most all. */
async function withoutKnownBeginning(
  { progress }: AgentRun,
  { said, withAddresses, memory }: Texts,
  address: string,
): Promise<string> {
  const host = siteOf(readAddress(address)?.hostname ?? '');
  if (!host) return address;
  const { text, letters, places } = spelled(address.replace(/^\s*(?:\w+:\/\/)?(?:www\.)?/i, ''));
  const site = lettersIn(host);
  if (!letters.startsWith(site)) return address;
  // Pages may repeat an address that she has told them.
  const isTold = progress.told.includes(letters.slice(0, site.length + ROW));
  const known = [
    ...[...said, ...(isTold ? [] : withAddresses)].flatMap((given) => addressesWith(host, given)),
    // Her memory is in her own words: it tells only which sites there are.
    ...addressesWith(host, memory).map(() => host),
    ...(await addressesFromUser(host)),
  ];
  // She may also go up from a page, as from an issue to the list of all.
  const length = known.reduce((most, each) => Math.max(most, sharedLength(lettersIn(each), letters)), 0);
  return length === 0 ? address : text.slice(places[length] ?? text.length);
}

/** The addresses with this host that the user has written in any talk. Without the server, in those on this page. */
async function addressesFromUser(host: string): Promise<string[]> {
  const route = `${ROUTES.talkAddresses}?${new URLSearchParams({ host })}`;
  const answer = await askServer<GivenAddresses>(route).catch(() => null);
  if (answer?.ok) return answer.addresses;
  const messages = state.conversations.flatMap((conversation) => [...eachMessage(conversation)]);
  return messages.flatMap(({ role, text }) => (role === 'user' ? addressesWith(host, text) : []));
}

/** How many ordinary words name a topic. More of them tell something. */
const TOPIC = 3;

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
