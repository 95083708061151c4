/** Has a model join the memory with what is new. */
import type { MemoryCore } from '../../../common/memory.ts';
import { likelyRefusedFor } from '../../chat/refused-messages.ts';
import type { ChatTarget, RequestMessage } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import { todayDateStr } from '../days.ts';
import { getRecentDiary } from '../entries.ts';
import { type Summary, summaryIsEmpty } from './answer.ts';
import { ask, DIARY_ENTRIES } from './extract.ts';
import { CAPS } from './merge.ts';
import { CONSOLIDATION_PROMPT, consolidationRequest } from './prompts.ts';

/** The number of a list's older entries that the model sees beside the newest. */
const OLDER = 20;

/**
 * The part of the memory that the model joins with the summary, since a memory of years would fill the request: some of
 * each list, and the diary entries that will change.
 */
export function shownMemory(conversationId: string, { diary = [] }: Summary): MemoryCore {
  const { promise, preference, plan, motivation, pivotal_memory } = state.memoryCore;
  const days = new Set([todayDateStr(), ...diary.map(({ date }) => date)]);
  const own = state.memoryCore.diary.filter((entry) => entry.conversationId === conversationId && days.has(entry.date));
  const shown = new Set([...getRecentDiary(DIARY_ENTRIES), ...own]);
  return {
    diary: [...shown],
    promise: newestAndSomeOlder(promise, CAPS.promise),
    preference: newestAndSomeOlder(preference, CAPS.preference),
    plan: newestAndSomeOlder(plan, CAPS.plan),
    motivation: newestAndSomeOlder(motivation, CAPS.motivation),
    pivotal_memory: newestAndSomeOlder(pivotal_memory, CAPS.pivotal_memory),
  };
}

/**
 * The newest entries, and older ones that differ from time to time: what no model ever sees again would stay for good.
 */
function newestAndSomeOlder<Entry>(list: readonly Entry[], newest: number): Entry[] {
  const older = list.slice(0, -newest);
  const start = Math.floor(Math.random() * older.length);
  return [...[...older.slice(start), ...older.slice(0, start)].slice(0, OLDER), ...list.slice(-newest)];
}

/**
 * Joins the memory with what is new. Null when that fails: the new is noted down all the same. With nothing new, it
 * throws.
 */
export async function consolidate(
  shown: MemoryCore,
  fresh: Summary,
  persona: string,
  model: ChatTarget,
): Promise<Summary | null> {
  console.log('[记忆] 进行递归整合...');
  const messages: RequestMessage[] = [
    { role: 'system', content: CONSOLIDATION_PROMPT },
    { role: 'user', content: consolidationRequest(shown, fresh) },
  ];
  try {
    const { summary: tidied } = await ask(messages, persona, model);
    if (!tidied) console.warn('[记忆] 递归整合 JSON 解析失败，使用当前总结');
    return tidied;
  } catch (error) {
    // What is refused then is the memory itself, which stays as it is.
    if (summaryIsEmpty(fresh) && likelyRefusedFor(error) === 'content') return {};
    if (summaryIsEmpty(fresh)) throw error;
    console.warn('[记忆] 递归整合请求失败，使用当前总结:', error);
    return null;
  }
}
