/** What the user's records say in a few numbers. No history is loaded for them. */
import { MEMORY_KINDS } from '../../../common/memory.ts';
import { DAY_MS } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import { DEFS } from '../achievements/definitions.ts';
import { isUnlocked } from '../achievements/records.ts';

/** How many days have begun since the first conversation, at least one. */
export function daysTogether(): number {
  const now = Date.now();
  // A time that can't be read is NaN, which isn't above 0 either.
  const times = state.conversations.map(({ createdAt, updatedAt }) => Date.parse(createdAt || updatedAt || ''));
  const first = times.filter((time) => time > 0).reduce((a, b) => Math.min(a, b), now);
  return Math.max(1, Math.ceil((now - first) / DAY_MS));
}

export const counts = () => ({
  对话: state.conversations.length,
  记忆: MEMORY_KINDS.reduce((sum, kind) => sum + state.memoryCore[kind].length, 0),
  成就: DEFS.filter(({ id }) => isUnlocked(id)).length,
});
