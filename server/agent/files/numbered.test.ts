/*
 * Checks shortening to 255 bytes: 83 letters of three bytes and .txt make 253, one more would make
 * 257.
 */
import { expect, test } from 'vitest';
import { numbered } from './numbered.ts';

test.each([
  ['诗.txt', 0, '诗.txt'],
  ['诗.txt', 2, '诗 (2).txt'],
  [`${'长'.repeat(100)}.txt`, 0, `${'长'.repeat(83)}.txt`],
  [`${'长'.repeat(83)}.txt`, 1, `${'长'.repeat(82)} (1).txt`],
])('%s gets a name that disks take (%i)', (name, count, expected) => {
  expect(numbered(name, count)).toBe(expected);
});
