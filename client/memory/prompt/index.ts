/** The newest of the memory as text for a prompt, whatever the user talks about. */
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { getRecentDiary, MEMORY_DAYS } from '../entries.ts';
import { asToldTo, personaOf } from '../personas.ts';
import { comingPlans } from './plans.ts';
import { datedOr, numbered, type RowOf } from './rows.ts';

const ITEM_CHARS = 360;
const DIARY_CHARS = 800;

/**
 * The newest entries of each list of the memory, the plans that are due next, and the newest `days` of the diary, as told
 * to a persona, by default the one of the open conversation.
 */
export function formatMemoryForPrompt(
  days = MEMORY_DAYS,
  core = state.memoryCore,
  speaker = personaOf(getCurrentConversation()),
): string {
  const { promise, preference, motivation, plan, pivotal_memory } = core;
  const diary = getRecentDiary(days, core).map((entry) => asToldTo(speaker, entry));
  const section = <T>(heading: string, entries: readonly T[], rowOf: RowOf<T>, chars = ITEM_CHARS) =>
    entries.length > 0 ? [heading, ...entries.map((entry, at) => rowOf(entry, chars, at)).filter(Boolean)] : [];
  return [
    ...section('## 约定（你与用户的约定）', promise.slice(-12), numbered),
    ...section('## 用户偏好（用户特征信息）', preference.slice(-20), numbered),
    ...section('## 长期目标与在意的事', motivation.slice(-10), numbered),
    ...section('## 计划（用户或双方明确提到的未来事项）', comingPlans(plan).slice(0, 12), datedOr('')),
    ...section('## 关键记忆（你的转变经历）', pivotal_memory.slice(-12), numbered),
    ...section('## 日记（你的日记）', diary, datedOr(''), DIARY_CHARS),
  ].join('\n');
}
