/*
 * Runs the connection tests for chat, speech output and speech input against a fake provider
 * server and checks the words the user gets to read. A case builds a profile with `entry`, may set
 * the server's answer with `vendors.answer`, and then compares the returned outcome, the thrown
 * error or the request that arrived. The settings are made anew before each test, so a speed or
 * volume that one test changes can't reach the next.
 */
import { beforeEach, expect, test } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { json, stream, type Answer } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { HERSELF, ollama } from '../../../test/ollama.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { TEST_CONNECTION, testChatModel } from './connection-tests.ts';

/**
 * The two speech tests aren't exported by name, so they are reached through the table that the
 * settings page uses.
 */
const { asr: testSpeechInput, tts: testSpeechOutput } = TEST_CONNECTION;

const vendors = fakeVendors();

beforeEach(() => {
  state.settings = freshSettings();
  // The key is filed under the provider's id, not in the profile. That is why a case with the id
  // `q` has no key.
  state.settings.chatProviderKeys = { p: 'sk' };
});

/**
 * Address and model are empty unless a case sets them, so the speech tests have to fall back on
 * their defaults, such as `mimo-v2.5-asr` for `mimo`.
 */
const entry = (apiFormat: string, fields: Partial<ProviderProfile> = {}): ProviderProfile => ({
  id: 'p',
  name: '小米',
  apiFormat,
  baseUrl: '',
  model: '',
  ...fields,
});

test.each([
  ['mimo', {}, '小米 已成功返回测试音频，Key、模型与音色可以使用。'],
  ['openai-tts', {}, '小米 已成功返回测试音频，Key、模型与音色可以使用。'],
  ['dashscope', { name: '' }, '这家服务 已成功返回测试音频，Key、模型与音色可以使用。'],
  ['minimax', { voice: 'mine' }, '小米 已成功返回测试音频，Key、模型与音色 ID 可以使用。'],
])('speech output works: %s', async (format, fields, text) => {
  expect(await testSpeechOutput(entry(format, fields))).toEqual({ ok: true, title: '语音连接正常', text });
});

// The first address isn't local, so the short prompt is sent and 4096 is enough. An empty string
// stands for the fake server, which counts as the user's own machine and gets the whole roleplay
// prompt: it fits with 16,384, but is cut with 2048.
test.each([
  ['a service', `${ADDRESSES.siliconflow}/v1`, ollama(4096), '对话连接正常', HERSELF],
  ['a model of the user’s own that can read the whole prompt', '', ollama(16_384), '对话连接正常', HERSELF],
  ['one that can’t', '', ollama(2048), '上下文长度太小', 'OLLAMA_CONTEXT_LENGTH=16384'],
])('the test of %s says: %s', async (_, baseUrl, answer, title, words) => {
  vendors.answer(answer);
  const provider = entry('openai-compatible', { baseUrl: baseUrl || `${vendors.url}/v1` });
  expect(await testChatModel(provider, 'qwen3:8b')).toMatchObject({ title, text: expect.stringContaining(words) });
});

test('MiniMax is asked for Japanese at its own speed', async () => {
  // Neither value may reach the request: the test overrides both with 1.
  Object.assign(state.settings, { ttsSpeed: 2, ttsVolume: 0 });
  await testSpeechOutput(entry('minimax', { voice: 'mine' }));
  expect(vendors.requests[0]!.json).toMatchObject({
    language_boost: 'Japanese',
    voice_setting: { voice_id: 'mine', speed: 1, vol: 1 },
  });
});

// The first two cases are refused before a request is made. The third gets an answer without
// audio.
test.each<[string, Partial<ProviderProfile>, Answer, string, string]>([
  ['no key', { id: 'q' }, speaks(), 'APP_KEY_MISSING', '请先填写 MiniMax API Key'],
  ['no voice', {}, speaks(), 'BAD_REQUEST', '请先填写自己的 MiniMax 音色 ID'],
  ['no sound', { voice: 'mine' }, json({ data: null }), 'UPSTREAM_UNAVAILABLE', 'MiniMax 返回了空音频'],
])('the test of MiniMax has words of its own for %s', async (_, fields, answer, code, message) => {
  vendors.answer(answer);
  await expect(testSpeechOutput(entry('minimax', fields))).rejects.toMatchObject({ code, message });
});

