/** Forgets whom or what the user wants forgotten. `still-forgotten.ts` keeps it from coming back. */
import { forgottenAt, hasWord, joinForgotten, type Memory, textWithout, withoutNamed } from '../../common/forgotten.ts';
import { MEMORY_KINDS, type MemoryEntry } from '../../common/memory.ts';
import { termsOf } from '../../common/search-terms.ts';
import { serverTime } from '../platform/server/clock.ts';
import { state } from '../state/app-state.ts';
import { getUserProfileName, saveUserProfile } from '../state/profile.ts';
import { readMemoryFirst, saveMemoryCore } from './core.ts';
import { timeNamedIn } from './day-hint.ts';
import { isAboutUser, rememberedUserName } from './prompt/about-user.ts';

/** Words that stand in memories of all kinds, and mean no single person or matter. */
const COMMON: ReadonlySet<string> = new Set(
  (
    '聊天 对话 记忆 回忆 日记 计划 约定 偏好 名字 爱好 习惯 目标 工作 上班 生活 学习 学校 公司 家人 家里 朋友 同事 身体 健康 ' +
    '过敏 心情 生日 周末 这件事 那件事 这个人 那个人 ai'
  ).split(' '),
);

/** The words that mean one person or matter. With any other, hardly anything would be noted down any more. */
export function forgettable(words: readonly string[], persona: string): string[] {
  const names = [getUserProfileName(), rememberedUserName(), persona].map((name) => name.toLowerCase());
  const isOne = (word: string) => {
    const small = word.toLowerCase();
    return (
      word.replace(/[^\p{L}\p{N}]/gu, '').length > 1 &&
      !word.startsWith('用户') &&
      !COMMON.has(small) &&
      !names.some((name) => name.includes(small)) &&
      !isDate(word) &&
      termsOf(word).length > 0
    );
  };
  return [...new Set(words.map((word) => word.replace(/(?:的事情?|的一切|这个人|那个人|的)$/, '')))].filter(isOne);
}

const isDate = (word: string) => /^[\d年月日号点:./-]+$/.test(word) || timeNamedIn(word)?.words === word;

/** What loses something, each with what is left of it: memories, and the persona's impression of the user. */
type Losses = ReadonlyMap<MemoryEntry, MemoryEntry | null>;

/** What would go with these words. */
export async function lossesWith(words: readonly string[]): Promise<Losses> {
  await readMemoryFirst();
  const find = finderOfWords(words);
  const { impression } = state.userProfile;
  const entries = MEMORY_KINDS.flatMap((kind): MemoryEntry[] => state.memoryCore[kind]);
  const left = new Map(entries.map((entry) => [entry, withoutForgotten(entry, find)]));
  left.set(
    impression,
    textWithout(impression, (text) => find(text).length > 0),
  );
  return new Map([...left].filter(([entry, rest]) => rest !== entry));
}

/** Deletes all that goes with these words. What has been said of them so far won't be noted down any more. */
export async function forget(words: readonly string[]) {
  const losses = await lossesWith(words);
  const core = { ...state.memoryCore };
  const leftOf = (entry: MemoryEntry) => (losses.has(entry) ? losses.get(entry) : entry) ?? [];
  for (const kind of MEMORY_KINDS) {
    const entries: readonly MemoryEntry[] = core[kind];
    Object.assign(core, { [kind]: entries.flatMap((entry) => leftOf(entry)) });
  }
  core.forgotten = joinForgotten(core.forgotten, forgottenAt(words, serverTime()));
  state.memoryCore = core;
  void saveMemoryCore();
  const impression = losses.get(state.userProfile.impression);
  if (typeof impression !== 'string') return;
  state.userProfile.impression = impression;
  saveUserProfile();
}

/** Gives a function that finds the words in a text, in small letters. */
export function finderOfWords(words: readonly string[]): Find {
  const small = words.map((word) => word.toLowerCase());
  return (text) => small.filter((word) => hasWord(text.toLowerCase(), word));
}

/**
 * A memory without what `find` finds; null when nothing is left. Of what the user has told of themselves, the other clauses
 * stay, and what harms them stays without the name. Other copies of the memory lose the whole entry, and get from here
 * what stays.
 */
export function withoutForgotten<Entry extends Memory>(entry: Entry, find: Find): Entry | null {
  const memory: Memory = entry;
  const names = (text: string) => find(text).length > 0;
  const left = withoutNamed(entry, names);
  if (left !== null || (typeof memory !== 'string' && 'essences' in memory)) return left;
  const isText = typeof memory === 'string';
  if (!isText && names(memory.date)) return null;
  const content = restOfFact(isText ? memory : memory.content, find);
  return content ? ((isText ? content : { ...memory, content }) as Memory as Entry) : null;
}

type Find = (text: string) => readonly string[];

function restOfFact(fact: string, find: Find): string {
  const [first = '', ...rest] = fact.split(/(?=[，,；;。（(])/);
  // "用户的前男友…" is about somebody else, and goes whole.
  if (first.startsWith('用户的')) return '';
  // Behind a clause that goes, 他 is whoever it named.
  const others = rest.filter((clause) => find(clause).length === 0 && !/(?<!其)[他她]/.test(clause)).join('');
  if (find(first).length === 0) return first + others;
  // What follows "小满在上学" is about her.
  if (!first.startsWith('用户')) return '';
  // What follows a clause about both of them may be about either.
  const left = others && `用户${others.slice(1)}`;
  if (isAboutUser(left)) return left;
  const words = find(first);
  return isAboutUser(first) && !words.some(isAboutUser) ? words.reduce(withoutName, first) : '';
}

function withoutName(text: string, name: string): string {
  const at = text.toLowerCase().indexOf(name);
  return at < 0 ? text : `${text.slice(0, at)}某人${withoutName(text.slice(at + name.length), name)}`;
}
