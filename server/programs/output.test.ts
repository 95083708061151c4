/*
 * Feeds raw bytes to a collector and compares the text that comes back, from control sequences and
 * table cells to mixed encodings and shortened output. All tests but the last go through `textOf`,
 * which uses a new collector each time and adds every argument as a chunk of its own. The last one
 * loads the module again under a changed global.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { collectOutput } from './output.ts';

function textOf(...chunks: (string | Buffer)[]): string {
  const output = collectOutput();
  for (const chunk of chunks) output.add(Buffer.from(chunk));
  return output.text();
}

test('output reads as in a terminal, without colours', () => {
  expect(textOf('\x1b[1;31m红\x1b[0m\r\n', '10%\r', '100%\n\x07done')).toBe('红\n100%\ndone');
});

// Steps back erase nothing by themselves: after `10%\b\b\b` the cells still hold `10%`. The title
// without an end loses only its opening sequence, so its words stay.
test.for([
  ['a window’s title', '\x1b]0;我的 标题\x07正文', '正文'],
  ['a title without an end', '\x1b]0;标题\n正文\n\x07好了', '0;标题\n正文\n好了'],
  ['a link', '\x1b]8;;https://a.cn/文\x1b\\链接\x1b]8;;\x1b\\', '链接'],
  ['a colour with colons', '\x1b[38:5:12m蓝\x1b[m', '蓝'],
  ['a spinner', '⠋ 安装\x1b[1G\x1b[0K⠙ 安装\x1b[G✔ 好了', '✔ 好了'],
  ['counted progress', ' 1%\b\b\b10%\b\b\b', '10%'],
  ['bold and underlined letters', 'N\bNA\bA _\bx', 'NA x'],
])('%s reads as in a terminal', ([, printed, shown]) => {
  expect(textOf(printed!)).toBe(shown);
});

test('cells of a table stand below each other, however long one of them is', () => {
  const rows = ['Name\x1fSize', `${'a'.repeat(99)}\x1f1`, '照片\x1f20', '\x1f3', 'end'];
  const blanks = ' '.repeat(38);
  // The first column counts as 40 wide at most: `Name` and 照片, both 4 wide, get 36 blanks plus the
  // 2 between cells, and the empty cell gets 42.
  expect(textOf(rows.join('\n'))).toBe(
    `Name${blanks}Size\n${'a'.repeat(99)}  1\n照片${blanks}20\n${' '.repeat(42)}3\nend`,
  );
});

const GBK = Buffer.from('d6d0cec40a', 'hex');
const UTF_16 = Buffer.from('以上是 Ubuntu\r\n\r\n上😀\r\n', 'utf16le');

test('names in traditional characters are read, which GBK has as well', () => {
  expect(textOf(Buffer.from('994388f62e6d70330a', 'hex'), GBK)).toBe('機場.mp3\n中文\n');
});

test('lines in GBK stand beside lines in UTF-8', () => {
  expect(textOf('中文\n', GBK, 'ok')).toBe('中文\n中文\nok');
});

test.for([
  ['at its end', 'a 中文', 0, -1],
  ['at its beginning', '中文，b', 2, 99],
  ['at both ends', '我的文件', 1, -2],
  ['after one character', '中文', 0, 4],
] as const)('a line in UTF-8 that is cut %s stays readable', ([, line, from, to]) => {
  // Counted in bytes, three to each Chinese character here, so every case leaves part of one; an
  // end of 99 just means the end of the line.
  const cut = Buffer.from(line).subarray(from, to);
  expect(textOf(cut, '\n', GBK)).toBe(`${cut.toString()}\n中文\n`);
});

test.for([
  ['alone', [UTF_16]],
  ['with a mark', [Buffer.from([0xff, 0xfe]), UTF_16]],
  ['between others', ['abc\n', UTF_16, 'done\n', GBK, UTF_16, '中文\0a']],
])('UTF-16 is read %s', ([, chunks]) => {
  const read = '以上是 Ubuntu\n\n上😀\n';
  const text = textOf(...(chunks as Buffer[]));
  expect(text).toBe(chunks!.length > 2 ? `abc\n${read}done\n中文\n${read}中文a` : read);
});

test.for([15_000, 25_000, 300_000])(
  'of %i characters come the beginning, the end, and a note for the rest',
  (length) => {
    for (const character of ['a', '中', '😀']) {
      const whole = `first${character.repeat(length / character.length)}last`;
      const bytes = Buffer.from(whole);
      // Fifty slices by bytes, which may cut through a character. The 300,000 exceed what both
      // buffers hold, while the 25,000 are kept whole and shortened only as text.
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

test('a Node that knows no GBK shows all else', async () => {
  class FewEncodings extends TextDecoder {
    constructor(encoding = 'utf-8') {
      if (encoding === 'gbk') throw new RangeError('The "gbk" encoding is not supported');
      super(encoding);
    }
  }
  vi.stubGlobal('TextDecoder', FewEncodings);
  // Without this, the import below would return the module already loaded at the top, which never
  // met the stub.
  vi.resetModules();
  onTestFinished(() => void vi.unstubAllGlobals());
  const output = (await import('./output.ts')).collectOutput();
  // As latin1, each character keeps only its low byte, so these lines aren't valid UTF-8; just the
  // line after them is checked.
  output.add(Buffer.from('中文\n\xd6', 'latin1'));
  output.add(Buffer.from('\n中文'));
  expect(output.text()).toContain('\n中文');
});
