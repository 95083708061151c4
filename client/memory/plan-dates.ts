/**
 * When plans are due. A plan's date names each day in full, as in "2026年12月27日 晚上7点". Older ones may lack the year,
 * which is then the one that fits today.
 */
import type { PlanEntry } from '../../common/memory.ts';
import { firstSuchDay, midnight, WEEK, WEEKDAYS } from '../base/calendar.ts';
import { NUMBER } from '../base/chinese-numbers.ts';
import { fullDate } from '../base/days.ts';
import { inOneLine } from '../base/text.ts';
import { datesIn, type NamedDate, TO, withDates } from './dates.ts';
import { daysFromToday } from './from-today.ts';

/** Signs that a date stands for many days, or for one of another calendar. 每人 is none. */
const REPEATED = /每(?!人)|[农阴]历/;
const WEEKDAY = `[${WEEKDAYS}天]`;
const WEEKLY = new RegExp(`每个?${WEEK}(${WEEKDAY}[${WEEKDAYS}天、和周]*)`);
/** 周二、周四 and 下周三到五, but not 周二和一个朋友. */
const TWO_WEEKDAYS = new RegExp(
  `^([上下这本]个?)?(${WEEK})(${WEEKDAY}\\s*(?:[、和及]|${TO})\\s*)${WEEK}?(?=${WEEKDAY}(?![位个起]))`,
);

/**
 * Signs that nobody knows when a plan ends, with # for each date: an end that is neither a date nor a time of day, a
 * length of days, a habit, and words such as 起.
 */
const IS_OPEN = new RegExp(
  [
    `${TO}\\s*(?!\\s|#|${TO}|${NUMBER}\\s*[点时:：]|[早晚]|[上中下]午|凌晨|傍晚|[深半]夜|次日)`,
    `(?<!${WEEK}|第|初)(?![一1半][天日])(?:${NUMBER}|[几数半])\\s*个?(?:[天日晚月年]|${WEEK})`,
    REPEATED.source,
    '#\\s*(?:起|开始|[以之前]?后|左右|当周)',
  ].join('|'),
);

/** Without a year, a day that passed less than this ago doesn't mean the next year. */
const PASSED_DAYS = 91;

const plannedDays = (date: string, now: Date) => datesIn(date, midnight(now, -PASSED_DAYS));

/** The date of a plan that was noted today, with each day in full: tomorrow, nobody knows what 明天 was. */
export function fullPlanDate(written: string, now = new Date()): string {
  const [year, month] = [now.getFullYear(), now.getMonth()];
  // Of two weekdays, both are of the week that is named. Without one, they are a habit.
  const date = written.replace(
    TWO_WEEKDAYS,
    (_, which, week, day) => `${which ?? '每'}${week}${day}${which ?? ''}${week}`,
  );
  if (REPEATED.test(date)) return date;
  const dated = date
    .replace(/[今明后]年/, ([which]) => `${year + '今明后'.indexOf(which!)}年`)
    .replace(/^(?:[本这]个?)?月底/, `${month + 1}月底`)
    .replace(/^(\d{1,2})[日号]/, (words, day) => {
      const next = firstSuchDay(Number(day), undefined, midnight(now));
      return next ? fullDate(next) : words;
    });
  const full = datesIn(dated).length > 0 ? dated : withDays(withDays(dated, now), now);
  return withDates(full, plannedDays(full, now), inFull);
}

const inFull = ({ first, hasDay }: NamedDate) =>
  hasDay ? fullDate(first) : `${first.getFullYear()}年${first.getMonth() + 1}月`;

/** Puts days in the place of the first words such as 明天. */
function withDays(date: string, now: Date): string {
  const span = daysFromToday(date, now);
  if (!span) return date;
  const days = [...new Set([span.first, span.last].map(fullDate))].join('至');
  return inOneLine(date.replace(span.words, `${days} `));
}

/** Whether all days that a plan names have passed, and nothing says that it goes on. */
export function planIsOver({ date }: Pick<PlanEntry, 'date'>, now = new Date()): boolean {
  const days = plannedDays(date, now);
  const hasPassed = days.length > 0 && days.every(({ last }) => last < midnight(now));
  return hasPassed && !IS_OPEN.test(withDates(date, days, () => '#'));
}

/**
 * The day on which a plan is due next. Those without a day come last. So do habits, and plans of which nobody knows when
 * they end: they would stand before everything else for ever.
 */
export function planDue({ date }: Pick<PlanEntry, 'date'>, now = new Date()): number {
  const today = midnight(now);
  const [, weekdays] = WEEKLY.exec(date) ?? [];
  if (weekdays)
    return Math.min(...weekdays.match(/[^、和周]/g)!.map((day) => daysFromToday(`周${day}`, now)!.first.getTime()));
  const days = REPEATED.test(date) ? datesIn(date, today) : plannedDays(date, now);
  const isToCome = days.some(({ last }) => last >= today);
  return isToCome ? Math.max(days[0]!.last.getTime(), today.getTime()) : Number.MAX_VALUE;
}
