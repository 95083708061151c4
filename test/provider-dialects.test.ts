/*
 * Checks the fake provider together with the client's stream reader, so that other tests can rely
 * on its answers. One server runs for the whole file, and each test first sets what it answers
 * with speaks, then sends real HTTP requests. The chat tests run once per dialect, with the path
 * choosing the dialect on the server and the format choosing how the client reads it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { consumeStream } from '../client/base/stream/consume.ts';
import { wireFormatOf } from '../client/providers/chat/formats.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

/**
 * The body is spread last, so a test can replace the model.
 */
const post = (path: string, body: object, headers = {}) =>
  fetch(provider.url + path, { method: 'POST', headers, body: JSON.stringify({ model: 'm', ...body }) });

const DIALECTS = [
  ['openai-compatible', '/v1/chat/completions'],
  ['anthropic', '/v1/messages'],
  ['openai-responses', '/v1/responses'],
] as const;

test.each(DIALECTS)('a reply reads the same streamed and plain: %s', async (format, path) => {
  const call = { name: 'search', arguments: '{"q":"雪🎿"}' };
  // The first call has no id and gets call_0 from its position; the second keeps its own.
  provider.answer(speaks({ text: '好的，查一下👀', reasoning: '她想滑雪', toolCalls: [call, { ...call, id: 'own' }] }));
  const heard: string[] = [];
  const streamed = await consumeStream(await post(path, { stream: true }), wireFormatOf(format), ({ text }) =>
    heard.push(text),
  );

  // Text and reasoning each come in three pieces by default: seven characters cut at 2 and 4, four
  // cut at 1 and 2. The emoji counts as one character, so no piece splits it.
  expect(heard).toHaveLength(6);
  expect(streamed).toMatchObject({ text: '好的，查一下👀', reasoning: '她想滑雪' });
  expect(streamed.toolCalls).toEqual(['call_0', 'own'].map((id) => ({ id, type: 'function', function: call })));
  // What the client puts together from the stream has to be found in the plain reply, which may
  // hold further fields.
  expect(await (await post(path, {})).json()).toMatchObject(streamed.payload);
});

test.each(DIALECTS)('a stream can break off in the middle of the text: %s', async (format, path) => {
  provider.answer(speaks({ ending: 'break off' }));
  const heard: string[] = [];
  const reading = consumeStream(await post(path, { stream: true }), wireFormatOf(format), ({ text }) =>
    heard.push(text),
  );
  // Half a reply must end in an error, not pass for a whole one; the pieces that came before it
  // have still been heard.
  await expect(reading).rejects.toThrow();
  expect(heard[0]).toBe('你');
  expect(heard).not.toContain('。');
});

test.each([
  [
    '/v1/chat/completions',
    'Unrecognized request argument supplied: tools',
    { role: 'user', content: [{ type: 'image_url' }] },
  ],
  ['/v1/messages', 'tools: Extra inputs are not permitted', { role: 'user', content: [{ type: 'image' }] }],
  [
    '/v1/responses',
    "Unsupported parameter: 'tools' is not supported with this model.",
    { role: 'user', content: [{ type: 'input_image' }] },
  ],
])('refuses what it does not take until it is left out: %s', async (path, message, picture) => {
  // Here image_url stands for a picture in any dialect, though each body spells its type
  // differently.
  provider.answer(speaks({ refuses: ['tools', 'image_url'] }));
  // An empty list is refused too, since the presence of the field counts. The refusal is plain
  // JSON even when a stream was asked for.
  const refusal = await post(path, { tools: [], stream: true });
  expect(refusal.status).toBe(400);
  // Without this header a page in a browser could not read the message of the refusal.
  expect(refusal.headers.get('access-control-allow-origin')).toBe('*');
  expect((await refusal.json()).error.message).toBe(message);
  expect((await post(path, { messages: [picture] })).status).toBe(400);
  expect((await post(path, {})).status).toBe(200);
});

test('DashScope speaks, and hears itself, but no silence', async () => {
  provider.answer(speaks({ text: '喂' }));
  const ask = async (input: object) => (await post('/multimodal-generation/generation', { input })).json();
  const { output } = await ask({ text: '你好' });
  const tone = Buffer.from(await (await fetch(output.audio.url)).arrayBuffer());
  const hear = (wav: Buffer) =>
    ask({ messages: [{ role: 'user', content: [{ audio: `data:audio/wav;base64,${wav.toString('base64')}` }] }] });
  expect(await hear(tone)).toMatchObject({ output: { choices: [{ message: { content: [{ text: '喂' }] } }] } });
  // Silences the samples behind the 44 bytes of the WAV header. It overwrites tone itself, so the
  // audible recording has to be sent before.
  expect(await hear(tone.fill(0, 44))).toMatchObject({ code: 'ASR_RESPONSE_HAVE_NO_WORDS' });
});

test('model lists: whole, or in pages for those who show their key the other way', async () => {
  const models = Array.from({ length: 30 }, (_, at) => `m${at}`);
  provider.answer(speaks({ models, key: 'sk' }));
  const list = async (query: string, headers: Record<string, string>) =>
    (await fetch(`${provider.url}/v1/models${query}`, { headers })).json();

  expect((await list('', { authorization: 'Bearer sk' })).data).toHaveLength(30);
  // The kind of key header picks the form of the list. The first page holds 20 of 30 models, m0 to
  // m19, and the next starts behind after_id, at m20.
  expect(await list('', { 'x-api-key': 'sk' })).toMatchObject({ has_more: true, last_id: 'm19' });
  expect(await list('?after_id=m19', { 'x-api-key': 'sk' })).toMatchObject({
    has_more: false,
    first_id: 'm20',
    last_id: 'm29',
  });
  expect(await list('?limit=1000', { 'x-api-key': 'sk' })).toMatchObject({ has_more: false, last_id: 'm29' });
  expect(await list('', { 'x-api-key': 'other' })).toMatchObject({ error: { type: 'authentication_error' } });
});
