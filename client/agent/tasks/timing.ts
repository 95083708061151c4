/**
 * Reads a task from the persona's words, such as "每天 09:00 提醒我喝水": when it is due, then what it is about. All times are
 * local.
 */
import type { TaskPlan } from '../../../common/tasks.ts';
import {
  both,
  clockAt,
  daysToWeekday,
  EVERY_DAY,
  everyMonth,
  everyWeek,
  everyYear,
  inDays,
  nextTimeOn,
  NO_DAY,
  onDate,
  WEEK,
  WEEKDAYS,
  weekdayOf,
  type Clock,
  type Days,
} from '../../base/calendar.ts';
import { NUMBER, numberOf } from '../../base/chinese-numbers.ts';
import { DAY_MS, withoutEnd } from '../../base/text.ts';
import { findReplyTags } from '../../chat/roleplay/reply-tags.ts';
import { clockOf, CLOCKS, PERIOD } from './clock.ts';
import { CHANGES, isLimited, NAMED_BY_NUMBER, NAMES_CLOCK, NAMES_DAY } from './further-words.ts';
import { HOUR_MS, LENGTH, lengthOf, MINUTE_MS, UNIT } from './lengths.ts';

/** What a piece of the persona's words says about the time. */
interface Told {
  days?: Days;
  /** The time of day; null when more than one is possible. */
  clock?: Clock | null;
  /** A length of time from now on, regardless of day and clock. */
  span?: { nextAt: number; intervalMs: number };
}

const ANY_DAY: Days = { fits: () => true };
const MORNING: Clock = { hours: 9, minutes: 0 };
/** Until this hour the night isn't over, and 明早 is the morning that comes next. */
const DAWN = 5;

/** Several lengths of time, such as 1小时30分. A model that is stuck repeats them without end. */
const LENGTHS = `(?:${LENGTH}\\s*){1,9}`;

/** Weekdays in rising order, as in 每周一三五. In 每周一一起吃饭, only the first 一 is a weekday; in 每周三次 and 每周三天, none is. */
const ROW = `(?:天|一?二?三?四?五?六?日?)(?<=[${WEEKDAYS}天])(?![点时]|[${WEEKDAYS}]?(?:[次遍回个]|天(?!气)))`;
const ROWS = `${ROW}(?:\\s*(?:、|[,和与及]\\s*(?=每?${WEEK})|[到至~-])\\s*每?${WEEK}?${ROW})*`;

/**
 * A pattern for one piece of the persona's words. `#` stands for a number. The piece begins behind all blanks: if it could
 * take some of them, thousands would be tried in each way to share them.
 */
const patternOf = (source: string) =>
  new RegExp(`[\\s,()]*(?![\\s,()])(?:[在于的]\\s*(?!\\s))?(?:${source.replaceAll('#', `(${NUMBER})`)})`, 'iy');

const DAY = '#\\s?[日号]';
/** A month and a day. 八月十五 is the lunar calendar's, unless it is called a 日. */
const DATE = '(?!八月十五(?![日号]))#\\s*月\\s*#(?:\\s?[日号])?';

