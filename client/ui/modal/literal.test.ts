/*
 * Checks that hidden characters are written out as codes and long gaps as counts, while ordinary
 * line breaks, tabs and joined pictographs stay as they are.
 */
import { expect, test } from 'vitest';
import { literalContent, literalText } from './literal.ts';

// In the case of 80 blank lines, the gap has 81 line breaks and splits into 82 parts; less 2, that
// makes 80.
test.each([
  ['a command with lines and tabs', 'cp a\tb\n**/*.log “文件”', 'cp a\tb\n**/*.log “文件”'],
  ['a mark that turns the reading direction', 'a\u202eb', 'a\\u{202e}b'],
  ['characters that look like a space', 'a\u00a0\u3000\u2800b', 'a\\u{a0}\\u{3000}\\u{2800}b'],
  ['invisible characters', 'a\u200b\u{e0041}\ufe0fb', 'a\\u{200b}\\u{e0041}\\u{fe0f}b'],
  ['pictographs of several characters', '❤️1️⃣👨‍👩‍👧👩🏽‍⚕️', '❤️1️⃣👨‍👩‍👧👩🏽‍⚕️'],
  ['what only looks like part of one', '❤️\ufe0f\u200dx', '❤️\\u{fe0f}\\u{200d}x'],
  ['a command far below another', `ls${'\n \t'.repeat(80)}\nrm x`, 'ls\n（80 个空行）\nrm x'],
  ['a command far behind another', `ls${' '.repeat(900)}; rm x`, 'ls（900 个空格）; rm x'],
  ['a return that would overwrite the line', 'rm\rls', 'rm\\u{d}ls'],
])('%s', (_, text, shown) => {
  expect(literalText(text)).toBe(shown);
});

test('a Chinese text from Windows is shown as its reader knows it, and still hides nothing', () => {
  // Each wide blank turns into two spaces, and the return is dropped, before the escaping could
  // write them out.
  expect(literalContent('　　春天\r\n到了\u202e')).toBe('    春天\n到了\\u{202e}');
});
