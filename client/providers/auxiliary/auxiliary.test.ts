/*
 * Runs the embedding and rerank calls against a fake provider and checks both what they return and
 * what they send. One server lasts for the whole run; before each test its recorded requests are
 * emptied and the settings rebuilt, so a test queues its answers, calls, and reads requests by
 * position. Dedicated providers come first, then their failures, then the chat model that takes
 * their place.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { callEmbeddingAPI, chatKeywordVector } from './embedding.ts';
import { callRerankAPI } from './rerank.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'error').mockImplementation(() => {});
vi.spyOn(console, 'info').mockImplementation(() => {});

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

beforeEach(() => {
  provider.requests.length = 0;
  // All three lists hold this same object, so a change through one list shows in the others. The
  // address's final slash and the spaces around the key must not reach the requests.
  const entry: ProviderProfile = { id: 'p', name: '', apiFormat: '', baseUrl: `${provider.url}/v1/`, model: 'm' };
  state.settings = freshSettings();
  Object.assign(state.settings, {
    embeddingProviders: [entry],
    rerankProviders: [entry],
    chatProviders: [entry],
    defaultChatModel: { providerId: 'p', model: 'chat' },
    defaultEmbeddingProviderId: 'p',
    defaultRerankProviderId: 'p',
    chatProviderKeys: { p: ' sk ' },
  });
});

const bestDocuments = ({ results }: Awaited<ReturnType<typeof callRerankAPI>>) => results.map(({ index }) => index);

test('a dedicated provider embeds and reranks', async () => {
  provider.answer(speaks({ key: 'sk', embed: (text) => [text.length, 1] }));
  expect(await callEmbeddingAPI(['雪', '灯塔'])).toEqual({
    embeddings: [
      [1, 1],
      [2, 1],
    ],
    model: 'm',
    dims: 2,
  });
  expect((await callEmbeddingAPI('灯塔')).embeddings).toEqual([[2, 1]]);

  const documents = ['雪', '灯塔', '灯'];
  expect(await callRerankAPI('灯塔', documents)).toEqual({
    results: [
      { index: 1, relevanceScore: 1 },
      { index: 2, relevanceScore: 0.5 },
      { index: 0, relevanceScore: 0 },
    ],
    model: 'm',
  });
  // A topN of 1.5 is cut to 1 and sent as top_n. The client does not shorten a dedicated
  // provider's list, so the single result is the server's doing.
  expect(bestDocuments(await callRerankAPI('灯塔', documents, { topN: 1.5 }))).toEqual([1]);
  expect(provider.requests.slice(2).map(({ path, json }) => [path, json])).toEqual([
    ['/v1/rerank', { model: 'm', query: '灯塔', documents }],
    ['/v1/rerank', { model: 'm', query: '灯塔', documents, top_n: 1 }],
  ]);
});

test('vectors are assigned to the right texts', async () => {
  const late = { index: 1, embedding: [1] };
  const early = { index: 0, embedding: [0] };
  // The first answer is out of order and must be sorted by index. The second has one vector for
  // two texts, which would give the vector of b to a. The third has none and gets its own message.
  provider.answer(json({ data: [late, early] }), json({ data: [late] }), json({ data: [] }));
  expect((await callEmbeddingAPI(['a', 'b'])).embeddings).toEqual([[0], [1]]);
  await expect(callEmbeddingAPI(['a', 'b'])).rejects.toMatchObject({
    code: 'UPSTREAM_UNAVAILABLE',
    message: expect.stringContaining('数量'),
  });
  await expect(callEmbeddingAPI('a')).rejects.toMatchObject({
    code: 'UPSTREAM_UNAVAILABLE',
    message: expect.stringContaining('为空'),
  });
});

test('a failure with the status 200 becomes an error with the provider’s message', async () => {
  // The failure must be noticed before the vectors are read, or the error would only say that
  // there are none.
  provider.answer(json({ vectors: null, base_resp: { status_code: 1008, status_msg: 'insufficient balance' } }));
  await expect(callEmbeddingAPI('a')).rejects.toMatchObject({
    code: 'MINIMAX_QUOTA_EXHAUSTED',
    message: 'insufficient balance',
  });
});

test('scores of unknown documents are ignored', async () => {
  const scored = (...indexes: number[]) => json({ results: indexes.map((index) => ({ index, score: index })) });
  // With two documents, only 0 and 1 are valid. The first answer loses 2 despite its top score,
  // leaving 1 before 0; the second loses everything, which is an error and not an empty ranking.
  provider.answer(scored(0, 2, 1), scored(2, -1));
  expect(bestDocuments(await callRerankAPI('q', ['a', 'b']))).toEqual([1, 0]);
  await expect(callRerankAPI('q', ['a', 'b'])).rejects.toMatchObject({ code: 'UPSTREAM_UNAVAILABLE' });
});

/**
 * Local addresses need no key, so the case of the missing key has to point elsewhere.
 */
