import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { memory } from '../services.ts';

const DEFAULT_EVERY = 15;
const LEAST_EVERY = 3;
const DELAY_MS = 800;

/** After every so many of the user's messages, the persona notes down what is worth remembering. */
export function summariseWhenDue({ id, messages }: Conversation) {
  const { autoMemory, memoryEvery } = state.settings;
  const rounds = messages.filter(({ role }) => role === 'user').length;
  if (!autoMemory || rounds % Math.max(LEAST_EVERY, memoryEvery || DEFAULT_EVERY) !== 0) return;

  console.log(`[记忆] 自动整理触发（第 ${rounds} 轮）`);
  setTimeout(() => {
    memory.current?.requestMemorySummary(id).catch((error) => console.warn('[记忆] 自动整理失败:', error));
  }, DELAY_MS);
}
