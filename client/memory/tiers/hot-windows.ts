/** The hot tier: of each conversation the last messages, word for word, as many as have room. */
import { inSlices } from '../../base/in-slices.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import type { MemoryTierSlice } from './memory-tiers.ts';
import { tierTokens } from './tokens.ts';

export interface HotItem {
  message: ChatMessage;
  tokens: number;
}

/**
 * Gives the hot tier of one conversation after another, oldest messages first, in tasks so short that the page reacts
 * in between.
 */
export async function* hotWindows(
  conversations: readonly Conversation[],
  capacity: number,
): AsyncGenerator<MemoryTierSlice<HotItem>, void, undefined> {
  for await (const conversation of inSlices(conversations)) {
    // A copy of the history, because earlier messages may be put in front meanwhile.
    const messages = [...(await loadHistory(conversation))];
    const items: HotItem[] = [];
    let tokens = 0;
    for await (const message of inSlices(messages.reverse())) {
      const item = { message, tokens: tokensOf(message) };
      if (item.tokens === 0) continue;
      // The newest message always belongs to the hot tier, however long it is.
      if (items.length > 0 && tokens + item.tokens > capacity) break;
      items.push(item);
      tokens += item.tokens;
    }
    yield { items: items.reverse(), tokens };
  }
}

/** The size of each message's text: counting thousands of long ones takes a while, and few ever change. */
const counted = new WeakMap<ChatMessage, { text: string; tokens: number }>();

/** The size of a message; 0 if the user has never seen it. */
function tokensOf(message: ChatMessage): number {
  const { role, hidden, text } = message;
  // Older versions called the persona by the providers' word.
  if (hidden || !['user', 'ai', 'assistant'].includes(role)) return 0;
  const known = counted.get(message);
  if (known?.text === text) return known.tokens;
  const tokens = tierTokens(text);
  counted.set(message, { text, tokens });
  return tokens;
}