const SILENT = '（测试发的是 0.5 秒静音，模型如实回「没有听到词」—— 属正常，录真话就会出文字）';
const page = stream(['<!doctype html>'], 'end', 'text/html');
// A status of 200 doesn't prove success, nor does 400 prove failure: an `error` or a bare `code`
// in the body is a refusal, while 400 for silence means that key and model work.
test.each<[string, string, Partial<ProviderProfile>, Answer, string]>([
  [
    'works though it hears nothing',
    'aliyun',
    {},
    speaks({ key: 'sk' }),
    `✅ 连接成功（HTTP 400）：Key 有效、qwen3-asr-flash 可调用${SILENT}`,
  ],
  [
    'works',
    'aliyun',
    { model: 'fun-asr' },
    json({ output: { text: '' } }),
    '✅ 连接成功（HTTP 200）：Key 有效、fun-asr 可调用',
  ],
  ['works', 'mimo', {}, speaks({ key: 'sk' }), '✅ 连接成功（HTTP 200）：mimo-v2.5-asr 可用'],
  [
    'refuses',
    'aliyun',
    {},
    json({ message: 'format is empty', error: 'Bad Request' }, 400),
    '❌ format is empty（HTTP 400）',
  ],
  ['refuses', 'mimo', {}, speaks({ key: 'other' }), '❌ Key 无效：Incorrect API key provided（HTTP 401）'],
  [
    'refuses with the status 200',
    'mimo',
    {},
    json({ error: { message: 'no such model' } }),
    '❌ 模型名不可用：no such model（HTTP 200）',
  ],
  [
    'refuses by a code alone',
    'aliyun',
    {},
    json({ code: 'Arrearage', message: '欠费' }),
    '❌ 服务额度已耗尽：欠费（HTTP 200）',
  ],
  ['refuses without words', 'mimo', {}, json({}, 503), '❌ HTTP 503（HTTP 503）'],
  ['is a web page', 'aliyun', {}, page, '❌ 接口返回的不是有效 JSON（HTTP 200）'],
  ['has no whole address', 'mimo', { baseUrl: 'api.test' }, speaks(), '❌ API Base URL 格式不正确'],
])('speech input %s: %s', async (_, format, fields, answer, text) => {
  vendors.answer(answer);
  // The outcome's `ok` has no column of its own. It is read from the mark with which the expected
  // text begins.
  expect(await testSpeechInput(entry(format, fields))).toEqual({ ok: text.startsWith('✅'), text });
});

test('speech input is sent half a second of silence', async () => {
  await testSpeechInput(entry('mimo', { baseUrl: `${vendors.url}/v4/chat/completions` }));
  const [request] = vendors.requests;
  expect(request!.path).toBe('/v4/chat/completions');
  const { input_audio } = request!.json.messages[0].content[0];
  const wav = Buffer.from(input_audio.data.replace('data:audio/wav;base64,', ''), 'base64');
  // A WAV header of 44 bytes and 16,000 bytes of sound, which are 8,000 samples of 16 bits: half a
  // second at 16 kHz. No byte after the header may differ from zero.
  expect([wav.length, wav.subarray(44).some(Boolean)]).toEqual([16_044, false]);
});

test('nothing is sent without a key or to a streaming model', async () => {
  await expect(testSpeechInput(entry('aliyun', { id: 'q' }))).rejects.toMatchObject({
    code: 'APP_KEY_MISSING',
    message: '请先填写 API Key',
  });
  // The capital S shows that case doesn't matter for recognising a streaming model. Unlike the
  // missing key, this refusal is returned, not thrown.
  expect(await testSpeechInput(entry('aliyun', { model: 'qwen3-asr-Streaming' }))).toEqual({
    ok: false,
    text: '❌ 「qwen3-asr-Streaming」是实时流式模型（走 WebSocket），本应用调不了 —— 请改用非流式模型',
  });
  expect(vendors.requests).toEqual([]);
});
