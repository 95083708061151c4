/*
 * Checks the path of a recording without any network: the loudness test, the WAV file, the request
 * body, the reading of the reply and the verdict on its text. Loudness counts twice, first on its
 * own and then in judging whether a short transcript such as "嗯。" was really spoken.
 */
import { expect, test, vi } from 'vitest';
import {
  holdsSpeech,
  isBadCloudFinalText,
  transcribeRecordedAudioWithCloud,
  buildAliyunAsrRequestBody,
  isAsrNoWordsError,
  readTranscript,
} from './input.ts';
import { float32ToWavBase64 } from './wav.ts';

vi.stubGlobal('location', new URL('file:///index.html'));

const wav = 'data:audio/wav;base64,AA';
const asPart = [
  { type: 'input_audio', input_audio: { data: wav } },
  { format: 'wav', sample_rate: '16000' },
];
const bare = [{ audio: wav }, { asr_options: { language: 'zh', enable_itn: true } }];
// The family is told by the start of the name, in any case of letters; "qwen3-asr-flash" lacks the
// hyphen after "qwen" and so gets the bare format.
test.each([
  ['Qwen-Audio-3.0-ASR-Flash', asPart],
  ['fun-asr-flash', asPart],
  ['qwen3-asr-flash', bare],
])('%s gets the request format of its family', (model, [part, parameters]) => {
  expect(buildAliyunAsrRequestBody(model, 'AA')).toEqual({
    model,
    input: { messages: [{ role: 'user', content: [part] }] },
    parameters,
  });
});

const saying = (content: unknown) => ({ choices: [{ message: { content } }] });
// An empty string in "choices" is an answer: only null or undefined falls through to
// "output.text", so "other" must not appear.
test.each([
  ['a text', saying(' 你好 '), '你好'],
  ['parts', saying([{ text: '你好' }, { text: '世界' }]), '你好 世界'],
  ['DashScope’s parts', { output: saying([{ text: '你好' }]) }, '你好'],
  ['a bare output', { output: { text: '你好' } }, '你好'],
  ['nothing said', { ...saying(''), output: { text: 'other' } }, ''],
  ['no JSON', null, ''],
])('reads a transcript from %s', (_, payload, text) => {
  expect(readTranscript(payload)).toBe(text);
});

// The words are searched for in the whole payload as JSON, so it doesn't matter which field holds
// them.
test.each([
  [{ code: 'ASR_RESPONSE_HAVE_NO_WORDS' }, true],
  [{ error: { message: 'The audio has no words' } }, true],
  [{ error: 'nowords' }, true],
  [{ message: 'format is empty' }, false],
  [null, false],
])('recognises the error for a recording without speech: %o', (payload, noWords) => {
  expect(isAsrNoWordsError({ ok: false, status: 400, rawText: '', payload })).toBe(noWords);
});

test('a WAV file contains the samples as 16-bit values', () => {
  const file = Buffer.from(float32ToWavBase64(Float32Array.of(1, -1, 1.5, 0.5, -0.5), 16_000), 'base64');
  // Five samples of two bytes make 10 bytes of data (0a000000), and the size field near the start
  // is 36 more, 46 (2e000000).
  expect(file.subarray(0, 44).toString('hex')).toBe(
    '524946462e00000057415645666d74201000000001000100803e0000007d000002001000646174610a000000',
  );
  // 1.5 is clipped to the highest value. Positive samples scale by 32767 and negative ones by
  // 32768, hence 16383 and -16384 for the halves.
  expect([0, 1, 2, 3, 4].map((at) => file.readInt16LE(44 + 2 * at))).toEqual([32767, -32768, 32767, 16383, -16384]);
});

test('a whole minute fits into a WAV file', () => {
  // 44 bytes of header and 1,920,000 of samples, in groups of three bytes to four characters,
  // rounded up.
  expect(float32ToWavBase64(new Float32Array(960_000), 16_000)).toHaveLength(2_560_060);
});

/** `active` samples of this level, then silence up to `length`. */
const sound = (length: number, level: number, active = length) => new Float32Array(length).fill(level, 0, active);

// The rows sit at the limits: 2400 samples are 0.15 seconds. Of 16,000 samples, 400 are 2.5% and
// pass the least share of 2%, while 200 are 1.25% and fail however loud they are. The minute is
// judged in twelve stretches of 80,000; the sentence fills 20% of the first, but would be only
// 1.7% of the whole.
test.each([
  ['the shortest speech', sound(2400, 0.1), true],
  ['a click', sound(2399, 0.1), false],
  ['nothing', new Float32Array(), false],
  ['silence', sound(16_000, 0), false],
  ['a quiet room', sound(16_000, 0.0059), false],
  ['a hum just below a voice', sound(16_000, 0.0099), false],
  ['a word in a long silence', sound(16_000, 0.1, 400), true],
  ['a bang in a long silence', sound(16_000, 0.9, 200), false],
  ['a sentence in a minute of silence', sound(960_000, 0.1, 16_000), true],
])('%s: sent is %s', (_, samples, isSent) => {
  expect(holdsSpeech(samples)).toBe(isSent);
});

/** A recording of two seconds: a quiet room, in which something is heard for as long as a "嗯" takes. */
const heard = (level: number) =>
  Float32Array.from({ length: 32_000 }, (_, at) => (at < 5600 ? level : 0.004) * Math.sin(at));

// A closing full stop saves "我想想" at either level, but saves an interjection only if the recording
// is loud enough.
test.each([
  ['', true, true],
  [' 嗯 ', true, true],
  ['。 。', true, true],
  ['...', true, true],
  ['我想想', true, true],
  ['我想想。', false, false],
  ['嗯。', false, true],
  ['哦……', false, true],
  ['Hmm.', false, true],
  ['嗯嗯，好。', false, false],
  ['我想想去哪里', false, false],
  ['Hello。', false, false],
])('“%s” counts as nothing: %s; in near silence: %s', (text, isNothing, isNothingInSilence) => {
  const [voice, breath] = [heard(0.08), heard(0.02)];
  // The breath has to pass the ordinary test, or the table would not show that interjections need
  // twice the loudness. Its RMS lies between 0.006 and 0.012.
  expect(holdsSpeech(breath)).toBe(true);
  expect([voice, breath].map((samples) => isBadCloudFinalText(text, samples))).toEqual([isNothing, isNothingInSilence]);
});

test('a streaming model is refused before anything is sent', async () => {
  // The check applies only to services other than MiMo, and ignores the case of "Streaming".
  const target = { name: '', isMimo: false, key: 'sk', baseUrl: '', model: 'Qwen-ASR-Streaming' };
  await expect(transcribeRecordedAudioWithCloud(sound(2400, 0.1), target)).rejects.toMatchObject({
    code: 'ASR_STREAMING_UNSUPPORTED',
    message: expect.stringContaining('「Qwen-ASR-Streaming」是实时流式模型'),
  });
});
