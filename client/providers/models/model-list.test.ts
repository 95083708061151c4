/*
 * Checks how a provider's list of models is requested, read and classified by use, and what the
 * user is told when no model comes of it. The fetching functions talk to a fake provider, new for
 * each test, which plays back answers and records requests. The number and the headers of those
 * requests show which attempts were made.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, stream, type Answer, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import type { Gap } from '../../base/gap.ts';
import {
  fetchModelList,
  fetchOfferedModels,
  modelsEndpointFor,
  parseModelList,
  type ModelUse,
  useOf,
} from './model-list.ts';

vi.stubGlobal('location', new URL('file:///index.html'));

let provider: FakeProvider;
beforeEach(async () => {
  provider = await startFakeProvider();
});
afterEach(() => provider.close());

const page = (text: string) => stream([text], 'end', 'text/html');
const refusal = (status: number, message = 'no') => json({ error: { message } }, status);

// An address that ends in `/models`, in whatever case, stays as it is. Anthropic's format adds /v1
// where no version stands, so /v2 is kept.
test.each([
  ['https://a.test/v4/chat/completions', 'openai-compatible', 'https://a.test/v4/models'],
  ['https://a.test/v1/Models', 'openai-compatible', 'https://a.test/v1/Models'],
  ['https://a.test', 'anthropic', 'https://a.test/v1/models'],
  ['https://a.test/v2/messages', 'anthropic', 'https://a.test/v2/models'],
])('the list endpoint of %s (%s)', (baseUrl, format, endpoint) => {
  expect(modelsEndpointFor(baseUrl, format)).toBe(endpoint);
});

test('lists of names and lists of records are read', () => {
  // Entries without a usable name share the empty name and are dropped together, before the `null`
  // among them would be taken apart for its members.
  expect(parseModelList({ data: ['b', { id: 'a' }, { id: '' }, null, {}] })).toEqual(['a', 'b']);
  expect(parseModelList({ data: { id: 'a' } })).toEqual([]);
  // Turning the second `id` into a string the plain way would throw, since its `toString` is no
  // function; one bad entry must not cost the whole list. The repeated 'a' counts once.
  expect(parseModelList({ data: [{ id: 'a' }, { id: { toString: 1 } }, { id: 'a', owned_by: 'b' }] })).toEqual(['a']);
});

// 'BAAI/bge-reranker-v2-m3' also fits the embedding pattern through `bge`, so it passes only while
// rerankers are tried first.
test.each<[ModelUse, string[]]>([
  ['chat', ['chatgpt-4o-latest', 'deepseek-chat', 'Qwen/Qwen2.5-VL-72B-Instruct', 'swan-7b']],
  ['embedding', ['BAAI/bge-m3', 'nomic-embed-text:latest', 'text-embedding-3-small', 'multilingual-e5-large']],
  ['rerank', ['BAAI/bge-reranker-v2-m3', 'gte-rerank']],
  ['other', ['babbage-002', 'dall-e-3', 'gpt-4o-mini-tts', 'omni-moderation-latest', 'whisper-1', 'wan2.2-t2v']],
])('names of models that show their use: %s', (use, names) => {
  // Passed to `map` directly, `useOf` would take the index and the array as further words.
  expect(names.map((name) => useOf(name))).toEqual(names.map(() => use));
});

test('what the list says of a model counts as much as its name', async () => {
  const data = [
    { id: 'a', type: 'embedding' },
    { id: 'b', supported_endpoint_types: ['jina-rerank'] },
    { id: 'c', type: 'chat' },
  ];
  provider.answer(json({ data }));
  const models = await fetchOfferedModels(provider.url, '', 'openai-compatible');
  expect(models.map(({ use }) => use)).toEqual(['embedding', 'rerank', 'chat']);
});

test('an incomplete URL is rejected: the key would go to the page’s own host', async () => {
  await expect(fetchModelList('a.test/v1', 'key', 'openai-compatible')).rejects.toThrow('API Base URL 格式不正确');
});

test('Anthropic’s whole list is requested as one page', async () => {
  // Starting at 10 gives every number two digits, so sorting by name keeps this order; 'claude-9'
  // would land behind 'claude-39'.
  const models = Array.from({ length: 30 }, (_, index) => `claude-${index + 10}`);
  provider.answer(speaks({ models, key: 'key' }));
  expect(await fetchModelList(provider.url, ' key ', 'anthropic')).toEqual(models);
  expect(provider.requests).toMatchObject([
    { path: '/v1/models?limit=1000', headers: { 'anthropic-version': '2023-06-01' } },
  ]);
});

test.each<[string, string, string, Answer[], string[]]>([
  ['another key scheme is tried', 'anthropic', 'key', [refusal(401), json({ data: ['a'] })], ['a']],
  ['no key is sent when there is none', 'openai-compatible', '', [json({ data: ['a'] })], ['a']],
])('%s', async (_, format, key, answers, models) => {
  provider.answer(...answers);
  expect(await fetchModelList(provider.url, key, format)).toEqual(models);
  // In the first row this is the attempt after the 401, which sends the key as a bearer token and
  // without the `limit` parameter.
  const last = provider.requests.at(-1)!;
  expect([last.path, last.headers.authorization]).toEqual([
    format === 'anthropic' ? '/v1/models' : '/models',
    key ? 'Bearer key' : undefined,
  ]);
});

/**
 * `URL/` stands for the fake provider's address, which is known only while a test runs and is put
 * in before the comparison.
 */
