import { expect, test } from 'vitest';
import { estimateVoiceDurationSeconds, formatVoiceDuration, sanitizeTtsText } from './speakable-text.ts';

test.each([
  ['（微笑）你好……！！走吧，。', '你好……！走吧'],
  ['（她（轻轻（地））说）【旁白】好的。', '好的'],
  ['（微笑）', ''],
  ['[操作:电脑命令 echo "["]好了', '好了'],
  ['～好，、！是吗？！', '好！是吗'],
])('the spoken part of %s', (written, spoken) => {
  expect(sanitizeTtsText(written)).toBe(spoken);
});

test('speech lasts at least two seconds, unless there is nothing to speak', () => {
  const seconds = ['雾散之前，先把茶喝完。'.repeat(20), '嗯。', '（微笑）'].map(estimateVoiceDurationSeconds);
  expect(seconds.map(formatVoiceDuration)).toEqual(['1:03', '0:02', '0:00']);
});

test('long hostile texts are processed in linear time', () => {
  const start = process.cpuUsage();
  for (const piece of ['（', '[', ' ', '，', '。', '(a']) sanitizeTtsText(`a${piece.repeat(50_000)}a`);
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});