/** Patterns for all pieces that tell a time. The first that fits counts. */
const PIECES: readonly [RegExp, (found: RegExpExecArray, now: Date) => Told][] = [
  // The number of times may stand before the time.
  [patternOf('[单仅只]?一?次(?=[\\s,]|$)'), () => ({})],
  [patternOf(`每一?[天日]|天天|每(?=${PERIOD})`), () => ({ days: EVERY_DAY })],
  [patternOf('每?个?工作日'), () => ({ days: everyWeek(weekdaysIn('一到五')) })],
  [patternOf(`每个?${WEEK}末`), () => ({ days: everyWeek(weekdaysIn('六日')) })],
  [patternOf(`每个?${WEEK}(?:\\s?${WEEK})?(${ROWS})`), ([, rows]) => ({ days: everyWeek(weekdaysIn(rows!)) })],
  [patternOf(`每个?月[\\s的]?(?:${DAY}|底|最后一天)`), ([, day = '31']) => ({ days: everyMonth(numberOf(day)) })],
  [patternOf(`每年[\\s的]?${DATE}`), ([, month, day]) => ({ days: everyYear(numberOf(month!), numberOf(day!)) })],
  [patternOf(`每\\s?(${NUMBER}?\\s?个?(?:小时)?)[\\s的]?整点`), ([, length], now) => onTheHour(lengthOf(length!), now)],
  [patternOf(`每(隔)?\\s*(${LENGTH}|个?小时|分钟)`), ([, apart, length], now) => every(lengthOf(length!), apart, now)],
  [patternOf(`(?:再?过\\s*)?(${LENGTHS})[之以过]?后`), ([, length], now) => after(lengthOf(length!), now)],
  [patternOf(`再?过\\s*(${LENGTHS})(?!年)`), ([, length], now) => after(lengthOf(length!), now)],
  // At the beginning, 半小时 喝水 says when. Behind another time, it says how long.
  [
    patternOf(`(?<!.)((?:${LENGTH}){1,2})(?<![天周期拜])(?=[\\s,])`),
    ([, length], now) => after(lengthOf(length!), now),
  ],

  [patternOf('今(?:[天日]|(?=[早晚]))'), (_, now) => ({ days: inDays(0, now) })],
  [patternOf('明天?(?=早|清晨)'), (_, now) => ({ days: now.getHours() < DAWN ? ANY_DAY : inDays(1, now) })],
  [patternOf('明(?:[天日]|(?=晚))'), (_, now) => ({ days: inDays(1, now) })],
  [patternOf('(大*)后天'), ([, more], now) => ({ days: inDays(2 + more!.length, now) })],
  [patternOf(`(这个?|本|下+个?)?${WEEK}(${ROWS})`), ([, which, rows], now) => ({ days: weekday(rows!, which, now) })],
  [
    patternOf(`(?:(\\d{4}|[〇零一二三四五六七八九]{4}|[今明后])年\\s*)?${DATE}`),
    ([, ...date], now) => ({ days: dateOf(date, now) }),
  ],
  [
    patternOf('(\\d{4})[-/.](\\d{1,2})[-/.](\\d{1,2})(?:t|(?!\\d))'),
    ([, ...date], now) => ({ days: dateOf(date, now) }),
  ],
  [
    patternOf(`()(\\d{1,2})[-/](\\d{1,2})(?=[\\s,]|$)(?!\\s*(?:个|${UNIT}))`),
    ([, ...date], now) => ({ days: dateOf(date, now) }),
  ],
  [
    patternOf(`(下个?|这个|本)月的?${DAY}`),
    ([, which, day], now) => ({ days: dayOfMonth(which!.startsWith('下') ? 1 : 0, numberOf(day!), now) }),
  ],
  [
    patternOf(`${DAY}(?!${NAMED_BY_NUMBER})`),
    ([, day]) => ({ days: { fits: (each) => each.getDate() === numberOf(day!) } }),
  ],

  ...CLOCKS.map((clock): (typeof PIECES)[number] => [patternOf(clock), ({ groups }) => ({ clock: clockOf(groups!) })]),
];

/** The weekdays that are named, numbered as `getDay` does. */
function weekdaysIn(rows: string): number[] {
  const names = rows.replaceAll('天', '日').replace(/[^一二三四五六日到至~-]/g, '');
  const all = names.replace(/(.)[到至~-](.)/g, (_, first, last) =>
    WEEKDAYS.slice(WEEKDAYS.indexOf(first), WEEKDAYS.indexOf(last) + 1),
  );
  return [...all].map(weekdayOf);
}

/** The next day with this name, or with 下 the one in the next week. */
function weekday(rows: string, which: string | undefined, now: Date): Days {
  const [day, ...others] = weekdaysIn(rows);
  if (others.length > 0) return NO_DAY;
  return which
    ? inDays(daysToWeekday(which.split('下').length - 1, day!, now), now)
    : { fits: (each) => each.getDay() === day };
}

function dateOf([year, month, day]: (string | undefined)[], now: Date): Days {
  const years = ['今', '明', '后'].indexOf(year ?? '');
  const named = years < 0 ? year && numberOf(year) : now.getFullYear() + years;
  return onDate(named || null, numberOf(month!), numberOf(day!), now);
}

function dayOfMonth(months: number, day: number, now: Date): Days {
  const first = new Date(now.getFullYear(), now.getMonth() + months);
  return onDate(first.getFullYear(), first.getMonth() + 1, day, now);
}

const isWholeDays = (ms: number) => ms > 0 && ms % DAY_MS === 0;

function after(ms: number, now: Date): Told {
  if (!isWholeDays(ms)) return { span: { nextAt: now.getTime() + ms, intervalMs: 0 } };
  return { days: { ...inDays(ms / DAY_MS, now), clock: clockAt(now) } };
}

function onTheHour(ms: number, now: Date): Told {
  const intervalMs = ms || HOUR_MS;
  return { span: { nextAt: new Date(now.getTime() + intervalMs).setMinutes(0, 0, 0), intervalMs } };
}

