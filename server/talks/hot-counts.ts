/** Counts the messages that are in the hot tier of the memory. */
import { hotTier, messageTokens } from '../../common/memory-tiers.ts';
import type { Values } from '../store/values.ts';
import { conversationIds, saidIn } from './said.ts';

/** The number of messages of each conversation that have room, by its id. Ends early once nobody waits for it. */
export async function countHot(values: Values, capacity: number, gone: AbortSignal): Promise<Record<string, number>> {
  const counts: Record<string, number> = {};
  for await (const id of conversationIds(values)) {
    if (gone.aborted) break;
    counts[id] = await countIn(values, id, capacity);
  }
  return counts;
}

async function countIn(values: Values, conversationId: string, capacity: number): Promise<number> {
  const isHot = hotTier(capacity);
  let count = 0;
  for await (const message of saidIn(values, conversationId)) {
    const tokens = messageTokens(message);
    if (tokens === 0) continue;
    if (!isHot(tokens)) break;
    count++;
  }
  return count;
}
