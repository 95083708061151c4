/*
 * Checks the stored tasks through the functions that change them: tags in a reply create tasks,
 * and completing, cancelling or bringing back alters the list. The store is emptied before each
 * test, and many tests then put their own tasks, or unreadable data, under KEY. The outcome is
 * mostly read with listScheduledTasks, which sorts by due time, so expected lists follow the time
 * and not the order of creation.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ScheduledTask } from '../../../common/tasks.ts';
import { changeElsewhere, emptyStore, values } from '../../../test/memory-store.ts';
import { chatNotice } from '../../chat/services.ts';
import {
  bringBackTasks,
  cancelScheduledTask,
  completeScheduledTask,
  extractAndCreateTasks,
  formatDueTime,
  listScheduledTasks,
} from './tasks.ts';

const KEY = 'ostrel_open_tasks';
const HOUR = 60 * 60_000;
const DAY = 24 * HOUR;

const notices = vi.fn();
chatNotice.add(notices);

const create = (reply: string) => extractAndCreateTasks(reply, 'c');

beforeEach(() => {
  emptyStore();
  notices.mockClear();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

test('a reply’s tags become tasks, and one notice tells of them', () => {
  vi.setSystemTime(new Date(2026, 11, 19, 22, 0));
  // 30 February doesn't exist and is refused without harm to its neighbours. A full-width colon
  // opens a tag as well. Seen from 22:00, the daily task comes at 09:00 tomorrow, before the
  // meeting at 14:00, so the notice names 09:00 as the next time.
  const made = create('好。[任务:明天 14:00 开会][任务:2月30日 过节][表情:微笑][任务：每天 09:00 喝水]');
  vi.useRealTimers();
  expect(made.created.map(({ content }) => content)).toEqual(['开会', '喝水']);
  expect(made.failures).toEqual([
    {
      text: expect.stringContaining('「2月30日 过节」没有建成'),
      advice: expect.stringMatching(/“12月31日 23:00”.*不用再写/),
    },
  ]);
  expect(listScheduledTasks().map(({ content }) => content)).toEqual(['喝水', '开会']);
  expect(notices.mock.calls).toEqual([
    [
      {
        title: '定时任务',
        message: '✅ 已为你创建 2 个定时任务（下次：12/20 09:00），到点我会主动提醒你。\n「开会」「喝水」',
      },
    ],
  ]);
  // A reply that creates nothing gives no notice; the count stays at one.
  expect(create('好。[任务:]')).toMatchObject({ created: [], failures: [{ text: expect.any(String) }] });
  expect(notices).toHaveBeenCalledTimes(1);

  create(
    ['记得给住在杭州的外婆打电话问她的膝盖好了没有', '二', '三', '四']
      .map((name) => `[任务:明天 08:00 ${name}]`)
      .join(''),
  );
  // A long name is cut, and after three names 等 stands for the rest.
  expect(notices.mock.calls[1]![0].message).toMatch(/\n「记得给住在杭州的外婆打电话问她的膝盖好了…」「二」「三」等$/);
});

test('the persona learns how to say what was refused', () => {
  vi.setSystemTime(new Date(2026, 11, 19, 18, 0));
  const adviceFor = (body: string) => create(`[任务:${body}]`).failures[0]!.advice;
  // A repetition with an end or a later start can't be kept as one task. The advice is to write a
  // tag for each time.
  const limited = adviceFor('每小时 喝水，到22:00为止');
  const others = ['每天 08:00 喝水，直到周五', '每 10 分钟 叫我，持续半小时', '从明天开始 每天 08:00 跑步'];
  expect([limited, ...others.map(adviceFor)]).toEqual(Array(4).fill(expect.stringMatching(/每一次各写一个/)));
  expect(adviceFor('每天 9:00、21:00 学习30分钟')).toContain('给每个时间各写一个标签，比如“每天 09:00”“每天 21:00”');
  expect(adviceFor('明天 8点 起床')).not.toContain('重复');
  // The examples in the advice are fed back as tags, so the persona is never told to write
  // something that would be refused again.
  const examples = limited.match(/“.*?”/g)!.map((example) => `[任务:${example.slice(1, -1)}]`);
  expect(create(examples.join('')).failures).toEqual([]);
  vi.useRealTimers();
});

test('what is promised twice comes once, and a tag without an end isn’t passed over', () => {
  const promise = '好。[任务:每天 09:00 喝水][任务:每天 09:00 吃药][任务:30分钟后 休息][任务:30分钟后 休息]';
  create(promise);
  // The first tag differs from the stored one only by a space, 提醒我 and a full stop, and so counts
  // as the same promise. Another hour makes another task, and the tag without its bracket is
  // reported.
  const again = create('记下了。[任务:每天  09:00 提醒我喝水。][任务:每天 10:00 喝水][任务:明天 开会');
  expect(again.failures).toMatchObject([{ text: expect.stringContaining('「明天 开会」') }]);
  expect(
    listScheduledTasks()
      .map(({ content }) => content)
      .sort(),
  ).toEqual(['休息', '吃药', '喝水', '喝水']);
});

const task = (id: string, nextAt: number, intervalMs = 0): ScheduledTask => ({
  id,
  content: id,
  intervalMs,
  nextAt,
  createdAt: 0,
});

test('a change touches its own task alone', () => {
  emptyStore({ [KEY]: [task('here', 1), task('there', 2)] });
  // Another page has moved one task and added another since. Cancelling must start from what is
  // stored now; writing back the list read earlier would undo both changes.
  changeElsewhere(KEY, [task('here', 1), task('there', 3), task('new', 4)]);
  cancelScheduledTask('here');
  expect(listScheduledTasks()).toEqual([task('there', 3), task('new', 4)]);
});

test('what can’t be read counts as no task, and is put aside once', () => {
  // Broken JSON is kept under a key of its own, so the second reading finds nothing to report. In
  // a list that can be read, only the entries that aren't tasks are dropped.
  emptyStore({ [KEY]: '{"a' });
  expect(listScheduledTasks()).toEqual([]);
  expect(listScheduledTasks()).toEqual([]);
  expect(values.get(`ostrel_unreadable_${KEY}`)).toBe('{"a');
  expect(console.error).toHaveBeenCalledTimes(1);
  emptyStore({ [KEY]: [null, { id: 'x' }, task('whole', 1)] });
  expect(listScheduledTasks()).toEqual([task('whole', 1)]);
});

test('a task that is done goes; one that was cancelled or done meanwhile isn’t done again', () => {
  emptyStore({ [KEY]: [task('once', 5), task('other', 5)] });
  expect(completeScheduledTask(task('once', 5))).toBe(true);
  expect(completeScheduledTask(task('once', 5))).toBe(false);
  // The planned time must match as well as the id. A task that has meanwhile moved on to its next
  // time can't be completed again for the old one.
  expect(completeScheduledTask(task('other', 4))).toBe(false);
  expect(listScheduledTasks()).toEqual([task('other', 5)]);
});

// A period that can't be used ends the task, as if it came once. With a good period but an absurd
// planned time, the next time is reckoned from now: hour 500 gives hour 501.
test.each<[string, wrong: object, next: Partial<ScheduledTask>[]]>([
  ['a period of almost nothing', { intervalMs: 1e-9 }, []],
  ['a negative period', { intervalMs: -HOUR }, []],
  ['no period', { intervalMs: null }, []],
  ['a period without end', { intervalMs: 1e308 }, []],
  ['a time long before all dates', { intervalMs: HOUR, nextAt: -1e308 }, [{ nextAt: 501 * HOUR, intervalMs: HOUR }]],
])('a task with %s ends or has a next time at once', (_, wrong, next) => {
  emptyStore({ [KEY]: [{ ...task('x', 1), ...wrong }] });
  expect(completeScheduledTask(listScheduledTasks()[0]!, 500 * HOUR)).toBe(true);
  expect(listScheduledTasks()).toMatchObject(next);
  expect(listScheduledTasks()).toHaveLength(next.length);
});

// Dates end in the year 275760, and 1e308 lies far beyond. Formatting must stay within what a date
// can hold, or the list couldn't be drawn.
test('the list can name the time of a task that no date can', () => {
  emptyStore({ [KEY]: [task('never', 1e308), task('long ago', -1e308)] });
  expect(listScheduledTasks().map(({ id, nextAt }) => [id, formatDueTime(nextAt)])).toEqual([
    ['long ago', expect.stringMatching(/^19(69|70)\//)],
    ['never', expect.stringMatching(/^275760\//)],
  ]);
});

// The clocks change on 29 March.
vi.stubEnv('TZ', 'Europe/Berlin');
/**
 * The zone is set while the tests are being collected, before the tables below work out their
 * times.
 */
