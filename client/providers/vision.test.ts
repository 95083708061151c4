/*
 * Sends pictures to a local fake provider and checks both directions: the request that goes out,
 * and the description or error that comes back. A test sets its answers first, calls
 * `describeImageWithVision`, then reads `provider.requests`. One server serves the whole run, so
 * its recorded requests are emptied and the settings rebuilt before each test. Where the address
 * itself decides, `fetch` is replaced instead.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { json, silence, startFakeProvider, type FakeProvider } from '../../test/fake-provider.ts';
import { speaks } from '../../test/provider-dialects.ts';
import { state } from '../state/app-state.ts';
import { freshSettings } from '../state/settings/defaults.ts';
import { describeImageWithVision, resolveVisionConfig } from './vision.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'info').mockImplementation(() => {});

const PICTURE = 'data:image/png;base64,AAAA';

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

beforeEach(() => {
  // Emptied, so that `requests[0]` is the current test's first request.
  provider.requests.length = 0;
  state.settings = freshSettings();
  // The spaces around these values, and those in the provider below, are there to be trimmed.
  Object.assign(state.settings, {
    visionModel: ' vl ',
    visionBaseUrl: ` ${provider.url}/own/v1/ `,
    visionApiKey: ' sk-own ',
  });
  state.settings.chatProviders = [
    { id: 'p', name: '', apiFormat: 'anthropic', baseUrl: 'https://cards.test/v1 ', model: '' },
  ];
  state.settings.chatProviderKeys = { p: 'sk-card ' };
});

test('the vision model belongs to the chosen provider, or to the separate settings if none was chosen', () => {
  const own = { baseUrl: `${provider.url}/own/v1/`, apiKey: 'sk-own', model: 'vl' };
  expect(resolveVisionConfig()).toEqual(own);
  state.settings.visionProviderId = 'p';
  expect(resolveVisionConfig()).toEqual({ baseUrl: 'https://cards.test/v1', apiKey: 'sk-card', model: 'vl' });
  // A provider that is gone leaves address and key empty. Falling back to the separate settings
  // would send the picture to a service that the user didn't choose.
  state.settings.visionProviderId = 'deleted';
  expect(resolveVisionConfig()).toEqual({ baseUrl: '', apiKey: '', model: 'vl' });
});

test('the request contains the picture and the user’s words', async () => {
  provider.answer(speaks({ text: '一只猫。', key: 'sk-own' }));
  expect(await describeImageWithVision(' 这是谁？ ', [PICTURE])).toBe('一只猫。');
  const [request] = provider.requests;
  // One picture gets 2048 tokens; several parts would get 4096. The first message holds the
  // instructions, so the user's is at index 1.
  expect(request).toMatchObject({ path: '/own/v1/chat/completions', json: { model: 'vl', max_tokens: 2048 } });
  expect(request!.json.messages[1].content).toEqual([
    { type: 'text', text: '这是谁？' },
    { type: 'image_url', image_url: { url: PICTURE } },
  ]);
});

test('a picture in several parts is told to be one', async () => {
  provider.answer(speaks());
  await describeImageWithVision('写了什么？', [PICTURE, PICTURE]);
  const { content } = provider.requests[0]!.json.messages[1];
  expect(content.map(({ type }: any) => type)).toEqual(['text', 'text', 'image_url', 'image_url']);
  // The note about the parts stands between the user's words and the pictures.
  expect(content[1].text).toContain('同一张长图');
});

test('words and a key are optional, and a pasted endpoint works', async () => {
  // The pasted path is cut off before the request adds it again, so it doesn't appear twice.
  Object.assign(state.settings, { visionApiKey: '', visionBaseUrl: `${provider.url}/v1/chat/completions/` });
  provider.answer(speaks());
  await describeImageWithVision(' ', [PICTURE]);
  const [request] = provider.requests;
  // Nine characters are the length of `not-a-key`, which stands in when no key is set, so the
  // header is never empty.
  expect(request).toMatchObject({
    path: '/v1/chat/completions',
    headers: { authorization: expect.stringMatching(/^Bearer .{9}$/) },
  });
  expect(request!.json.messages[1].content[0].text).toBe('看看这张图，跟我说说');
});

test('Anthropic’s base URL gets the version that its chat completions need', async () => {
  Object.assign(state.settings, { visionBaseUrl: 'https://api.anthropic.com' });
  // The address is a real one, so the request must not leave the test. `{}` contains no
  // description, yet the call resolves, as an empty result is allowed.
  const fetch = vi.spyOn(globalThis, 'fetch').mockResolvedValue(Response.json({}));
  await describeImageWithVision('', [PICTURE]);
  expect(fetch.mock.lastCall![0]).toBe('https://api.anthropic.com/v1/chat/completions');
  fetch.mockRestore();
});

test('an error contains the provider’s message', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  provider.answer(speaks({ refuses: ['image_url'] }));
  await expect(describeImageWithVision('', [PICTURE])).rejects.toMatchObject({
    code: 'BAD_REQUEST',
    message: expect.stringContaining('multimodal'),
  });
  log.mockRestore();
});

// The limit is always sent at first. `mayGuess` isn't set, so the request may go out in another
// form after the refusal.
test('a model that refuses the limit, as OpenAI’s current ones do, describes the picture all the same', async () => {
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
  provider.answer(speaks({ text: '一只猫。', refuses: ['max_tokens'] }));
  expect(await describeImageWithVision('', [PICTURE])).toBe('一只猫。');
  log.mockRestore();
});

test('an empty description is no failure, and a failure without a word names the vision model', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The answers are used in order. The first has thoughts but no text, which becomes an empty
  // string; the second fails, and the start of its message is changed from the chat service to the
  // vision model.
  provider.answer(speaks({ text: '', reasoning: '想' }), json({}, 500));
  expect(await describeImageWithVision('', [PICTURE])).toBe('');
  await expect(describeImageWithVision('', [PICTURE])).rejects.toThrow('视觉模型请求失败');
  log.mockRestore();
});

test('a stop ends the wait', async () => {
  provider.answer(silence);
  const turn = new AbortController();
  const description = describeImageWithVision('', [PICTURE], turn.signal);
  // The stop has to hit a request that is under way, so the test waits until the provider has
  // received it.
  await vi.waitUntil(() => provider.requests.length > 0);
  turn.abort();
  await expect(description).rejects.toMatchObject({ name: 'AbortError' });
});
