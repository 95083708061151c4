/*
 * Sends short texts through `generateTtsAudio` in the dialect of each speech provider and checks
 * the request that fake vendors receive and the sound or error that comes back. Each test starts
 * from fresh settings in which only the profile id p has a key. Most tests hand a profile straight
 * to the generator; those on choice and completeness put entries into
 * `state.settings.ttsProviders`, from which `activeTtsProvider` picks. Paths, bodies and messages
 * are compared literally, so a change to one in the speech code has to be made here too.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, silence, stream, type Answer } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { ADDRESSES } from '../../../common/services.ts';
import { state } from '../../state/app-state.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { activeTtsProvider, cloneSample, isTtsConfigured } from './output-settings.ts';
import { generateTtsAudio } from './output.ts';

// Vitest hoists this call above the imports, so the speech code already loads the replacement.
vi.mock('../../base/pause.ts', () => import('../../../test/no-pauses.ts'));
vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'error').mockImplementation(() => {});

/**
 * Many tests read `requests[0]`, so the list has to be empty again when a test begins.
 */
const vendors = fakeVendors();

beforeEach(() => {
  // OpenAI still speaks.
  vi.setSystemTime('2027-01-05');
  state.settings = freshSettings();
  // Keys are found by profile id: `entry` defaults to p and so has one, while a profile with the
  // id q has none. The blanks around the key are trimmed in `ttsProviderSettings`.
  state.settings.chatProviderKeys = { p: ' sk ' };
});
// Without fake timers, `setSystemTime` replaces only `Date`, so timeouts run in real time during a
// test; this puts the real `Date` back.
afterEach(() => vi.useRealTimers());

/**
 * Blank fields make `ttsProviderSettings` fall back to `DEFAULT_SETTINGS`, so a case names just
 * what it changes.
 */
const entry = (apiFormat: string, fields: Partial<ProviderProfile> = {}): ProviderProfile => ({
  id: 'p',
  name: '',
  apiFormat,
  baseUrl: '',
  model: '',
  ...fields,
});

const speak = (format: string, fields?: Partial<ProviderProfile>, signal?: AbortSignal) =>
  generateTtsAudio('你好', entry(format, fields), signal);

const DESIGN = 'mimo-v2.5-tts-voicedesign';
const CLONE = 'mimo-v2.5-tts-voiceclone';
const spoken = { role: 'assistant', content: '你好' };

// The columns are name, format, profile fields, shared settings, path and exact body. For MiniMax
// the speed 0 is sent as 1, since `||` replaces it, while the volume goes through `??`, which
// would keep even a 0. The body for a described MiMo voice has no `voice`, because JSON drops
// undefined values.
test.each<[string, string, Partial<ProviderProfile>, Partial<Settings>, string, object]>([
  [
    'MiMo by a voice’s name',
    'mimo',
    {},
    {},
    '/v1/chat/completions',
    { model: 'mimo-v2.5-tts', messages: [spoken], audio: { format: 'wav', voice: 'mimo_default' } },
  ],
  [
    'MiMo by a description',
    'mimo',
    { model: DESIGN, voiceDesignPrompt: ' 低沉 ' },
    {},
    '/v1/chat/completions',
    { model: DESIGN, messages: [{ role: 'user', content: '低沉' }, spoken], audio: { format: 'wav' } },
  ],
  [
    'MiMo by a bare sample',
    'mimo',
    { model: CLONE },
    { mimoTtsCloneSample: 'UklGRg' },
    '/v1/chat/completions',
    {
      model: CLONE,
      messages: [{ role: 'user', content: '' }, spoken],
      audio: { format: 'wav', voice: 'data:audio/wav;base64,UklGRg' },
    },
  ],
  [
    'an OpenAI-compatible service',
    'openai-tts',
    { voice: 'nova' },
    {},
    '/v1/audio/speech',
    { model: 'tts-1', input: '你好', voice: 'nova', response_format: 'mp3' },
  ],
  [
    'SiliconFlow, whose voices carry the model’s name,',
    'openai-tts',
    { baseUrl: `${ADDRESSES.siliconflow}/v1`, model: 'FunAudioLLM/CosyVoice2-0.5B', voice: 'alex' },
    {},
    '/v1/audio/speech',
    {
      model: 'FunAudioLLM/CosyVoice2-0.5B',
      input: '你好',
      voice: 'FunAudioLLM/CosyVoice2-0.5B:alex',
      response_format: 'mp3',
    },
  ],
  [
    'MiniMax',
    'minimax',
    { voice: 'mine' },
    { ttsSpeed: 0, ttsVolume: 0.5 },
    '/v1/t2a_v2',
    {
      model: 'speech-2.8-hd',
      text: '你好',
      stream: false,
      language_boost: 'auto',
      voice_setting: { voice_id: 'mine', speed: 1, vol: 0.5, pitch: 0 },
      audio_setting: { sample_rate: 24000, bitrate: 128000, format: 'mp3', channel: 1 },
    },
  ],
  [
    'DashScope',
    'dashscope',
    {},
    { ttsLang: 'chinese' },
    '/api/v1/services/aigc/multimodal-generation/generation',
    { model: 'qwen3-tts-flash', input: { text: '你好', voice: 'Cherry', language_type: 'Chinese' } },
  ],
])('%s speaks', async (_, format, fields, settings, path, body) => {
  // None of these settings belongs to a profile, so `ttsProviderSettings` takes them over from the
  // shared state unchanged.
  Object.assign(state.settings, settings);
  const audio = await speak(format, fields);
  expect(vendors.requests[0]).toMatchObject({ path, headers: { 'content-type': 'application/json' } });
  expect(vendors.requests[0]!.json).toEqual(body);
  // The fake sound is a WAV file, which starts with RIFF, even where MP3 was asked for. For
  // MiniMax this also proves that the hexadecimal text became bytes.
  expect(new TextDecoder().decode(audio.slice(0, 4))).toBe('RIFF');
});