const march = (day: number, hours: number, minutes = 0) => new Date(2026, 2, day, hours, minutes).getTime();

// Steps are counted from the planned 09:00, not from when the task was done: at 16:00, three-hour
// steps give 12, 15 and then 18. Periods of whole days keep the local hour, so 31 March is still
// 09:00, although 29 March had only 23 hours.
test.each<[string, intervalMs: number, now: number, next: number]>([
  ['20 s late', DAY, march(20, 9) + 20_000, march(21, 9)],
  ['a week away', DAY, march(27, 11), march(28, 9)],
  ['across summer time', DAY, march(31, 8, 30), march(31, 9)],
  ['right after the first summer morning', DAY, march(29, 9) + 1, march(30, 9)],
  ['every three hours', 3 * HOUR, march(20, 16), march(20, 18)],
  ['every week', 7 * DAY, march(20, 9), march(27, 9)],
])('the next time is a whole number of periods from the planned one: %s', (_, intervalMs, now, next) => {
  const planned = task('x', march(20, 9), intervalMs);
  emptyStore({ [KEY]: [planned] });
  completeScheduledTask(planned, now);
  expect(listScheduledTasks()).toEqual([{ ...planned, nextAt: next }]);
});

test('a clock that was wrong for a moment moves no repeated task by years', () => {
  const now = march(20, 12);
  const made = { createdAt: march(1, 0) };
  const tasks = [
    { ...task('每天', march(21, 9), DAY), ...made, repeats: '每天 09:00' },
    { ...task('每月', march(31, 9), 30 * DAY), ...made, repeats: '每月31号 09:00' },
    { ...task('每隔一天', march(21, 9), 2 * DAY), ...made },
    { ...task('每3小时', march(20, 14), 3 * HOUR), ...made },
    { ...task('一次', march(25, 9)), ...made },
  ];
  const stored = () => Object.fromEntries(listScheduledTasks().map(({ id, nextAt }) => [id, formatDueTime(nextAt)]));
  vi.setSystemTime(now);
  emptyStore({ [KEY]: tasks });
  const before = stored();
  bringBackTasks(now);
  // In 1970 all of them are far away, and would be overdue afterwards.
  bringBackTasks(9 * HOUR);
  expect(listScheduledTasks()).toEqual(tasks.toSorted((one, other) => one.nextAt - other.nextAt));

  // The four repeated tasks are completed under a clock in 2036, which moves their next times
  // there. The single one is left alone.
  for (const each of tasks.slice(0, 4)) completeScheduledTask(each, new Date(2036, 1, 7, 6).getTime());
  expect(Object.values(stored()).filter((time) => time.startsWith('2036'))).toHaveLength(4);
  bringBackTasks(now);
  // Tasks with calendar words return to their own day. 每隔一天 has only its period of two days, so
  // counting back may end on either 21 or 22 March. The comparison sees minutes only; smaller
  // differences don't show.
  expect(stored()).toEqual({ ...before, 每隔一天: expect.stringMatching(/^3\/2[12] 09:00$/) });
  // A reminder that came in that moment has the planned time in its id.
  expect(listScheduledTasks().find(({ id }) => id === '每天')!.nextAt).not.toBe(march(21, 9));
  vi.useRealTimers();
});

