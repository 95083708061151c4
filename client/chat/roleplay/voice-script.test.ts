import { expect, test } from 'vitest';
import { closeVoiceScript, splitVoiceReply } from './voice-script.ts';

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
