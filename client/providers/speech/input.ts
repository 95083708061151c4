/** Speech to text: one request for each finished recording. */
import { quoteTalk } from '../../../common/log-quotations.ts';
import { asrTemplateOf } from '../../../common/service-settings.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { nextTask } from '../../base/in-slices.ts';
import { postJsonFromDevice, type EgressResult, throwProviderResponseError } from '../../platform/egress/index.ts';
import { state } from '../../state/app-state.ts';
import { ASR_PROTOCOL_PRESETS } from '../../state/config/presets.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { bearerHeaders, checkedAddress, endpointForKey } from '../base-url.ts';
import { askMimo } from './mimo.ts';
import { WAV_URL_PREFIX, float32ToWavBase64 } from './wav.ts';

/** The sample rate of all recordings. */
export const ASR_TARGET_SAMPLE_RATE = 16_000;

const ASR_CLOUD_FINAL_TIMEOUT_MS = 20_000;

/** The provider in use; null when speech input is off. */
export function activeAsrProvider(): ProviderProfile | null {
  const { asrProviders, defaultAsrProviderId } = state.settings;
  return asrProviders.find(({ id }) => id === defaultAsrProviderId) ?? null;
}

export interface AsrTarget {
  /** The service's name for the user. */
  name: string;
  isMimo: boolean;
  key: string;
  baseUrl: string;
  model: string;
}

/** The service that a provider's settings describe. Blank fields are filled from its template. */
export function asrTarget({ id, apiFormat, baseUrl, model }: ProviderProfile): AsrTarget {
  const preset = ASR_PROTOCOL_PRESETS.find((entry) => entry.id === asrTemplateOf(apiFormat))!;
  return {
    name: preset.name,
    isMimo: preset.id === 'mimo',
    key: getProviderSecret(id).trim(),
    baseUrl: baseUrl.trim() || preset.baseUrl,
    model: model.trim() || preset.model,
  };
}

const MIN_SECONDS = 0.15;
const ASR_MIN_RMS = 0.006;
/** The least share of samples that must be louder than a quiet room. */
const ASR_MIN_ACTIVE_RATIO = 0.02;
const ACTIVE_LEVEL = 0.01;

/** How much of a recording is judged at a time: a short sentence counts, however long the silence around it. */
const LONGEST_STRETCH = 5 * ASR_TARGET_SAMPLE_RATE;

/**
 * Whether a recording contains speech. From noise alone, recognisers invent words. `loudness`: how many times louder than the
 * least that counts it has to be.
 */
export function holdsSpeech(samples: Float32Array, loudness = 1): boolean {
  if (samples.length < MIN_SECONDS * ASR_TARGET_SAMPLE_RATE) return false;
  const stretches = Math.ceil(samples.length / LONGEST_STRETCH);
  const length = Math.ceil(samples.length / stretches);
  return Array.from({ length: stretches }, (_, at) => samples.subarray(at * length, (at + 1) * length)).some(
    (stretch) => isSpeech(stretch, loudness),
  );
}

function isSpeech(samples: Float32Array, loudness: number): boolean {
  let squares = 0;
  let active = 0;
  // An iterator would take ten times as long as the index for a full minute of speech.
  for (let at = 0; at < samples.length; at += 1) {
    const level = samples[at]!;
    squares += level * level;
    if (Math.abs(level) > ACTIVE_LEVEL * loudness) active += 1;
  }
  const isLoud = Math.sqrt(squares / samples.length) >= ASR_MIN_RMS * loudness;
  return isLoud && active / samples.length >= ASR_MIN_ACTIVE_RATIO;
}

/** Sends a recording and returns its words; empty when nothing was said. Fails with a `ClientApiError`. */
export async function transcribeRecordedAudioWithCloud(samples: Float32Array, target: AsrTarget): Promise<string> {
  const { isMimo, model } = target;
  if (!isMimo && isStreamingAsrModel(model)) {
    throw new ClientApiError(
      'ASR_STREAMING_UNSUPPORTED',
      `「${model}」是实时流式模型（走 WebSocket），本应用的语音识别是非流式（录完整段再一次请求），无法调用。请改用同系列的非流式模型：qwen-audio-3.0-asr-flash 或 qwen3-asr-flash。`,
    );
  }
  const file = float32ToWavBase64(samples, ASR_TARGET_SAMPLE_RATE);
  await nextTask();
  const result = await sendRecording(target, file);
  if (isAsrRefusal(result)) {
    if (!isMimo && isAsrNoWordsError(result)) return '';
    throwProviderResponseError(result, isMimo ? '小米 MiMo 语音识别失败' : '阿里百炼语音识别失败');
  }
  const words = readTranscript(result.payload);
  if (!isBadCloudFinalText(words, samples)) return words;
  console.warn('[ASR] 云端识别返回空或疑似无效文本', quoteTalk(words.slice(0, 100)));
  return '';
}

