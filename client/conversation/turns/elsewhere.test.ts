import { afterEach, expect, test, vi } from 'vitest';
import { signOfLife } from '../../platform/server/contact.ts';
import { isAnsweredElsewhere, watchForAnswer } from './elsewhere.ts';
import { isUnanswered } from './live-turns.ts';

afterEach(() => {
  watchForAnswer(null);
  vi.useRealTimers();
});

const shown = (id: string) => (isAnsweredElsewhere(id) ? 'elsewhere' : isUnanswered(id) ? 'unanswered' : '');

test.each<[string, { hasArrived: boolean; isNamed: boolean[]; expected: string[] }]>([
  ['whose page is gone', { hasArrived: false, isNamed: [false], expected: ['', 'unanswered'] }],
  [
    'that another page answers, and asks for twice',
    {
      hasArrived: false,
      isNamed: [true, false, true, false, false, true],
      expected: ['', 'elsewhere', 'elsewhere', 'elsewhere', 'elsewhere', 'unanswered', 'elsewhere'],
    },
  ],
  [
    'that arrives before its request begins',
    { hasArrived: true, isNamed: [false, true], expected: ['elsewhere', 'elsewhere', 'elsewhere'] },
  ],
])('a message %s', (id, { hasArrived, isNamed, expected }) => {
  watchForAnswer(id, hasArrived);
  const seen = [shown(id)];
  for (const each of isNamed) {
    signOfLife.call({ type: 'alive', version: '', page: '', answering: each ? ['other', id] : ['other'] });
    seen.push(shown(id));
  }
  expect(seen).toEqual(expected);
});

test('a message of which no server tells may be sent again', () => {
  vi.useFakeTimers();
  watchForAnswer('silence', true);
  vi.advanceTimersByTime(10_000);
  expect(shown('silence')).toBe('unanswered');
});
