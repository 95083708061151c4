/*
 * Checks how a plan's date is written out in full, when the plan counts as over, and in which
 * order plans are due. The current time is passed in, mostly 8 pm on 24 December 2026, so results
 * don't depend on the day of the run, and dates without a year can fall on either side of the new
 * year.
 */
import { expect, test } from 'vitest';
import { midnight } from '../base/calendar.ts';
import { fullPlanDate, planDue, planIsOver } from './plan-dates.ts';

test.each([
  ['2026年12月27日 晚上7点左右', '2026年12月27日 晚上7点左右'],
  ['2026-12-27 19:00', '2026年12月27日 19:00'],
  ['12月20日至26日', '2026年12月20日至2026年12月26日'],
  ['12月30日-1月2日', '2026年12月30日-2027年1月2日'],
  ['一月五日下午', '2027年1月5日下午'],
  ['本周末（12月27日）', '本周末（2026年12月27日）'],
  ['12月', '2026年12月'],
  ['明年9月', '2027年9月'],
  ['今年底', '2026年底'],
  ['明天晚上7点', '2026年12月25日 晚上7点'],
  ['明晚', '2026年12月25日 晚'],
  ['下周三下午', '2026年12月30日 下午'],
  ['下个月5号', '2027年1月5日'],
  ['这周末', '2026年12月26日至2026年12月27日'],
  ['每周三 19:00', '每周三 19:00'],
  ['每年3月14日', '每年3月14日'],
  ['农历正月初三', '农历正月初三'],
  ['待定', '待定'],
  ['', ''],
])('a plan noted on Christmas Eve for %j is for %j', (written, full) => {
  const now = new Date(2026, 11, 24, 20);
  expect(fullPlanDate(written, now)).toBe(full);
  // A date that is already in full must come out unchanged.
  expect(fullPlanDate(full, now)).toBe(full);
});

// A plan is over only if its last day lies before today and nothing leaves its end open, as 开始
// does. 12月1日 passed 23 days ago and is over, but 9月1日 passed 114 days ago, more than the 91
// allowed, and so means next year.
test.each([
  ['2026年12月23日 晚上', true],
  ['2026-12-24', false],
  ['12月23日 15:00-17:00', true],
  ['2026年11月', true],
  ['12月', false],
  ['12月1日', true],
  ['1月5日', false],
  ['2026年12月20日至26日', false],
  ['12月20日-26日', false],
  ['12月20-26日', false],
  ['12月20号-26号', false],
  ['2026-12-20 - 2026-12-26', false],
  ['2026.12.20-12.26', false],
  ['2026年12月23日 下午2点 - 4点', true],
  ['11月-1月', false],
  ['12月20-月底', false],
  ['2026-12-20 - 2027年1月', false],
  ['12月23、24日', false],
  ['12月20日开始', false],
  ['12月20日以后', false],
  ['9月1日', false],
  ['每年3月14日', false],
  ['每月20日-23日', false],
  ['2026-12-23 15:00:00', true],
  ['12月23日（周三）下午三点到五点半', true],
  ['12月20－30日', false],
  ['12月20日出发 12月30日返回', false],
  ['12月20日（为期两周）', false],
  ['12月23日当周', false],
  ['11月或12月', false],
  ['明年9月', false],
  ['农历11月20日', false],
  ['下周三', false],
  ['', false],
  ['2026年12月23日 晚上7点左右', true],
  ['12月20日 晚上7点左右', true],
  ['本周末（12月20日）', true],
  ['12月20日 第3节课', true],
  ['春节期间（2027年2月6日至2027年2月12日）', false],
])('on Christmas Eve, a plan for %j is over: %s', (date, isOver) => {
  expect(planIsOver({ date }, new Date(2026, 11, 24, 20))).toBe(isOver);
});

test.each([
  ['10月1-7日', '2026-10-07'],
  ['10月1日（周四）至7日（周三）', '2026-10-07'],
  ['2026-10-01 ~ 2026-10-07', '2026-10-07'],
  ['10月5日 9:00 到 10月7日 18:00', '2026-10-07'],
  ['10月6、7日', '2026-10-07'],
  ['10月6日或7日', '2026-10-07'],
  ['12月30日-1月2日', '2027-01-02'],
  ['2026年12月30日至1月2日', '2027-01-02'],
  ['2026年12月30日至2027年1月2日', '2027-01-02'],
])('a plan for %j is over once its last day is, and not in the months before', (date, lastDay) => {
  // The midnight after the last day is the first moment at which the plan is over. With a time but
  // no zone, the string is read as local time; a bare date would be read as UTC.
  const end = midnight(new Date(`${lastDay}T12:00`), 1);
  // Going back 250 days from 8 October 2026 ends on 31 January, when 10月7日 no longer means the
  // October before.
  const before = Array.from({ length: 250 }, (_, days) => midnight(end, -days - 1));
  expect([new Date(end.getTime() - 1), ...before].filter((now) => planIsOver({ date }, now))).toEqual([]);
  expect(planIsOver({ date }, end)).toBe(true);
});

test('on Christmas Eve, a Thursday, plans are due in this order', () => {
  // Due on 24, 25, 26, 28 and 31 December, 5 January and 14 March; the daily habit has no day and
  // comes last. A range that has begun is due today.
  const dates = ['12月20日至26日', '每周五', '12月26日', '每周一、三', '12月', '1月5日', '每年3月14日', '每天'];
  const due = (date: string) => planDue({ date }, new Date(2026, 11, 24, 20));
  // Sorting is stable, so starting from the reverse order exposes two plans that are wrongly due
  // at the same time.
  expect(dates.toReversed().sort((one, other) => due(one) - due(other))).toEqual(dates);
  // Habits come last, and so does what has begun and may go on for ever.
  for (const date of ['每周和节假日', '12月20日起', '待定']) expect(due(date)).toBe(due('每天'));
});
