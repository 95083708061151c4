/** Days and months as the user or a model names them, compared with the dates in the memory. */
import { numberOf } from '../base/chinese-numbers.ts';
import { parseDiaryDate } from './days.ts';
import { daysFromToday } from './from-today.ts';

export interface DayHint {
  /** Missing when the text names none, as in 10月24日. */
  year?: number;
  month: number;
  /** Missing where a whole month is meant. */
  day?: number;
}

const FULL = /(?<year>\d{4})\s*[年/.-]\s*(?<month>\d{1,2})\s*[月/.-]\s*(?<day>\d{1,2})/;
const CHINESE = /(?<month>\d{1,2})\s*月\s*(?<day>\d{1,2})/;
const SHORT = /^\s*(?<month>\d{1,2})[/.-](?<day>\d{1,2})\s*$/;
const MONTH = /(?:(?<year>\d{4})\s*年\s*)?(?<month>\d{1,2})\s*月/;
const WRITTEN_DATE = /(?:\d{4}\s*年\s*)?\d{1,2}\s*月(?:\s*\d{1,2}\s*[日号]?)?|\d{4}-\d{1,2}(?:-\d{1,2})?/;
const SHORT_MONTH = /^\s*(?<year>\d{4})[/.-](?<month>\d{1,2})\s*$/;

/** Writes 十月二十四 as 10月24. In 十月一起, only the month is a number. */
export const inDigits = (text: string) =>
  text.replace(
    /[一二三四五六七八九十]{1,3}(?=\s{0,9}月)|(?<=月\s{0,9})(?:[一二三四五六七八九十]{2,3}|[一二三四五六七八九十](?=\s{0,9}[日号]))/g,
    (numeral) => String(numberOf(numeral)),
  );

const hintOf = ({ year, month, day }: Readonly<Record<string, string | undefined>> = {}): DayHint | null =>
  month ? { ...(year && { year: Number(year) }), month: Number(month), ...(day && { day: Number(day) }) } : null;

const dayIn = (text: string) => hintOf((FULL.exec(text) ?? CHINESE.exec(text) ?? SHORT.exec(text))?.groups);
const monthIn = (text: string) => hintOf((MONTH.exec(text) ?? SHORT_MONTH.exec(text))?.groups);

/** The day that a text names, or 上个月: other months are mostly mentioned by the way. */
export function recallDateHintOf(text: string): DayHint | null {
  const [lastMonth] = /上{1,3}个月/.exec(text) ?? [];
  const then = lastMonth && daysFromToday(lastMonth)!.first;
  return dayIn(inDigits(text)) ?? (then ? { year: then.getFullYear(), month: then.getMonth() + 1 } : null);
}

/**
 * Whether a date such as 2026年10月24日 or 2026-10-24 names the day, or one of the month. A date without a year doesn't
 * match a day that has one.
 */
export function recallDiaryDateMatches({ year, month, day }: DayHint, date: string): boolean {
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
  const hint = dayIn(plain) ?? monthIn(plain);
  if (hint) {
    const [words = ''] = WRITTEN_DATE.exec(text) ?? [];
    return { words, includes: (date) => recallDiaryDateMatches(hint, date) };
  }
  const days = daysFromToday(text, new Date(), true);
  return (
    days && {
      words: days.words,
      includes: (date) => days.first.getTime() <= parseDiaryDate(date) && parseDiaryDate(date) <= days.last.getTime(),
    }
  );
}