/** Whether a model recognises only live speech. Such models don't accept finished recordings. */
export function isStreamingAsrModel(model: string): boolean {
  return /streaming/i.test(model);
}

/** Sends a recording in the service's format. An HTTP failure is a result, too. */
export async function sendRecording(
  { isMimo, key, baseUrl, model }: AsrTarget,
  wavBase64: string,
): Promise<EgressResult> {
  const options = { timeoutMs: ASR_CLOUD_FINAL_TIMEOUT_MS };
  if (isMimo) return askMimo(baseUrl, key, buildMimoAsrRequestBody(model, wavBase64), options);
  const headers = { ...bearerHeaders(key), 'X-DashScope-DataInspection': 'enable' };
  const endpoint = endpointForKey(checkedAddress(baseUrl), key);
  return postJsonFromDevice(endpoint, buildAliyunAsrRequestBody(model, wavBase64), headers, options);
}

/** The request for Alibaba's models. They come in two families, each with a format of its own. */
export function buildAliyunAsrRequestBody(model: string, wavBase64: string) {
  const data = WAV_URL_PREFIX + wavBase64;
  const ask = (part: object, parameters: object) => ({
    model,
    input: { messages: [{ role: 'user', content: [part] }] },
    parameters,
  });
  return /^(qwen-audio-|fun-asr)/i.test(model)
    ? ask(
        { type: 'input_audio', input_audio: { data } },
        { format: 'wav', sample_rate: String(ASR_TARGET_SAMPLE_RATE) },
      )
    : ask({ audio: data }, { asr_options: { language: 'zh', enable_itn: true } });
}

function buildMimoAsrRequestBody(model: string, wavBase64: string) {
  const recording = { type: 'input_audio', input_audio: { data: WAV_URL_PREFIX + wavBase64, format: 'wav' } };
  return { model, messages: [{ role: 'user', content: [recording] }], asr_options: { language: 'zh' }, stream: false };
}

/** Whether a service has refused the request. Some send the status 200, and a code in the place of an answer. */
export function isAsrRefusal({ ok, payload }: EgressResult): boolean {
  if (!ok || !payload || reportsFailure(payload)) return true;
  return Boolean(payload.code && !payload.output && !payload.choices);
}

/** Whether a recording had no words. Alibaba answers such recordings with an error. */
export function isAsrNoWordsError({ payload }: EgressResult): boolean {
  return /no[ _-]?words/i.test(JSON.stringify(payload));
}

/** The words in a reply; empty when it has none. */
export function readTranscript(payload: any): string {
  const { choices, text } = payload?.output ?? {};
  const content = (payload?.choices ?? choices)?.[0]?.message?.content ?? text ?? '';
  return (Array.isArray(content) ? content.map((part) => part?.text ?? '').join(' ') : String(content)).trim();
}

/** What recognisers make of silence, a breath or a cough, besides nothing at all. */
const INTERJECTIONS = new Set([...'嗯唔啊呃额哦噢喔哎诶欸唉', 'ah', 'oh', 'uh', 'um', 'mm', 'hmm']);
/**
 * How loud an interjection is at least, as for `holdsSpeech`. The noise of a room and a breath stay below that, a "嗯" in a
 * usual voice is above it, also with seconds of silence around it.
 */
const SPOKEN_LOUDNESS = 2;

/** Whether a transcript counts as nothing. Whoever has spoken gets a full stop, but so does some noise. */
export function isBadCloudFinalText(text: string, samples: Float32Array): boolean {
  const words = text.replace(/[\s\p{P}]+/gu, '').toLowerCase();
  const isBare = !/\p{P}\s*$/u.test(text);
  if (INTERJECTIONS.has(words)) return isBare || !holdsSpeech(samples, SPOKEN_LOUDNESS);
  return words === '' || (words === '我想想' && isBare);
}
