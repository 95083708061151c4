/*
 * Exercises the memory search against a stubbed `fetch`. The stub notes each search address in
 * `asked`, waits for `beforeReply` and then answers with what `items` holds at that moment, so a
 * test steers the server through these variables. One test follows the hits through prefetching
 * into the diary memories of the prompt, the other covers failed, incomplete and unasked searches.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../common/memory.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { prefetchMemoryItemSearch, searchMemoryItems } from './item-search.ts';
import { getRelatedMemories } from './prompt/related-diary.ts';

const query = { text: ' 海边 & 灯塔？', conversation: null };
const entry = (date: string) => ({
  ...{ date, content: `${date}去了海边`, essences: [] },
  ...{ conversationId: 'c', conversationTitle: '', timestamp: '' },
});
/**
 * The id has to equal that of the diary entry, or `diaryEntriesOf` drops the hit. The text differs
 * from that of `entry`, which shows whether the words came from the server or from
 * `state.memoryCore`.
 */
const hitOf = (date: string) => ({ id: `diary:c|${date}`, kind: 'diary', content: '旧的文字', scopeId: 'c' });

const asked: URL[] = [];
let items: unknown = [];
let beforeReply = async () => {};

beforeEach(() => {
  vi.stubGlobal('fetch', async (url: string) => {
    if (!url.includes('/search')) return Response.json({ ok: true });
    asked.push(new URL(url, 'http://page'));
    await beforeReply();
    return Response.json({ ok: true, items });
  });
  state.memoryCore = { ...emptyMemoryCore(), diary: [entry('1月1日'), entry('1月2日')] };
  items = [hitOf('1月2日'), hitOf('1月1日')];
  beforeReply = async () => {};
  asked.length = 0;
  changes.memory.call();
});

test('the prompt reads what the search has found, in the words that the memory has now', async () => {
  await prefetchMemoryItemSearch(query);
  expect(getRelatedMemories(query, 0)).toMatchObject([
    { date: '1月2日', content: '1月2日去了海边', matched_essence: '' },
    { date: '1月1日', content: '1月1日去了海边', matched_essence: '' },
  ]);
  expect(Object.fromEntries(asked[0]!.searchParams)).toEqual({ q: '海边 & 灯塔？', limit: '16', kind: 'diary' });

  // The entry is deleted while the server searches.
  beforeReply = async () => {
    // The answer still names both days, but the hit for 1月2日 finds no entry any more and is left
    // out.
    state.memoryCore.diary = [entry('1月1日')];
    changes.memory.call();
  };
  changes.memory.call();
  await prefetchMemoryItemSearch(query);
  expect(getRelatedMemories(query, 0).map(({ date }) => date)).toEqual(['1月1日']);
});

test('a search without an answer leaves keywords alone, an answer without a list is an empty one', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // JSON leaves out an undefined field, so the reply has no `items` at all.
  items = undefined;
  expect(await searchMemoryItems('海边', { limit: 30, kind: 'diary' })).toEqual([]);
  expect(asked[0]!.search).toMatch(/&limit=30&kind=diary$/);
  beforeReply = async () => Promise.reject(new Error('gone'));
  expect(await searchMemoryItems('海边')).toBeNull();
  // Nothing is left of the text after trimming, so null comes back before any request.
  expect(await searchMemoryItems(' ')).toBeNull();
});