test('DashScope’s other models speak at another address', async () => {
  const { host } = new URL(vendors.url);
  // The first reply names a file on the fake host, so that the download arrives there too, as the
  // second request.
  vendors.answer(json({ output: { audio: { url: `http://${host}/tone.wav` } } }), speaks());
  await speak('dashscope', { model: 'cosyvoice-v3-flash', voice: 'longanyang' });
  expect(vendors.requests[0]).toMatchObject({
    path: '/api/v1/services/audio/tts/SpeechSynthesizer',
    json: {
      model: 'cosyvoice-v3-flash',
      input: { text: '你好', voice: 'longanyang', format: 'mp3', sample_rate: 24_000 },
    },
  });
});

// A version in the address is kept, a chat function at its end is removed before being added
// again, and an address without a version gets /v1.
test.each([
  ['/v4', '/v4/chat/completions'],
  ['/v1/chat/completions/', '/v1/chat/completions'],
  ['/gateway', '/gateway/v1/chat/completions'],
])('MiMo is found below %s', async (address, path) => {
  await speak('mimo', { baseUrl: vendors.url + address });
  expect(vendors.requests[0]!.path).toBe(path);
});

test('without a sample of the user’s, the built-in one is used', async () => {
  // The sample lands in the shared settings. `generateTtsAudio` sees it because it copies them
  // only after `ensureComplete` has awaited this call; a copy made earlier would lack the sample.
  const ensureBuiltinMimoCloneSample = async () =>
    void (state.settings.mimoTtsCloneSample = 'data:audio/wav;base64,AAAA');
  cloneSample.provide({ ensureBuiltinMimoCloneSample });
  await speak('mimo', { model: CLONE });
  // The cases below expect an error for a missing sample, which needs the service gone again.
  cloneSample.provide(null);
  expect(vendors.requests[0]!.json.audio.voice).toBe('data:audio/wav;base64,AAAA');
});

// `ttsGap` looks for the key first, so the cases about voices keep the id p, which has one. An
// unknown format is treated as MiniMax, hence that name in its message.
test.each<[string, string, Partial<ProviderProfile>, string, string]>([
  [
    'a description',
    'mimo',
    { model: DESIGN },
    'APP_KEY_MISSING',
    '请先在这家 MiMo 的详情里填写音色描述（voicedesign 模型必填）',
  ],
  ['a sample', 'mimo', { model: CLONE }, 'APP_KEY_MISSING', '请先在这家 MiMo 的详情里上传音色复刻的参考音频样本'],
  ['a voice', 'minimax', {}, 'BAD_REQUEST', '请先在这家 MiniMax 的详情里填自己的克隆音色 ID'],
  ['a key', 'mimo', { id: 'q' }, 'APP_KEY_MISSING', '请先在 设置 → 模型 → 文字转语音 里给这家 MiMo 填好 API Key'],
  ['a key', 'openai-tts', { id: 'q' }, 'APP_KEY_MISSING', '请先在 设置 → 模型 → 文字转语音 里给这家 TTS 填好 API Key'],
  ['a key', 'minimax', { id: 'q' }, 'APP_KEY_MISSING', '请先在 设置 → 模型 → 文字转语音 里给这家 MiniMax 填好 API Key'],
  [
    'a key',
    'unheard-of',
    { id: 'q' },
    'APP_KEY_MISSING',
    '请先在 设置 → 模型 → 文字转语音 里给这家 MiniMax 填好 API Key',
  ],
  ['a key', 'dashscope', { id: 'q' }, 'APP_KEY_MISSING', '请先在 设置 → 模型 → 文字转语音 里给这家千问填好 API Key'],
])('without %s nothing is sent: %s', async (_, format, fields, code, message) => {
  // A key in the shared settings must not stand in for the profile's own: `ttsProviderSettings`
  // overwrites it with the default when the profile has none.
  state.settings.minimaxApiKey = 'of an older version';
  await expect(speak(format, fields)).rejects.toMatchObject({ code, message });
  expect(vendors.requests).toEqual([]);
});

const sound = (bytes: number) => stream([new Uint8Array(bytes)], 'end', 'audio/mpeg');
/**
 * The status text speaks of a failure even when the code is 0, so success has to be judged by the
 * code.
 */
