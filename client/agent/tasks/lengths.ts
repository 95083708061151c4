/** Reads a length of time, such as 3天 or 一个半小时. */
import { NUMBER, numberOf } from '../../base/chinese-numbers.ts';
import { DAY_MS } from '../../base/text.ts';

export const MINUTE_MS = 60_000;
export const HOUR_MS = 60 * MINUTE_MS;

/** Units of time in milliseconds. */
const UNITS: Readonly<Record<string, number>> = {
  秒钟: 1000,
  秒: 1000,
  分钟: MINUTE_MS,
  分: MINUTE_MS,
  刻钟: 15 * MINUTE_MS,
  小时: HOUR_MS,
  钟头: HOUR_MS,
  天: DAY_MS,
  周: 7 * DAY_MS,
  星期: 7 * DAY_MS,
  礼拜: 7 * DAY_MS,
};
export const UNIT = `(?:${Object.keys(UNITS).join('|')})`;
/** A pattern for a length, such as 3天, 半个小时 or 一个半小时. */
export const LENGTH = `(?:${NUMBER}(?:\\s*(?:个半?|半))?|半个?)\\s*${UNIT}`;

export function lengthOf(words: string): number {
  const pieces = words.replace(/\s/g, '').matchAll(new RegExp(`(${NUMBER})?个?(半)?个?(${UNIT})`, 'g'));
  return [...pieces].reduce((sum, [, count, half, unit]) => {
    const whole = count ? numberOf(count) : half ? 0 : 1;
    return sum + (whole + (half ? 0.5 : 0)) * UNITS[unit!]!;
  }, 0);
}
