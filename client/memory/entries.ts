/** What all code that reads the memory needs: its texts shortened for a prompt, and its diary by date. */
import type { DiaryEntry } from '../../common/memory.ts';
import { cutText } from '../base/text.ts';
import { state } from '../state/app-state.ts';

/** The number of diary entries in a whole memory. */
export const MEMORY_DAYS = 7;

/** In one line, and cut where it is too long. */
export function cleanMemoryPromptText(text: string, maxChars = 360): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > maxChars ? `${cutText(line, maxChars)}…` : line;
}

export const todayDateStr = (): string => diaryDateOf(new Date());

export const diaryDateOf = (time: Date): string => `${time.getFullYear()}年${time.getMonth() + 1}月${time.getDate()}日`;

/** The day that a text such as 8月11日 or 2026年8月11日 names; 0 when it names none. */
export function parseDiaryDate(text: string): number {
  const [, year, month, day] = /(?:(\d{4})年)?(\d{1,2})月(\d{1,2})日/.exec(text) ?? [];
  return month ? new Date(Number(year ?? new Date().getFullYear()), Number(month) - 1, Number(day)).getTime() : 0;
}

/** The newest entries, newest first. */
export const getRecentDiary = (days = MEMORY_DAYS, { diary } = state.memoryCore): DiaryEntry[] =>
  diary
    .map((entry) => ({ entry, day: parseDiaryDate(entry.date) }))
    .sort((one, other) => other.day - one.day)
    .slice(0, days)
    .map(({ entry }) => entry);
