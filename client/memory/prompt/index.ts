/** The memory as text for a prompt. Built synchronously, from what the prefetch has found. */
import type { RecallQuery } from '../../chat/services.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { sortedByDay } from '../days.ts';
import { cleanMemoryPromptText, getRecentDiary, MEMORY_DAYS } from '../entries.ts';
import { asToldTo, personaOf } from '../personas.ts';
import { getMemoryVectorScoreMap } from '../vectors/recall.ts';
import { choosePlans, comingPlans } from './plans.ts';
import { getRelatedMemories } from './related-diary.ts';
import { selectRoleplayMemoryItems } from './relevance.ts';

const ITEM_CHARS = 360;
const DIARY_CHARS = 800;

const ROLEPLAY_CHARS = 4800;
const ROLEPLAY_ITEM_CHARS = 260;
const ROLEPLAY_DIARY_CHARS = 520;
const ROLEPLAY_RECENT_DIARY = 2;

const DATE_CHARS = 40;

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

/** The memories that matter for the user's words. */
export function formatRoleplayMemoryForPrompt(query: RecallQuery): string {
  const { promise, preference, motivation, plan, pivotal_memory } = state.memoryCore;
  const scores = getMemoryVectorScoreMap(query);
  const best = (texts: readonly string[], limit: number) =>
    rowsOf(selectRoleplayMemoryItems(texts, query.text, limit, String, scores), texts, numbered);
  const plans = comingPlans(plan);
  const speaker = personaOf(query.conversation);
  const diary = [
    ...getRelatedMemories(query, ROLEPLAY_RECENT_DIARY),
    ...getRecentDiary(ROLEPLAY_RECENT_DIARY).map((entry) => asToldTo(speaker, entry)),
  ];

  const sections: [heading: string, rows: Rows][] = [
    ['## 关键记忆与关系变化', best(pivotal_memory, 4)],
    ['## 仍需记住的约定', best(promise, 4)],
    ['## 用户资料、好恶与习惯', best(preference, 6)],
    ['## 尚有效的计划', rowsOf(choosePlans(plans, query, 4, scores), plans, datedOr('时间待定'))],
    ['## 长期目标与在意的事', best(motivation, 3)],
    [
      '## 与本轮相关或最近发生的经历',
      rowsOf(diary, sortedByDay(diary, 'newest'), datedOr('日期不详'), ROLEPLAY_DIARY_CHARS),
    ],
  ];
  return sections.reduce((block, [heading, rows]) => appendRoleplayMemorySection(block, heading, rows), '');
}

/** The rows of a section in the order in which they are printed, and best first. */
interface Rows {
  inOrder: readonly string[];
  best: readonly string[];
}

/** The text of an entry in a prompt, cut to `chars`; empty when it says nothing. `place` is its place in its section. */
type RowOf<T> = (entry: T, chars: number, place: number) => string;

/**
 * Rows for the chosen entries. They keep the order of the whole list, since providers charge less for a prompt that
 * begins as the last one did.
 */
function rowsOf<T>(chosen: readonly T[], all: readonly T[], rowOf: RowOf<T>, chars = ROLEPLAY_ITEM_CHARS): Rows {
  const inOrder = all.filter((entry) => chosen.includes(entry));
  const rows = new Map(inOrder.map((entry, place) => [entry, rowOf(entry, chars, place)]));
  return { inOrder: [...rows.values()], best: chosen.map((entry) => rows.get(entry)!) };
}

/** Adds a section to the prompt, with the rows that still fit, the best ones first. */
function appendRoleplayMemorySection(block: string, heading: string, { inOrder, best }: Rows): string {
  const start = (block && `${block}\n`) + heading;
  const taken = new Set<string>();
  let length = start.length;
  // The same row twice: a recent diary entry may be related, too.
  for (const row of new Set(best)) {
    if (!row || length + 1 + row.length > ROLEPLAY_CHARS) continue;
    taken.add(row);
    length += 1 + row.length;
  }
  return taken.size > 0 ? [start, ...new Set(inOrder.filter((row) => taken.has(row)))].join('\n') : block;
}

const numbered: RowOf<string> = (text, chars, place) => {
  const line = harmless(text, chars);
  return line && `${place + 1}. ${line}`;
};

const datedOr =
  (undated: string): RowOf<{ date: string; content: string }> =>
  ({ date, content }, chars) => {
    const line = harmless(content, chars);
    // A "#" before the date would make the row a heading.
    const day = harmless(date, DATE_CHARS).replace(/^[#\s]+/, '');
    return line && `${day || undated}: ${line}`;
  };

/** Keeps a memory from closing the tag in which the prompt encloses all of them. */
const harmless = (text: string, chars: number) =>
  cleanMemoryPromptText(text, chars).replace(/<(?=[\s/]*reference_memory)/gi, '＜');
