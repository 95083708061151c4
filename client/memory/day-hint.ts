/** Days as the user or a model names them, compared with the dates in the memory. */

export interface DayHint {
  /** Missing in 10月24日. */
  year?: number;
  month: number;
  day: number;
}

const FULL = /(?<year>\d{4})\s*[年/.-]\s*(?<month>\d{1,2})\s*[月/.-]\s*(?<day>\d{1,2})/;
const CHINESE = /(?<month>\d{1,2})\s*月\s*(?<day>\d{1,2})/;
const SHORT = /^\s*(?<month>\d{1,2})[/.-](?<day>\d{1,2})\s*$/;

const NUMERALS = '零一二三四五六七八九';

/** 十月二十四 as 10月24. */
const inDigits = (text: string) =>
  text.replace(/[一二三四五六七八九十]+(?=\s*月)|(?<=月\s*)[一二三四五六七八九十]+/g, (numeral) => {
    const add = (sum: number, digit: string) => (digit === '十' ? (sum || 1) * 10 : sum + NUMERALS.indexOf(digit));
    return String([...numeral].reduce(add, 0));
  });

export function recallDateHintOf(words: string): DayHint | null {
  const text = inDigits(words);
  const { year, month, day } = (FULL.exec(text) ?? CHINESE.exec(text) ?? SHORT.exec(text))?.groups ?? {};
  return month ? { ...(year && { year: Number(year) }), month: Number(month), day: Number(day) } : null;
}

/** Whether a date such as 2026年10月24日 or 2026-10-24 names the day. One without a year isn't that of a certain year. */
export function recallDiaryDateMatches({ year, month, day }: DayHint, date: string): boolean {
  // 1月1日 is neither part of 11月1日 nor of 1月12日.
  const whole = (number: number) => `(?<!\\d)0?${number}(?!\\d)`;
  const before = year ? `${year}\\s*[年-]\\s*` : '';
  return new RegExp(`${before}${whole(month)}\\s*[月-]\\s*${whole(day)}`).test(date);
}