// 02:30 doesn't exist on 29 March and becomes 03:30 for that day alone. 27 March is a Friday, so
// the next working day is Monday the 30th. A day that a month lacks falls on its last one, and the
// 31st and 29 February return as soon as the calendar has them.
test.each<[string, days: string[]]>([
  ['每天 02:30', ['3/28 02:30', '3/29 03:30', '3/30 02:30']],
  ['工作日 08:00', ['3/27 08:00', '3/30 08:00', '3/31 08:00']],
  ['每周一三五 08:00', ['3/27 08:00', '3/30 08:00', '4/1 08:00']],
  ['每月31号 08:00', ['3/31 08:00', '4/30 08:00', '5/31 08:00']],
  ['每年2月29日 08:00', ['2027/2/28 08:00', '2028/2/29 08:00', '2029/2/28 08:00']],
])('the calendar decides on each next time: %s', (words, days) => {
  // At 07:00 a task for 08:00 still comes today, while 02:30 has passed and starts tomorrow.
  vi.setSystemTime(march(27, 7));
  const [planned] = create(`[任务:${words} x]`).created;
  const times = [planned!.nextAt];
  while (times.length < days.length) {
    // A minute late.
    completeScheduledTask({ ...planned!, nextAt: times.at(-1)! }, times.at(-1)! + 60_000);
    // Each result becomes the planned time of the next round, so a shift such as 03:30 would carry
    // on if the words weren't consulted again.
    times.push(listScheduledTasks()[0]!.nextAt);
  }
  expect(times.map(formatDueTime)).toEqual(days);
  vi.useRealTimers();
});
