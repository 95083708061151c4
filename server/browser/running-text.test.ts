/*
 * Checks with pairs of texts that changedNumbers tells a time running on from an appointment that
 * was moved, points to changed numbers, and stays quick on long ones.
 */
import { expect, it } from 'vitest';
import { changedNumbers } from './running-text.ts';

it.each([
  ['剩 00:12:33', '剩 00:12:03', 30, true],
  ['剩 00:12:33', '剩 00:22:33', 30, false],
  ['还有 2 天 3 小时 5 分 59 秒', '还有 2 天 3 小时 5 分 29 秒', 30, true],
  ['剩\n00\n:\n12\n:\n33', '剩\n00\n:\n12\n:\n03', 30, true],
  ['剩\n12\n分\n33\n秒', '剩\n12\n分\n03\n秒', 30, true],
  ['小明 刚刚', '小明 1 分钟前', 30, true],
  ['2 小时前', '3 小时前', 30, true],
  ['课程 2 小时', '课程 3 小时', 30, false],
  ['现在 12:59', '现在 13:00', 30, true],
  ['王医生 09:00', '王医生 10:00', 30, false],
  ['王医生 09:00', '王医生 09:30', 30, false],
  ['王医生 09:00', '李医生 09:00', 30, false],
])('tells whether "%s" has become "%s" in %i seconds by itself', (before, now, seconds, expected) => {
  expect(changedNumbers(before, now, seconds)?.length === 0).toBe(expected);
});

it('tells which numbers have changed', () => {
  // Split at its numbers, the first text becomes '', 3, ' 号 ¥', 88.5, ' 余 ', 2, ''. Only 88.5 has
  // become another number, so the result is [3].
  expect(changedNumbers('3 号 ¥88.5 余 2', '3 号 ¥89 余 2', 5)).toHaveLength(1);
});

it('passes over a number with 100,000 digits in no time', () => {
  const digits = '3'.repeat(100_000);
  expect(changedNumbers(`${digits} 元`, `${digits} 美元`, 5)).toBeNull();
});
