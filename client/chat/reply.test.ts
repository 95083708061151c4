/*
 * Pins how raw provider content becomes reply text, and which error an empty reply raises.
 */
import { expect, test } from 'vitest';
import { extractTextContent, normalizeChatReply, stripThinkTags } from './reply.ts';

test.each([
  ['文字', '文字'],
  [['甲', { text: '乙' }, { type: 'image_url', image_url: {} }, { transcript: '丙' }, null], '甲乙丙'],
  [{ type: 'text', text: '甲' }, '甲'],
  [null, ''],
  [7, '7'],
])('the text of %j', (content, text) => {
  expect(extractTextContent(content)).toBe(text);
});

test('what a model thinks aloud doesn’t count as its reply', () => {
  expect(stripThinkTags('<THINK>a\nb</think>甲[think]c[/think]<thinking>d</thinking>乙 <think>')).toBe('甲乙 <think>');
  // Some models get into a loop.
  const loop = '<think>'.repeat(100_000);
  // These are 700,000 characters of openings that nothing closes; a pattern that searched to the
  // end from each would take quadratic time.
  expect(stripThinkTags(loop)).toBe(loop);
  expect(() => normalizeChatReply('<think>a</think>')).toThrow('模型返回了空回复，请重试。');
  expect(() => normalizeChatReply('', ' 想 ')).toThrow('模型只返回了思考内容，没有生成可见回复，请重试或缩短输出。');
});
