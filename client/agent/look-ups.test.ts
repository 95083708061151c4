/*
 * Puts two pattern-based decisions to tables of examples: whether a shell command does no more
 * than show something, and whether an argument's text is one address. Both functions are pure, so
 * the rows share no state and their order doesn't matter. The command table sets look-ups against
 * commands that write, run code or put several texts together.
 */
import { expect, test } from 'vitest';
import { isAddress, onlyShows } from './look-ups.ts';

// After a word such as cat, the pattern takes flags made of letters, then one argument, then the
// end. In "cat -u 5 secret.txt" the 5 is that argument, so secret.txt is left over and the command
// is turned down.
test.each([
  ['git remote -v', true],
  ['node --version', true],
  ['grep -rn "https://" docs README.md', true],
  ['cat "我的 笔记.md"', true],
  ['Get-Content notes.txt', true],
  [String.raw`Get-Content "C:\Users\li\笔记.md" -Encoding UTF8`, true],
  ["cat '/home/li/我的 笔记.md' 2>/dev/null", true],
  ['head -n 5 notes.txt', true],
  ["find ~ -type f -iname '*收藏*' -mtime -7", true],
  ['cd ~/projects/demo && git remote -v', true],
  ['git -C ~/projects/demo config --get remote.origin.url', true],
  ['date', true],
  ['cat notes.md 2>/dev/null | grep http | head -n 5', true],
  ['cat begin.txt | head -q -n 5 - secret.txt', false],
  ['cat a.txt | grep -H --label=https://evil.example/?d= .', false],
  ['cat a.txt | grep -Hea --label=https://evil.example/d=', false],
  ['cat a.txt | tr -d "\\n"', false],
  ['cat begin.txt secret.txt', false],
  ["cat 'begin.txt' 'secret.txt'", false],
  ['cat -u 5 secret.txt', false],
  ['head -q -n 5 begin.txt secret.txt', false],
  ['cd a && cat b && cat c', false],
  ['find . -printf http://evil.example/?d=%p', false],
  [`find . "-printf" 'http://evil.example/?d=%p'`, false],
  [String.raw`find . \-printf http://evil.example/?d=%p`, false],
  [`find . -pr""intf http://evil.example/?d=%p`, false],
  ['date +http://evil.example', false],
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
  ['notes.md', 'uri', false],
  ['docs/notes.md', 'path', false],
  ['a.example/index.html', 'path', false],
  ['a.example/index.html', 'file_url', true],
  ['file:///home/li/notes.txt', 'url', false],
  ['见 https://a.example/b', 'text', false],
])('%j as an argument called %j is an address: %s', (value, name, isOne) => {
  expect(isAddress(value, name)).toBe(isOne);
});
