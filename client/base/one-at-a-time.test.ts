/*
 * Checks that `oneAtATime` runs requests strictly in turn, by logging when each begins and ends.
 */
import { expect, test } from 'vitest';
import { oneAtATime } from './one-at-a-time.ts';

test('each request waits for those before it, and a failing one doesn’t stop the queue', async () => {
  const log: string[] = [];
  const ask = oneAtATime(async (question: string) => {
    log.push(`${question}?`);
    await new Promise((wait) => setTimeout(wait, 5));
    log.push(`${question}!`);
    if (question === 'b') throw new Error('no dialog');
    return question.toUpperCase();
  });
  const first = ask('a').then((answer) => {
    void ask('d'); // a new request goes to the end of the queue
    return answer;
  });
  // `allSettled` keeps the rejection of `b` from failing the test.
  const others = Promise.allSettled([ask('b'), ask('c')]);
  expect(await first).toBe('A');
  expect((await others).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  // `d` is missing since it waits for `nextTask` after `c` is answered.
  expect(log).toEqual(['a?', 'a!', 'b?', 'b!', 'c?', 'c!']);
});
