/*
 * Pins how message content of mixed shapes becomes plain text, and when a reply with nothing to
 * show is thrown as an error, whose message depends on the thoughts and the finish reason.
 */
import { expect, test } from 'vitest';
import { freshReplyInfo } from '../types.ts';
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
  expect(() => normalizeChatReply(content, { ...freshReplyInfo(), reasoning })).toThrow(message);
});

test.each([
  ['refusal', '模型拒绝了这次请求，没有说明理由。'],
  ...['content_filter', 'SAFETY', 'sensitive', 'prohibited_content'].map((filter) => [
    filter,
    '服务商的内容审核没有通过。',
  ]),
])('an empty reply that ends with "%s" was declined, whatever the model has thought', (finishReason, message) => {
  const info = { ...freshReplyInfo(), finishReason, reasoning: '想' };
  // There are thoughts here too, but emptyReplyError asks hasDeclined first, so the message about
  // thoughts alone isn't used.
  expect(() => normalizeChatReply('<think>想</think>', info)).toThrow(message);
  expect(normalizeChatReply('从前', info)).toBe('从前');
});

test.each(['<tool_call', '\n{"name":"run_command', '<|tool_calls_'])(
  'of a call that was cut off as %j, nothing shows',
  (begun) => {
    // The reason "length" matters: normalizeChatReply runs withoutUnfinishedMark only on replies
    // that isCutOff accepts.
    expect(normalizeChatReply(`好的。${begun}`, { ...freshReplyInfo(), finishReason: 'length' })).toBe('好的。');
  },
);
