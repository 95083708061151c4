/*
 * Checks how release tags are ordered, and which downloads are offered to which edition. The table
 * runs compareReleases in both directions. The other tests send an invented release through
 * releaseSummary and compare only its downloads, which `offered` writes as short strings.
 */
import { expect, test } from 'vitest';
import type { ReleaseRecord } from '../../../common/protocol/server.ts';
import { releaseSummary } from './release.ts';
import { compareReleases } from './versions.ts';

// `build 7` is no version, because a number within a longer text needs at least one dot.
test.each([
  ['v2.0.10', '2.0.9', 1],
  ['10.0', '9.9.9', 1],
  ['2.0', 'V2.0.0', 0],
  ['2', '2.0', 0],
  ['release-2.3.0', '2.2.0', 1],
  ['2.2.0+build', '2.2.0', 0],
  ['2.3.0-beta.1', '2.2.0', 1],
  ['1.2.0', '1.2.0-beta.2', 1],
  ['1.2.0-rc.10', '1.2.0-rc.2', 1],
  ['1.2.0-alpha.1', '1.2.0-alpha', 1],
  ['1.2.0-alpha', '1.2.0-1', 1],
  ['1.2.0-beta', '1.2.0-Beta', 1],
  ['nightly', '2.2.0', null],
  ['build 7', '2.2.0', null],
])('%s beside %s', (a, b, order) => {
  expect(compareReleases(a, b)).toBe(order);
  // `order &&` leaves 0 and null as they are: toBe tells 0 from -0, which a plain minus would give
  // for both.
  expect(compareReleases(b, a)).toBe(order && -order);
});

/**
 * In the strings, ` *` marks the package for the running edition and ` +` a kind with several
 * packages.
 */
function offered(names: string[], edition: string, rest: Partial<ReleaseRecord> = {}): string[] {
  const assets = names.map((name) => ({ name, browser_download_url: `https://host.example/${name}` }));
  const release = { tag: '', name: '', url: '', publishedAt: '', notes: '', zipball_url: '', assets, ...rest };
  return releaseSummary(release, '2.2.0', edition).downloads.map(
    ({ name, current, multi }) => name + (current ? ' *' : '') + (multi ? ' +' : ''),
  );
}

test('what fits this computer comes first', () => {
  const names = ['portable.zip', 'source.zip', 'setup.exe', 'app-debug.apk', 'app-release.apk', 'notes.txt'];
  expect(offered(names, 'windows')).toEqual(['setup.exe * +', 'portable.zip +', 'app-release.apk', '源码 zip']);
  expect(offered(names, 'apk')).toEqual(['app-release.apk *', 'setup.exe +', 'portable.zip +', '源码 zip']);
  // A debug APK is offered only when there is no other.
  expect(offered(['app-debug.apk'], 'web')).toEqual(['app-debug.apk']);
  expect(offered([], 'web', { zipball_url: 'https://host.example/zipball' })).toEqual(['源码 zip *']);
});

test('only encrypted addresses are offered', () => {
  // Either address becomes an empty string, which drops its download.
  const assets = [{ name: 'setup.exe', browser_download_url: 'javascript:alert(1)' }];
  expect(offered([], 'web', { assets, zipball_url: 'http://host.example/zipball' })).toEqual([]);
});
