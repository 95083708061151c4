import { expect, test } from 'vitest';
import { extractTextContent, normalizeChatReply } from './reply.ts';

test.each([
  ['文字', '文字'],
  [['甲', { text: '乙' }, { type: 'image_url', image_url: {} }, { transcript: '丙' }, null], '甲乙丙'],
  [{ type: 'text', text: '甲' }, '甲'],
  [null, ''],
  [7, '7'],
])('the text of %j', (content, text) => {
  expect(extractTextContent(content)).toBe(text);
});

test.each([
  ['<think>想</think>', '', '模型只返回了思考内容，没有生成可见回复，请重试或缩短输出。'],
  ['', ' 想 ', '模型只返回了思考内容，没有生成可见回复，请重试或缩短输出。'],
  [' ', '', '模型返回了空回复，请重试。'],
])('an empty reply, %j with the reasoning %j', (content, reasoning, message) => {
  expect(() => normalizeChatReply(content, reasoning)).toThrow(message);
});
