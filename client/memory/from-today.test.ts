/*
 * Checks `daysFromToday` against a fixed Wednesday, late on 30 December, so that days, weeks and
 * months run over into the next year.
 */
import { expect, test } from 'vitest';
import { localDay } from '../base/text.ts';
import { daysFromToday } from './from-today.ts';

/** A Wednesday. */
const NOW = new Date(2026, 11, 30, 23, 30);

// Columns: text, words found, first day, last day, and the first day with `past`; the last two
// default to the first day. This week's 周二 is over, so it means 5 January, but 29 December with
// `past`.
test.each([
  ['昨天说的电影', '昨天', '2026-12-29'],
  ['大前天', '大前天', '2026-12-27'],
  ['今晚有空吗', '今', '2026-12-30'],
  ['大后天', '大后天', '2027-01-02'],
  ['三天前', '三天前', '2026-12-27'],
  ['两周前', '两周前', '2026-12-13', '2026-12-19'],
  ['3个月以前', '3个月以前', '2026-09-01', '2026-09-30'],
  ['上周三', '上周三', '2026-12-23'],
  ['上上个星期天', '上上个星期天', '2026-12-20'],
  ['上周末', '上周末', '2026-12-26', '2026-12-27'],
  ['上周聊了什么', '上周', '2026-12-21', '2026-12-27'],
  ['这周', '这周', '2026-12-28', '2027-01-03'],
  ['下周一起去', '下周', '2027-01-04', '2027-01-10'],
  ['上个月', '上个月', '2026-11-01', '2026-11-30'],
  ['下个月5号', '下个月5号', '2027-01-05'],
  ['周二', '周二', '2027-01-05', '2027-01-05', '2026-12-29'],
  ['周三', '周三', '2026-12-30'],
  ['周末', '周末', '2027-01-02', '2027-01-03', '2026-12-26'],
])('%s', (text, words, first, last = first, lastTime = first) => {
  const span = daysFromToday(text, NOW)!;
  expect([span.words, localDay(span.first), localDay(span.last)]).toEqual([words, first, last]);
  expect(localDay(daysFromToday(text, NOW, true)!.first)).toBe(lastTime);
});

test('other words name no days, and a long hostile text costs no time', () => {
  // 9999999999天前 does match a pattern, but gives an invalid date and is skipped.
  for (const text of ['以前天天见面', '目前天气好', '一周三次', '12月20日', '然后天黑了', '9999999999天前', ''])
    expect(daysFromToday(text)).toBeNull();
  const start = process.cpuUsage();
  for (const text of ['上', '三', '1', '周 ']) daysFromToday(text.repeat(100_000));
  // `cpuUsage` counts microseconds, so the limit is one second of computing, without time spent
  // waiting.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});
