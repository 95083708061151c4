import { expect, test, vi } from 'vitest';
import { emptyStore } from '../../../test/memory-store.ts';
import { startScheduledTasks } from './index.ts';
import { reminded } from './reminders.ts';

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
  vi.advanceTimersByTime(20_000);
  expect(toastFor('起床')).toMatch(/：该起床了$/);
  vi.useRealTimers();
});
