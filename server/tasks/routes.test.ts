import { expect, test } from 'vitest';
import { openClaims } from './routes.ts';

test('one page reminds of a due task, another only after it died over it or for the next time', () => {
  let now = 0;
  let tasks: string | null = '[ {"id": "a", "nextAt": 5}, null ]';
  const claim = openClaims({ texts: () => ({ ostrel_open_tasks: tasks }) }, () => now);
  const due = { id: 'a', nextAt: 5 };
  expect([claim({ id: 'a', nextAt: 4 }), claim({ id: 'b', nextAt: 5 })]).toEqual([0, 0]);
  const holdsMs = claim(due);
  expect(holdsMs).toBeGreaterThan(60_000);
  now = holdsMs - 1;
  expect(claim(due)).toBe(0);
  now = holdsMs;
  expect(claim(due)).toBe(holdsMs);
  tasks = '[{"id":"a","nextAt":6}]';
  expect([claim(due), claim({ id: 'a', nextAt: 6 })]).toEqual([0, holdsMs]);
  tasks = null;
  expect(claim({ id: 'a', nextAt: 7 })).toBe(0);
});