/** A repeated task. `apart` stands for 隔: 每隔一天 is every other day, and 每隔两天 could mean two things. */
function every(ms: number, apart: string | undefined, now: Date): Told {
  // Each reminder costs a request.
  if (ms > 0 && ms < MINUTE_MS) return { days: NO_DAY };
  if (!isWholeDays(ms)) return { span: { nextAt: now.getTime() + ms, intervalMs: ms } };
  if (apart && ms > DAY_MS) return { days: NO_DAY };
  const intervalMs = apart ? 2 * DAY_MS : ms;
  return { days: { ...inDays(intervalMs / DAY_MS, now), intervalMs, clock: clockAt(now) } };
}

/** Makes full-width characters plain ones. The length stays the same, so that both texts can be cut at the same places. */
const inHalfWidth = (text: string): string =>
  text.replace(/[\uff01-\uff5e]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0));

/** Words that may stand between two times. */
const MORE = /[\s\p{P}\p{S}]*(?:以?及|或者?|开始|[和到至起])?/uy;

/** The contents of a reply's task tags. */
export const taskTags = (text: string): string[] =>
  findReplyTags(text).flatMap(({ name, isWhole, content }) => (name === '任务' && isWhole ? content : []));

/** Reads a task from its tag or from the tag's content. Null when the words don't tell exactly one future time. */
export function parseTaskTag(taskText: string, at = Date.now()): TaskPlan | null {
  const text = (taskTags(taskText)[0] ?? taskText).trim();
  const now = new Date(at);
  const words = inHalfWidth(text);
  const all: Told = {};
  let end = 0;
  let pieces = 0;
  const readNext = (from: number) => {
    const piece = readPiece(words, from, now);
    return piece && !isContent(piece, words, all) ? piece : null;
  };
  for (let next = readNext(end); next; next = readNext(end)) {
    if (++pieces > MOST_PIECES) return null;
    const { days, clock, span } = next.told;
    if ((clock !== undefined && all.clock !== undefined) || (span && all.span)) return null;
    Object.assign(all, next.told, days && all.days && { days: both(all.days, days) });
    end = next.end;
  }
  MORE.lastIndex = end;
  if (MORE.test(words) && readNext(MORE.lastIndex)) return null;
  const timing = timingOf(all, words.slice(end), now);
  if (!timing || Number.isNaN(new Date(timing.nextAt).getTime())) return null;
  const isByCalendar = all.days?.intervalMs && all.days.only === undefined;
  const content = withoutEnd(text.slice(end).replace(/^的?[\s，,。、：:；;）)|/—-]*/, ''), /[，,。.\s]/);
  return {
    content: content || '定时提醒',
    ...timing,
    ...(isByCalendar && { repeats: text.slice(0, end).trim() }),
  };
}

/** Nobody says in more pieces when a task is due, but a model that is stuck. */
const MOST_PIECES = 20;

interface Piece {
  text: string;
  told: Told;
  end: number;
}

function readPiece(words: string, from: number, now: Date): Piece | null {
  for (const [pattern, read] of PIECES) {
    pattern.lastIndex = from;
    const found = pattern.exec(words);
    if (found) return { text: found[0], told: read(found, now), end: pattern.lastIndex };
  }
  return null;
}

/**
 * Whether a day behind the time is part of what the task is about, as in 15:00 2号会议室开会, 18:00 工作日报提交 or
 * 今天 20:00 明天带伞. With a blank or a comma after it, it is a word of its own. So are 明天 and 每天 where no day came before.
 */
function isContent({ text, told, end }: Piece, words: string, { days, clock, span }: Told): boolean {
  const isBehindTime = told.days !== undefined && (clock !== undefined || span !== undefined);
  const isWord = /^(?:$|[\s\p{P}])/u.test(words.slice(end)) || (!days && /[今明]天|每|天天/.test(text));
  return isBehindTime && !isWord;
}

function timingOf({ days, clock, span }: Told, rest: string, now: Date): { nextAt: number; intervalMs: number } | null {
  if (CHANGES.test(rest) || clock === null || (span && (days || clock))) return null;
  const { intervalMs = 0 } = span ?? days ?? {};
  // 30分钟后 leaves nothing open that further words could tell.
  if (span && !intervalMs) return span;
  if ((!clock && NAMES_CLOCK.test(rest)) || (!days && NAMES_DAY.test(rest))) return null;
  if (intervalMs && isLimited(rest, intervalMs)) return null;
  if (span) return span;
  // The persona has named no time at all.
  if (!days && !clock) return /^\s*提醒/.test(rest) ? { nextAt: now.getTime() + HOUR_MS, intervalMs: 0 } : null;
  return { nextAt: nextTimeOn(days ?? ANY_DAY, clock ?? days?.clock ?? MORNING, now), intervalMs };
}
