/*
 * Runs short Japanese and Chinese replies, nearly all without kana, through `isJapanese`.
 */
import { expect, test } from 'vitest';
import { isJapanese } from './japanese.ts';

test.each([
  [
    true,
    'はい。 大丈夫。 了解。 完璧！ 無論、大丈夫。 是非！ 我慢、我慢。 任務完了！ 絶対大丈夫 不在 目的地到着 完了。',
  ],
  [
    false,
    '欢迎回来。 晚安。 我在。 好的。 是的。 回来了。 真的？ 今天在家休息一下。 今天天气真好 很好。 走吧。 Sorry. ……',
  ],
])('Japanese: %s, whether it has kana or not', (is, texts) => {
  // Samples are split at spaces, so a failure lists just the misjudged ones.
  expect(texts.split(' ').filter((text) => isJapanese(text) !== is)).toEqual([]);
});
