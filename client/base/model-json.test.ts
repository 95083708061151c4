/*
 * Checks both sides of `parseModelJson`: slips with one certain meaning are mended, and anything
 * cut off or ambiguous gives null.
 */
import { expect, test } from 'vitest';
import { parseModelJson } from './model-json.ts';

test.each<[string, json: string, value: unknown]>([
  ['as it should be', ' {"a": [1, null]}\n', { a: [1, null] }],
  ['line breaks, and a bracket without a partner', '{"a": "一 :{\n\t二"}', { a: '一 :{\n\t二' }],
  ['Python', "{'a': True, 'b': None, 'c': ['d',],}", { a: true, b: null, c: ['d'] }],
  ['bare quotation marks', '{"a": "find . -name "*.txt" -delete"}', { a: 'find . -name "*.txt" -delete' }],
  ['wide quotation marks, and a comma too few', '{"a": “b” "c": "d"}', { a: 'b', c: 'd' }],
  [
    'bare backslashes',
    String.raw`{"a": "C:\Users\me", "b": "\d\."}`,
    { a: String.raw`C:\Users\me`, b: String.raw`\d\.` },
  ],
])('a model’s JSON is read with its slips: %s', (_, json, value) => {
  expect(parseModelJson(json)).toEqual(value);
});

// In `C:\Users\new`, `\U` must be a bare backslash, so `\n` may be one too, and the text is
// refused. Two objects in a row fail because the first one ends before the text does.
test.each([
  '{"a": "rm -rf /home',
  '{"a": "rm -rf /home"',
  '{"a": "rm -rf /home}',
  "{'a': 'rm -rf /home}",
  '{a: rm}',
  '{"a": "rm "//b" c"}',
  String.raw`{"a": "rm C:\Users\new"}`,
  '{"a": 1} {"a": 2}',
  '{"a": 1} // b',
  'rm -rf /home',
  '',
])('what ends too early, or may mean two things, is none: %s', (json) => {
  expect(parseModelJson(json)).toBeNull();
});

test('a long page with bare quotation marks doesn’t hold up everything else', () => {
  // The page has 220,000 characters, far above `LONGEST_MENDED`, so `jsonrepair` is never called.
  expect(parseModelJson(`{"page": "${'<p class="a">, "b"</p>'.repeat(10_000)}"}`)).toBeNull();
});
