/*
 * Checks the rules that turn index entries and installed versions into statuses, orders, lists and
 * file names. The entries are made by readMarketIndex from short objects, so they carry the same
 * defaults and lower-case platforms as those of a real index. Installed plug-ins are a plain map
 * from id to version. Results are mostly compared as ids joined by spaces, which makes the order
 * part of the expectation.
 */
import { expect, test } from 'vitest';
import { readMarketIndex, type MarketEntry } from './entry.ts';
import {
  matchesPlatform,
  matchesQuery,
  packageNameOf,
  resolveInstallOrder,
  sortUpdateFirstDeps,
  splitMarketPlugins,
  statusOf,
  updateCandidatesOf,
} from './rules.ts';

const read = (...plugins: object[]) => readMarketIndex({ plugins }, 'https://store.example/index.json');
/**
 * The id is a default that the given object may replace, as the search test does with "sky".
 */
const one = (plugin: object): MarketEntry => read({ id: 'a', ...plugin })[0]!;
const ids = (entries: readonly { id: string }[]) => entries.map(({ id }) => id).join(' ');
const installed = (versions: Record<string, string>) =>
  new Map(Object.entries(versions).map(([id, version]) => [id, { version }]));

// 1.10.0 is newer than 1.9.9 because parts are compared as numbers, not as text. With v1.2.0 no
// order can be found, so any differing version of the store counts as an update, even 1.1.0. An
// empty version on either side rules an update out.
test.each([
  ['nothing', undefined, '1.0', 'absent'],
  ['an older version', '1.9.9', '1.10.0', 'update'],
  ['a newer version', '2.0', '1.9', 'installed'],
  ['the same version in another form', '1.2', '1.2.0', 'installed'],
  ['the version before its release', '1.0.0-rc.1', '1.0.0', 'update'],
  ['a version that can’t be compared', 'v1.2.0', '1.1.0', 'update'],
  ['a plug-in without a version', '', '1.0', 'installed'],
  ['a version where the store names none', '1.0', '', 'installed'],
])('with %s installed, the store’s one is told from it', (_, current, version, status) => {
  expect(statusOf(one({ version }), installed(current === undefined ? {} : { a: current }))).toBe(status);
});

test('updates come after those that they need', () => {
  const entries = read(
    { id: 'top', version: '2', depends: ['middle', 'elsewhere'] },
    { id: 'middle', version: '2', depends: ['base'] },
    { id: 'left', version: '2', depends: ['right'] },
    { id: 'right', version: '2', depends: ['left'] },
    { id: 'base', version: '2' },
    { id: 'current', version: '1' },
    { id: 'absent', version: '2' },
  );
  const old = installed({ top: '1', middle: '1', left: '1', right: '1', base: '1', current: '1' });
  const updates = updateCandidatesOf(old, entries);
  expect(ids(updates.map(({ plugin }) => plugin))).toBe('top middle left right base');
  // The first pass frees base, the second middle, the third top. Left and right wait for each
  // other, so a pass without progress ends the loop and they follow in their old order. The need
  // for "elsewhere" blocks nothing, as it isn't among the updates.
  expect(ids(sortUpdateFirstDeps(updates).map(({ plugin }) => plugin))).toBe('base middle top left right');
});

test('what is there for others stands apart, unless the store says otherwise', () => {
  const { normal, prereq } = splitMarketPlugins(
    read(
      { id: 'feature', depends: ['base', 'middle', 'shown'] },
      { id: 'base' },
      { id: 'middle', depends: ['base'] },
      { id: 'shown', prerequisite: false, kind: 'resource', hidden: true },
      { id: 'pictures', kind: 'resource' },
      { id: 'secret', hidden: true },
      { id: 'declared', prerequisite: true, depends: ['base'] },
      { id: 'selfish', depends: [] },
      { id: 'loop', depends: ['loop'] },
    ),
  );
  // Middle is needed by another but has needs of its own, so it stays in the normal list. Shown
  // stays too, because an explicit false outweighs both its kind and being hidden.
  expect(ids(normal)).toBe('feature middle shown selfish loop');
  expect(ids(prereq)).toBe('base pictures secret declared');
});

// The device matters under "all" alone: a phone hides desktop plug-ins there, yet shows them when
// the user picks that filter. An unknown platform such as "watch" counts as universal.
test.each([
  ['Desktop', { all: true, mobile: false, desktop: true }, { all: false, mobile: false, desktop: true }],
  ['mobile', { all: true, mobile: true, desktop: false }, { all: true, mobile: true, desktop: false }],
  ['watch', { all: true, mobile: true, desktop: true }, { all: true, mobile: true, desktop: true }],
])('a plug-in for "%s" is listed where it works', (platform, onComputer, onPhone) => {
  const shown = (isMobile: boolean) =>
    Object.fromEntries(
      (['all', 'mobile', 'desktop'] as const).map((filter) => [
        filter,
        matchesPlatform(one({ platform }), filter, isMobile),
      ]),
    );
  expect([shown(false), shown(true)]).toEqual([onComputer, onPhone]);
});

test('the search looks at names, descriptions, and what a plug-in needs', () => {
  const entry = one({ id: 'sky', name: '星空 Live2D', description: '会动的背景', depends: ['Canvas-Kit'] });
  // The queries are in lower case because matchesQuery lowers the entry's texts and not the query.
  // An empty query is part of any text and finds everything.
  expect(['', 'sky', 'live2d', '背景', 'canvas', '天气'].map((query) => matchesQuery(entry, query))).toEqual([
    true,
    true,
    true,
    true,
    true,
    false,
  ]);
});

// The three need each other in a circle, which ends because an id is marked before its needs are
// visited. An installed b is left out, but its needs are still followed, so the absent c gets
// queued. The requested plug-in is queued even when it is installed.
test.each([
  ['nothing', {}, 'c b a'],
  ['one that needs more', { b: '1' }, 'c a'],
  ['the plug-in itself', { a: '1', b: '1', c: '1' }, 'a'],
])('with %s installed, each package comes once and after those that it needs', (_, versions, order) => {
  const entries = read(
    { id: 'a', depends: ['b', 'c', 'nowhere'] },
    { id: 'b', depends: ['c'] },
    { id: 'c', depends: ['a'] },
  );
  const queue = resolveInstallOrder(entries[0]!, entries, installed(versions));
  expect(ids(queue.map(({ plugin }) => plugin))).toBe(order);
  expect(queue.at(-1)!.missingBehind).toEqual(['nowhere']);
});

test('a package is named by its plug-in, whatever the store calls the file', () => {
  const downloadUrl = 'https://store.example/other-9.9.zip?x=/y.zip';
  // A version must be numbers with at least one dot between them; "1", a release candidate and an
  // empty one become 0.0.0. Nothing of the download address gets into the name.
  expect(['1.2.0', '1', '1.0.0-rc.1', ''].map((version) => packageNameOf(one({ version, downloadUrl })))).toEqual([
    'a-1.2.0.zip',
    'a-0.0.0.zip',
    'a-0.0.0.zip',
    'a-0.0.0.zip',
  ]);
});
