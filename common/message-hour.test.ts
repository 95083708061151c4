/*
 * Pins the hour read from Chinese, English and ISO times, including noon, midnight, an hour past
 * 23 and texts without a time.
 */
import { expect, test } from 'vitest';
import { messageHour } from './message-hour.ts';

test.each([
  ['下午1:23:43', 13],
  ['晚上11点', 23],
  ['凌晨12:05:00', 0],
  ['上午12:30', 0],
  ['00:15:00', 0],
  ['12:30:00', 12],
  ['2:05 am', 2],
  ['12:05 PM', 12],
  ['2024-10-17T02:30:00', 2],
  ['2024-10-17 at some time', null],
  ['25:00', null],
  ['昨天', null],
  [undefined, null],
])('the hour of %s is %s', (timestamp, hour) => {
  expect(messageHour(timestamp)).toBe(hour);
});
