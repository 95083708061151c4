/*
 * Drives `openClaims` with a clock and a stored task list that the test changes between claims, so
 * a claim can run out without waiting. The steps build on each other, since one set of claims
 * lives through the whole test.
 */
import { expect, test } from 'vitest';
import { openClaims } from './routes.ts';

test('one page reminds of a due task, another only after it died over it or for the next time', () => {
  let now = 4;
  let tasks: string | null = '[ {"id": "a", "content": "", "nextAt": 5}, null ]';
  const claims = openClaims({ texts: () => ({ ostrel_open_tasks: tasks }) }, () => now);
  const claim = (task: { id: string; nextAt: number }, page = 'phone') => claims({ page, ...task });
  const due = { id: 'a', nextAt: 5 };
  expect([claim({ id: 'a', nextAt: 4 }), claim({ id: 'b', nextAt: 5 })]).toEqual([0, 0]);
  // The asking page's clock is ahead.
  expect(claim(due)).toBe(0);
  now = 5;
  const holdsMs = claim(due);
  expect(holdsMs).toBeGreaterThan(60_000);
  now += holdsMs - 1;
  expect(claim(due, 'computer')).toBe(0);
  now += 1;
  expect(claim(due, 'computer')).toBe(holdsMs);
  // The answer was lost on the way, such as to a computer that fell asleep.
  expect([claim(due, 'computer'), claim(due)]).toEqual([holdsMs, 0]);
  // The task has moved on to 6: a claim for 5 is no longer planned, while the next time is free
  // for either page.
  tasks = '[{"id":"a","content":"","nextAt":6}]';
  expect([claim(due, 'computer'), claim({ id: 'a', nextAt: 6 })]).toEqual([0, holdsMs]);
  tasks = null;
  expect(claim({ id: 'a', nextAt: 7 })).toBe(0);
});
