import { expect, test } from 'vitest';
import { hostActionTagGuide } from '../../chat/prompt/texts.ts';
import { parseTaskTag } from './grammar.ts';

// A Sunday.
const NOW = new Date(2026, 11, 20, 19, 0, 7).getTime();
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const at = (day: number, hours: number, minutes = 0) => new Date(2026, 11, day, hours, minutes).getTime();

test.each<[string, content: string, nextAt: number, intervalMs?: number]>([
  ['[任务:每天 09:00 提醒我喝水]', '提醒我喝水', at(21, 9), DAY],
  ['每天 21:30，吃药。', '，吃药', at(20, 21, 30), DAY],
  ['[任务：每天]', '定时提醒', at(21, 9), DAY],
  ['每 3 小时 起来活动一下', '起来活动一下', NOW + 3 * HOUR, 3 * HOUR],
  ['每2小时 09:00 喝水', '09:00 喝水', NOW + 2 * HOUR, 2 * HOUR],
  ['每0分钟 喝水', '喝水', NOW, 0],
  ['每周日 20:00 复盘', '复盘', at(20, 20), 7 * DAY],
  ['每周天 18:00 复盘', '复盘', at(27, 18), 7 * DAY],
  ['每周一 开周会', '开周会', at(21, 9), 7 * DAY],
  ['明天 14:00 提醒我开会', '提醒我开会', at(21, 14)],
  ['明天 25:70 看星星', '看星星', at(22, 2, 10)],
  ['[任务:明天 读 [三体] 第二章]', '读 [三体] 第二章', at(21, 9)],
  ['后天 提醒我交房租', '提醒我交房租', at(22, 9)],
  ['大后天 8：05 出门', '出门', at(23, 8, 5)],
  ['30 分钟后 提醒我休息', '提醒我休息', NOW + 30 * MINUTE],
  ['2小时后 收衣服', '收衣服', NOW + 2 * HOUR],
  ['3天后 浇花', '浇花', NOW + 3 * DAY],
  ['3天后天气转凉 07:30 带外套', '天气转凉  带外套', at(23, 7, 30)],
  ['21：30 吃药', '吃药', at(20, 21, 30)],
  ['18:59 吃药', '吃药', at(21, 18, 59)],
  ['提醒我喝水。', '提醒我喝水', NOW + HOUR],
])('%s', (text, content, nextAt, intervalMs = 0) => {
  expect(parseTaskTag(text, NOW)).toEqual({ content, nextAt, intervalMs });
});

test.each(['', '[任务:]', '[任务： ]', '每999999999999999天 喝水'])('no task: %j', (text) =>
  expect(parseTaskTag(text, NOW)).toBeNull(),
);

test('every time that the prompt teaches for reminders is understood', () => {
  const taught = hostActionTagGuide([]).match(/\[任务:[^频].*?\]|“.*?”/g)!;
  const contents = taught.map((text) => parseTaskTag(text.replace(/[“”]/g, ''))?.content);
  expect(contents).toEqual([
    '提醒我喝水',
    '提醒我开周会',
    '起来活动一下',
    '提醒我开会',
    '提醒我休息',
    ...Array(3).fill('定时提醒'),
  ]);
});
