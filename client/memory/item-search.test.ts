import { beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../common/memory.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { getPrefetchedMemoryItemHits, prefetchMemoryItemSearch, searchMemoryItems } from './item-search.ts';
import { getRelatedMemories } from './related-diary.ts';

const query = { text: ' 海边 & 灯塔？', conversation: null };
const entry = (date: string) => ({
  ...{ date, content: `${date}去了海边`, essences: [] },
  ...{ conversationId: 'c', conversationTitle: '', timestamp: '' },
});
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

const relatedDates = () => getRelatedMemories(query).map(({ date }) => date);

test('the prompt reads what was found, and each step of a task asks for the same without a search', async () => {
  await prefetchMemoryItemSearch(query);
  changes.conversations.call();
  expect(getRelatedMemories(query)[0]).toEqual({ date: '1月2日', content: '1月2日去了海边', matched_essence: '' });
  expect(Object.fromEntries(asked[0]!.searchParams)).toEqual({ q: '海边 & 灯塔？', limit: '16', kind: 'diary' });

  await prefetchMemoryItemSearch(query);
  expect(asked).toHaveLength(1);
  changes.memory.call();
  await prefetchMemoryItemSearch(query);
  expect(asked).toHaveLength(2);
});

test('deleted memories are not quoted', async () => {
  await prefetchMemoryItemSearch(query);
  state.memoryCore.diary = [entry('1月1日')];
  expect(relatedDates()).toEqual(['1月1日']);
  changes.memory.call();
  expect(getPrefetchedMemoryItemHits(query)).toBeNull();

  beforeReply = async () => changes.memory.call();
  await prefetchMemoryItemSearch(query);
  expect(getPrefetchedMemoryItemHits(query), 'found before the change').toBeNull();
});

test('a slow search neither holds up the turn nor fails it', async () => {
  let reply = () => {};
  beforeReply = () => new Promise((resolve) => (reply = resolve));
  const begin = performance.now();
  await prefetchMemoryItemSearch(query);
  expect(performance.now() - begin).toBeLessThan(1500);
  reply();
  await new Promise((later) => setTimeout(later, 20));
  expect(getPrefetchedMemoryItemHits(query), 'too late').toBeNull();
});

test('a search without an answer leaves keywords alone, an answer without a list is an empty one', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  items = undefined;
  expect(await searchMemoryItems('海边', { limit: 30, kind: 'diary' })).toEqual([]);
  expect(asked[0]!.search).toMatch(/&limit=30&kind=diary$/);
  beforeReply = async () => Promise.reject(new Error('gone'));
  expect(await searchMemoryItems('海边')).toBeNull();
  expect(await searchMemoryItems(' ')).toBeNull();
});
