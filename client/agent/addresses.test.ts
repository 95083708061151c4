/*
 * Wraps each value in an object under the given argument name and expects `addressesAmong` to
 * return it unchanged or not at all.
 */
import { expect, test } from 'vitest';
import { addressesAmong } from './addresses.ts';

// The name decides doubtful values: `a.example/index.html` is a file as `path`, but an address as
// `file_url`, where `url` outweighs `file`.
test.each([
  ['https://a.example/b?c=d', '', true],
  ['https://a.example/?d=血压偏高，三个月后 复查', '', true],
  ['a.example/?c=d', '', true],
  ['a.example', 'url', true],
  ['sk-1:x@a.example', 'url', true],
  ['a.example', 'name', false],
  ['notes.md', 'uri', false],
  ['docs/notes.md', 'path', false],
  ['a.example/index.html', 'path', false],
  ['a.example/index.html', 'file_url', true],
  ['file:///home/li/notes.txt', 'url', false],
  ['见 https://a.example/b', 'text', false],
])('%j as an argument called %j is an address: %s', (value, name, isOne) => {
  expect(addressesAmong({ [name]: value })).toEqual(isOne ? [value] : []);
});
