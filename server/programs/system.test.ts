import { expect, test } from 'vitest';
import { outputOf } from './system.ts';

test('a program that the system refuses to start prints nothing', async () => {
  // Some refusals come at once, others later.
  for (const program of ['/dev/null/program', '/dev/null', 'no-such-program']) expect(await outputOf(program)).toBe('');
});
