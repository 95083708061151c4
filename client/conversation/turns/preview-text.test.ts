/*
 * Checks the two pure helpers behind the typing preview: one takes the text written so far and
 * returns what may be shown, the other says how many characters show after the next frame. Tags,
 * scripts and thoughts must stay hidden even while they are still open or have only begun to
 * arrive.
 */
import { expect, test } from 'vitest';
import { nextRevealedLength, sanitizeStreamingPreviewText } from './preview-text.ts';

test.each([
  ['plain words', '雨停了。\n\n走吧。', '雨停了。\n\n走吧。'],
  ['a tag', '[表情:微笑]你来了。[动作：挥手]', '你来了。'],
  ['a tag that is still open', '你来了。[动作:把灯', '你来了。'],
  ['a bracket that is no tag', '[备注] 表情: 无 <3', '[备注] 表情: 无 <3'],
  ['a voice script over several lines', '你好。<VOICE_JP>こんにち\nは。</voice_jp>走吧。', '你好。走吧。'],
  ['a voice script that is still open', '你好。<voice_jp>こんに', '你好。'],
  ['thoughts of a model that writes them into its reply', '<think>她会问什么？</think>\n你好。', '你好。'],
  ['nothing but thoughts', '<think>她会问', ''],
  ['a scene', '<scene>书房，夜</scene>\n你好。', '你好。'],
  ['a scene whose closing marker is on its way', '你好。<scene>书房</sce', '你好。'],
  ['the first piece of a marker', '你好。<voi', '你好。'],
  ['the first piece of a tag', '你好。[表', '你好。'],
])('the preview shows %s as it should', (_, written, shown) => {
  expect(sanitizeStreamingPreviewText(written)).toBe(shown);
});

test('a long hostile text costs no time', () => {
  // Measured in clock time. Unclosed openers repeated 20,000 times would exceed the second if the
  // work grew with the square of the length.
  const start = performance.now();
  for (const piece of ['<voice_jp>', '[表情:', '<scene>', '<think>[think]'])
    sanitizeStreamingPreviewText(piece.repeat(20_000));
  expect(performance.now() - start).toBeLessThan(1000);
});

test('a burst of text is typed out fast at first, then ever slower, to its last character', () => {
  const steps: number[] = [];
  for (let revealed = 0; revealed < 80;) {
    const next = nextRevealedLength(revealed, 80);
    steps.push(next - revealed);
    revealed = next;
  }
  // Of 80 waiting characters 10 appear, then 9 of the remaining 70, 8 of 61 and 7 of 53, since the
  // eighth is rounded up.
  expect(steps.slice(0, 4)).toEqual([10, 9, 8, 7]);
  expect(steps.at(-1)).toBe(1);
  expect(nextRevealedLength(30, 12)).toBe(12); // a tag closed, and the text got shorter
});
