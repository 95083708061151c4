/*
 * Checks the filters around cloud recognition at their limits: which samples are worth sending,
 * which returned texts count as nothing, and which model is refused.
 */
import { expect, test } from 'vitest';
import { holdsSpeech, isBadCloudFinalText, transcribeRecordedAudioWithCloud } from './recognition.ts';

/** `active` samples of this level, then silence up to `length`. */
const sound = (length: number, level: number, active = length) => new Float32Array(length).fill(level, 0, active);

test.each([
  ['the shortest speech', sound(2400, 0.1), true],
  ['a click', sound(2399, 0.1), false],
  ['nothing', new Float32Array(), false],
  ['silence', sound(16_000, 0), false],
  ['a quiet room', sound(16_000, 0.0059), false],
  ['a hum just below a voice', sound(16_000, 0.0099), false],
  ['a word in a long silence', sound(16_000, 0.1, 400), true],
  ['a bang in a long silence', sound(16_000, 0.9, 200), false],
])('%s: sent is %s', (_, samples, isSent) => {
  expect(holdsSpeech(samples)).toBe(isSent);
});

// Filler words match only as the whole trimmed text, so `嗯。` with its full stop is kept.
test.each([
  ['', true],
  [' 嗯 ', true],
  ['。 。', true],
  ['...', true],
  ['我想想', true],
  ['嗯。', false],
  ['我想想去哪里', false],
  ['Hello。', false],
])('“%s” counts as nothing: %s', (text, isNothing) => {
  expect(isBadCloudFinalText(text)).toBe(isNothing);
});

test('a streaming model is refused before anything is sent', async () => {
  const target = { name: '', isMimo: false, key: 'sk', baseUrl: '', model: 'Qwen-ASR-Streaming' };
  await expect(transcribeRecordedAudioWithCloud(sound(2400, 0.1), target)).rejects.toMatchObject({
    code: 'ASR_STREAMING_UNSUPPORTED',
    message: expect.stringContaining('「Qwen-ASR-Streaming」是实时流式模型'),
  });
});
