/** Forgets whom or what the user wants forgotten. `still-forgotten.ts` keeps it from coming back. */
import { forgottenAt, hasWord, joinForgotten, type Memory, textWithout, withoutNamed } from '../../common/forgotten.ts';
import { MEMORY_KINDS, type MemoryEntry, type MemoryKind } from '../../common/memory.ts';
import { termsOf } from '../../common/search-terms.ts';
import { serverTime } from '../platform/server/clock.ts';
import { state } from '../state/app-state.ts';
import { getUserProfileName, saveUserProfile } from '../state/profile.ts';
import { readMemoryFirst, saveMemoryCore } from './core.ts';
import { timeNamedIn } from './day-hint.ts';
import { isVital, rememberedUserName } from './prompt/about-user.ts';

/** Words that stand in memories of all kinds, and mean no single person or matter. */
const COMMON: ReadonlySet<string> = new Set(
  (
    '聊天 对话 记忆 回忆 日记 计划 约定 偏好 名字 爱好 习惯 目标 工作 上班 生活 学习 学校 公司 家人 家里 朋友 同事 身体 健康 ' +
    '过敏 心情 生日 周末 这件事 那件事 这个人 那个人 ai'
  ).split(' '),
);

/** One person or matter hardly has more names. */
const MAX_WORDS = 6;
const MAX_LENGTH = 30;

/** The words that mean one person or matter; none if they are too many for one. With any other, half the memory would go. */
export function forgettable(words: readonly string[], persona: string): string[] {
  const names = [getUserProfileName(), rememberedUserName(), persona].map((name) => name.toLowerCase());
  const isOne = (word: string) => {
    const small = word.toLowerCase();
    return (
      word.replace(/[^\p{L}\p{N}]/gu, '').length > 1 &&
      word.length <= MAX_LENGTH &&
      !word.startsWith('用户') &&
      !COMMON.has(small) &&
      !names.some((name) => name.includes(small)) &&
      !isDate(word) &&
      termsOf(word).length > 0
    );
  };
  const different = [...new Set(words.map((word) => word.replace(/(?:的事情?|的一切|这个人|那个人|的)$/, '')))];
  return different.length > MAX_WORDS ? [] : different.filter(isOne);
}

const isDate = (word: string) => /^[\d年月日号点:./-]+$/.test(word) || timeNamedIn(word)?.words === word;

/** How many memories of each kind named the forgotten. */
export type Forgetting = ReadonlyMap<MemoryKind, number>;

/**
 * Deletes what names any of these words, from the memory and from the persona's impression of the user. What is said of
 * them before `time` won't be noted down any more.
 */
export async function forget(words: readonly string[], time = serverTime()): Promise<Forgetting> {
  await readMemoryFirst();
  const find = finderOfWords(words);
  const core = { ...state.memoryCore };
  const counts = new Map<MemoryKind, number>();
  for (const kind of MEMORY_KINDS) {
    const before: readonly MemoryEntry[] = core[kind];
    const after = before.map((entry) => withoutForgotten(entry, find));
    counts.set(kind, after.filter((entry, at) => entry !== before[at]).length);
    Object.assign(core, { [kind]: after.filter((entry) => entry !== null) });
  }
  core.forgotten = joinForgotten(core.forgotten, forgottenAt(words, time));
  state.memoryCore = core;
  void saveMemoryCore();
  forgetInImpression((text) => find(text).length > 0);
  return counts;
}

function forgetInImpression(names: (text: string) => boolean) {
  const { impression } = state.userProfile;
  if (!names(impression)) return;
  state.userProfile.impression = textWithout(impression, names);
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
  if (isVital(left)) return left;
  const words = find(first);
  return isVital(first) && !words.some(isVital) ? words.reduce(withoutName, first) : '';
}

function withoutName(text: string, name: string): string {
  const at = text.toLowerCase().indexOf(name);
  return at < 0 ? text : `${text.slice(0, at)}某人${withoutName(text.slice(at + name.length), name)}`;
}
