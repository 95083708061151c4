/** The hot tier: of each conversation the last messages, word for word, as many as have room. */
import { hotTier, messageTokens } from '../../../common/memory-tiers.ts';
import type { HotCounts } from '../../../common/protocol/talks.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { inSlices } from '../../base/in-slices.ts';
import { askServer } from '../../platform/server/ask.ts';
import { hasEarlier, historyEnd, loadHistoryUntil } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import type { MemoryTierSlice } from './memory-tiers.ts';

export interface HotItem {
  message: ChatMessage;
  tokens: number;
}

/** The hot tier of a conversation, oldest messages first. Loads no more messages than have room. */
export async function hotWindow(conversation: Conversation, capacity: number): Promise<MemoryTierSlice<HotItem>> {
  const isFull = (messages: readonly ChatMessage[]) => windowOf(messages, capacity).isFull;
  return windowOf(await loadHistoryUntil(conversation, isFull), capacity);
}

function windowOf(messages: readonly ChatMessage[], capacity: number) {
  const isHot = hotTier(capacity);
  const items: HotItem[] = [];
  let isFull = false;
  for (let at = messages.length - 1; at >= 0 && !isFull; at--) {
    const message = messages[at]!;
    const tokens = messageTokens(message);
    if (tokens === 0) continue;
    if (isHot(tokens)) items.push({ message, tokens });
    else isFull = true;
  }
  return { items: items.reverse(), tokens: items.reduce((sum, { tokens }) => sum + tokens, 0), isFull };
}

/**
 * The number of messages in the hot tier of each conversation, by its id. The server counts what this page doesn't have;
 * null when it doesn't answer.
 */
export async function countHot(
  conversations: readonly Conversation[],
  capacity: number,
): Promise<Readonly<Record<string, number>> | null> {
  if (conversations.some(hasEarlier)) {
    const reply = await askServer<HotCounts>(`${ROUTES.hotCounts}?tokens=${capacity}`).catch(() => null);
    return reply?.counts ?? null;
  }
  const counts: Record<string, number> = {};
  for await (const conversation of inSlices(conversations))
    counts[conversation.id] = windowOf(historyEnd(conversation, Infinity), capacity).items.length;
  return counts;
}
