import { pause } from '../../base/pause.ts';
import { state } from '../../state/app-state.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import { DEFAULT_SETTINGS } from '../../state/settings/defaults.ts';
import { memory } from '../services.ts';

const LEAST_ROUNDS = 3;
/** The pause before a summary, so that the reply comes first. */
const DELAY_MS = 800;
/**
 * How often a summary is tried. It is repeated after the next reply, but a model that never manages it costs money each
 * time.
 */
const ATTEMPTS = 3;

/** The round up to which a conversation is summarised, and the attempts since then, by conversation. */
const progress = new Map<string, { done: number; attempts: number }>();

/** Requests a summary of the conversation after every few messages of the user. */
export async function summariseWhenDue(conversation: Conversation) {
  const { autoMemory, memoryEvery } = state.settings;
  if (!autoMemory) return;
  const { id } = conversation;
  try {
    // Soon after a start the page may know only the end of the conversation.
    const rounds = (await loadHistory(conversation)).filter(({ role }) => role === 'user').length;
    const every = Math.max(LEAST_ROUNDS, memoryEvery || DEFAULT_SETTINGS.memoryEvery);
    const { done, attempts } = progress.get(id) ?? { done: rounds - 1, attempts: 0 };
    // The user may have written twice since the last reply.
    const isDue = Math.floor(rounds / every) > Math.floor(done / every);
    const mayTryAgain = isDue && attempts + 1 < ATTEMPTS;
    progress.set(id, mayTryAgain ? { done, attempts: attempts + 1 } : { done: rounds, attempts: 0 });
    if (!isDue) return;

    console.log(`[记忆] 自动整理触发（第 ${rounds} 轮）`);
    await pause(DELAY_MS);
    const result = await memory.current?.requestMemorySummary(id);
    if (result?.ok) progress.set(id, { done: rounds, attempts: 0 });
  } catch (error) {
    console.warn('[记忆] 自动整理失败:', error);
  }
}
