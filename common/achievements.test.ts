/*
 * Checks that two devices' achievements are joined without losing any, and that damaged stored
 * data is skipped instead of failing.
 */
import { expect, test } from 'vitest';
import { joinAchievements, readAchievements } from './achievements.ts';

const EARLY = '2024-10-17T01:23:45.678Z';
const LATE = '2025-01-01T00:00:00.000Z';

// The last two columns are the expected time and detail. When both sides have a detail, the third
// row expects that of the second.
test.each([
  ['the earlier time counts', { unlockedAt: LATE, detail: 'a' }, { unlockedAt: EARLY, detail: '' }, EARLY, 'a'],
  ['whichever side it is on', { unlockedAt: EARLY, detail: '' }, { unlockedAt: LATE, detail: 'b' }, EARLY, 'b'],
  ['no time is no early time', { unlockedAt: '', detail: 'a' }, { unlockedAt: LATE, detail: 'b' }, LATE, 'b'],
])('joins what two devices know of one achievement: %s', (_name, one, other, unlockedAt, detail) => {
  expect(joinAchievements({ x: one, mine: one }, { x: other, theirs: other })).toEqual({
    x: { unlockedAt, detail },
    mine: one,
    theirs: other,
  });
});

test('reads whatever is stored', () => {
  // A missing detail is read as an empty string, while entries that are no objects are left out.
  expect(readAchievements({ x: { unlockedAt: EARLY }, y: null, z: 'yes' })).toEqual({
    x: { unlockedAt: EARLY, detail: '' },
  });
  for (const damaged of [undefined, null, [], 'x']) expect(readAchievements(damaged)).toEqual({});
});
