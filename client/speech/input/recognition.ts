/** Has the provider turn recorded speech into words. */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { nextTask } from '../../base/in-slices.ts';
import { throwProviderResponseError } from '../../platform/egress/index.ts';
import {
  ASR_TARGET_SAMPLE_RATE,
  isAsrNoWordsError,
  isAsrRefusal,
  isStreamingAsrModel,
  readTranscript,
  sendRecording,
  type AsrTarget,
} from '../../providers/speech/input.ts';
import { float32ToWavBase64 } from '../../providers/speech/wav.ts';

const MIN_SECONDS = 0.15;
const ASR_MIN_RMS = 0.006;
/** The share of samples that are louder than a quiet room. */
const ASR_MIN_ACTIVE_RATIO = 0.02;
const ACTIVE_LEVEL = 0.01;

/** Whether there is anything to recognise. From noise alone, recognisers invent words. */
export function holdsSpeech(samples: Float32Array): boolean {
  if (samples.length < MIN_SECONDS * ASR_TARGET_SAMPLE_RATE) return false;
  let squares = 0;
  let active = 0;
  // By index, since an iterator would take ten times as long for a full minute.
  for (let at = 0; at < samples.length; at += 1) {
    const level = samples[at]!;
    squares += level * level;
    if (Math.abs(level) > ACTIVE_LEVEL) active += 1;
  }
  return Math.sqrt(squares / samples.length) >= ASR_MIN_RMS && active / samples.length >= ASR_MIN_ACTIVE_RATIO;
}

/** What recognisers make of a breath or a cough. */
const ASR_BAD_FINAL_TEXTS = new Set(['我想想', '嗯', '啊', '哦']);

export function isBadCloudFinalText(text: string): boolean {
  const words = text.trim();
  return /^[.，。！？；：、\s]*$/.test(words) || ASR_BAD_FINAL_TEXTS.has(words);
}

/** Empty when nothing was said. Fails with a `ClientApiError`. */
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
  if (!isBadCloudFinalText(words)) return words;
  console.warn('[ASR] 云端识别返回空或疑似无效文本', words.slice(0, 100));
  return '';
}
