/** Reads a time of day, such as 21:30 or 晚上八点半. */
import type { Clock } from '../../base/calendar.ts';
import { NUMBER, numberOf } from '../../base/chinese-numbers.ts';

/** The hours that a part of the day covers. */
const PERIODS: Readonly<Record<string, readonly [first: number, last: number]>> = {
  凌晨: [0, 5],
  清晨: [4, 11],
  早晨: [4, 11],
  早上: [4, 11],
  早: [4, 11],
  上午: [6, 12],
  中午: [11, 14],
  下午: [12, 19],
  午后: [12, 19],
  傍晚: [16, 20],
  晚上: [17, 24],
  晚间: [17, 24],
  夜里: [20, 24],
  晚: [17, 24],
  am: [0, 11],
  pm: [12, 23],
};
export const PERIOD = `(?:${Object.keys(PERIODS).join('|')})`;

/** Minutes without 分: 二十 in 三点二十, but not the 一 in 三点一起走. */
const BARE_MINUTES = '(?:\\d{2}|〇.|零.|[二三四五]?十[一二三四五六七八九]?)(?![\\d分个人])';
const MINUTES = `(?<minutes>${NUMBER}(?=分(?!钟))|${BARE_MINUTES})分?`;

/** Patterns for a time of day. The first that fits counts. */
export const CLOCKS = [
  `(?<period>${PERIOD})?\\s*(?<hours>\\d{1,2})(?<mark>:)(?<minutes>\\d{2})(?::00)?(?![\\d:])(?:\\s*(?<suffix>[ap]m)\\b)?`,
  `(?<period>${PERIOD})?\\s*(?<hours>${NUMBER})\\s*(?<mark>[点时])(?!候)(?:[钟整]|(?<half>半)(?!价)|(?<quarters>[一三])刻|${MINUTES})?`,
  '(?<noon>中午|正午)(?![饭餐])',
];

/**
 * The time of day in a match of these patterns; `found` holds its groups. Null when there is no such time, or when two
 * are possible.
 */
export function clockOf(found: Readonly<Record<string, string | undefined>>): Clock | null {
  if (found.noon) return { hours: 12, minutes: 0 };
  const minutes = found.half ? 30 : found.quarters ? numberOf(found.quarters) * 15 : numberOf(found.minutes ?? '0');
  const hour = numberOf(found.hours!);
  const period = PERIODS[(found.suffix ?? found.period ?? '').toLowerCase()];
  // 8点 may be in the evening, while 8:00 and 8时 belong to the 24-hour clock.
  if (!period && found.mark === '点' && hour > 0 && hour <= 12) return null;
  const [first, last] = period ?? [0, 24];
  const hours = (period ? [hour, hour + 12, hour - 12] : [hour]).find((each) => each >= first && each <= last);
  return hours === undefined || minutes > 59 ? null : { hours, minutes };
}
