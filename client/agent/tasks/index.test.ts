/*
 * Moves fake time past startScheduledTasks, which each test starts anew on an emptied store. One
 * test calls `reminded` directly and reads the toast; the others count requests at a stubbed
 * fetch, whose holdsMs of 0 refuses the claim, so no reminder is written and the task stays due.
 */
import { expect, test, vi } from 'vitest';
import { emptyStore } from '../../../test/memory-store.ts';
import { startScheduledTasks } from './index.ts';
import { reminded } from './reminders.ts';
import { extractAndCreateTasks } from './tasks.ts';

vi.mock('./section.ts');

test('the toast of a reminder tells of those whose toasts it has replaced', () => {
  vi.useFakeTimers();
  emptyStore({});
  startScheduledTasks();
  const toastFor = (content: string) => {
    const task = { id: content, content, intervalMs: 0, nextAt: Date.now(), createdAt: 0 };
    reminded.call({ task, conversation: { id: 'sea', title: '海边', messages: [] }, text: `该${content}了` });
    return document.querySelector('.store-save-alert')!.textContent;
  };
  expect(['喝水', '吃药', '睡觉'].map(toastFor)).toEqual([
    expect.stringMatching(/：该喝水了$/),
    expect.stringMatching(/：该吃药了（对话里还有 1 条提醒）$/),
    expect.stringMatching(/：该睡觉了（对话里还有 2 条提醒）$/),
  ]);
  // The conversation isn't open, so each toast counts for 30 s. After 31 s none is left to be
  // mentioned.
  vi.advanceTimersByTime(31_000);
  expect(toastFor('起床')).toMatch(/：该起床了$/);
  vi.useRealTimers();
});

test('a computer that wakes up years ahead uses up no reminder until it has the time', async () => {
  vi.useFakeTimers();
  const claim = vi.fn(async () => Response.json({ ok: true, holdsMs: 0 }));
  vi.stubGlobal('fetch', claim);
  const start = Date.now();
  emptyStore({
    ostrel_open_tasks: [{ id: 'x', content: '喝水', intervalMs: 0, nextAt: start + 3_600_000, createdAt: start }],
  });
  startScheduledTasks();
  vi.setSystemTime(new Date(2036, 1, 7));
  await vi.advanceTimersByTimeAsync(60_000);
  vi.setSystemTime(start + 120_000);
  // Ten minutes outlast the pause of five that the leap back starts. Checks then run again and
  // find the task still in the future.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(claim).not.toHaveBeenCalled();
  vi.setSystemTime(start + 3_600_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(claim).toHaveBeenCalled();
  vi.useRealTimers();
});

test.each([
  ['on time', false, 0],
  ['a moment later behind other tabs, so that a page in sight goes first', true, 1000],
])('a page asks for a reminder %s', async (_, isHidden, laterMs) => {
  vi.useFakeTimers();
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(isHidden);
  const claim = vi.fn(async () => Response.json({ ok: true, holdsMs: 0 }));
  vi.stubGlobal('fetch', claim);
  emptyStore();
  startScheduledTasks();
  await vi.advanceTimersByTimeAsync(40_000);
  // Created 40 s after the start, between the checks at 30 s and 60 s, the task must set the timer
  // anew: to 10 s for a page in sight, 13 s for a hidden one. Waiting for the regular check would
  // take 20 s, longer than the test allows.
  extractAndCreateTasks('[任务:10秒后 关火]', 'c');
  await vi.advanceTimersByTimeAsync(9999 + laterMs);
  expect(claim).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(5000);
  expect(claim).toHaveBeenCalled();
  vi.restoreAllMocks();
  vi.useRealTimers();
});
