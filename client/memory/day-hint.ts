/** The time that the user or a model names, compared with the dates in the memory. */
import type { Span } from '../../common/quotes.ts';
import { midnight, WEEK } from '../base/calendar.ts';
import { datesIn, type NamedDate, TO } from './dates.ts';
import { daysFromToday, type Span as Days } from './from-today.ts';

/** A day, a month or a span of days that a text names. */
export interface NamedTime {
  /** The words that name it. */
  words: string;
  /** Whether a text of the memory, such as a diary entry's date, names any of its days. */
  includes(text: string): boolean;
  /** The times at which its days began and ended; without a year, those of each year. */
  readonly spans: readonly Span[];
}

/** No talk with a model is older, also of those that come from elsewhere. */
const FIRST_YEAR = 2000;

/** The time that a text names by its date or, as in 昨天 and 上周三, by its distance from today. */
export function timeNamedIn(text: string): NamedTime | null {
  const dates = datesIn(text);
  return timeOfDates(text, dates.filter(isDay)) ?? timeOfDates(text, dates) ?? timeFromToday(text);
}

const BARE_WEEKDAY = new RegExp(`^${WEEK}`);

/** The time that a message asks about. 10月 or 周三 alone is mostly mentioned by the way. */
export function timeAskedIn(message: string): NamedTime | null {
  const day = timeOfDates(message, datesIn(message).filter(isDay));
  if (day) return day;
  const time = timeFromToday(message);
  return time && !BARE_WEEKDAY.test(time.words) ? time : null;
}

const isDay = ({ hasDay }: NamedDate) => hasDay;

const BETWEEN = new RegExp(`^\\s*${TO}\\s*$`);

/** The first of these dates in a text, or all days from there to the second one, as in 10月1日到7日. */
function timeOfDates(text: string, [one, other]: readonly NamedDate[]): NamedTime | null {
  if (!one) return null;
  const between = other && text.slice(one.index + one.words.length, other.index);
  if (!between || !BETWEEN.test(between)) return timeOf(one.words, spansOf(one), (date) => isOf(one, date));
  return timeOfSpan({
    words: text.slice(one.index, other.index + other.words.length),
    first: one.first,
    last: other.last,
  });
}

/** Whether a date is the one that was asked for, or in its month. One without a year isn't of a certain year. */
const isOf = (asked: NamedDate, { first, hasYear, hasDay }: NamedDate): boolean =>
  first.getMonth() === asked.first.getMonth() &&
  (!asked.hasDay || (hasDay && first.getDate() === asked.first.getDate())) &&
  (!asked.hasYear || (hasYear && first.getFullYear() === asked.first.getFullYear()));

function spansOf({ first, last, hasYear, hasDay }: NamedDate): Span[] {
  if (hasYear) return [spanOf(first, last)];
  const [month, day] = [first.getMonth(), first.getDate()];
  const years = Array.from({ length: new Date().getFullYear() + 2 - FIRST_YEAR }, (_, at) => FIRST_YEAR + at);
  return years.flatMap((year) => {
    const from = new Date(year, month, day);
    const to = hasDay ? from : new Date(year, month + 1, 0);
    // Most years have no 29 February.
    return from.getMonth() === month ? [spanOf(from, to)] : [];
  });
}

const spanOf = (first: Date, last: Date): Span => [first.getTime(), midnight(last, 1).getTime()];

function timeFromToday(text: string): NamedTime | null {
  const span = daysFromToday(text, new Date(), true);
  return span && timeOfSpan(span);
}

const timeOfSpan = ({ words, first, last }: Days) =>
  timeOf(words, [spanOf(first, last)], (date) => first <= date.first && date.last <= last);

const timeOf = (words: string, spans: readonly Span[], fits: (date: NamedDate) => boolean): NamedTime => ({
  words,
  spans,
  includes: (text) => datesIn(text).some(fits),
});
