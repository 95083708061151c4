/**
 * When plans are due. A plan's date names each day in full, as in "2026年12月27日 晚上7点". Older ones may lack the year,
 * which is then the one that fits today.
 */
import type { PlanEntry } from '../../common/memory.ts';
import { midnight } from '../base/calendar.ts';
import { fullDate } from '../base/days.ts';
import { inOneLine } from '../base/text.ts';
import { inDigits } from './day-hint.ts';
import { daysFromToday } from './from-today.ts';

const WITH_HYPHENS = /(\d{4})[/.-](\d{1,2})(?:[/.-](\d{1,2}))?(?!\d)/g;
/** A day or a month, or only a day behind another one, as in 12月20日至26日. */
const DATE =
  /(?:(?<year>\d{4})\s*年\s*)?(?<month>\d{1,2})\s*月(?:\s*(?<day>\d{1,2})(?![\d点时:：])\s*[日号]?)?|(?<=[至到或、~～—–－-]\s*)(?<another>\d{1,2})\s*[日号]/g;
const FULL_DATE = /(\d{4})年(\d{1,2})月(?:(\d{1,2})日)?/g;

/** Signs that a date stands for many days, or for one of another calendar. */
const REPEATED = /每|[农阴]历/;
/** Signs that a plan goes on after the last day that it names, or that an older one has a form which isn't read. */
const GOES_ON = /[日月]\s*(?:起|开始|[以之]?后|前后|左右|当周)|为期|[至到-]月底|[明后]年|\d\.\d/;
const WEEKLY = /每个?(?:周|星期|礼拜)([一二三四五六日天][一二三四五六日天、和]*)/;

/** Without a year, a day that passed less than this ago doesn't mean the next year. */
const PASSED_DAYS = 91;

/** The date of a plan that was noted today, with each day in full: tomorrow, nobody knows what 明天 was. */
export function fullPlanDate(written: string, now = new Date()): string {
  if (REPEATED.test(written)) return written;
  const date = inDigits(written).replace(
    /[今明后]年/,
    ([which]) => `${now.getFullYear() + '今明后'.indexOf(which!)}年`,
  );
  if (date.search(DATE) >= 0 || date.search(WITH_HYPHENS) >= 0) return inFull(date, midnight(now, -PASSED_DAYS));
  const span = daysFromToday(date, now);
  if (!span) return date;
  const days = [...new Set([span.first, span.last].map(fullDate))].join('至');
  return inOneLine(date.replace(span.words, `${days} `));
}

/**
 * Writes each day and month in full. A day without a year is the next one since the day in front of it, or since `from`.
 */
function inFull(date: string, from: Date): string {
  let last = from;
  const withYear = (_: string, ...found: unknown[]) => {
    const { year, month, day, another } = found.at(-1) as Record<string, string | undefined>;
    const next = new Date(Number(year ?? last.getFullYear()), Number(month ?? last.getMonth() + 1) - 1);
    next.setDate(Number(day ?? another ?? 1));
    if (!year && next < last) next.setFullYear(next.getFullYear() + 1);
    last = next;
    return (day ?? another) ? fullDate(next) : `${next.getFullYear()}年${month}月`;
  };
  return inDigits(date)
    .replace(WITH_HYPHENS, (_, year, month, day) => `${year}年${month}月${day ? `${day}日` : ''}`)
    .replace(DATE, withYear);
}

/** The days that a date names, in their order. A month counts as its last day. */
const daysOf = (date: string, from: Date): number[] =>
  Array.from(inFull(date, from).matchAll(FULL_DATE), ([, year, month, day]) =>
    new Date(Number(year), Number(month) - (day ? 1 : 0), Number(day ?? 0)).getTime(),
  );

/** Whether the last day that a plan names has passed, and nothing says that the plan goes on. */
export function planIsOver({ date }: Pick<PlanEntry, 'date'>, now = new Date()): boolean {
  const last = daysOf(date, midnight(now, -PASSED_DAYS)).at(-1);
  return last !== undefined && last < midnight(now).getTime() && !REPEATED.test(date) && !GOES_ON.test(date);
}

/**
 * The day on which a plan is due next. Those without a day come last. So do habits, and plans of which nobody knows when
 * they end: they would stand before everything else for ever.
 */
export function planDue({ date }: Pick<PlanEntry, 'date'>, now = new Date()): number {
  const today = midnight(now);
  const [, weekdays] = WEEKLY.exec(date) ?? [];
  if (weekdays)
    return Math.min(...weekdays.match(/[^、和]/g)!.map((day) => daysFromToday(`周${day}`, now)!.first.getTime()));
  const days = daysOf(date, REPEATED.test(date) ? today : midnight(now, -PASSED_DAYS));
  const isToCome = days.length > 0 && days.at(-1)! >= today.getTime();
  return isToCome ? Math.max(days[0]!, today.getTime()) : Number.MAX_VALUE;
}
