import type { SummaryClaim, SummaryClaimed } from '../../../common/protocol/memory.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { pause } from '../../base/pause.ts';
import { askServer } from '../../platform/server/ask.ts';
import { Store } from '../../platform/store/index.ts';
import { state } from '../../state/app-state.ts';
import { loadHistoryUntil } from '../../state/conversation-records.ts';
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

/**
 * The most rounds that are looked through for the last one that was summarised. Older versions didn't note it, and nobody
 * needs all of a long conversation to know that its summary is due.
 */
const SEARCHED = 100;

interface Count {
  /** The user's message after which rounds count for the next summary; empty if all do. */
  after: string;
  /** How often this page has tried since that one was due. */
  attempts: number;
}

/** By conversation, as far as this page has followed it. */
const counts = new Map<string, Count>();

const roundsIn = (messages: readonly ChatMessage[]) => messages.filter(({ role }) => role === 'user');

/** Requests a summary of the conversation after every few messages of the user, whichever devices they come from. */
export async function summariseWhenDue(conversation: Conversation) {
  const { autoMemory, memoryEvery } = state.settings;
  if (!autoMemory) return;
  const { id, summarisedTo } = conversation;
  try {
    const isEnough = (messages: readonly ChatMessage[]) =>
      messages.some((message) => message.id === summarisedTo) || roundsIn(messages).length > SEARCHED;
    const said = roundsIn(await loadHistoryUntil(conversation, isEnough));
    const every = numberFor('memoryEvery', memoryEvery);
    const { from, attempts } = countOf(conversation, said, every);
    const note = (place: number, tried: number) =>
      counts.set(id, { after: said[place - 1]?.id ?? '', attempts: tried });
    note(from, attempts);
    const rounds = said.length - from;
    if (rounds < every) return;

    console.log(`[记忆] 自动整理触发（第 ${rounds} 轮）`);
    await pause(DELAY_MS);
    if (await isTaken(conversation)) return;
    if (attempts + 1 < ATTEMPTS) note(from, attempts + 1);
    else note(said.length - (rounds % every), 0);
    const result = await memory.current?.requestMemorySummary(id);
    if (result?.ok) counts.delete(id);
  } catch (error) {
    console.warn('[记忆] 自动整理失败:', error);
  }
}

/** The number of rounds in `said` that don't count for the next summary, and how often that was tried. */
function countOf({ id, summarisedTo }: Conversation, said: readonly ChatMessage[], every: number) {
  const placeOf = (messageId = '') => said.findLastIndex((message) => message.id === messageId) + 1;
  const summarised = placeOf(summarisedTo);
  const before = said.length - 1;
  const known = counts.get(id);
  const from = placeOf(known?.after);
  // Messages may have been deleted since.
  const isThere = known && (from > 0 || !known.after);
  if (isThere && from >= summarised && from <= before) return { from, attempts: known.attempts };
  // Older versions summarised after every so many rounds.
  const lastDue = before < SEARCHED ? before - (before % every) : 0;
  return { from: summarised || lastDue, attempts: 0 };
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
