/*
 * Checks how a written reply becomes speech: which words are left to say, how long they last and
 * which Japanese script comes along. The duration is worked out from the cleaned text, so a change
 * to the cleaning can shift the seconds too. Splitting and closing scripts work on the raw reply
 * instead.
 */
import { expect, test } from 'vitest';
import {
  closeVoiceScript,
  estimateVoiceDurationSeconds,
  formatVoiceDuration,
  sanitizeTtsText,
  splitVoiceReply,
} from './spoken-text.ts';

// Each row holds the written text and what is left to say. In "～好，、！是吗？！" the leading wave goes,
// the commas before "！" go, and the closing "？！" shrinks to one "？", since a question must still
// sound like one.
test.each([
  ['（微笑）你好……！！走吧，。', '你好……！走吧'],
  ['（她（轻轻（地））说）【旁白】好的。', '好的'],
  ['（微笑）', ''],
  ['[操作:电脑命令 echo "["]好了', '好了'],
  ['～好，、！是吗？！', '好！是吗？'],
  ['你回来了？（抬头）', '你回来了？'],
  ['*低头笑了笑* 我*真的*很想你。*抱住你*\n*I* missed you. *晚安*', '我真的很想你。 I missed you'],
  ...['（低头不语）……', '😊', '♪', '🇯🇵👩‍👩‍👧👍🏽❤️', '？！', '```js\nalert()\n```', '<scene>卧室</scene>'].map((text) => [
    text,
    '',
  ]),
  ['好呀😊♪，25℃呢！', '好呀 ，25℃呢'],
  ['**真的**，*很*好，~~不~~__对__，`npm start`就行', '真的，很好，不对，npm start就行'],
  ['2 * 3 是 6，放在 my_file 里，$5 一个', '2 * 3 是 6，放在 my_file 里，$5 一个'],
  ['## 清单\n- 茶\n- [x] 灯\n> 雾散之前\n---\n走吧', '清单\n茶\n灯\n雾散之前\n走吧'],
  ['|名字|价格|\n|--|:-:|\n|茶|3|', '名字，价格\n茶，3'],
  ['看[这张地图](https://x.y/雾港_(城市))，或者 https://x.y/a?b=1。![海](a.png)走吧', '看这张地图，或者 。 走吧'],
  ['先运行：\n```sh\nnpm i\n```\n再叫我', '先运行： 再叫我'],
  ['设 $x$ 和 \\(y\\) 是边长，$\\frac{x^2}{2}$ 就是面积', '设 x 和 y 是边长， 就是面积'],
])('the spoken part of %s', (written, spoken) => {
  expect(sanitizeTtsText(written)).toBe(spoken);
});

test('speech lasts at least two seconds, unless there is nothing to speak', () => {
  // At speed 1 the long text has 180 characters, 39 pauses and 39 marks that count as words: 40 +
  // 6.24 + 16.25 gives 62.49, rounded up to 63.
  const seconds = ['雾散之前，先把茶喝完。'.repeat(20), '嗯。', '（微笑）'].map(estimateVoiceDurationSeconds);
  expect(seconds.map(formatVoiceDuration)).toEqual(['1:03', '0:02', '0:00']);
});

test('long hostile texts are processed in linear time', () => {
  const start = process.cpuUsage();
  // The closing "a" keeps each run away from the end of the text, where a pattern tied to the end
  // could retry from every position.
  for (const piece of ['（', '[', ' ', '，', '。', '(a']) sanitizeTtsText(`a${piece.repeat(50_000)}a`);
  // User CPU time comes in microseconds, so all six texts together get one second, and waiting for
  // a busy machine doesn't count.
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
  // Without the closing tag, a script that was cut off would swallow the task tag appended here.
  expect(splitVoiceReply(`${closeVoiceScript(text)}\n[任务:明天]`).voiceJp).toBe(voiceJp);
});
