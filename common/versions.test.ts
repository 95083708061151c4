/*
 * Compares every pair from a rising list in both directions, each version with itself too, and
 * then checks what counts as equal and what can't be read.
 */
import { expect, test } from 'vitest';
import { compareVersions } from './versions.ts';

test('versions rise as in semantic versioning, with any number of groups', () => {
  const rising = [
    ...['1.0.0-Beta', '1.0.0-alpha', '1.0.0-alpha.1', '1.0.0-alpha.beta', '1.0.0-beta', '1.0.0-beta.2'],
    ...['1.0.0-beta.11', '1.0.0-rc.1', '1.0.0-rc-1', '1.0.0', '1.9.9', '1.10.0', ' 2 ', '2.0.0.1'],
  ];
  for (const [at, version] of rising.entries()) {
    for (const [other, next] of rising.entries()) {
      expect(compareVersions(next, version), `${next} and ${version}`).toBe(Math.sign(other - at));
    }
  }
  // Missing groups count as 0 and leading zeros don't matter.
  expect(compareVersions('1.2', '01.2.0')).toBe(0);
});

test.each(['v1.2.0', '1.0.0+build', '1.0.0-', '1..0', ''])('"%s" can’t be compared', (version) => {
  expect(compareVersions(version, '1.1.0')).toBeNull();
});
