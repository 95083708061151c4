import { afterEach, expect, test, vi } from 'vitest';
import { generateId } from './ids.ts';

afterEach(() => vi.restoreAllMocks());

// Some of these random numbers have fewer than six digits.
test.each([0, 0.5, 1 / 36, 0.123456789, 1 - Number.EPSILON])(
  'an id has the same length for the random number %d',
  (fraction) => {
    vi.spyOn(Math, 'random').mockReturnValue(fraction);
    vi.spyOn(Date, 'now').mockReturnValue(36 ** 7 + 35);
    expect(generateId()).toMatch(/^id_1000000z_[0-9a-z]{6}$/);
  },
);
