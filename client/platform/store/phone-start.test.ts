/*
 * Checks which state a start takes when a cache at revision 5 meets an answer of the server, for
 * equal, higher and lower damage.
 */
import { expect, test } from 'vitest';
import type { LoadedStore } from './backend.ts';
import { startFrom } from './phone-start.ts';

const CHANGES = { whole: false, rev: 9 };
const EVERYTHING = { whole: true, rev: 9 };
/** From before the server's last revisions. */
const FEWER = { whole: true, rev: 2 };

// The damage in the second column is the cache's, null for no cache. With 1 on both sides, changes
// are merged: `old` stays, `gone` goes and `new` comes, at revision 9. With 2 or 0 from the
// server, the same changes are left out and revision 5 stays.
test.each<[server: string, damage: number | null, news: Partial<LoadedStore> | null, shown: string[], rev?: number]>([
  ['no server and no cache', null, null, []],
  ['a server without a cache', null, { ...EVERYTHING, damage: 0 }, ['new'], 9],
  ['a server that is late', 1, null, ['old', 'gone'], 5],
  ['the server of the cache', 1, { ...CHANGES, damage: 1 }, ['old', 'new'], 9],
  ['one that can’t tell what has changed', 1, { ...EVERYTHING, damage: 1 }, ['new'], 9],
  ['one that has lost data', 1, { ...CHANGES, damage: 2 }, ['old', 'gone'], 5],
  ['one that has lost data and revisions', 1, { ...FEWER, damage: 2 }, ['old', 'gone'], 5],
  ['one whose data are an older copy', 1, { ...CHANGES, damage: 0 }, ['old', 'gone'], 5],
  ['one whose data are an older copy with fewer revisions', 1, { ...FEWER, damage: 0 }, ['new'], 2],
])('with %s', (_, damage, news, shown, rev) => {
  const cache = { parts: { '': { old: '1', gone: '2' } }, whole: true, cut: [], rev: 5 };
  // Only an answer with changes has to name what was removed; a whole one just lacks it.
  const told = { parts: { '': { new: '3', ...(news?.whole ? {} : { gone: null }) } }, cut: [] };
  const start = startFrom(damage === null ? null : { ...cache, damage }, news && ({ ...told, ...news } as LoadedStore));
  expect([Object.keys(start?.parts[''] ?? {}), start?.rev]).toEqual([shown, rev]);
});
