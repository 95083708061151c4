/** Days as the diary writes them. */
import type { DiaryEntry } from '../../common/memory.ts';
import { parseIsoTime } from '../../common/message-time.ts';
import { fullDate } from '../base/days.ts';

export const todayDateStr = (): string => fullDate(new Date());

/** The day that a text such as 8月11日 or 2026年8月11日 names; 0 when it names none. */
export function parseDiaryDate(text: string): number {
  const [, year, month, day] = /(?:(\d{4})年)?(\d{1,2})月(\d{1,2})日/.exec(text) ?? [];
  return month ? new Date(Number(year ?? new Date().getFullYear()), Number(month) - 1, Number(day)).getTime() : 0;
}

/**
 * The time of what a diary entry tells; 0 when it isn't known. An entry may be written days later, but older ones only
 * say when that was.
 */
export const diaryTime = ({ toldUntil, timestamp }: DiaryEntry): number => toldUntil || parseIsoTime(timestamp);

/** Sorts the diary by day. Entries of one day keep their order. */
export const sortedByDay = (diary: readonly DiaryEntry[], first: 'oldest' | 'newest'): DiaryEntry[] =>
  diary
    .map((entry) => ({ entry, day: parseDiaryDate(entry.date) }))
    .sort((one, other) => (first === 'oldest' ? one.day - other.day : other.day - one.day))
    .map(({ entry }) => entry);
