/** Text to speech: one function for each provider. Its settings come from `ttsProviderSettings`. */
import type { TtsTemplate } from '../../../common/service-settings.ts';
import { ADDRESSES } from '../../../common/services.ts';
import { fromBase64 } from '../../base/base64.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { textOf } from '../../base/json.ts';
import { withoutEnd } from '../../base/text.ts';
import {
  fetchFromDevice,
  getBinaryFromDevice,
  postJsonFromDevice,
  readBody,
  toResult,
  type EgressResult,
} from '../../platform/egress/index.ts';
import { DASHSCOPE_SYNC_URL, MINIMAX_TTS_HTTP } from '../../state/config/presets.ts';
import type { ProviderProfile } from '../../state/records.ts';
import type { Settings } from '../../state/settings/defaults.ts';
import { bearerHeaders, checkedAddress, endpointForKey } from '../base-url.ts';
import { voiceAt } from './compatible.ts';
import { askMimo } from './mimo.ts';
import {
  activeTtsProvider,
  cloneSample,
  formatOf,
  settingOrDefault,
  MIMO_VOICE_CLONE,
  MIMO_VOICE_DESIGN,
  ttsGap,
  ttsProviderSettings,
} from './output-settings.ts';
import { speakInPieces } from './pieces.ts';
import { compatibleRefusal, speechRefusal } from './refusals.ts';
import { WAV_URL_PREFIX } from './wav.ts';

type Signal = AbortSignal | null;

const TIMEOUT_MS = 120_000;

/** The provider that speaks. Throws an error for the user when a setting is missing. */
export async function readyTtsProvider(): Promise<ProviderProfile> {
  const provider = activeTtsProvider();
  if (!provider)
    throw new ClientApiError(
      'APP_KEY_MISSING',
      '还没有可用的文字转语音服务：先在 设置 → 模型 → 文字转语音 里点「＋新增」添加一家并填好 Key',
    );
  await ensureComplete(provider);
  return provider;
}

/** The text in the provider's voice, as a sound file. */
export async function generateTtsAudio(text: string, provider: ProviderProfile, signal?: Signal): Promise<ArrayBuffer> {
  await ensureComplete(provider);
  const { speak, longest } = SPEAKERS[formatOf(provider)];
  const settings = ttsProviderSettings(provider);
  return speakInPieces(text, longest, signal, (piece, stop) => speak(piece, settings, stop, provider));
}

/** Throws when a setting is missing. Only the sample for a cloned voice needn't come from the user. */
async function ensureComplete(provider: ProviderProfile) {
  if (ttsGap(provider) === 'cloneSample') await cloneSample.current?.ensureBuiltinMimoCloneSample();
  requireComplete(provider);
}

async function generateMimoTtsAudio(text: string, settings: Settings, signal: AbortSignal): Promise<ArrayBuffer> {
  const { description, voice } = mimoVoice(settings);
  const messages = [{ role: 'assistant', content: text }];
  if (description !== undefined) messages.unshift({ role: 'user', content: description });

  const body = { model: settingOrDefault(settings, 'mimoTtsModel'), messages, audio: { format: 'wav', voice } };
  const result = await askMimo(settingOrDefault(settings, 'mimoTtsBaseUrl'), settings.mimoTtsApiKey.trim(), body, {
    signal,
  });
  const { choices } = payloadOf(result, '小米 MiMo 语音生成失败');
  const audio = fromBase64(textOf(choices?.[0]?.message?.audio?.data).trim());
  if (!audio?.length) throw unavailable('小米 MiMo 语音返回了空音频');
  return audio.buffer;
}

