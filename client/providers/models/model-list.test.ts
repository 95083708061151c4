import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, stream, type Answer, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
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

test.each([
  ['https://a.test/v4/chat/completions', 'openai-compatible', 'https://a.test/v4/models'],
  ['https://a.test/v1/Models', 'openai-compatible', 'https://a.test/v1/Models'],
  ['https://a.test', 'anthropic', 'https://a.test/v1/models'],
  ['https://a.test/v2/messages', 'anthropic', 'https://a.test/v2/models'],
])('the list endpoint of %s (%s)', (baseUrl, format, endpoint) => {
  expect(modelsEndpointFor(baseUrl, format)).toBe(endpoint);
});

test('lists of names and lists of records are read', () => {
  expect(parseModelList({ data: ['b', { id: 'a' }, { id: '' }, null, {}] })).toEqual(['a', 'b']);
  expect(parseModelList({ data: { id: 'a' } })).toEqual([]);
  expect(parseModelList({ data: [{ id: 'a' }, { id: { toString: 1 } }, { id: 'a', owned_by: 'b' }] })).toEqual(['a']);
});

test.each<[ModelUse, string[]]>([
  ['chat', ['chatgpt-4o-latest', 'deepseek-chat', 'Qwen/Qwen2.5-VL-72B-Instruct', 'swan-7b']],
  ['embedding', ['BAAI/bge-m3', 'nomic-embed-text:latest', 'text-embedding-3-small', 'multilingual-e5-large']],
  ['rerank', ['BAAI/bge-reranker-v2-m3', 'gte-rerank']],
  ['other', ['babbage-002', 'dall-e-3', 'gpt-4o-mini-tts', 'omni-moderation-latest', 'whisper-1', 'wan2.2-t2v']],
])('names of models that show their use: %s', (use, names) => {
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
  const last = provider.requests.at(-1)!;
  expect([last.path, last.headers.authorization]).toEqual([
    format === 'anthropic' ? '/v1/models' : '/models',
    key ? 'Bearer key' : undefined,
  ]);
});

test.each<[string, string, string, Answer[], string, number]>([
  [
    'without a key',
    'openai-compatible',
    '',
    [refusal(401, 'who?')],
    '没有填写 API Key：这家服务商要求鉴权。\n· 请在「API Key」里填入这家提供商的 Key（本地 Ollama / LM Studio 等无需 Key 的服务可留空）。\n· 服务商原话：who?',
    1,
  ],
  ['in the provider’s words', 'openai-compatible', 'key', [refusal(401, 'bad key')], 'bad key', 1],
  ['in words that lie elsewhere', 'openai-compatible', 'key', [json({ detail: 'bad key' }, 401)], 'bad key', 1],
  ['in words that are none', 'openai-compatible', 'key', [json({ error: { message: {} } }, 400)], 'HTTP 400', 1],
  ['without a word', 'openai-compatible', 'key', [json({}, 405)], 'HTTP 405', 1],
  [
    'with the missing version',
    'openai-compatible',
    'key',
    [refusal(404, 'Not Found')],
    'Not Found\n· 实际请求：URL/models\n· 多半是 Base URL 少了版本段，试试：URL/v1\n' +
      '  （OpenAI 兼容的 Base URL 惯例上就带 /v1，例如 https://api.deepseek.com/v1）',
    1,
  ],
  [
    'with a key that belongs elsewhere',
    'openai-compatible',
    'tp-1',
    [refusal(401, 'bad key')],
    'bad key\n· 这是 小米 MiMo Token Plan 的 Key，要用它自己的接口地址：https://token-plan-cn.xiaomimimo.com/v1',
    1,
  ],
  ['twice, told by the first', 'anthropic', 'key', [refusal(403, 'first'), refusal(500, 'second')], 'first', 2],
  ['in a way that another attempt can’t mend', 'anthropic', 'key', [refusal(503, 'busy')], 'busy', 1],
  [
    'with a web page',
    'openai-compatible',
    'key',
    [page('\n<!DOCTYPE html>')],
    '接口返回的是网页（HTML），不是 API 响应\n· 实际请求：URL/models\n· 多半是 Base URL 少了版本段，试试：URL/v1\n' +
      '  （OpenAI 兼容的 Base URL 惯例上就带 /v1，例如 https://api.deepseek.com/v1）',
    1,
  ],
  [
    'with a web page though the version stands there',
    'anthropic',
    'key',
    [page('<html>')],
    '接口返回的是网页（HTML），不是 API 响应\n· 实际请求：URL/v1/models?limit=1000',
    1,
  ],
  [
    'with text',
    'openai-compatible',
    'key',
    [page('ok')],
    '接口返回的不是有效 JSON\n· 实际请求：URL/models\n· 原文开头：ok',
    1,
  ],
  [
    'with nothing',
    'openai-compatible',
    'key',
    [page('')],
    '接口返回的不是有效 JSON\n· 实际请求：URL/models\n· 原文开头：(空)',
    1,
  ],
  [
    'with an empty list',
    'anthropic',
    'key',
    [json({ data: [] })],
    '接口返回的 JSON 里没有模型列表（data 为空）\n· 实际请求：URL/v1/models?limit=1000\n' +
      '· 如果这个服务确实有模型，可能是它的 /models 路径不同，或该账号下没有可用模型。',
    1,
  ],
])('the list fails %s', async (_, format, key, answers, message, requests) => {
  provider.answer(...answers);
  await expect(fetchModelList(provider.url, key, format)).rejects.toMatchObject({
    message: message.replaceAll('URL/', `${provider.url}/`),
  });
  expect(provider.requests).toHaveLength(requests);
});
