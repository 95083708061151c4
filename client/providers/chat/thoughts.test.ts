/*
 * Checks what remains visible of a reply once its reasoning is removed, both for whole texts and
 * for chunks that stream in. The table and the timing test pass plain strings to `stripThinkTags`,
 * which keeps no state. The last test also goes through the memory that `thoughts.ts` holds per
 * source, so its steps depend on their order.
 */
import { expect, test } from 'vitest';
import type { TextChunk } from '../../base/stream/consume.ts';
import { streamWithOpeningTag, stripThinkTags, withOpeningTag } from './thoughts.ts';

test.each([
  ['closed blocks of any kind', '<THINK>a\nb</think>甲[think]c[/think]<thinking>d</thinking>乙', '甲乙'],
  ['a block that is never closed', '<think>用户在问好，我该', ''],
  ['one that follows a sentence', '你好。 <think>用户在问好', '你好。'],
  ['a closing tag alone', '用户在问好。\n</think>\n\n你好。', '你好。'],
  ['the same without a line break', '想一想[/think]你好。', '你好。'],
  ['reasoning that mentions the tag', '<think>先 <think> 再想</think>想</think>你好。', '你好。'],
  ['tags of two kinds', '<think >想一想</thinking>你好。', '你好。'],
  ['tags of other names', '<reasoning>想</reasoning><|START_THINKING|>想<|END_THINKING|>你好。', '你好。'],
  ['nothing but reasoning', '想一想</think>\n', ''],
  ['a tag in the middle of a sentence', '你写的 <think> 是什么意思？', '你写的 <think> 是什么意思？'],
  ['tags in code', '它用 `<think>` 开始，用 `</think>` 结束。', '它用 `<think>` 开始，用 `</think>` 结束。'],
  ['tags in a block of code', '看：\n```html\n<think>\n```\n就这样。', '看：\n```html\n<think>\n```\n就这样。'],
  ['a quoted tag', '“</think>”是结束的意思。', '“</think>”是结束的意思。'],
])('the visible part of a reply with %s', (_, reply, said) => {
  expect(stripThinkTags(reply)).toBe(said);
});

test('endlessly repeated tags are processed in linear time', () => {
  const start = process.cpuUsage();
  for (const piece of ['<think>', '</think>', 'a <think>', '```', '`', '“<think>'])
    stripThinkTags(piece.repeat(30_000));
  // `cpuUsage` counts microseconds, so this allows three seconds of CPU time for all six pieces
  // together.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000);
});

test('a missing opening tag is remembered, so that the next reply hides its reasoning while it streams', () => {
  // Each call creates a new listener, because what is remembered of the source is read only at
  // that moment.
  const hear = (model: string, ...chunks: TextChunk[]) => {
    let heard = '';
    const listen = streamWithOpeningTag(
      `https://thinking.test|${model}`,
      model,
      ({ kind, text }) => void (heard += kind === 'text' ? text : ''),
    );
    chunks.forEach(listen);
    return stripThinkTags(heard);
  };
  const thought: TextChunk = { kind: 'text', text: '用户在问好，' };
  expect(hear('m', thought)).toBe('用户在问好，');
  // The lone closing tag is what gets remembered; the returned reply doesn't matter here.
  withOpeningTag('https://thinking.test|m', '用户在问好。</think>你好。', false);
  expect(hear('m', thought)).toBe('');
  // A reply that reached the output limit may end before the closing tag.
  expect(stripThinkTags(withOpeningTag('https://thinking.test|m', '用户在问好，', true))).toBe('');
  // The opening tag is assumed only once, in case the assumption was wrong.
  expect(stripThinkTags(withOpeningTag('https://thinking.test|m', '用户在问好，', true))).toBe('用户在问好，');
  // A complete reply without the tag stores `false`, so the next stream gets no opening tag.
  withOpeningTag('https://thinking.test|m', '你好。', false);
  expect(hear('m', thought)).toBe('用户在问好，');

  // Nothing is remembered for this source, so the model's name decides: it contains "R1".
  expect(hear('DeepSeek-R1', thought)).toBe('');
  // The separate reasoning comes first and cancels the assumption, so the text stays visible.
  expect(hear('DeepSeek-R1', { kind: 'reasoning', text: '想' }, { kind: 'text', text: '你好。' })).toBe('你好。');
});
