/*
 * Feeds `readSummary` the replies that models really give, from broken JSON to echoes of the
 * template, and compares the lists that come out. Cases that depend on today fake the clock around
 * the reading alone.
 */
import { expect, test, vi } from 'vitest';
import { readSummary } from './answer.ts';

const read = (reply: string) => readSummary(reply, '欧丝翠');

// Where the reply is cut off, the object is closed after its last whole list, so the half-written
// `preference` is dropped and `promise` stays.
test.each([
  ['among other words', '好的{笑}，整理好了：\n```json\n{"promise": ["每周日通话"]}\n```\n还要别的吗？'],
  ['within another object', '{"memory": {"promise": ["每周日通话"]}}'],
  ['in a list', '[{"promise": ["每周日通话"]}]'],
  ['cut off within the next list', '{"promise": ["每周日通话"], "preference": ["用户养猫", "用户对花'],
  ['with a comma too many', '{"promise": ["每周日通话",],}'],
  ['with a comma too few', '{"promise": ["每周日通话"] "preference": null}'],
  ['in other quotation marks', "{'promise': ['每周日通话'], 'preference': None}"],
  ['with a row that is an object', '{"promise": [{"content": "每周日通话"}, null, {}, ["x"]]}'],
  ['with rows that say nothing', '{"promise": ["约定", "暂无明确约定", "每周日通话", " ", "每周日通话"]}'],
  [
    'beside lists without a text',
    '{"promise": ["每周日通话"], "preference": [[]], "plan": [null, {}], "motivation": ["动机"]}',
  ],
  ['beside a list that is none', '{"promise": ["每周日通话"], "preference": "用户养猫", "plan": null}'],
])('a list is read %s', (_, reply) => {
  // `toEqual` ignores keys that are undefined, as those of absent lists are.
  expect(read(reply)).toEqual({ promise: ['每周日通话'] });
});

test.each([
  ['', ''],
  ['the persona’s own reply', '嗯，{我都记下了}，晚安。'],
  ['an object without the lists', '{"summary": "聊了猫"}'],
  ['no list that is whole', '{"diary": [{"date": "2026年8月11日", "content": "去了'],
  [
    'the template itself',
    '{"diary": [{"date": "2026年8月11日", "content": "内容"}], "preference": ["用户偏好"], "plan": []}',
  ],
])('no memories: %s', (_, reply) => {
  // In the template's case each filled list loses all its rows, which gives null; a reply with
  // only empty lists would give a summary.
  expect(read(reply)).toBeNull();
});

test.each([
  ['2026-08-01', '2026年8月1日'],
  ['8月11日 晚上', '2026年8月11日'],
  ['12/31', '2025年12月31日'],
  ['2026年8月12日', ''],
  ['昨天', ''],
])('the day of an entry: %s', (date, expected) => {
  // At noon on 11 August 2026, a date without a year is sought from 12 August 2025 on: 12/31 falls
  // in 2025, 8月11日 is today. 12 August 2026 is still to come, so it becomes empty.
  vi.useFakeTimers({ now: new Date(2026, 7, 11, 12) });
  const diary = read(JSON.stringify({ diary: [{ date, content: '看海' }] }))!.diary;
  // Restored before the assertion, so that a failing one doesn't leave the clock faked.
  vi.useRealTimers();
  expect(diary).toEqual([{ date: expected, content: '看海', essences: [] }]);
});

// Plan dates pass the same filter for template words as contents, so the sample day must not be
// one of these.
test('a plan may be due on the very day that the template shows', () => {
  const plan = [{ date: '2026年8月11日', content: '面试' }];
  expect(read(JSON.stringify({ plan }))).toEqual({ plan });
});

test('a plan for tomorrow is noted with its date', () => {
  vi.useFakeTimers({ now: new Date(2026, 7, 11, 12) });
  const { plan } = read('{"plan": [{"date": "明天 15:00", "content": "面试"}]}')!;
  vi.useRealTimers();
  expect(plan).toEqual([{ date: '2026年8月12日 15:00', content: '面试' }]);
});

test('what was removed is named in any form', () => {
  const removed = ['用户住在上海', { date: '待定', content: '考驾照' }, '去掉的旧内容', null];
  // The empty `promise` survives because it had no rows to lose.
  expect(read(JSON.stringify({ promise: [], removed }))).toEqual({
    promise: [],
    removed: ['用户住在上海', '待定 · 考驾照'],
  });
});

test('texts may break the rules of JSON', () => {
  // The inner quotation marks are unescaped and the line break is a raw one, which becomes a
  // space.
  const reply = '{"diary": [{"date": "2025-08-01", "content": "他说"累"，\n就睡了", "essences": "加班、头疼"}]}';
  expect(read(reply)).toEqual({
    diary: [{ date: '2025年8月1日', content: '他说"累"， 就睡了', essences: ['加班', '头疼'] }],
  });
});

test('what the persona likes herself is nothing about the user', () => {
  // The second also begins with her name, but mentions 用户 and so stays.
  const preference = ['欧丝翠喜欢红茶', '欧丝翠要叫用户小林', '用户喜欢绿茶'];
  expect(read(JSON.stringify({ preference }))).toEqual({ preference: preference.slice(1) });
});
