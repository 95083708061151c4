/** Speech to text: one request for each finished recording. */
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { postJsonFromDevice, type EgressResult } from '../../platform/egress/index.ts';
import { state } from '../../state/app-state.ts';
import { ASR_PROTOCOL_PRESETS } from '../../state/config/presets.ts';
import type { ProviderProfile } from '../../state/records.ts';
import { getProviderSecret } from '../../state/settings/index.ts';
import { bearerHeaders, checkedAddress } from '../base-url.ts';
import { askMimo } from './mimo.ts';
import { WAV_URL_PREFIX } from './wav.ts';

/** Samples per second of all recordings. */
export const ASR_TARGET_SAMPLE_RATE = 16_000;

const ASR_CLOUD_FINAL_TIMEOUT_MS = 20_000;

/** Null when speech input is off. Unlike speech output, it can be. */
export function activeAsrProvider(): ProviderProfile | null {
  const { asrProviders, defaultAsrProviderId } = state.settings;
  return asrProviders.find(({ id }) => id === defaultAsrProviderId) ?? null;
}

export interface AsrTarget {
  /** The service's name, for the user. */
  name: string;
  isMimo: boolean;
  key: string;
  baseUrl: string;
  model: string;
}

/** Blank fields of the provider are filled from its template. */
export function asrTarget({ id, apiFormat, baseUrl, model }: ProviderProfile): AsrTarget {
  const preset = ASR_PROTOCOL_PRESETS.find((entry) => entry.id === apiFormat) ?? ASR_PROTOCOL_PRESETS[0]!;
  return {
    name: preset.name,
    isMimo: preset.id === 'mimo',
    key: getProviderSecret(id).trim(),
    baseUrl: baseUrl.trim() || preset.baseUrl,
    model: model.trim() || preset.model,
  };
}

/** Streaming models don't accept finished recordings. */
export function isStreamingAsrModel(model: string): boolean {
  return /streaming/i.test(model);
}

/** An HTTP failure is a result, too. */
export async function sendRecording(
  { isMimo, key, baseUrl, model }: AsrTarget,
  wavBase64: string,
): Promise<EgressResult> {
  const options = { timeoutMs: ASR_CLOUD_FINAL_TIMEOUT_MS };
  if (isMimo) return askMimo(baseUrl, key, buildMimoAsrRequestBody(model, wavBase64), options);
  const headers = { ...bearerHeaders(key), 'X-DashScope-DataInspection': 'enable' };
  return postJsonFromDevice(checkedAddress(baseUrl), buildAliyunAsrRequestBody(model, wavBase64), headers, options);
}

/** Alibaba has two families of models, each with a request format of its own. */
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

/** Some refusals come with the status 200, and a code in the place of an answer. */
export function isAsrRefusal({ ok, payload }: EgressResult): boolean {
  if (!ok || !payload || reportsFailure(payload)) return true;
  return Boolean(payload.code && !payload.output && !payload.choices);
}

/** Alibaba answers a recording without speech with an error. */
export function isAsrNoWordsError({ payload }: EgressResult): boolean {
  return /no[ _-]?words/i.test(JSON.stringify(payload));
}

/** Empty when the reply has no text. */
export function readTranscript(payload: any): string {
  const { choices, text } = payload?.output ?? {};
  const content = (payload?.choices ?? choices)?.[0]?.message?.content ?? text ?? '';
  return (Array.isArray(content) ? content.map((part) => part?.text ?? '').join(' ') : String(content)).trim();
}
