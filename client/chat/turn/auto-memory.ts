import { state } from '../../state/app-state.ts';
import { loadHistory } from '../../state/conversation-records.ts';
import type { Conversation } from '../../state/records.ts';
import { DEFAULT_SETTINGS } from '../../state/settings/defaults.ts';
import { memory } from '../services.ts';

const LEAST_ROUNDS = 3;
/** The reply comes first. */
const DELAY_MS = 800;

/** Every few messages of the user, the persona notes down what is worth remembering. */
export async function summariseWhenDue(conversation: Conversation) {
  const { autoMemory, memoryEvery } = state.settings;
  if (!autoMemory) return;
  try {
    // Soon after a start the page may know only the end of the conversation.
    const rounds = (await loadHistory(conversation)).filter(({ role }) => role === 'user').length;
    if (rounds % Math.max(LEAST_ROUNDS, memoryEvery || DEFAULT_SETTINGS.memoryEvery) !== 0) return;

    console.log(`[记忆] 自动整理触发（第 ${rounds} 轮）`);
    await new Promise((later) => setTimeout(later, DELAY_MS));
    await memory.current?.requestMemorySummary(conversation.id);
  } catch (error) {
    console.warn('[记忆] 自动整理失败:', error);
  }
}
