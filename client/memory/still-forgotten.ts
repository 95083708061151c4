/**
 * Keeps what the user wants forgotten out of summaries and searches, until they speak of it again or the memory has it
 * again.
 */
import { finderOf, forgottenSince, withoutNamed } from '../../common/forgotten.ts';
import { MEMORY_KINDS, type MemoryCore, type MemoryEntry } from '../../common/memory.ts';
import { timeOfMessage } from '../../common/message-time.ts';
import { searchable } from '../../common/search-terms.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage } from '../state/records.ts';
import { finderOfWords } from './forgetting.ts';
import { SPEAK_OF } from './prompt/about-user.ts';

/**
 * Gives a function that finds what stays forgotten in the notes on a dialogue: what the model has from there, or from the
 * memory as it was `known` then. What the user has spoken of again doesn't.
 */
export function forgottenFinder(
  dialogue: readonly ChatMessage[],
  known: MemoryCore = state.memoryCore,
): (text: string) => string[] {
  const { forgotten = {} } = state.memoryCore;
  const said = forgottenIn(dialogue.map(({ text }) => text).join('\n'));
  const saidAgain = dialogue
    .filter(({ role }) => role === 'user')
    .flatMap((message) => {
      const time = timeOfMessage(message);
      return forgottenIn(withoutMentions(message.text)).filter((word) => time > forgottenSince(word, forgotten));
    });
  // The names of one wish share its time: where one of them is said or known again, they all are.
  const wishesOf = (words: readonly string[]) => new Set(words.map((word) => forgottenSince(word, forgotten)));
  const [mentioned, knownAgain] = [wishesOf(said), wishesOf(saidAgain)];
  return finderUnless((word) => {
    const wish = forgottenSince(word, forgotten);
    return knownAgain.has(wish) || !(mentioned.has(wish) || isRemembered(word, known));
  });
}

const CLAUSES = /(?<=[?？])|[，,。！!；;、…\n]| (?![a-z])/i;
const MERE_MENTION = new RegExp(
  [
    `(?<![我他她爸妈别不没难]|不[要会能])忘|你.{0,12}记得|(?:(?<![特分告])别(?!人)|不).{0,6}${SPEAK_OF}|forget`,
    '是谁|(?:知道|认识).{0,20}(?:[?？吗]|没$)',
  ].join('|'),
  'i',
);

/** A message without clauses that tell nothing of whom they name, such as 你还记得陆明吗 and 别再提陆明. */
const withoutMentions = (message: string): string =>
  message
    .split(CLAUSES)
    .filter((clause) => !MERE_MENTION.test(clause))
    .join('，');

/** Gives a function that tells whether a text names what stays forgotten, and the user's own `question` doesn't. */
export function forgottenBeside(question = ''): (text: string) => boolean {
  const asked = forgottenIn(question);
  const find = finderUnless((word) => asked.includes(word));
  return (text) => find(text).length > 0;
}

/** Gives a function that finds the forgotten words in a text, but those that `mayStand` and what the memory has again. */
function finderUnless(mayStand: (word: string) => boolean): (text: string) => string[] {
  const find = finderOf(state.memoryCore.forgotten ?? {});
  const stays = new Map<string, boolean>();
  return (text) =>
    find(text).filter((word) => {
      if (!stays.has(word)) stays.set(word, !mayStand(word) && !isRemembered(word));
      return stays.get(word);
    });
}

/** All words that were to be forgotten in what somebody has said. 我妈 is 妈妈, too. */
const forgottenIn = (said: string): string[] =>
  finderOf(state.memoryCore.forgotten ?? {})(`${said}\n${searchable(said)}`);

function isRemembered(word: string, core: MemoryCore = state.memoryCore): boolean {
  const find = finderOfWords([word]);
  const names = (text: string) => find(text).length > 0;
  return MEMORY_KINDS.some((kind) => core[kind].some((entry: MemoryEntry) => withoutNamed(entry, names) !== entry));
}
