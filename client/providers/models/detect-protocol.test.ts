/*
 * Runs the detection of a service's wire format against a fake provider that gives scripted
 * answers and records its requests. The tests compare the verdict and, where the order of attempts
 * matters, the recorded paths. Each test gets a new provider, so answers and requests don't carry
 * over. The last table replaces `fetch` instead, since it needs fixed hosts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  json,
  silence,
  startFakeProvider,
  stream,
  type Answer,
  type FakeProvider,
} from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { detectChatProtocolForCreate, detectChatService } from './detect-protocol.ts';

vi.stubGlobal('location', new URL('file:///index.html'));

let provider: FakeProvider;
beforeEach(async () => {
  provider = await startFakeProvider();
});
afterEach(() => provider.close());

const paths = () => provider.requests.map(({ path }) => path);
const refusal = (status: number) => json({ error: { message: 'no' } }, status);
const webPage = stream(['<!DOCTYPE html>'], 'end', 'text/html');

test('the first format that brings a list wins', async () => {
  provider.answer(speaks({ key: 'sk', models: ['b', 'a'] }));
  // Spaces, the chat path and the last slash must go before `/models` is added. The exact
  // comparison also shows that no `baseUrl` is reported when the given address has answered.
  const verdict = await detectChatProtocolForCreate(` ${provider.url}/v4/chat/completions/ `, ' sk ');
  expect(verdict).toEqual({ id: 'openai-compatible', label: 'OpenAI 兼容', keyOk: true, models: ['a', 'b'] });
  expect(paths()).toEqual(['/v4/models']);
});

test('a service that accepts only Anthropic’s key header is found after a refusal', async () => {
  const claude = speaks({ key: 'sk', models: ['claude'] });
  provider.answer((request, response) => ('x-api-key' in request.headers ? claude : refusal(401))(request, response));
  expect(await detectChatProtocolForCreate(provider.url, 'sk')).toMatchObject({
    id: 'anthropic',
    label: 'Anthropic Claude',
    models: ['claude'],
  });
  // The refused first request lacks `x-api-key`, and the second brings the list. The third asks
  // that address again with a bearer key, in case a relay lists there in OpenAI's format, too; the
  // 401 rules that out.
  expect(paths()).toEqual(['/models', '/v1/models', '/v1/models']);
});

test('a relay that speaks both formats under /v1 is asked in OpenAI’s, also without the version', async () => {
  const relay = speaks({ key: 'sk', models: ['qwen'] });
  provider.answer((request, response) => (request.path.startsWith('/v1/') ? relay : webPage)(request, response));
  expect(await detectChatProtocolForCreate(provider.url, 'sk')).toMatchObject({
    id: 'openai-compatible',
    baseUrl: `${provider.url}/v1`,
    models: ['qwen'],
  });
});

// `object: 'list'` marks the first answer as OpenAI's, an `error` without `type: 'error'` the
// other two.
test.each([
  ['lists its models', json({ object: 'list', data: [{ id: 'qwen', object: 'model' }] }), { models: ['qwen'] }],
  ['refuses the key', refusal(401), { reason: 'auth' }],
  [
    'refuses the country',
    json({ error: { message: 'Country, region, or territory not supported' } }, 403),
    { reason: 'auth', obstacle: '所在地区用不了' },
  ],
])('a service that %s in OpenAI’s form under /v1 isn’t taken for Anthropic', async (_, answer, found) => {
  // The web page counts as 'empty' until a refusal under /v1 replaces it. The 404 is no evidence
  // and changes nothing.
  provider.answer(webPage, answer, refusal(404));
  expect(await detectChatProtocolForCreate(provider.url, 'sk')).toMatchObject({
    id: 'openai-compatible',
    baseUrl: `${provider.url}/v1`,
    ...found,
  });
  expect(paths().slice(0, 2)).toEqual(['/models', '/v1/models']);
});

test('without a key, only Anthropic’s header is sent, and it is empty', async () => {
  provider.answer(refusal(404));
  expect(await detectChatProtocolForCreate(provider.url, ' ')).toBeNull();
  expect(provider.requests.map(({ path, headers }) => [path, headers.authorization, headers['x-api-key']])).toEqual([
    ['/models', undefined, undefined],
    ['/v1/models', undefined, ''],
    ['/models', undefined, ''],
  ]);
});

// The address has its version, so Anthropic's answers aren't reinterpreted as OpenAI's, and the
// 'empty' of a web page outlasts a later 403. A 404 or 500 leaves no evidence.
test.each<[string, Answer[], object | null]>([
  ['refused everywhere', [refusal(401)], { id: 'openai-compatible', keyOk: false, reason: 'auth' }],
  ['a web page, then a list', [webPage, json({ data: ['claude'] })], { id: 'anthropic', keyOk: true }],
  ['a web page, then a refusal', [webPage, refusal(403)], { id: 'openai-compatible', reason: 'empty' }],
  ['too much asked, then not found', [refusal(429), refusal(404)], { id: 'openai-compatible', reason: 'rejected' }],
  ['not found, then refused', [refusal(404), refusal(403)], { id: 'anthropic', reason: 'auth' }],
  ['broken', [refusal(500)], null],
])('%s', async (_, answers, verdict) => {
  provider.answer(...answers);
  const found = await detectChatProtocolForCreate(`${provider.url}/v1`, 'sk');
  if (verdict) expect(found).toMatchObject(verdict);
  else expect(found).toBeNull();
});

// Nothing is left of the first two once the chat path is stripped. The others fail the address
// check, whose error the loop catches.
test.each(['', ' /chat/completions/ ', 'api.example.com/v1', 'ftp://a.test'])(
  'nobody is asked at %j',
  async (address) => {
    const fetch = vi.spyOn(globalThis, 'fetch');
    expect(await detectChatProtocolForCreate(address, 'sk')).toBeNull();
    expect(fetch).not.toHaveBeenCalled();
    fetch.mockRestore();
  },
);

test('an unreachable service gives null, not an error', async () => {
  provider.answer(silence);
  const { url } = provider;
  await provider.close();
  expect(await detectChatProtocolForCreate(url, 'sk')).toBeNull();
  // `afterEach` closes whatever `provider` holds, so it gets a running one again.
  provider = await startFakeProvider();
});

// Only the first row goes on to the service's other addresses: the second has no key, and the
// third's host belongs to no known service.
test.each([
  ['https://api.siliconflow.cn/v1', 'sk', { keyOk: true, baseUrl: 'https://api.siliconflow.com/v1' }],
  ['https://api.siliconflow.cn/v1', '', { reason: 'auth' }],
  ['https://relay.test/v1', 'sk', { reason: 'auth' }],
])('a key that only a service’s other site takes leads there: %s with “%s”', async (address, key, found) => {
  // Each call builds its own response, as a body can be read only once.
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url) => {
    const isRight = new URL(String(url)).host === 'api.siliconflow.com';
    return Response.json(isRight ? { data: [{ id: 'm' }] } : { error: {} }, { status: isRight ? 200 : 401 });
  });
  expect(await detectChatService(address, key)).toMatchObject(found);
  asked.mockRestore();
});
