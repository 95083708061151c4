/** Days and months as the user or a model names them, compared with the dates in the memory. */
import { WEEK } from '../base/calendar.ts';
import { numberOf } from '../base/chinese-numbers.ts';
import { parseDiaryDate } from './days.ts';
import { daysFromToday, type Span } from './from-today.ts';

interface DayHint {
  /** Missing when the text names none, as in 10月24日. */
  year?: number;
  month: number;
  /** Missing where a whole month is meant. */
  day?: number;
}

const FULL = /(?<year>\d{4}|[前去今明](?=年))\s*[年/.-]\s*(?<month>\d{1,2})\s*[月/.-]\s*(?<day>\d{1,2})\s*[日号]?/;
const CHINESE = /(?<month>\d{1,2})\s*月\s*(?<day>\d{1,2})\s*[日号]?/;
const SHORT = /^\s*(?<month>\d{1,2})[/.-](?<day>\d{1,2})\s*$/;
const MONTH = /(?:(?<year>\d{4}|[前去今明])\s*年\s*)?(?<month>\d{1,2})\s*月/;
/** The last day behind the first one, as in 10月1日到7日. */
const UNTIL =
  /^\s*[至到~～—–-]\s*(?:(?:(?<year>\d{4})\s*[年/.-]\s*)?(?<month>\d{1,2})\s*[月/.-]\s*)?(?<day>\d{1,2})(?![\d点时:：])\s*[日号]?/;
const SHORT_MONTH = /^\s*(?<year>\d{4})[/.-](?<month>\d{1,2})\s*$/;

/** Writes 十月二十四 as 10月24. In 十月一起, only the month is a number. */
export const inDigits = (text: string) =>
  text.replace(
    /[一二三四五六七八九十]{1,3}(?=\s{0,9}月)|(?<=月\s{0,9})(?:[一二三四五六七八九十]{2,3}|[一二三四五六七八九十](?=\s{0,9}[日号]))/g,
    (numeral) => String(numberOf(numeral)),
  );

const findDay = (text: string) => FULL.exec(text) ?? CHINESE.exec(text) ?? SHORT.exec(text);
const findMonth = (text: string) => MONTH.exec(text) ?? SHORT_MONTH.exec(text);

/** The day that a text names by its date. */
export const dayIn = (text: string): DayHint | null => hintOf(findDay(inDigits(text)));

function hintOf(found: RegExpExecArray | null): DayHint | null {
  if (!found) return null;
  const { year, month, day } = found.groups!;
  const distance = '前去今明'.indexOf(year ?? '') - 2;
  const fullYear = distance < -2 ? Number(year) : new Date().getFullYear() + distance;
  return { ...(year && { year: fullYear }), month: Number(month), ...(day && { day: Number(day) }) };
}

/**
 * Whether a date such as 2026年10月24日 or 2026-10-24 names the day, or one of the month. A date without a year doesn't
 * match a day that has one.
 */
function isOf({ year, month, day }: DayHint, date: string): boolean {
  // 1月1日 is neither part of 11月1日 nor of 1月12日.
  const whole = (number: number) => `(?<!\\d)0?${number}(?!\\d)`;
  const before = year ? `${year}\\s*[年-]\\s*` : '';
  return new RegExp(`${before}${whole(month)}\\s*[月-]\\s*${day ? whole(day) : ''}`).test(date);
}

/** A day, a week or a month that a text names. */
export interface NamedTime {
  /** The words that name it; empty when they stand there in another form. */
  words: string;
  /** Whether a date of the memory belongs to it. */
  includes(date: string): boolean;
}

/** The time that a text names by its date or, as in 昨天 and 上周三, by its distance from today. */
export function timeNamedIn(text: string): NamedTime | null {
  const plain = inDigits(text);
  const found = findDay(plain) ?? findMonth(plain);
  return found ? timeOfDate(found, text, plain) : timeFromToday(text);
}

const BARE_WEEKDAY = new RegExp(`^${WEEK}`);

/** The time that a message asks about. 10月 or 周三 alone is mostly mentioned by the way. */
export function timeAskedIn(message: string): NamedTime | null {
  const plain = inDigits(message);
  const found = findDay(plain);
  if (found) return timeOfDate(found, message, plain);
  const time = timeFromToday(message);
  return time && !BARE_WEEKDAY.test(time.words) ? time : null;
}

/** The day or month that was found in a text (`plain` in digits), or all days from there to another one. */
function timeOfDate(found: RegExpExecArray, text: string, plain: string): NamedTime {
  const hint = hintOf(found)!;
  const until = hint.day ? UNTIL.exec(plain.slice(found.index + found[0].length)) : null;
  const written = found[0] + (until?.[0] ?? '');
  const words = text.includes(written) ? written : '';
  if (!until) return { words, includes: (date) => isOf(hint, date) };
  const now = new Date();
  const year = hint.year ?? now.getFullYear() - (hint.month > now.getMonth() + 1 ? 1 : 0);
  const first = new Date(year, hint.month - 1, hint.day);
  const { month = hint.month, day, year: lastYear = Number(month) < hint.month ? year + 1 : year } = until.groups!;
  const last = new Date(Number(lastYear), Number(month) - 1, Number(day));
  return timeOf({ words, first, last });
}

function timeFromToday(text: string): NamedTime | null {
  const span = daysFromToday(text, new Date(), true);
  return span && timeOf(span);
}

const timeOf = ({ words, first, last }: Span): NamedTime => ({
  words,
  includes: (date) => first.getTime() <= parseDiaryDate(date) && parseDiaryDate(date) <= last.getTime(),
});
