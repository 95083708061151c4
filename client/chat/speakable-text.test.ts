import { expect, test } from 'vitest';
import { estimateVoiceDurationSeconds, formatVoiceDuration, sanitizeTtsText } from './speakable-text.ts';

test.each([
  ['（微笑）你好……！！走吧，。', '你好……！走吧'],
  ['（她（轻轻（地））说）【旁白】好的。', '好的'],
  ['（微笑）', ''],
  ['～好，、！是吗？！', '好！是吗'],
])('what is spoken of %s', (written, spoken) => {
  expect(sanitizeTtsText(written)).toBe(spoken);
});

test('a long reply takes its time, a short one two seconds, a mere smile none', () => {
  const seconds = ['雾散之前，先把茶喝完。'.repeat(20), '嗯。', '（微笑）'].map(estimateVoiceDurationSeconds);
  expect(seconds.map(formatVoiceDuration)).toEqual(['1:03', '0:02', '0:00']);
});

test('a long hostile text costs no time', () => {
  const start = performance.now();
  for (const piece of ['（', '[', ' ', '，', '。', '(a']) sanitizeTtsText(`a${piece.repeat(50_000)}a`);
  expect(performance.now() - start).toBeLessThan(1000);
});
