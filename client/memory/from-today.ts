/** Days that people name by their distance from today, as in 昨天, 三天前, 上周末, 下周三 and 上个月. */
import { daysToWeekday, midnight, WEEK, WEEKDAYS, weekdayOf } from '../base/calendar.ts';
import { NUMBER, numberOf } from '../base/chinese-numbers.ts';

export interface Span {
  /** The words that name these days. */
  words: string;
  /** The first and the last day, each as the time when it begins. */
  first: Date;
  last: Date;
}

const NEAR = ['大前', '前', '昨', '今', '明', '后', '大后'];
/** A day of the week, or its end. In 下周一起去, 这周天气 and 一周三次, there is none. */
const IN_WEEK = `([${WEEKDAYS}天末])(?![起气次])`;
// Broken models repeat a character without end, so the number of 上 is limited.
const WHICH = '(上{1,3}|下{1,3}|[这本])个?';

type Days = readonly [first: Date, last: Date];

/** All ways to name such days. The first that fits counts. `past` is as in `daysFromToday`. */
const WAYS: readonly [RegExp, (found: string[], now: Date, past: boolean) => Days][] = [
  [
    /(?<![以之目然])(大?[前后]|[昨今明])(?:[天日]|(?=[早晚]))/,
    ([, near], now) => oneDay(now, NEAR.indexOf(near!) - NEAR.indexOf('今')),
  ],
  [new RegExp(`(${NUMBER})\\s*天[以之]?([前后])`), ([, ...apart], now) => oneDay(now, distanceOf(apart))],
  [
    new RegExp(`(${NUMBER})\\s*个?${WEEK}[以之]?([前后])`),
    // People don't count these days.
    ([, ...apart], now) => [midnight(now, 7 * distanceOf(apart) - 3), midnight(now, 7 * distanceOf(apart) + 3)],
  ],
  [new RegExp(`(${NUMBER})\\s*个月[以之]?([前后])`), ([, ...apart], now) => inMonth(now, distanceOf(apart))],
  [
    new RegExp(`${WHICH}月(?:的?(\\d{1,2})[日号])?`),
    ([, which, day], now) => inMonth(now, stepsOf(which!), day ? Number(day) : undefined),
  ],
  [new RegExp(`${WHICH}${WEEK}(?:${IN_WEEK})?`), ([, which, day], now) => inWeek(now, stepsOf(which!), day)],
  [
    new RegExp(WEEK + IN_WEEK),
    ([, day], now, past) => {
      const [first, last] = inWeek(now, 0, day);
      if (past) return first > now ? inWeek(now, -1, day) : [first, last];
      return last < midnight(now) ? inWeek(now, 1, day) : [first, last];
    },
  ],
];

/**
 * The days that a text names in this way; null if there are none. A mere 周三 is the next one, or with `past` the last
 * one.
 */
export function daysFromToday(text: string, now = new Date(), past = false): Span | null {
  for (const [way, daysOf] of WAYS) {
    const found = way.exec(text);
    if (!found) continue;
    const [first, last] = daysOf(found, now, past);
    // No calendar has the day 9999999999天前.
    if (Number.isNaN(first.getTime() + last.getTime())) continue;
    return { words: found[0], first, last };
  }
  return null;
}

/** How far 三 and 前 are from now. */
const distanceOf = ([number, side]: string[]) => numberOf(number!) * (side === '前' ? -1 : 1);

/** How many weeks or months 上, 下下 or 这 is from now. */
const stepsOf = (which: string) => (which.startsWith('上') ? -1 : which.startsWith('下') ? 1 : 0) * which.length;

const oneDay = (now: Date, days: number): Days => [midnight(now, days), midnight(now, days)];

function inMonth(now: Date, months: number, day?: number): Days {
  const [year, month] = [now.getFullYear(), now.getMonth() + months];
  return [new Date(year, month, day ?? 1), day ? new Date(year, month, day) : new Date(year, month + 1, 0)];
}

/** The days of a week, which begins on Monday, or only the one with this name, or its end. */
function inWeek(now: Date, weeks: number, name = ''): Days {
  const [first, last] = name === '' ? '一日' : name === '末' ? '六日' : [name, name];
  const dayOf = (weekday: string) => midnight(now, daysToWeekday(weeks, weekdayOf(weekday), now));
  return [dayOf(first!), dayOf(last!)];
}