const ELSEWHERE = { baseUrl: 'https://far.test/v1' };
test.each<
  [string, { binding?: string; text?: string; key?: string; entry?: Partial<ProviderProfile> }, string, RegExp]
>([
  [
    'nobody is bound',
    { binding: '' },
    'APP_KEY_MISSING',
    /^还没有(嵌入|重排序)服务：先在 设置 → 模型 → \1 里点「＋新增」添加一家$/,
  ],
  ['a text is blank', { text: ' ' }, 'BAD_REQUEST', /空文本$/],
  [
    'the key is missing',
    { key: '', entry: ELSEWHERE },
    'APP_KEY_MISSING',
    /^请先在 设置 → 模型 → (嵌入|重排序) 里给这家填好 API Key$/,
  ],
  ['the address is missing', { entry: { baseUrl: '/' } }, 'APP_BAD_URL', /^这家(嵌入|重排序)服务还没填接口地址$/],
  ['the model is missing', { entry: { model: ' ' } }, 'APP_BAD_URL', /^这家(嵌入|重排序)服务还没填模型名$/],
])('nothing is sent when %s', async (_, { binding = 'p', text = 'b', key = 'sk', entry = {} }, code, message) => {
  const { settings } = state;
  // This changes the rerank provider too. Its id still matches the binding, so the error names the
  // missing setting instead of a missing provider.
  Object.assign(settings.embeddingProviders[0]!, entry);
  Object.assign(settings, {
    defaultEmbeddingProviderId: binding,
    defaultRerankProviderId: binding,
    chatProviderKeys: { p: key },
  });
  const failure = { code, message: expect.stringMatching(message) };
  await expect(callEmbeddingAPI(['a', text])).rejects.toMatchObject(failure);
  await expect(callRerankAPI('q', ['a', text])).rejects.toMatchObject(failure);
  expect(provider.requests).toEqual([]);
});

test('local services need no key', async () => {
  state.settings.chatProviderKeys = {};
  provider.answer(speaks());
  await callEmbeddingAPI('a');
  expect(provider.requests[0]!.headers).not.toHaveProperty('authorization');
});

test('a chat model chooses the keywords; when it fails, the text’s own words are used', async () => {
  // Texts are sent one after another, so the first gets the keywords and the second the failure.
  provider.answer(speaks({ text: '灯塔，守夜人' }), json({}, 500));
  const { embeddings, ...rest } = await callEmbeddingAPI(['他守着灯塔', '下雪了'], { providerId: 'chat:' });
  expect(embeddings).toEqual([chatKeywordVector('灯塔，守夜人'), chatKeywordVector('下雪了')]);
  expect(rest).toEqual({ model: 'chat', dims: 256, fallback: 'chat-keywords' });
  expect(provider.requests[0]!.json).toMatchObject({ model: 'chat', max_tokens: 200, temperature: 0 });
});

// In the first case, score 2 is capped at 1, index 9 is ignored, and document 1 gets 0 for having
// no score. In the second, -1 is raised to 0 and ties with the unscored document 2, so their order
// stays. In the third, the query's words are "ab" and "你": the first two documents each hold one
// of them, hence 0.5.
test.each([
  [
    'with words around them',
    '好的：{"scores":[{"index":2,"score":2},{"i":0,"relevance_score":0.5},{"index":9,"score":1}]}。',
    [2, 0, 1],
    [1, 0.5, 0],
  ],
  ['below zero', '{"results":[{"id":1,"relevanceScore":0.1},{"index":0,"score":-1}]}', [1, 0, 2], [0.1, 0, 0]],
  ['not at all, so that shared words decide', '{"scores":"none"}', [0, 1, 2], [0.5, 0.5, 0]],
])('a chat model scores documents: %s', async (_, text, order, scores) => {
  provider.answer(speaks({ text }));
  const documents = ['ab', '你好', '雪'];
  const ranking = await callRerankAPI('ab 你', documents, { providerId: 'chat:' });
  expect(bestDocuments(ranking)).toEqual(order);
  expect(ranking.results.map(({ relevanceScore }) => relevanceScore)).toEqual(scores);
  expect(ranking.fallback).toBe('chat-llm');
  // The chat model is asked about all documents; topN shortens the list only afterwards.
  expect((await callRerankAPI('ab 你', documents, { providerId: 'chat:', topN: 2 })).results).toHaveLength(2);
});
