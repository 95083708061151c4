/** Days as people name them, and the next time that such a day comes. All times are local. */
import { DAY_MS } from './text.ts';

/** How far ahead a date is searched: 29 February comes every four years, or eight. */
const SEARCHED_YEARS = 8;
/** A date without a year that passed less than this ago is a slip, and doesn't mean the next year. */
const SLIP_DAYS = 31;

/** How a week is called, as a pattern. */
export const WEEK = '(?:周|星期|礼拜)';
export const WEEKDAYS = '一二三四五六日';

/** The number of the day that is called 一 to 日, or 天, as `getDay` counts. */
export const weekdayOf = (name: string): number => (WEEKDAYS.indexOf(name.replace('天', '日')) + 1) % 7;

export interface Clock {
  /** 24 means the end of the day. */
  hours: number;
  minutes: number;
}

export interface Days {
  fits(day: Date): boolean;
  /** The only day that counts, as its distance from today. */
  only?: number;
  /** The distance between two such days; for months and years an estimate. */
  intervalMs?: number;
  /** The time of day, if the user names none. */
  clock?: Clock;
}

export const NO_DAY: Days = { fits: () => false };
export const EVERY_DAY: Days = { fits: () => true, intervalMs: DAY_MS };

export const clockAt = (time: Date): Clock => ({ hours: time.getHours(), minutes: time.getMinutes() });

/** When today began, or the day that many days later. */
export const midnight = (now: Date, days = 0) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);

export function inDays(days: number, now: Date): Days {
  const day = midnight(now, days).getTime();
  return { only: days, fits: (each) => each.getTime() === day };
}

/** The day with this date; `month` counts from 1. Without a year, the next such day, unless it has just passed. */
export function onDate(year: number | null, month: number, day: number, now: Date): Days {
  const today = midnight(now).getTime();
  for (let each = year ?? now.getFullYear(); each <= (year ?? now.getFullYear() + SEARCHED_YEARS); each += 1) {
    const date = new Date(each, month - 1, day);
    const days = Math.round((date.getTime() - today) / DAY_MS);
    const exists = date.getMonth() + 1 === month && date.getDate() === day;
    if (exists && (year !== null || days >= -SLIP_DAYS)) return inDays(days, now);
  }
  return NO_DAY;
}

/**
 * The first day since `from` that has this number, in this month of any year or else in any month; undefined if no month
 * has it. `month` counts from 1.
 */
export function firstSuchDay(day: number, month: number | undefined, from: Date): Date | undefined {
  const [first, step] = month === undefined ? [from.getMonth(), 1] : [month - 1, 12];
  for (let each = first; each <= first + SEARCHED_YEARS * 12; each += step) {
    const date = new Date(from.getFullYear(), each, day);
    if (date >= from && date.getDate() === day) return date;
  }
  return undefined;
}

/**
 * How many days it is to a day of this week, which began on Monday, or of one that many weeks later. `weekday` counts as
 * `getDay` does.
 */
export const daysToWeekday = (weeks: number, weekday: number, now: Date): number =>
  ((weekday + 6) % 7) - ((now.getDay() + 6) % 7) + 7 * weeks;

export const everyWeek = (weekdays: readonly number[]): Days => ({
  fits: (day) => weekdays.includes(day.getDay()),
  intervalMs: 7 * DAY_MS,
});

/** A day of every month; in a shorter month its last day. */
export const everyMonth = (day: number): Days => ({
  fits: (each) => day <= 31 && each.getDate() === Math.min(day, lastDayOf(each)),
  intervalMs: 30 * DAY_MS,
});

export const everyYear = (month: number, day: number): Days => ({
  fits: (each) => each.getMonth() + 1 === month && everyMonth(day).fits(each),
  intervalMs: 365 * DAY_MS,
});

const lastDayOf = (day: Date) => new Date(day.getFullYear(), day.getMonth() + 1, 0).getDate();

/** The days that fit both names, such as 12月28日 and 周一. */
export function both(one: Days, other: Days): Days {
  if (one.intervalMs || other.intervalMs) return NO_DAY;
  return {
    fits: (day) => one.fits(day) && other.fits(day),
    only: one.only ?? other.only,
  };
}

/** The next time on one of these days; NaN when there is none. */
export function nextTimeOn({ fits, only, intervalMs }: Days, { hours, minutes }: Clock, now: Date): number {
  const last = only ?? SEARCHED_YEARS * 366;
  for (let days = only ?? 0; days <= last; days += 1) {
    const day = midnight(now, days);
    const time = new Date(day.getFullYear(), day.getMonth(), day.getDate(), hours, minutes);
    // Where summer time skips the hour, a repeated task comes an hour later, and a single one doesn't exist.
    const exists = intervalMs || time.getHours() === hours % 24;
    if (fits(day) && time > now && exists) return time.getTime();
  }
  return NaN;
}
