/*
 * Plays a page that watches one message while a stubbed server gives a fixed list of answers, one
 * for each question. What the screen would say is noted at the start and after each answer, so the
 * expected list is one longer than the answers.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { isAnsweredElsewhere, watchForAnswer } from './elsewhere.ts';
import { isUnanswered } from './live-turns.ts';

afterEach(() => {
  // Clears the module's watched message, which outlives a test; a loop still following it would
  // end at its next check.
  watchForAnswer(null);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const shown = (id: string) => (isAnsweredElsewhere(id) ? 'elsewhere' : isUnanswered(id) ? 'unanswered' : '');

test.each<[string, { hasArrived: boolean; answers: (boolean | null)[]; expected: string[] }]>([
  ['whose page is gone', { hasArrived: false, answers: [false], expected: ['', 'unanswered'] }],
  [
    'that another page answers, and asks for twice',
    {
      hasArrived: false,
      answers: [true, false, true, false, false, true],
      expected: ['', 'elsewhere', 'elsewhere', 'elsewhere', 'elsewhere', 'unanswered', 'elsewhere'],
    },
  ],
  [
    'that another page answers while the server is gone for a while',
    {
      hasArrived: false,
      answers: [true, null, null, false, true],
      expected: ['', 'elsewhere', 'elsewhere', 'elsewhere', 'elsewhere', 'elsewhere'],
    },
  ],
  ['of which nobody knows', { hasArrived: false, answers: [null], expected: ['', 'unanswered'] }],
  [
    'that arrives before its request begins',
    { hasArrived: true, answers: [false, true], expected: ['elsewhere', 'elsewhere', 'elsewhere'] },
  ],
])('a message %s', async (id, { hasArrived, answers, expected }) => {
  vi.useFakeTimers();
  const left = [...answers];
  vi.stubGlobal('fetch', async () => {
    const isAnswering = left.shift();
    // A rejected request gives no answer, so the last known state holds: after true, null the
    // message stays elsewhere.
    if (isAnswering === null) throw new TypeError('Failed to fetch');
    return Response.json({ ok: true, isAnswering });
  });
  watchForAnswer(id, hasArrived);
  const seen = [shown(id)];
  for (const _ of answers) {
    // The first question goes out at once, as the message isn't marked unanswered; later ones wait
    // 3000 ms.
    await vi.advanceTimersByTimeAsync(seen.length === 1 ? 0 : 3000);
    seen.push(shown(id));
  }
  expect(seen).toEqual(expected);
});
