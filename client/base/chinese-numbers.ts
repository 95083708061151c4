const DIGITS = '零一二三四五六七八九';

const DIGIT = `[两${DIGITS.slice(1)}]`;
/**
 * A pattern for numbers below a hundred, and for longer ones in digits: 两三 and 七八 are guesses, not numbers. Their length
 * is limited, since some models repeat a digit without end.
 */
export const NUMBER = `(?:\\d{1,9}|${DIGIT}?十${DIGIT}?|[〇零]?${DIGIT}|[〇零])`;

/** Reads a number, such as 24 or 二十四, or a year such as 二〇二六. */
export function numberOf(text: string): number {
  if (/^\d+$/.test(text)) return Number(text);
  const digits = [...text.replaceAll('两', '二').replaceAll('〇', '零')];
  if (!digits.includes('十')) return Number(digits.map((digit) => DIGITS.indexOf(digit)).join(''));
  return digits.reduce((sum, digit) => (digit === '十' ? (sum || 1) * 10 : sum + DIGITS.indexOf(digit)), 0);
}
