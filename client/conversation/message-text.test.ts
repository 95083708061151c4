/*
 * Checks that a scene marker vanishes only when it fills a line outside code blocks, and otherwise
 * stays exactly as written.
 */
import { expect, test } from 'vitest';
import { messageDisplayText } from './message-text.ts';

test.each([
  ['a line of its own', '  <SCENE>书房</SCENE> \n你来了。', '你来了。'],
  ['within a sentence', '写成 <scene>书房</scene> 就行。', '写成 <scene>书房</scene> 就行。'],
  ['in a code block', '```\n<scene>书房</scene>\n```', '```\n<scene>书房</scene>\n```'],
])('a scene marker: %s', (_, text, shown) => {
  expect(messageDisplayText(text)).toBe(shown);
});
