/** Reads a task from the persona's words, such as "每天 09:00 提醒我喝水". All times are local. */
import { findReplyTags } from '../../chat/roleplay/reply-tags.ts';

export interface TaskPlan {
  content: string;
  /** 0 for a task that comes once. */
  intervalMs: number;
  nextAt: number;
}

export const DAY_MS = 24 * 60 * 60_000;
const UNITS: Readonly<Record<string, number>> = { 分钟: 60_000, 小时: 60 * 60_000, 天: DAY_MS };

const CLOCK = /(\d{1,2})[:：](\d{2})/;
const WEEKDAYS = '日一二三四五六';

interface Timing {
  nextAt: number;
  intervalMs?: number;
  /** The words that told the time. They are no part of the content. */
  told: (string | undefined)[];
}

/** The text is a task tag or only what stands in it. Null when it is empty or names no time that exists. */
export function parseTaskTag(text: string, now = Date.now()): TaskPlan | null {
  const body = (taskTags(text)[0] ?? text).trim();
  if (!body) return null;
  const { nextAt, intervalMs = 0, told } = readTiming(body, now);
  if (Number.isNaN(new Date(nextAt).getTime())) return null;
  const rest = told.reduce<string>((left, words = '') => left.replace(words, ''), body);
  return { content: rest.replace(/[，,。.\s]+$/, '').trim() || '定时提醒', intervalMs, nextAt };
}

/** What stands in the task tags of a reply. */
export const taskTags = (text: string): string[] =>
  findReplyTags(text).flatMap(({ name, isWhole, content }) => (name === '任务' && isWhole ? content : []));

/** The first form that fits decides. */
function readTiming(body: string, now: number): Timing {
  const today = new Date(now);
  const [clock, hours = 9, minutes = 0] = CLOCK.exec(body) ?? [];
  const atClock = (days: number) =>
    new Date(today.getFullYear(), today.getMonth(), today.getDate() + days, Number(hours), Number(minutes)).getTime();
  /** Today or in so many days, or a period later if that is over. */
  const nextAtClock = (days: number, period: number) => (atClock(days) > now ? atClock(days) : atClock(days + period));

  const every = /每\s*(\d+)\s*(分钟|小时|天)/.exec(body);
  if (every) {
    const intervalMs = Number(every[1]) * UNITS[every[2]!]!;
    return { nextAt: now + intervalMs, intervalMs, told: [every[0]] };
  }
  const weekly = /每周([一二三四五六日天])/.exec(body);
  if (weekly) {
    const weekday = WEEKDAYS.indexOf(weekly[1]!.replace('天', '日'));
    const nextAt = nextAtClock((weekday - today.getDay() + 7) % 7, 7);
    return { nextAt, intervalMs: 7 * DAY_MS, told: [weekly[0], clock] };
  }
  if (body.includes('每天')) return { nextAt: nextAtClock(0, 1), intervalMs: DAY_MS, told: ['每天', clock] };
  if (body.includes('明天')) return { nextAt: atClock(1), told: ['明天', clock] };

  const later = /(\d+)\s*(分钟|小时|天)\s*后/.exec(body);
  if (later) {
    const [words, count, unit] = later;
    if (unit === '天' && clock) return { nextAt: atClock(Number(count)), told: [words, clock] };
    return { nextAt: now + Number(count) * UNITS[unit!]!, told: [words] };
  }
  const [dayAfter] = /大?后天/.exec(body) ?? [];
  if (dayAfter) return { nextAt: atClock(dayAfter === '后天' ? 2 : 3), told: [dayAfter, clock] };
  if (clock) return { nextAt: nextAtClock(0, 1), told: [clock] };
  return { nextAt: now + UNITS.小时!, told: [] };
}
