/*
 * Pins the ids of entries, the repair of stored memories and the merge of two changed copies. Each
 * merge case builds a base, my copy and their copy with one small helper, passes the base through
 * `memoryBaseOf` and compares what `mergeMemoryCore` returns. Letters stand for entries where
 * order and deletion count, whole sentences where the wording of a day does.
 */
import { expect, test } from 'vitest';
import { memoryBaseOf, mergeMemoryCore } from './memory-merge.ts';
import {
  type DiaryEntry,
  emptyMemoryCore,
  type MemoryCore,
  memoryCoreEntryId,
  memoryVectorHash,
  normalizeMemoryCoreShape,
} from './memory.ts';

const memoryWith = (lists: Partial<MemoryCore>): MemoryCore => ({ ...emptyMemoryCore(), ...lists });
/**
 * `more` is spread last, so a case can replace a default, as with a null `conversationId`, or add
 * an `id`.
 */
const day = (date: string, content: string, more: Partial<DiaryEntry> = {}): DiaryEntry => ({
  date,
  content,
  essences: [],
  conversationId: 'c1',
  conversationTitle: '',
  timestamp: '',
  ...more,
});

// The promise's hash is written out, so a change to the hash function itself fails here. The
// plans' hashes are computed, so those rows check only the hashed text: an empty date must leave
// no " · " behind.
test('entries have the ids by which they were always stored', () => {
  const plan = { date: '明天', content: '去海边' };
  expect([
    memoryCoreEntryId('promise', 'abc'),
    memoryCoreEntryId('diary', day('2026年8月11日', '')),
    memoryCoreEntryId('diary', day('', '', { conversationId: null })),
    memoryCoreEntryId('diary', day('2026年8月11日', '', { id: 'own' })),
    memoryCoreEntryId('plan', plan),
    memoryCoreEntryId('plan', { ...plan, date: '' }),
  ]).toEqual([
    'promise:1a47e90b',
    'diary:c1|2026年8月11日',
    'diary:|',
    'own',
    `plan:${memoryVectorHash('明天 · 去海边')}`,
    `plan:${memoryVectorHash('去海边')}`,
  ]);
});

test('whatever was stored becomes a memory, and unknown members stay', () => {
  // The null entry is dropped, the numeric id is left out, and date 3 becomes "3". 1e308 is a
  // number, but beyond what a `Date` can hold, so it becomes 0.
  const stored = {
    diary: [null, { id: 7, date: 3, essences: '猫', mood: '晴', toldUntil: 1e308 }],
    promise: ['a', '', null, 4],
    plan: 'none',
    more: 1,
  };
  expect(normalizeMemoryCoreShape(stored)).toEqual({
    ...memoryWith({ diary: [day('3', '', { conversationId: null })], promise: ['a'] }),
    diary: [{ ...day('3', '', { conversationId: null }), mood: '晴', toldUntil: 0 }],
    more: 1,
  });
  expect(normalizeMemoryCoreShape('?')).toEqual(emptyMemoryCore());
});

/** Each list as letters; "ab, abc, b → b" says that from "ab", mine has become "abc" and theirs "b". */
test.each([
  ['ab', 'ab', 'ab', 'ab'],
  // Both have added an entry, each behind the one that it follows.
  ['ab', 'abx', 'aby', 'abyx'],
  ['ab', 'xab', 'ayb', 'xayb'],
  ['', 'x', 'ab', 'abx'],
  // Both have deleted an entry.
  ['abc', 'bc', 'ab', 'b'],
  ['ab', '', 'ab', ''],
  // One has changed the order, which then counts.
  ['abc', 'cab', 'abc', 'cab'],
  ['abc', 'abc', 'cab', 'cab'],
  ['abc', 'abcx', 'cab', 'cxab'],
])('from "%s", mine "%s" and theirs "%s" make "%s"', (base, mine, theirs, merged) => {
  const of = (letters: string) => memoryWith({ promise: [...letters] });
  expect(mergeMemoryCore(memoryBaseOf(of(base)), of(mine), of(theirs)).promise.join('')).toBe(merged);
});

// The shorter text stands inside the base, so keeping the longer one would bring back deleted
// words. Only the base tells that they were deleted.
test('a day that only one side has changed is as that side has it', () => {
  const of = (content: string) => memoryWith({ diary: [day('8月1日', content)] });
  const base = memoryBaseOf(of('早上看海'));
  expect(mergeMemoryCore(base, of('看海'), of('早上看海'))).toEqual(of('看海'));
  expect(mergeMemoryCore(base, of('早上看海'), of('看海'))).toEqual(of('看海'));
});

test.each([
  ['alike', '看海。', '看海。', '看海。'],
  ['each in its own way', '看海', '爬山', '爬山；看海'],
  ['each behind the same words', '早上看海；中午吃面', '早上看海；晚上看星星', '早上看海；中午吃面；晚上看星星'],
  ['so that one has all of the other', '早上看海，累了。睡了。', '睡了', '早上看海，累了。睡了。'],
])('of a day that both sides have changed %s, no words are lost or doubled', (_, one, other, merged) => {
  const of = (content: string) => memoryWith({ diary: [day('8月1日', content, { essences: [content] })] });
  const join = (mine: MemoryCore, theirs: MemoryCore) => mergeMemoryCore(memoryBaseOf(of('早上看海')), mine, theirs);
  const joined = join(of(one), of(other));
  expect(joined.diary[0]!.content).toBe(merged);
  // Swapping the sides must give the same memory, or two devices that merge the same copies would
  // end up different.
  expect(join(of(other), of(one))).toEqual(joined);
  // Merging the result again with itself or with either side, still from the old base, must add
  // nothing.
  for (const side of [joined, of(one), of(other)])
    expect([join(joined, side), join(side, joined)]).toEqual([joined, joined]);
});
