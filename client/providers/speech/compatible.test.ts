/*
 * Moves the clock across the end of OpenAI's speech and checks the template and the note that
 * users get on either side.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TTS_PROTOCOL_PRESETS } from '../../state/config/presets.ts';
import { speechEndNote, fittedTemplate } from './compatible.ts';

afterEach(() => vi.useRealTimers());

// The rows are one minute apart: the end itself, midnight UTC, already counts as ended.
test.each([
  ['2027-01-05T23:59Z', 'https://api.openai.com/v1', 'tts-1', 'OpenAI 的语音接口 2027年1月6日停用'],
  ['2027-01-06T00:00Z', 'https://api.siliconflow.cn/v1', 'FunAudioLLM/CosyVoice2-0.5B', 'OpenAI 已停用语音接口'],
])('at %s, new providers are led to %s', (now, baseUrl, model, note) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) });
  const template = TTS_PROTOCOL_PRESETS.find(({ id }) => id === 'openai-tts')!;
  expect(fittedTemplate(template)).toMatchObject({ baseUrl, model });
  // No listed service is at this address, so the template's own model and voice stay, even after
  // the end.
  expect(fittedTemplate(template, 'http://nas:8880/v1')).toMatchObject({ model: 'tts-1', voice: 'alloy' });
  expect(speechEndNote('https://api.openai.com/v1')).toContain(note);
  expect(speechEndNote('http://nas:8880/v1')).toBe('');
});
