/** What a conversation says of forgetting: the user's wishes in it, and what isn't noted down since an earlier one. */
import { forgottenAt, forgottenSince, type Memory, stillWished } from '../../../common/forgotten.ts';
import { MEMORY_KINDS, type MemoryCore } from '../../../common/memory.ts';
import { timeOfMessage } from '../../../common/message-time.ts';
import { serverTime } from '../../platform/server/clock.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { forget, forgettable, withoutForgotten } from '../forgetting.ts';
import { forgottenFinder } from '../still-forgotten.ts';
import { asksToForget, wishesAmong } from '../wish-to-forget.ts';
import type { Summary, Wish } from './answer.ts';

const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();

/**
 * Forgets what the user has asked for in these messages, unless that has been done or they are known again since. The
 * model has to quote the wish. Returns whether the memory had anything of it.
 */
export async function fulfilWishes(
  wishes: readonly Wish[],
  messages: readonly ChatMessage[],
  persona: string,
): Promise<boolean> {
  const { diary, forgotten = {} } = state.memoryCore;
  // Whoever speaks of it again after the wish has it known again, which only the model can tell.
  const time = Math.min(serverTime(), Math.max(...messages.map(timeOfMessage)) || Infinity);
  const words = wishes.flatMap((wish) => {
    const quote = lettersOf(wish.wish);
    const message =
      asksToForget(wish.wish, wish.words) &&
      wishesAmong(messages, wish.words).findLast(({ text }) => lettersOf(text).includes(quote));
    if (!message) return [];
    const saidAt = Math.min(time, timeOfMessage(message) || Infinity);
    return forgettable(wish.words, persona).filter((word) => {
      const small = word.toLowerCase();
      return (
        forgottenSince(small, forgotten) < saidAt &&
        forgottenSince(small, stillWished(forgottenAt([word], time), diary))
      );
    });
  });
  if (words.length === 0) return false;
  const counts = await forget(words, time);
  return [...counts.values()].some((count) => count > 0);
}

/** What a model has made of these messages, without what stays forgotten. `known` is the memory that it has read. */
export function withoutForgottenIn(summary: Summary, messages: readonly ChatMessage[], known: MemoryCore): Summary {
  const find = forgottenFinder(messages, known);
  const lists = MEMORY_KINDS.flatMap((kind) => {
    const rows: readonly Memory[] | undefined = summary[kind];
    return rows ? [[kind, rows.flatMap((row) => withoutForgotten(row, find) ?? [])]] : [];
  });
  return { ...summary, ...Object.fromEntries(lists) };
}