/** The voice for MiMo: a name, a description, or a recording. */
function mimoVoice(settings: Settings): { description?: string; voice?: string } {
  switch (settingOrDefault(settings, 'mimoTtsModel')) {
    case MIMO_VOICE_DESIGN:
      return { description: settings.mimoTtsVoiceDesignPrompt.trim() };
    case MIMO_VOICE_CLONE: {
      const sample = settings.mimoTtsCloneSample.trim();
      return { description: '', voice: /^data:audio\//i.test(sample) ? sample : WAV_URL_PREFIX + sample };
    }
    default:
      return { voice: settingOrDefault(settings, 'mimoTtsVoice') };
  }
}

async function generateOpenaiTtsAudio(text: string, settings: Settings, signal: AbortSignal): Promise<ArrayBuffer> {
  const baseUrl = checkedAddress(settingOrDefault(settings, 'openaiTtsBaseUrl'));
  const model = settingOrDefault(settings, 'openaiTtsModel');
  const body = {
    model,
    input: text,
    voice: voiceAt(baseUrl, model, settingOrDefault(settings, 'openaiTtsVoice')),
    response_format: 'mp3',
  };
  // The request is sent by `fetch` itself, since `postJsonFromDevice` reads every reply as text.
  const headers = { ...bearerHeaders(settings.openaiTtsApiKey.trim()), 'Content-Type': 'application/json' };
  const response = await fetchFromDevice(
    `${withoutEnd(baseUrl, /\//)}/audio/speech`,
    { method: 'POST', headers, body: JSON.stringify(body) },
    TIMEOUT_MS,
    signal,
  );
  const audio = await readBody(response, TIMEOUT_MS);
  // A wrong address often answers with a web page and the status 200.
  if (!response.ok || /json|text\//i.test(response.headers.get('content-type') ?? ''))
    throw compatibleRefusal(toResult(response.ok, response.status, await audio.text()), baseUrl);
  // Even the shortest sound file is larger.
  if (audio.size < 200) throw unavailable('通用 OpenAI TTS 返回了空音频');
  return audio.arrayBuffer();
}

async function generateMinimaxTtsAudio(
  text: string,
  settings: Settings,
  signal: AbortSignal,
  { baseUrl }: ProviderProfile,
): Promise<ArrayBuffer> {
  const audio = await requestMinimaxAudio(text, settings, { signal, baseUrl });
  if (!audio || audio.length % 2 !== 0 || /[^\da-f]/i.test(audio)) throw unavailable('MiniMax TTS 返回了空音频');
  const bytes = new Uint8Array(audio.length / 2);
  for (let at = 0; at < bytes.length; at += 1) bytes[at] = Number.parseInt(audio.slice(2 * at, 2 * at + 2), 16);
  return bytes.buffer;
}

interface MinimaxOptions {
  language?: string;
  /** The error text when the provider gives none. */
  failure?: string;
  /** The provider's own address, which counts if it is another site of MiniMax. */
  baseUrl?: string;
  signal?: Signal;
}

/**
 * Requests a sound from MiniMax and returns the MP3 file as hexadecimal text; empty when the reply has none. Only
 * MiniMax accepts speed and volume.
 */
export async function requestMinimaxAudio(
  text: string,
  settings: Settings,
  { language = 'auto', failure = 'MiniMax 语音生成失败', baseUrl, signal }: MinimaxOptions = {},
): Promise<string> {
  const body = {
    model: settingOrDefault(settings, 'minimaxModel'),
    text,
    stream: false,
    language_boost: language,
    voice_setting: {
      voice_id: settings.minimaxVoice.trim(),
      speed: settings.ttsSpeed || 1,
      vol: settings.ttsVolume ?? 1,
      pitch: 0,
    },
    audio_setting: { sample_rate: 24_000, bitrate: 128_000, format: 'mp3', channel: 1 },
  };
  const key = settings.minimaxApiKey.trim();
  const endpoint = endpointForKey(MINIMAX_TTS_HTTP, key, baseUrl);
  const result = await postJsonFromDevice(endpoint, body, bearerHeaders(key), { signal });
  return textOf(payloadOf(result, failure).data?.audio).trim();
}

const DASHSCOPE_LANGUAGES: Record<string, string | undefined> = {
  chinese: 'Chinese',
  japanese: 'Japanese',
  english: 'English',
};

/** All but Qwen-TTS speak at an address of their own. */
const DASHSCOPE_SYNTHESIZER_URL = `${ADDRESSES.dashscope}/api/v1/services/audio/tts/SpeechSynthesizer`;

async function generateDashscopeTtsAudio(text: string, settings: Settings, signal: AbortSignal): Promise<ArrayBuffer> {
  const key = settings.dashscopeApiKey.trim();
  const voice = settings.dashscopeTtsVoice.trim();
  const model = settingOrDefault(settings, 'dashscopeTtsModel');
  const [address, options] = /^qwen\d*-tts/i.test(model)
    ? [DASHSCOPE_SYNC_URL, { language_type: DASHSCOPE_LANGUAGES[settings.ttsLang] ?? 'Auto' }]
    : [DASHSCOPE_SYNTHESIZER_URL, { format: 'mp3', sample_rate: 24_000 }];
  const body = { model, input: { text, voice, ...options } };
  const result = await postJsonFromDevice(endpointForKey(address, key), body, bearerHeaders(key), { signal });
  const { output } = payloadOf(result, '阿里千问语音生成失败');
  const url = textOf(output?.audio?.url).trim();
  if (!url) throw unavailable('阿里千问语音返回了空音频地址');
  const audio = await getBinaryFromDevice(url, { signal });
  if (audio.byteLength === 0) throw unavailable('阿里千问音频文件为空');
  return audio;
}

interface Speaker {
  speak(text: string, settings: Settings, signal: AbortSignal, provider: ProviderProfile): Promise<ArrayBuffer>;
  /** The longest text for one request. */
  longest: number;
}

const SPEAKERS: Readonly<Record<TtsTemplate, Speaker>> = {
  // MiMo names no limit. Some five minutes of its uncompressed sound still come in time.
  mimo: { speak: generateMimoTtsAudio, longest: 2000 },
  'openai-tts': { speak: generateOpenaiTtsAudio, longest: 4096 },
  minimax: { speak: generateMinimaxTtsAudio, longest: 10_000 },
  dashscope: { speak: generateDashscopeTtsAudio, longest: 600 },
};

const PROVIDER_NAMES: Readonly<Record<TtsTemplate, string>> = {
  mimo: '这家 MiMo ',
  'openai-tts': '这家 TTS ',
  minimax: '这家 MiniMax ',
  dashscope: '这家千问',
};

function requireComplete(provider: ProviderProfile) {
  const gap = ttsGap(provider);
  switch (gap) {
    case null:
      return;
    case 'voiceDesignPrompt':
      throw new ClientApiError('APP_KEY_MISSING', '请先在这家 MiMo 的详情里填写音色描述（voicedesign 模型必填）', {
        gap,
      });
    case 'cloneSample':
      throw new ClientApiError('APP_KEY_MISSING', '请先在这家 MiMo 的详情里上传音色复刻的参考音频样本', { gap });
    case 'voice':
      throw new ClientApiError(
        'BAD_REQUEST',
        provider.apiFormat === 'dashscope'
          ? '请先在这家千问的详情里填好音色'
          : '请先在这家 MiniMax 的详情里填自己的克隆音色 ID',
        { gap },
      );
    default:
      throw new ClientApiError(
        'APP_KEY_MISSING',
        `请先在 设置 → 模型 → 文字转语音 里给${PROVIDER_NAMES[formatOf(provider)]}填好 API Key`,
      );
  }
}

/** The payload of a reply. Throws a failure, which MiniMax may send with the status 200. */
function payloadOf(result: EgressResult, failure: string): any {
  if (!result.ok || reportsFailure(result.payload)) throw speechRefusal(result, failure);
  return result.payload ?? {};
}

function unavailable(message: string): ClientApiError {
  return new ClientApiError('UPSTREAM_UNAVAILABLE', message);
}
