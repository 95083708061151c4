/** Days and times as the diary and messages write them. */
import type { DiaryEntry } from '../../common/memory.ts';
import { timeOfId } from '../base/ids.ts';
import type { ChatMessage } from '../state/records.ts';

export const todayDateStr = (): string => diaryDateOf(new Date());

/** Writes a day as 2026年8月11日. */
export const diaryDateOf = (time: Date): string => `${time.getFullYear()}年${time.getMonth() + 1}月${time.getDate()}日`;

/** The day that a text such as 8月11日 or 2026年8月11日 names; 0 when it names none. */
export function parseDiaryDate(text: string): number {
  const [, year, month, day] = /(?:(\d{4})年)?(\d{1,2})月(\d{1,2})日/.exec(text) ?? [];
  return month ? new Date(Number(year ?? new Date().getFullYear()), Number(month) - 1, Number(day)).getTime() : 0;
}

/**
 * The time in a text such as 2026-08-11T12:00:00Z; 0 for any other text. Browsers would also read a time into the name
 * of a day.
 */
export const parseIsoTime = (text: string): number => (/^\d{4}-\d\d-\d\dT/.test(text) && Date.parse(text)) || 0;

/**
 * When a message was said; 0 when that isn't known. Our own messages have the date in their ids, and only the time of
 * day in `timestamp`.
 */
export const timeOfMessage = ({ id, timestamp }: ChatMessage): number => parseIsoTime(timestamp) || timeOfId(id);

/** Sorts the diary by day. Entries of one day keep their order. */
export const sortedByDay = (diary: readonly DiaryEntry[], first: 'oldest' | 'newest'): DiaryEntry[] =>
  diary
    .map((entry) => ({ entry, day: parseDiaryDate(entry.date) }))
    .sort((one, other) => (first === 'oldest' ? one.day - other.day : other.day - one.day))
    .map(({ entry }) => entry);
