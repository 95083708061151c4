import type { SummaryClaim, SummaryClaimed } from '../../../common/protocol/memory.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { pause } from '../../base/pause.ts';
import { askServer } from '../../platform/server/ask.ts';
import { Store } from '../../platform/store/index.ts';
import { state } from '../../state/app-state.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { numberFor } from '../../state/settings/normalize.ts';
import { memory } from '../services.ts';

/** The pause before a summary, so that the reply comes first. */
const DELAY_MS = 800;
/**
 * How often a summary is tried. It is repeated after the next reply, but a model that never manages it costs money each
 * time.
 */
const ATTEMPTS = 3;

interface Count {
  /** The round after which rounds count for the next summary. */
  from: number;
  /** How often this page has tried since that one was due. */
  attempts: number;
}

/** By conversation, as far as this page has followed it. */
const counts = new Map<string, Count>();

/** Requests a summary of the conversation after every few messages of the user, whichever devices they come from. */
export async function summariseWhenDue(conversation: Conversation) {
  const { autoMemory, memoryEvery } = state.settings;
  if (!autoMemory) return;
  const { id } = conversation;
  try {
    // Soon after a start the page may know only the end of the conversation.
    const said = (await loadHistory(conversation)).filter(({ role }) => role === 'user');
    const rounds = said.length;
    const every = numberFor('memoryEvery', memoryEvery);
    const { from, attempts } = countOf(conversation, said, every);
    counts.set(id, { from, attempts });
    if (rounds - from < every) return;

    console.log(`[记忆] 自动整理触发（第 ${rounds} 轮）`);
    await pause(DELAY_MS);
    if (await isTaken(conversation)) return;
    const mayTryAgain = attempts + 1 < ATTEMPTS;
    const nextFrom = rounds - ((rounds - from) % every);
    counts.set(id, mayTryAgain ? { from, attempts: attempts + 1 } : { from: nextFrom, attempts: 0 });
    const result = await memory.current?.requestMemorySummary(id);
    if (result?.ok) counts.delete(id);
  } catch (error) {
    console.warn('[记忆] 自动整理失败:', error);
  }
}

function countOf({ id, summarisedTo }: Conversation, said: readonly ChatMessage[], every: number): Count {
  const summarised = summarisedTo ? said.findLastIndex((message) => message.id === summarisedTo) + 1 : 0;
  const before = said.length - 1;
  const known = counts.get(id);
  // Messages may have been deleted since.
  if (known && known.from >= summarised && known.from <= before) return known;
  // Older versions didn't note how far they had come. They summarised after every so many rounds.
  return { from: summarised || before - (before % every), attempts: 0 };
}

/** How long the server may take to answer. Without an answer, no other page can save a summary either. */
const CLAIM_TIMEOUT_MS = 10_000;

/** Whether another device, on which the user has gone on writing, is at this summary already: each costs money. */
async function isTaken({ id, summarisedTo = '' }: Conversation): Promise<boolean> {
  const claim = { page: Store.clientId(), conversationId: id, summarisedTo } satisfies SummaryClaim;
  const signal = AbortSignal.timeout(CLAIM_TIMEOUT_MS);
  const answer = await askServer<SummaryClaimed>(ROUTES.claimSummary, { json: claim, signal }).catch(() => null);
  return answer?.isTaken === true;
}