const AT = '：URL/models';
const MISSING_VERSION = '接口地址的末尾多半少了 /v1，请改成：URL/v1\n· ';
const OTHER_ADDRESS = '请检查接口地址，要和服务商文档里写的一样。\n· ';

// After a 403 the second attempt is made, but its 500 ends the loop and the first error is thrown;
// a 503 ends it at once. Replies with a success status fail too, by a failure told in the body, by
// text in place of JSON or by an empty list. The advice on web pages differs because OpenAI's
// endpoint here lacks a version, while Anthropic's has /v1.
test.each<[string, string, string, Answer[], string, Gap | null, number]>([
  [
    'without a key',
    'openai-compatible',
    '',
    [refusal(401, 'who?')],
    '请先填写 API Key，它在这里申请：这家服务的网站\n· 服务商原话：who?',
    'key',
    1,
  ],
  ['in the provider’s words', 'openai-compatible', 'key', [refusal(401, 'bad key')], 'bad key', 'key', 1],
  [
    'in words that come with success',
    'openai-compatible',
    'key',
    [json({ base_resp: { status_code: 1004, status_msg: 'login fail' } })],
    'login fail',
    'key',
    1,
  ],
  ['without a word', 'openai-compatible', 'key', [json({}, 400)], '服务商没有说明原因（HTTP 400）', null, 1],
  [
    'with the missing version',
    'openai-compatible',
    'key',
    [refusal(404, 'Not Found')],
    `${MISSING_VERSION}这里没有模型列表接口（HTTP 404）${AT}`,
    'baseUrl',
    1,
  ],
  ['twice, told by the first', 'anthropic', 'key', [refusal(403, 'first'), refusal(500, 'second')], 'first', null, 2],
  ['in a way that another attempt can’t mend', 'anthropic', 'key', [refusal(503, 'busy')], 'busy', null, 1],
  [
    'with a web page',
    'openai-compatible',
    'key',
    [page('\n<!DOCTYPE html>')],
    `${MISSING_VERSION}这个地址打开的是网页${AT}`,
    'baseUrl',
    1,
  ],
  [
    'with a web page though the version stands there',
    'anthropic',
    'key',
    [page('<html>')],
    `${OTHER_ADDRESS}这个地址打开的是网页：URL/v1/models`,
    'baseUrl',
    1,
  ],
  [
    'with text',
    'openai-compatible',
    'key',
    [page('ok')],
    `${MISSING_VERSION}这个地址的回答不是模型列表，而是「ok」${AT}`,
    'baseUrl',
    1,
  ],
  [
    'with an empty list',
    'anthropic',
    'key',
    [json({ data: [] })],
    '这家服务没有给出模型，可能要先在它的网站上开通。',
    null,
    1,
  ],
])('the list fails %s', async (_, format, key, answers, message, field, requests) => {
  provider.answer(...answers);
  await expect(fetchModelList(provider.url, key, format)).rejects.toMatchObject({
    message: message.replaceAll('URL/', `${provider.url}/`),
    field,
  });
  expect(provider.requests).toHaveLength(requests);
});
