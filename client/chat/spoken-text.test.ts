import { expect, test } from 'vitest';
import {
  closeVoiceScript,
  estimateVoiceDurationSeconds,
  formatVoiceDuration,
  sanitizeTtsText,
  splitVoiceReply,
} from './spoken-text.ts';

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

test.each([
  ['no script', ' 你好 ', '你好', ''],
  ['a script', '你好\n<VOICE_JP>\nこんにちは\nね\n</voice_jp> [表情:微笑]', '你好\n [表情:微笑]', 'こんにちは\nね'],
  [
    'a script after each part',
    '早。<voice_jp>おはよう</voice_jp>\n走吧。<voice_jp>行こう</voice_jp>',
    '早。\n走吧。',
    'おはよう\n行こう',
  ],
  ['a script that is not Japanese', '你好<voice_jp>你好</voice_jp>', '你好', ''],
  ['an empty script', '你好<voice_jp></voice_jp>', '你好', ''],
  ['a script that was cut off', '你好<voice_jp>こんに', '你好', 'こんに'],
  ['nothing but a script', '<voice_jp>こんにちは</voice_jp>', 'こんにちは', 'こんにちは'],
])('a reply with %s', (_, text, displayText, voiceJp) => {
  expect(splitVoiceReply(text)).toEqual({ displayText, voiceJp });
  expect(splitVoiceReply(`${closeVoiceScript(text)}\n[任务:明天]`).voiceJp).toBe(voiceJp);
});
