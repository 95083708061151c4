import { expect, test } from 'vitest';
import { collectOutput } from './output.ts';

function textOf(...chunks: (string | Buffer)[]): string {
  const output = collectOutput();
  for (const chunk of chunks) output.add(Buffer.from(chunk));
  return output.text();
}

test('output reads as in a terminal, without colours', () => {
  expect(textOf('\x1b[1;31m红\x1b[0m\r\n', '10%\r', '100%\n\x07done')).toBe('红\n100%\ndone');
});

test('cells of a table stand below each other, however long one of them is', () => {
  const rows = ['Name\x1fSize', `${'a'.repeat(99)}\x1f1`, '照片\x1f20', '\x1f3', 'end'];
  const blanks = ' '.repeat(38);
  expect(textOf(rows.join('\n'))).toBe(
    `Name${blanks}Size\n${'a'.repeat(99)}  1\n照片${blanks}20\n${' '.repeat(42)}3\nend`,
  );
});

test('lines in GBK stand beside lines in UTF-8', () => {
  expect(textOf('中文\n', Buffer.from('d6d0cec40a', 'hex'), 'ok')).toBe('中文\n中文\nok');
});

test.for([15_000, 25_000, 300_000])(
  'of %i characters come the beginning, the end, and a note for the rest',
  (length) => {
    for (const character of ['a', '中', '😀']) {
      const whole = `first${character.repeat(length / character.length)}last`;
      const bytes = Buffer.from(whole);
      const chunks = Array.from({ length: 50 }, (_, i) =>
        bytes.subarray((i * bytes.length) / 50, ((i + 1) * bytes.length) / 50),
      );
      const text = textOf(...chunks);
      if (length < 20_000) expect(text).toBe(whole);
      else {
        expect(text.length).toBeLessThan(20_000);
        const pattern = new RegExp(`^first(${character})+\n…（输出共 \\d+ KB.*\n(${character})+last$`, 'u');
        expect(pattern.test(text)).toBe(true);
      }
    }
  },
);
