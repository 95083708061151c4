/*
 * Checks the count of days against a fixed clock, with unreadable, very old and future times among
 * the conversations.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { state } from '../../state/app-state.ts';
import { daysTogether } from './summary.ts';

afterEach(() => void vi.useRealTimers());

// In the fourth row 49 hours have passed, a little over two days, which rounds up to 3. The future
// time is capped at now and gives the minimum, 1.
test.each([
  [1, []],
  [1, [{ createdAt: '2026-03-01T11:59:00Z' }]],
  [2, [{ createdAt: '2026-02-28T11:00:00Z' }, { createdAt: '2026-03-01T10:00:00Z' }]],
  [3, [{ updatedAt: '2026-02-27T11:00:00Z' }, { createdAt: 'long ago' }, { createdAt: '1960-01-01T00:00:00Z' }]],
  [1, [{ createdAt: '2027-01-01T00:00:00Z' }]],
])('%i days together after %j', (days, times) => {
  vi.setSystemTime('2026-03-01T12:00:00Z');
  state.conversations = times.map((time, at) => ({ id: String(at), messages: [], ...time }));
  expect(daysTogether()).toBe(days);
});
