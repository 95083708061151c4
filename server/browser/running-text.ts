/**
 * Compares texts of a page that may have changed by themselves: a clock runs on, while an appointment that was moved
 * doesn't follow the time.
 */

const UNITS: Readonly<Record<string, number>> = { 天: 86_400, 小: 3600, 时: 3600, 分: 60, 秒: 1 };
const DURATION = /(?:\d+\s?(?:天|小时|时|分钟?|秒钟?|s\b)\s?)+前?/;
const CLOCK = /\d+(?:\s?[:：]\s?\d\d){1,2}(?!\d)/;
/** A time begins with its first digit. To try every digit of a long number would take minutes. */
const TIMES = new RegExp(`(刚刚|刚才|(?<!\\d)(?:${DURATION.source}|${CLOCK.source}))`);
const NUMBERS = /(\d+(?:[.,]\d+)*)/;

/** Pages show the time a little late. */
const LATE_S = 3;

/**
 * Which numbers differ between two texts, by their places there; null if anything else does. `seconds` have passed in
 * between, and what only shows that is no difference.
 */
export function changedNumbers(before: string, now: string, seconds: number): number[] | null {
  if (before === now) return [];
  const [old, parts] = [before.split(TIMES), now.split(TIMES)];
  // Times stand at the odd places, between the other words; numbers do among those.
  if (old.length !== parts.length || old.some((each, i) => i % 2 === 1 && !follows(each, parts[i]!, seconds)))
    return null;
  const [words, others] = [old, parts].map((all) =>
    all
      .filter((_, i) => i % 2 === 0)
      .join('\n')
      .split(NUMBERS),
  );
  if (words!.length !== others!.length || words!.some((each, i) => i % 2 === 0 && each !== others![i])) return null;
  return words!.flatMap((each, i) => (each === others![i] ? [] : [i]));
}

/** Whether the only number in a text may be the seconds that are left. */
export function hasCountedDown(before: string, now: string, seconds: number): boolean {
  const [old, next] = [before, now].map((text) => Number(/^\D*(\d+)\D*$/.exec(text)?.[1]));
  return withoutNumbers(before) === withoutNumbers(now) && next! < old! && old! - next! <= seconds + LATE_S;
}

export const withoutNumbers = (text: string) => text.replace(/\d+(?:[.,:]\d+)*/g, '#');

/** Whether a time is what another has become after so many seconds. */
function follows(before: string, now: string, seconds: number): boolean {
  if (before === now) return true;
  const [a, b] = [before, now].map((time) => time.split(/[:：]/).map(Number));
  const isClock = a!.length > 1;
  if (isClock !== b!.length > 1) return false;
  if (!isClock) {
    const [old, next] = [lengthOf(before), lengthOf(now)];
    const step = Math.max(old.step, next.step);
    // A course of two hours hasn't become one of three, but what happened two hours ago may be older now.
    const late = /[前刚]/.test(now) ? step : Math.min(60, step);
    return Math.abs(next.seconds - old.seconds) <= seconds + LATE_S + late;
  }
  const passed = inLastUnit(b!) - inLastUnit(a!);
  const hasRun = Math.abs(passed) <= seconds + LATE_S;
  if (a!.length !== b!.length || a!.length > 2) return hasRun;
  // "12:30" may be minutes and seconds, or the time of day, as appointments have it. Those begin at full five minutes.
  const isAppointment = [a, b].every((time) => time![1]! % 5 === 0);
  return (hasRun && !isAppointment) || Math.abs(passed * 60 - seconds) <= 60 + LATE_S;
}

const inLastUnit = (time: readonly number[]) => time.reduce((sum, each) => sum * 60 + each, 0);

/** A duration in seconds, and the smallest unit that it is told in. */
function lengthOf(duration: string) {
  const parts = [...duration.matchAll(/(\d+)\s?([天小时分秒s])/g)].map(([, count, unit]) => ({
    count: Number(count),
    unit: UNITS[unit!] ?? 1,
  }));
  return { seconds: parts.reduce((sum, { count, unit }) => sum + count * unit, 0), step: parts.at(-1)?.unit ?? 60 };
}
