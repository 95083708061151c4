/** Reads the dates in a text: 2026年10月24日, 去年十月, 2026-10-24, and in 10月1日至7日 both. */
import { firstSuchDay } from '../base/calendar.ts';
import { numberOf } from '../base/chinese-numbers.ts';
import type { Span } from './from-today.ts';

/** A day or a month. */
export interface NamedDate extends Span {
  /** Where its words stand in the text. */
  index: number;
  hasYear: boolean;
  hasDay: boolean;
}

/** Stands between the first and the last day, as a pattern. */
export const TO = '[至到~～—–－-]';
const NUMERAL = '[一二三四五六七八九十]';
/** In 十月一起去 and 10月3点, there is no day. */
const DAY = `(?:\\d{1,2}|${NUMERAL}{2,3}|${NUMERAL}(?=\\s*[日号]))(?![\\d点时:：])`;

const DATE = new RegExp(
  [
    `(?:(?<year>\\d{4}|[前去今明](?=年))\\s*年\\s*)?(?<month>\\d{1,2}|${NUMERAL}{1,2})\\s*月(?:\\s*(?<day>${DAY})(?:\\s*[日号])?)?`,
    // 2026-10-24 and 2026.10, but 10/24 only where a date is expected: 1/2 may be a half.
    `(?:(?<y>\\d{4})[/.-]|(?<=(?:^|${TO})\\s*)(?=\\d+(?:/\\d|[.-]\\d+\\s*$)))(?<m>\\d{1,2})(?:[/.-](?<d>\\d{1,2}))?(?!\\d)`,
    // The last day of 10月1日至7日.
    '(?<=[至到或和与及、，,/~～—–－-]\\s*)(?<another>\\d{1,2})\\s*[日号]',
  ].join('|'),
  'g',
);

/**
 * The dates in their order. One without a year is the next such day since the one in front of it, and the first since
 * `since`. By default, that is of this month or one of the eleven before.
 */
export function datesIn(text: string, since = elevenMonthsAgo()): NamedDate[] {
  const dates: NamedDate[] = [];
  for (const { 0: words, index, groups } of text.matchAll(DATE)) {
    const { y, m, d, another, year = y, month = m, day = d ?? another } = groups!;
    const before = dates.at(-1);
    if (another && !before) continue;
    const from = before?.first ?? since;
    const [monthNumber, dayNumber] = [month ? numberOf(month) : from.getMonth() + 1, numberOf(day ?? '1')];
    // Alone, 2月29日 is the next one that exists. At the end of a span it is a slip of a day, which mustn't become years.
    const first =
      year || before
        ? new Date(year ? yearOf(year) : from.getFullYear(), monthNumber - 1, dayNumber)
        : firstSuchDay(dayNumber, monthNumber, from);
    if (!first) continue;
    if (!year && first < from) first.setMonth(first.getMonth() + (month ? 12 : 1));
    const last = day ? first : new Date(first.getFullYear(), first.getMonth() + 1, 0);
    dates.push({ words, index, first, last, hasYear: Boolean(year ?? before?.hasYear), hasDay: Boolean(day) });
  }
  return dates;
}

const elevenMonthsAgo = (now = new Date()) => new Date(now.getFullYear(), now.getMonth() - 11);

const yearOf = (year: string) => Number(year) || new Date().getFullYear() + '前去今明'.indexOf(year) - 2;

/** The text with something else in the place of its dates. */
export const withDates = (text: string, dates: readonly NamedDate[], write: (date: NamedDate) => string): string =>
  dates.reduceRight(
    (written, date) => written.slice(0, date.index) + write(date) + written.slice(date.index + date.words.length),
    text,
  );
