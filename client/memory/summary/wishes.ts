/** What a conversation says of forgetting: the user's wishes in it, and what isn't noted down since an earlier one. */
import { forgottenSince, withoutNamed } from '../../../common/forgotten.ts';
import { MEMORY_KINDS } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { timeOfMessage } from '../../state/message-time.ts';
import type { ChatMessage } from '../../state/records.ts';
import { canBeForgotten, forget, forgottenFinder } from '../forgetting.ts';
import type { Summary, Wish } from './answer.ts';

/** Characters of which a wish has one. Some models also list what is merely no longer so. */
const OF_FORGETTING = /[忘提记说讲聊删抹]|forget/i;

/** "你忘了吧？" asks whether she has forgotten. */
const ASKS = /忘了?[吧吗没]?[?？]/;

const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();

/**
 * Forgets what the user has asked for in these messages, unless that has been done. What is deleted is gone for good, so
 * the model has to quote the wish. Returns whether the memory had anything of it.
 */
export async function fulfilWishes(
  wishes: readonly Wish[],
  messages: readonly ChatMessage[],
  persona: string,
): Promise<boolean> {
  const said = messages
    .filter(({ role, text }) => role === 'user' && !ASKS.test(text))
    .map(({ text }) => lettersOf(text));
  const isSaid = (wish: string) => OF_FORGETTING.test(wish) && said.some((text) => text.includes(lettersOf(wish)));
  // Whoever speaks of it again after the wish has it known again, which only the model can tell.
  const time = Math.min(Date.now(), Math.max(...messages.map(timeOfMessage)) || Infinity);
  const isNew = (word: string) => forgottenSince(word, state.memoryCore.forgotten ?? {}) < time;
  const words = wishes
    .filter(({ wish }) => isSaid(wish))
    .flatMap((wish) => wish.words)
    .filter((word) => canBeForgotten(word, persona) && isNew(word));
  if (words.length === 0) return false;
  const counts = await forget(words, time);
  return [...counts.values()].some((count) => count > 0);
}

/** What a model has made of these messages, without what stays forgotten. */
export function withoutForgotten(summary: Summary, messages: readonly ChatMessage[]): Summary {
  const find = forgottenFinder(messages);
  const names = (text: string) => find(text).length > 0;
  const lists = MEMORY_KINDS.flatMap((kind) => {
    const rows: readonly Parameters<typeof withoutNamed>[0][] | undefined = summary[kind];
    return rows ? [[kind, rows.flatMap((row) => withoutNamed(row, names) ?? [])]] : [];
  });
  return { ...summary, ...Object.fromEntries(lists) };
}
