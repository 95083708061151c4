import { localDay, twoDigits } from '../../common/text.ts';

export { cutEnd, cutMiddle, cutText, inOneLine, localDay, withoutEnd } from '../../common/text.ts';

/** The size of a file or a download, for the user. Empty when it is unknown. */
export function fmtSize(bytes: number): string {
  if (bytes <= 0) return '';
  const mb = bytes / 1024 ** 2;
  return mb >= 1 ? `${mb.toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;
}

const dayFormats = new Map<string, Intl.DateTimeFormat>();

/** The date in a format for the user; empty for an invalid time. */
export function formatDay(time: string, format: Intl.DateTimeFormatOptions): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return '';
  // Cached, since creating a format is a hundred times slower than using it. It keeps the time zone of its creation.
  const key = JSON.stringify([format, date.getTimezoneOffset()]);
  if (!dayFormats.has(key)) dayFormats.set(key, new Intl.DateTimeFormat(undefined, format));
  return dayFormats.get(key)!.format(date);
}

/** Month and day as the user's language writes them, such as "12/24". Empty for an invalid time. */
export function monthAndDay(time: string): string {
  const date = new Date(time);
  // The first format that a page creates takes a tenth of its start. Most users needn't wait for it.
  const isMonthFirst = /^(zh(-CN)?|en-US)$/.test(navigator.language) && !Number.isNaN(date.getTime());
  if (!isMonthFirst) return formatDay(time, { month: '2-digit', day: '2-digit' });
  return numericDay(date);
}

export const DAY_MS = 24 * 60 * 60_000;

/** When something last happened: the time of day, "昨天", or the day, such as "12/24". Empty for an invalid time. */
export function timeOrDay(time: string, now = new Date()): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return '';
  const day = localDay(date);
  if (day === localDay(now)) return clockTime(date);
  if (day === localDay(new Date(now.getTime() - DAY_MS))) return '昨天';
  return numericDay(date);
}

/** The time of day, such as 09:05. */
export const clockTime = (time: Date): string => [time.getHours(), time.getMinutes()].map(twoDigits).join(':');

const numericDay = (date: Date) => `${twoDigits(date.getMonth() + 1)}/${twoDigits(date.getDate())}`;
