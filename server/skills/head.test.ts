/*
 * Feeds `readHead` whole files as bytes and compares the name and description it finds, first for
 * the ways to write a description, then for files whose head is unusual or absent.
 */
import { expect, test } from 'vitest';
import { readHead } from './head.ts';

const read = (text: string) => readHead(new TextEncoder().encode(text));

test.each<[string, string, string]>([
  ['a text', '看牌', '看牌'],
  ['quotation marks', '"a: \\"b\\"" # note', 'a: "b"'],
  ['a line break in quotation marks', '"a\\n\\u000Ab"', 'a b'],
  ['single quotation marks', "'it''s # 1'", "it's # 1"],
  ['several lines', '>-\n  one\n\n  two\nlicense: MIT', 'one two'],
  ['a colon without quotation marks', 'Use when: "x" is asked\n  for', 'Use when: "x" is asked for'],
  ['a mistake in another field', '好\nallowed-tools: [a] [b', '好'],
  ['a number', '2024', '2024'],
  ['a list', '[a, b]', '[a, b]'],
  ['nothing', '', ''],
])('a description can be %s', (_, written, description) => {
  // The body has a `---` line too, so a head that ran to the last such line would be noticed.
  expect(read(`---\nname: demo\ndescription: ${written}\n---\n正文\n---\n`)).toEqual({ name: 'demo', description });
});

// A lone `|` means that both fields are empty. The last file's head runs to about 200,000 bytes,
// far beyond `MAX_HEAD_BYTES`, so its end isn't seen.
test.each<[string, string, string]>([
  ['Windows', '\uFEFF---\r\nname: a\r\ndescription: >\r\n  b\r\n  c\r\n---\r\n', 'a|b c'],
  ['no head', '# a\n---\nname: b\n---\n', '|'],
  ['no end', '---\nname: a\n', '|'],
  ['no fields', '---\n---\nname: a\n---\n', '|'],
  ['a head without end', `---\nname: a\n${'x\n'.repeat(99_999)}---\n`, '|'],
])('a file with %s', (_, text, expected) => {
  const { name, description } = read(text);
  expect(`${name}|${description}`).toBe(expected);
});
