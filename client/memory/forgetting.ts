/** Forgets whom or what the user wants forgotten, and keeps it from being noted down again. */
import {
  finderOf,
  forgottenAt,
  forgottenSince,
  hasWord,
  joinForgotten,
  textWithout,
  withoutNamed,
} from '../../common/forgotten.ts';
import { MEMORY_KINDS, type MemoryEntry, type MemoryKind } from '../../common/memory.ts';
import { isTelling } from '../../common/search-terms.ts';
import { state } from '../state/app-state.ts';
import { getUserProfileName, saveUserProfile } from '../state/profile.ts';
import type { ChatMessage } from '../state/records.ts';
import { timeOfMessage } from '../state/message-time.ts';
import { readMemoryFirst, saveMemoryCore } from './core.ts';
import { rememberedUserName } from './prompt/about-user.ts';

/** Words that stand in memories of all kinds, beside those of any talk. */
const COMMON: ReadonlySet<string> = new Set('用户 聊天 对话 记忆 回忆 日记 计划 约定 偏好 名字'.split(' '));

/** Whether a word means one person or matter. With any other, half the memory would go. */
export function canBeForgotten(word: string, persona: string): boolean {
  const isName = [getUserProfileName(), rememberedUserName(), persona].some((name) =>
    name.toLowerCase().includes(word.toLowerCase()),
  );
  return word.length > 1 && isTelling(word.toLowerCase()) && !COMMON.has(word) && !isName;
}

/** How many memories of each kind named the forgotten. */
export type Forgetting = ReadonlyMap<MemoryKind, number>;

/**
 * Deletes what names any of these words, from the memory and from the persona's impression of the user. What is said of
 * them before `time` won't be noted down any more.
 */
export async function forget(words: readonly string[], time = Date.now()): Promise<Forgetting> {
  await readMemoryFirst();
  const names = naming(words);
  const core = { ...state.memoryCore };
  const counts = new Map<MemoryKind, number>();
  for (const kind of MEMORY_KINDS) {
    const before: readonly MemoryEntry[] = core[kind];
    const after = before.map((entry) => withoutNamed(entry, names));
    counts.set(kind, after.filter((entry, at) => entry !== before[at]).length);
    Object.assign(core, { [kind]: after.filter((entry) => entry !== null) });
  }
  core.forgotten = joinForgotten(core.forgotten, forgottenAt(words, time));
  state.memoryCore = core;
  void saveMemoryCore();
  forgetInImpression(names);
  return counts;
}

function forgetInImpression(names: (text: string) => boolean) {
  const { impression } = state.userProfile;
  if (!names(impression)) return;
  state.userProfile.impression = textWithout(impression, names);
  saveUserProfile();
}

function naming(words: readonly string[]): (text: string) => boolean {
  const small = words.map((word) => word.toLowerCase());
  return (text) => small.some((word) => hasWord(text.toLowerCase(), word));
}

/**
 * Gives a function that finds what stays forgotten in a text. Of some of it, the user may have spoken again in these
 * messages, or elsewhere, so that the memory has it: that is known again.
 */
export function forgottenFinder(messages: readonly ChatMessage[]): (text: string) => string[] {
  const { forgotten = {} } = state.memoryCore;
  const find = finderOf(forgotten);
  const known = new Map<string, boolean>();
  for (const message of messages.filter(({ role }) => role === 'user'))
    for (const word of find(message.text))
      if (timeOfMessage(message) > forgottenSince(word, forgotten)) known.set(word, true);
  const isKnown = (word: string) => {
    if (!known.has(word)) known.set(word, isRemembered(word));
    return known.get(word);
  };
  return (text) => find(text).filter((word) => !isKnown(word));
}

function isRemembered(word: string): boolean {
  const names = naming([word]);
  return MEMORY_KINDS.some((kind) =>
    state.memoryCore[kind].some((entry: MemoryEntry) => withoutNamed(entry, names) !== entry),
  );
}
