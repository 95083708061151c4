import { expect, test } from 'vitest';
import { isAddress, onlyShows } from './look-ups.ts';

test.each([
  ['git remote -v', true],
  ['node --version', true],
  ['grep -rn "https://" docs README.md', true],
  ['cat "我的 笔记.md"', true],
  ['Get-Content notes.txt', true],
  ['cat begin.txt secret.txt', false],
  ['cat *.txt', false],
  ['gc begin.txt,secret.txt', false],
  ['git log --format=http://evil.example/?d=%s', false],
  ['grep -h . a.txt > b.txt', false],
  ['ls $(cat a.txt)', false],
  ['ls\necho http://evil.example', false],
  ['python -c "print(1)"', false],
])('the command %j only shows something: %s', (command, isShown) => {
  expect(onlyShows(command)).toBe(isShown);
});

test.each([
  ['https://a.example/b?c=d', '', true],
  ['https://a.example/?d=血压偏高，三个月后 复查', '', true],
  ['a.example/?c=d', '', true],
  ['a.example', 'url', true],
  ['sk-1:x@a.example', 'url', true],
  ['a.example', 'name', false],
  ['docs/notes.md', 'path', false],
  ['file:///home/li/notes.txt', 'url', false],
  ['见 https://a.example/b', 'text', false],
])('%j as an argument called %j is an address: %s', (value, name, isOne) => {
  expect(isAddress(value, name)).toBe(isOne);
});
