/**
 * When plans are due. A plan's date names each day in full, as in "2026年12月27日 晚上7点". Older ones may lack the year,
 * which is then the one that fits today.
 */
import type { PlanEntry } from '../../common/memory.ts';
import { midnight } from '../base/calendar.ts';
import { NUMBER } from '../base/chinese-numbers.ts';
import { fullDate } from '../base/days.ts';
import { inOneLine } from '../base/text.ts';
import { inDigits } from './day-hint.ts';
import { daysFromToday } from './from-today.ts';

/** 2026-12, 2026.12.27 and 12/27. */
const WITH_SIGNS = /(?:(\d{4})[/.-]|(?<!\d)(?=\d+\/))(\d{1,2})(?:[/.-](\d{1,2}))?(?!\d)/g;
/** A day or a month, or only a day behind another one, as in 12月20日至26日. */
const DATE =
  /(?:(?<year>\d{4})\s*年\s*)?(?<month>\d{1,2})\s*月(?:\s*(?<day>\d{1,2})(?![\d点时:：])\s*[日号]?)?|(?<=\d\s?月.{0,40}[至到或和与及、，,/~～—–－-]\s*)(?<another>\d{1,2})\s*[日号]/g;
const FULL_DATE = /(\d{4})年(\d{1,2})月(?:(\d{1,2})日)?/g;

/** Signs that a date stands for many days, or for one of another calendar. 每人 is none. */
const REPEATED = /每.{0,3}[年季月周星礼天日早晚]|[农阴]历/;
const WEEKLY = /每个?(?:周|星期|礼拜)([一二三四五六日天][一二三四五六日天、和周]*)/;
const WEEKDAYS =
  /^([上下这本]个?)?(周|星期|礼拜)([一二三四五六日天]\s*[、和及至到~～—–－-]\s*)(?:周|星期|礼拜)?(?=[一二三四五六日天](?![位个起]))/;

/**
 * Signs that nobody knows when a plan ends, with # for each date that is read: an end that is neither a date nor a time
 * of day, a length of days, a habit, and words such as 起.
 */
const IS_OPEN = new RegExp(
  [
    `[至到~～—–－-]\\s*(?![\\s#~～—–－-]|${NUMBER}\\s*[点时:：]|[早晚]|[上中下]午|凌晨|傍晚|[深半]夜|次日)`,
    `(?<!周|星期|礼拜|第|初)(?![一1半][天日])(?:${NUMBER}|[几数半])\\s*个?(?:[天日晚周月年]|星期|礼拜)`,
    REPEATED.source,
    '#\\s*(?:起|开始|[以之]?后|前后|左右|当周)|[明后]年',
  ].join('|'),
);

/** Without a year, a day that passed less than this ago doesn't mean the next year. */
const PASSED_DAYS = 91;

/** The date of a plan that was noted today, with each day in full: tomorrow, nobody knows what 明天 was. */
export function fullPlanDate(written: string, now = new Date()): string {
  const [year, month, today] = [now.getFullYear(), now.getMonth(), now.getDate()];
  // 周二、周四 is a habit, and 下周二到周四 are days of one week.
  const date = written.replace(WEEKDAYS, (_, which, week, day) => `${which ?? '每'}${week}${day}${which ?? ''}${week}`);
  if (REPEATED.test(date)) return date;
  const dated = inDigits(date)
    .replace(/[今明后]年/, ([which]) => `${year + '今明后'.indexOf(which!)}年`)
    .replace(/^(?:[本这]个?)?月底/, `${month + 1}月底`)
    .replace(/^(\d{1,2})[日号]/, (_, day) => fullDate(new Date(year, month + (day < today ? 1 : 0), day)));
  const from = midnight(now, -PASSED_DAYS);
  const full = inFull(dated, from);
  return full.search(FULL_DATE) >= 0 ? full : inFull(withDays(withDays(dated, now), now), from);
}

/** Puts days in the place of the first words such as 明天. */
function withDays(date: string, now: Date): string {
  const span = daysFromToday(date, now);
  if (!span) return date;
  const days = [...new Set([span.first, span.last].map(fullDate))].join('至');
  return inOneLine(date.replace(span.words, `${days} `));
}

/** Writes each day and month in full. One without a year is the next one since that in front of it, or since `from`. */
function inFull(date: string, from: Date): string {
  let last = from;
  const withYear = (_: string, ...found: unknown[]) => {
    const { year, month, day, another } = found.at(-1) as Record<string, string | undefined>;
    const next = new Date(Number(year ?? last.getFullYear()), Number(month ?? last.getMonth() + 1) - 1);
    next.setDate(Number(day ?? another ?? 1));
    if (!year && next < last) next.setMonth(next.getMonth() + (month ? 12 : 1));
    last = next;
    return (day ?? another) ? fullDate(next) : `${next.getFullYear()}年${month}月`;
  };
  return inDigits(date)
    .replace(WITH_SIGNS, (_, year, month, day) => `${year ? `${year}年` : ''}${month}月${day ? `${day}日` : ''}`)
    .replace(DATE, withYear);
}

/** The days that a full date names, in their order. A month counts as its last day. */
const daysOf = (full: string): number[] =>
  Array.from(full.matchAll(FULL_DATE), ([, year, month, day]) =>
    new Date(Number(year), Number(month) - (day ? 1 : 0), Number(day ?? 0)).getTime(),
  );

/** Whether all days that a plan names have passed, and nothing says that it goes on. */
export function planIsOver({ date }: Pick<PlanEntry, 'date'>, now = new Date()): boolean {
  const full = inFull(date, midnight(now, -PASSED_DAYS));
  const last = Math.max(...daysOf(full));
  return last > 0 && last < midnight(now).getTime() && !IS_OPEN.test(full.replace(FULL_DATE, '#'));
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
  const days = daysOf(inFull(date, REPEATED.test(date) ? today : midnight(now, -PASSED_DAYS)));
  const isToCome = Math.max(...days) >= today.getTime();
  return isToCome ? Math.max(days[0]!, today.getTime()) : Number.MAX_VALUE;
}