const minimax = (audio: string, status_code = 0) =>
  json({ data: { audio }, base_resp: { status_code, status_msg: 'login fail' } });
// The sound of 199 bytes is one short of the accepted 200. The web page is padded to 300, so its
// size would pass and only the content type gives it away. The three digits fff can't be split
// into bytes of two digits each.
test.each<[string, string, Answer[], string, string]>([
  ['no sound', 'mimo', [json({ choices: [] })], 'UPSTREAM_UNAVAILABLE', '小米 MiMo 语音返回了空音频'],
  ['a failure without words', 'mimo', [json({}, 500)], 'UPSTREAM_UNAVAILABLE', '小米 MiMo 语音生成失败'],
  ['too short a sound', 'openai-tts', [sound(199)], 'UPSTREAM_UNAVAILABLE', '通用 OpenAI TTS 返回了空音频'],
  [
    'a refusal',
    'openai-tts',
    [json({ error: { message: 'bad key' } }, 401)],
    'UPSTREAM_UNAVAILABLE',
    '通用 OpenAI TTS 失败（HTTP 401）：bad key',
  ],
  [
    'a web page',
    'openai-tts',
    [stream(['<!doctype html>'.padEnd(300)], 'end', 'text/html')],
    'UPSTREAM_UNAVAILABLE',
    '通用 OpenAI TTS 失败（HTTP 200）',
  ],
  ['half a byte', 'minimax', [minimax('fff')], 'UPSTREAM_UNAVAILABLE', 'MiniMax TTS 返回了空音频'],
  ['a refusal with the status 200', 'minimax', [minimax('', 1004)], 'APP_KEY_INVALID', 'login fail'],
  ['no address', 'dashscope', [json({ output: {} })], 'UPSTREAM_UNAVAILABLE', '阿里千问语音返回了空音频地址'],
  ['an empty file', 'dashscope', [speaks(), sound(0)], 'UPSTREAM_UNAVAILABLE', '阿里千问音频文件为空'],
])('%s is a failure: %s', async (_, format, answers, code, message) => {
  vendors.answer(...answers);
  // MiniMax has no default voice; without this one, its cases would fail before a request is sent.
  await expect(speak(format, { voice: 'v' })).rejects.toMatchObject({ code, message });
});

test.each(['mimo', 'openai-tts', 'minimax', 'dashscope'])('a stop ends the wait at once: %s', async (format) => {
  vendors.answer(silence);
  const playback = new AbortController();
  const audio = speak(format, { voice: 'v' }, playback.signal);
  // The stop must hit a request under way; an earlier one wouldn't show that waiting for a reply
  // can be interrupted.
  await vi.waitUntil(() => vendors.requests.length > 0);
  playback.abort();
  await expect(audio).rejects.toMatchObject({ name: 'AbortError' });
});

test('without a valid choice, the first complete provider speaks', () => {
  expect([activeTtsProvider(), isTtsConfigured()]).toEqual([null, false]);
  // Neither id has a key, so both entries are incomplete. The second is still returned below,
  // since a choice by id isn't checked for completeness.
  const [first, second] = [entry('mimo', { id: 'a' }), entry('mimo', { id: 'b' })];
  Object.assign(state.settings, { ttsProviders: [first, second], defaultTtsProviderId: 'b' });
  expect(activeTtsProvider()).toBe(second);
  state.settings.defaultTtsProviderId = 'deleted';
  // With no complete provider at all, `firstReady` falls back to the first entry.
  expect(activeTtsProvider()).toBe(first);
  state.settings.ttsProviders.push(entry('minimax'), entry('mimo'));
  // Both new entries have a key, but the MiniMax one at index 2 lacks a voice, so the MiMo one at
  // index 3 is the first complete provider.
  expect(activeTtsProvider()).toBe(state.settings.ttsProviders[3]);
});

// A named voice doesn't help the cloning and describing models, which need a sample or a
// description. For the sample `ttsGap` only asks that it isn't blank, so a mere data: will do.
// DashScope needs a voice too, but gets it from the defaults.
test.each<[boolean, string, Partial<ProviderProfile>, Partial<Settings>]>([
  [true, 'mimo', {}, {}],
  [false, 'mimo', { id: 'q' }, {}],
  [false, 'mimo', { model: CLONE, voice: 'v' }, {}],
  [true, 'mimo', { model: CLONE }, { mimoTtsCloneSample: 'data:' }],
  [false, 'mimo', { model: DESIGN, voice: 'v' }, {}],
  [true, 'mimo', { model: DESIGN, voiceDesignPrompt: '低沉' }, {}],
  [true, 'openai-tts', {}, {}],
  [true, 'dashscope', {}, {}],
  [false, 'minimax', {}, {}],
  [true, 'minimax', { voice: 'mine' }, {}],
])('can speak: %s, %s %o %o', (configured, format, fields, settings) => {
  // The only entry is active even when incomplete, so a false result comes from `ttsGap` and not
  // from a missing provider.
  Object.assign(state.settings, settings, { ttsProviders: [entry(format, fields)] });
  expect(isTtsConfigured()).toBe(configured);
});
