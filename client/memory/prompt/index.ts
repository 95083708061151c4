/** The memory as text for a prompt. Built synchronously, from what the prefetch has found. */
import { type PlanEntry, planText } from '../../../common/memory.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { state } from '../../state/app-state.ts';
import { planIsOver } from '../day-hint.ts';
import { cleanMemoryPromptText, getRecentDiary, MEMORY_DAYS } from '../entries.ts';
import { getMemoryVectorScoreMap } from '../vectors/recall.ts';
import { getRelatedMemories } from './related-diary.ts';
import { selectRoleplayMemoryItems } from './relevance.ts';

const ITEM_CHARS = 360;
const DIARY_CHARS = 800;

const ROLEPLAY_CHARS = 4800;
const ROLEPLAY_ITEM_CHARS = 260;
const ROLEPLAY_DIARY_CHARS = 520;
const ROLEPLAY_RECENT_DIARY = 2;

const DATE_CHARS = 40;

/** The newest entries of each list of the memory, and the newest `days` of the diary. */
export function formatMemoryForPrompt(days = MEMORY_DAYS, core = state.memoryCore): string {
  const { promise, preference, motivation, plan, pivotal_memory } = core;
  const section = <T>(
    heading: string,
    entries: readonly T[],
    rows: (entries: readonly T[], chars: number) => string[],
  ) => (entries.length > 0 ? [heading, ...rows(entries, ITEM_CHARS)] : []);
  return [
    ...section('## 约定（你与用户的约定）', promise.slice(-12), numbered),
    ...section('## 用户偏好（用户特征信息）', preference.slice(-20), numbered),
    ...section('## 长期目标与在意的事', motivation.slice(-10), numbered),
    ...section('## 计划（用户或双方明确提到的未来事项）', comingPlans(plan).slice(-12), dated),
    ...section('## 关键记忆（你的转变经历）', pivotal_memory.slice(-12), numbered),
    ...section('## 日记（你的日记）', getRecentDiary(days, core), (diary) => dated(diary, DIARY_CHARS)),
  ].join('\n');
}

/** The memories that matter for the user's words. */
export function formatRoleplayMemoryForPrompt(query: RecallQuery): string {
  const { promise, preference, motivation, plan, pivotal_memory } = state.memoryCore;
  const scores = getMemoryVectorScoreMap(query);
  const best = (texts: readonly string[], limit: number) =>
    numbered(selectRoleplayMemoryItems(texts, query.text, limit, String, scores), ROLEPLAY_ITEM_CHARS);
  const plans = selectRoleplayMemoryItems(comingPlans(plan), query.text, 4, planText, scores);
  const diary = [...getRelatedMemories(query, ROLEPLAY_RECENT_DIARY), ...getRecentDiary(ROLEPLAY_RECENT_DIARY)];

  const sections: [heading: string, rows: Iterable<string>][] = [
    ['## 关键记忆与关系变化', best(pivotal_memory, 4)],
    ['## 仍需记住的约定', best(promise, 4)],
    ['## 用户资料、好恶与习惯', best(preference, 6)],
    ['## 尚有效的计划', dated(plans, ROLEPLAY_ITEM_CHARS, '时间待定')],
    ['## 长期目标与在意的事', best(motivation, 3)],
    // A recent entry may be related, too.
    ['## 与本轮相关或最近发生的经历', new Set(dated(diary, ROLEPLAY_DIARY_CHARS, '日期不详'))],
  ];
  return sections.reduce((block, [heading, rows]) => appendRoleplayMemorySection(block, heading, rows), '');
}

const comingPlans = (plans: readonly PlanEntry[]) => plans.filter((plan) => !planIsOver(plan));

/** Adds a section to the prompt, with the rows that still fit. */
function appendRoleplayMemorySection(block: string, heading: string, rows: Iterable<string>): string {
  let section = '';
  for (const row of rows) {
    const longer = `${section || (block && '\n') + heading}\n${row}`;
    if (block.length + longer.length <= ROLEPLAY_CHARS) section = longer;
  }
  return block + section;
}

const numbered = (texts: readonly string[], chars: number): string[] =>
  texts.flatMap((text, index) => {
    const line = harmless(text, chars);
    return line ? `${index + 1}. ${line}` : [];
  });

const dated = (entries: readonly { date: string; content: string }[], chars: number, undated = ''): string[] =>
  entries.flatMap(({ date, content }) => {
    const line = harmless(content, chars);
    // A "#" before the date would make the row a heading.
    const day = harmless(date, DATE_CHARS).replace(/^[#\s]+/, '');
    return line ? `${day || undated}: ${line}` : [];
  });

/** Keeps a memory from closing the tag in which the prompt encloses all of them. */
const harmless = (text: string, chars: number) =>
  cleanMemoryPromptText(text, chars).replace(/<(?=[\s/]*reference_memory)/gi, '＜');
