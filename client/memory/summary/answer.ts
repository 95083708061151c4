/** Reads the memories out of a model's answer, whatever the model has made of the format. */
import {
  type DiaryEntry,
  MEMORY_KINDS,
  type MemoryCore,
  type MemoryKind,
  type PlanEntry,
  planText,
  TEXT_KINDS,
} from '../../../common/memory.ts';
import { fullDate } from '../../base/days.ts';
import { isRecord } from '../../base/json.ts';
import { closingBrackets, parseModelJson } from '../../base/model-json.ts';
import { uniqueBy } from '../../base/unique.ts';
import { datesIn } from '../dates.ts';
import { cleanMemoryPromptText } from '../entries.ts';
import { fullPlanDate } from '../plan-dates.ts';
import { TEMPLATE_WORDS } from './prompts.ts';

/** A diary entry as the model writes it. The date may be empty. */
export type DiaryRow = Pick<DiaryEntry, 'date' | 'content' | 'essences'>;

/** The lists of a model's answer. One that the answer lacks is missing here too. */
export type Summary = Partial<Omit<MemoryCore, 'diary'>> & {
  diary?: DiaryRow[];
  /** Older entries that the tidied memory no longer has, in their own words. */
  removed?: string[];
};

const MAX_TEXT = 1000;
const MAX_DIARY_TEXT = 4000;
const MAX_PLAN_DATE = 80;
const MAX_ESSENCES = 12;
const MAX_ESSENCE = 60;

/**
 * The memories in a model's answer. Null when there are none, nor the word that there is nothing to remember. `persona`
 * is her name.
 */
export function readSummary(reply: string, persona: string): Summary | null {
  const answer = extractJsonFromText(reply);
  if (!answer) return null;
  const rows = (kind: MemoryKind) => (Array.isArray(answer[kind]) ? (answer[kind] as unknown[]) : undefined);
  const plan = rows('plan')
    ?.flatMap(planRow)
    .map(({ date, content }) => ({ date: fullPlanDate(date), content }));
  const summary: Summary = { diary: rows('diary')?.flatMap(diaryRow), plan };
  for (const kind of TEXT_KINDS) summary[kind] = rows(kind) && normalizeMemoryStringList(rows(kind));
  if (Array.isArray(answer.removed)) summary.removed = answer.removed.flatMap(planRow).map(planText);
  // A preference that begins with the persona's name is her own, not the user's.
  summary.preference = summary.preference?.filter((text) => !text.startsWith(persona) || text.includes('用户'));
  // Rows that say nothing don't mean, as an empty list does, that nothing is left.
  const emptied = MEMORY_KINDS.filter((kind) => rows(kind)?.length && !summary[kind]?.length);
  for (const kind of emptied) delete summary[kind];
  return emptied.length > 0 && summaryIsEmpty(summary) ? null : summary;
}

export const summaryIsEmpty = (summary: Summary): boolean => MEMORY_KINDS.every((kind) => !summary[kind]?.length);

/** An answer is searched no further than this: broken models repeat themselves without end. */
const MAX_OBJECTS = 20;

/** The first JSON object that has any of the lists. It may stand among other words or within another object. */
function extractJsonFromText(reply: string): Record<string, unknown> | null {
  for (const { index } of [...reply.matchAll(/\{\s*["'“]/g)].slice(0, MAX_OBJECTS)) {
    const value: unknown = parseModelJson(leadingObject(reply.slice(index)));
    if (isRecord(value) && MEMORY_KINDS.some((kind) => Array.isArray(value[kind]))) return value;
  }
  return null;
}

/**
 * The JSON object with which the text begins. If the answer was cut off, the object ends with its last whole list: half
 * a list would pass for a whole one.
 */
function leadingObject(text: string): string {
  let listEnd = 1;
  for (const { end, open } of closingBrackets(text)) {
    if (open === 0) return text.slice(0, end);
    if (open === 1) listEnd = end;
  }
  return `${text.slice(0, listEnd)}}`;
}

/** How models say that there is nothing: "暂无明确约定", "none". */
const NOTHING =
  /^(?:(?:暂时?|目前)?(?:没有|无)(?:明确|可靠|新|相关|的)*(?:信息|内容|约定|偏好|计划|动机|记忆|记录)?|none|null|n\/a)[。.]?$/i;

/** The text of a memory; empty when it says nothing. Some models write objects in place of texts. */
function memoryText(row: unknown, maxChars: number): string {
  const value = isRecord(row) ? (row.content ?? row.text) : row;
  if (typeof value !== 'string' && typeof value !== 'number') return '';
  const text = cleanMemoryPromptText(String(value), maxChars);
  return TEMPLATE_WORDS.has(text) || NOTHING.test(text) || !/[\p{L}\p{N}\p{S}]/u.test(text) ? '' : text;
}

/** The texts in a list, without repetitions and rows that say nothing. */
function normalizeMemoryStringList(rows: unknown, maxItems = Infinity, maxChars = MAX_TEXT): string[] {
  const texts = Array.isArray(rows) ? rows.map((row) => memoryText(row, maxChars)).filter(Boolean) : [];
  return uniqueBy(texts, (text) => text.toLowerCase()).slice(0, maxItems);
}

function diaryRow(row: unknown): DiaryRow[] {
  const content = memoryText(row, MAX_DIARY_TEXT);
  if (!content) return [];
  const { date, essences } = isRecord(row) ? row : {};
  return [{ date: dayText(String(date)), content, essences: keywords(essences) }];
}

/** A list of words, which some models write as one text. */
const keywords = (words: unknown): string[] =>
  normalizeMemoryStringList(typeof words === 'string' ? words.split(/[、，,；;]/) : words, MAX_ESSENCES, MAX_ESSENCE);

function planRow(row: unknown): PlanEntry[] {
  const content = memoryText(row, MAX_TEXT);
  return content ? [{ date: isRecord(row) ? memoryText(row.date, MAX_PLAN_DATE) : '', content }] : [];
}

/**
 * A date as the diary writes it; empty when the text names no day that has been. A date without a year is taken for the
 * latest such day.
 */
function dayText(text: string): string {
  const now = new Date();
  const lastYear = new Date(now.getFullYear() - 1, now.getMonth(), now.getDate() + 1);
  const day = datesIn(text, lastYear).find(({ hasDay }) => hasDay);
  return day && day.first <= now ? fullDate(day.first) : '';
}
