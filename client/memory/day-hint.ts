/** Days and months as the user or a model names them: compared with the dates in the memory, and with today. */
import type { PlanEntry } from '../../common/memory.ts';
import { daysToWeekday, midnight } from '../base/calendar.ts';
import { numberOf } from '../base/chinese-numbers.ts';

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
const SHORT_MONTH = /^\s*(?<year>\d{4})[/.-](?<month>\d{1,2})\s*$/;

/** Writes 十月二十四 as 10月24. */
const inDigits = (text: string) =>
  text.replace(/[一二三四五六七八九十]{1,3}(?=\s{0,9}月)|(?<=月\s{0,9})[一二三四五六七八九十]{1,3}/g, (numeral) =>
    String(numberOf(numeral)),
  );

/** The day that a text names, or 上个月: other months are mostly mentioned by the way. */
export function recallDateHintOf(words: string): DayHint | null {
  const text = inDigits(words);
  const { year, month, day } = (FULL.exec(text) ?? CHINESE.exec(text) ?? SHORT.exec(text))?.groups ?? {};
  return month ? { ...(year && { year: Number(year) }), month: Number(month), day: Number(day) } : lastMonthOf(text);
}

/** The month meant by 上个月 or 上上个月. */
function lastMonthOf(text: string): DayHint | null {
  const [, back] = /(?<!上)(上+)个月/.exec(text) ?? [];
  if (!back) return null;
  const now = new Date();
  const then = new Date(now.getFullYear(), now.getMonth() - back.length);
  return { year: then.getFullYear(), month: then.getMonth() + 1 };
}

/** The day that a text names, or else its month. */
export function dayOrMonthOf(text: string): DayHint | null {
  const { year, month } = (MONTH.exec(text) ?? SHORT_MONTH.exec(text))?.groups ?? {};
  return recallDateHintOf(text) ?? (month ? { ...(year && { year: Number(year) }), month: Number(month) } : null);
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

/** Signs of a plan without an end: it repeats, or begins on a day, as "5日起". Or of one whose day is none that we know. */
const ENDLESS = /[每起始]|[月日号以之往]后|^(?:[明来后次]|下一)年|[农阴]历/;
/** Signs of a plan that lasts, whether or not `LAST` finds until when. */
const LASTS = /[至到、~～—–]|-(?!\s*\d)|周|次日|前后|左右/;
/** The last of several days, as in "10月1-7日", "12月23、24日" or "2026-12-30 - 2027-01-02". */
const LAST =
  /[至到~～—–、，,和或及-]\s*(?:(?:(?<year>\d{4})\s*[年/.-]\s*)?(?<month>\d{1,2})\s*[月/.-]\s*)?(?<day>\d{1,2})([日号\s（(]\D*)?$/;
const NUMBERS = /\d+|[一二两三四五六七八九十]+/g;
const HOUR = '[\\d一二两三四五六七八九十]{1,3}(?:(?:[:：]\\d\\d){1,2}|[点时](?:半|\\d{1,2}分)?)';
/** The day's name in its week, and a time of day, or from when to when on its day a plan lasts. */
const WITHIN_DAY = new RegExp(`(?:周|星期|礼拜)[一二三四五六日天]|${HOUR}(?:\\s*[至到~～—–-]\\s*${HOUR})?`, 'g');

/** Whether the last day of a plan, or its month, has passed. In December, a plan for 1月5日 is one for the next year. */
export function planIsOver({ date }: Pick<PlanEntry, 'date'>, now = new Date()): boolean {
  const first = dayOrMonthOf(date);
  const last = first && lastDayOf(date, first);
  return first !== null && last !== null && spansOf(first, last, now)[0]!.end < midnight(now).getTime();
}

/** The last day of a plan, which is mostly its `first`. Null if the plan has none, or none that is understood. */
function lastDayOf(date: string, first: DayHint): DayHint | null {
  const days = inDigits(date).replace(WITHIN_DAY, '');
  if (ENDLESS.test(days)) return null;
  const { year, month, day } = (first.day && LAST.exec(days)?.groups) || {};
  if (day) return { ...(year && { year: Number(year) }), month: Number(month ?? first.month), day: Number(day) };
  // Any other number may stand for another day, or for how long the plan lasts.
  const hasMore = (days.match(NUMBERS)?.length ?? 0) > Object.keys(first).length;
  return hasMore || LASTS.test(days) ? null : first;
}

/** When a plan may begin and end, the likeliest year first. A month counts as its last day. */
function spansOf(first: DayHint, last: DayHint, now: Date) {
  const today = midnight(now).getTime();
  // Day 0 ends the month before.
  const timeOf = ({ month, day }: DayHint, year: number) => new Date(year, day ? month - 1 : month, day ?? 0).getTime();
  const spanIn = (year: number) => {
    const [begin, end] = [timeOf(first, year), timeOf(last, last.year ?? year)];
    return { begin, end: end < begin ? timeOf(last, year + 1) : end };
  };
  // Plans are made ahead: without a year, a day that has passed is meant only if it is much closer than the next one.
  const distance = ({ begin, end }: ReturnType<typeof spanIn>) => Math.max(begin - today, 3 * (today - end), 0);
  return (first.year ? [first.year] : [-1, 0, 1].map((years) => now.getFullYear() + years))
    .map(spanIn)
    .sort((one, other) => distance(one) - distance(other));
}

const WEEK = '日一二三四五六';

/**
 * The day on which a plan that isn't over is due next. Those without a day come last, and so do habits, which would
 * stand before everything else for ever.
 */
export function planDue({ date }: Pick<PlanEntry, 'date'>, now = new Date()): number {
  const [, weekdays] = /每个?(?:周|星期|礼拜)([一二三四五六日天][一二三四五六日天、和]*)/.exec(date) ?? [];
  if (weekdays)
    return midnight(now, Math.min(...weekdays.match(/[^、和]/g)!.map((day) => daysUntil(day, now)))).getTime();
  const first = dayOrMonthOf(date);
  const repeats = date.includes('每');
  if (!first || (ENDLESS.test(date) && !repeats)) return Number.MAX_VALUE;
  const today = midnight(now).getTime();
  const spans = spansOf(first, lastDayOf(date, first) ?? first, now);
  // One that has begun and isn't over lasts until today, or repeats.
  if (!repeats) return Math.max(today, spans[0]!.begin);
  return Math.min(Number.MAX_VALUE, ...spans.map(({ begin }) => begin).filter((day) => day >= today));
}

const weekdayOf = (name: string): number => WEEK.indexOf(name.replace('天', '日'));

const daysUntil = (weekday: string, now: Date): number => (weekdayOf(weekday) - now.getDay() + 7) % 7;

/** The day that the user means by 今晚, 大后天 or 下周三; undefined when they name none in this way. */
export function dayFromToday(text: string, now = new Date()): number | undefined {
  const [, near] = /(今|明|大?后)[天日早晚]/.exec(text) ?? [];
  if (near) return midnight(now, ['今', '明', '后', '大后'].indexOf(near)).getTime();
  const [, next, weekday] = /(下?)个?(?:周|星期|礼拜)([一二三四五六日天])/.exec(text) ?? [];
  if (!weekday) return undefined;
  return midnight(now, next ? daysToWeekday(1, weekdayOf(weekday), now) : daysUntil(weekday, now)).getTime();
}
