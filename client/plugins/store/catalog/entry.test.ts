/*
 * Feeds hand-written JSON to readMarketIndex and checks the entries, the warning and the error
 * that come back. The calls pass one index address, against which a relative package address is
 * resolved. The spy on console.warn is shared by the tests and isn't cleared between them, so
 * their order matters.
 */
import { expect, test, vi } from 'vitest';
import { readMarketIndex } from './entry.ts';

const ADDRESS = 'https://store.example/store/index.json';
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});

test('an entry that is written wrongly costs itself, never the list', () => {
  const wrong = [
    null,
    'a',
    [],
    {},
    { id: 7 },
    { id: '../a' },
    { id: 'a', depends: 'b' },
    { id: 'a', depends: [1] },
    { id: 'a', depends: Array.from({ length: 1e5 }, (_, at) => `b${at}`) },
    { id: 'a', version: 2 },
    { id: 'a', sizeBytes: '2' },
    { id: 'a', hidden: 'no' },
  ];
  expect(readMarketIndex({ plugins: [...wrong, { id: 'fine' }] }, ADDRESS).map(({ id }) => id)).toEqual(['fine']);
  // This exact match of the calls holds while no earlier test has warned: the case with id 7
  // further down adds a warning of its own.
  expect(warn.mock.calls).toEqual([[expect.stringContaining(`有 ${wrong.length} 条写错了`)]]);
  expect(warn.mock.calls[0]![0].length).toBeLessThan(2000);
});

// In the last case the single entry is dropped for its id, which leaves the list as empty as no
// list at all.
test.each([[null], [[]], [{}], [{ plugins: {} }], [{ plugins: [] }], [{ plugins: [{ id: 7 }] }]])(
  '%j is no index',
  (json) => {
    expect(() => readMarketIndex(json, ADDRESS)).toThrow('索引里没有插件');
  },
);

test('what an entry lacks is empty, and its package may lie beside the index', () => {
  const [bare, full] = readMarketIndex(
    {
      plugins: [
        { id: 'bare', name: null, depends: '' },
        { id: 'full', name: 'old' },
        { id: 'full', downloadUrl: 'packages/full.zip', platform: 'Mobile', sha256: 'AB', prerequisite: false },
      ],
    },
    ADDRESS,
  );
  expect(bare).toEqual({
    id: 'bare',
    name: 'bare',
    version: '',
    description: '',
    depends: [],
    downloadUrl: '',
    sizeBytes: 0,
    sha256: '',
    kind: '',
    platform: '',
    prerequisite: undefined,
    hidden: false,
  });
  // Of two entries with one id the later replaces the earlier whole, so the name isn't "old" but
  // falls back to the id.
  expect(full).toMatchObject({
    name: 'full',
    downloadUrl: 'https://store.example/store/packages/full.zip',
    platform: 'mobile',
    sha256: 'ab',
    prerequisite: false,
  });
});

test('texts can’t disturb what is written around them', () => {
  const given = { id: 'a', name: ' \u202E画\n师 ', description: 'x'.repeat(1e5), depends: ['b', '\u2066b', 'b'] };
  const [entry] = readMarketIndex({ plugins: [{ ...given, sizeBytes: 1e300 }] }, ADDRESS);
  // The mark before the second b turns into a space and is trimmed, so three needs merge into one.
  // 1e300 is no safe integer and counts as an unknown size.
  expect(entry).toMatchObject({ name: '画 师', depends: ['b'], sizeBytes: 0 });
  expect(entry!.description.length).toBeLessThan(2000);
});
