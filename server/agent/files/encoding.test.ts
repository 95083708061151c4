/*
 * Feeds bytes written as hex to `decodeText` and checks the text, format and number of broken
 * characters it finds, or null for what isn't text. Whole texts also go back through `encodeText`,
 * which must give the same bytes, mark included.
 */
import { expect, test } from 'vitest';
import { decodeText, encodeText } from './encoding.ts';

const bytes = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');

test.for([
  ['UTF-8', 'e4bda0 e5a5bd 0a', '你好\n'],
  ['UTF-8 with a mark', 'efbbbf e4bda0', '你'],
  ['UTF-16 of Windows', 'fffe 604f 0a00', '你\n'],
  ['UTF-16, big-endian', 'feff 4f60', '你'],
  ['GBK', 'c4e3 bac3 2c 81 40', '你好,丂'],
  ['an empty file', '', ''],
] as const)('%s is read, and written as it was', ([, hex, text]) => {
  const read = decodeText(bytes(hex), false)!;
  expect(read.text).toBe(text);
  expect(encodeText(read.text, read.format)).toEqual(bytes(hex));
});

test('the beginning of a file may end within a character', () => {
  // With `isCut`, the decoder holds back an unfinished character at the end instead of counting it
  // as broken, so the text stops before it.
  expect(decodeText(bytes('e4bda0 e5a5'), true)?.text).toBe('你');
  expect(decodeText(bytes('c4e3 bac3 c4'), true)?.text).toBe('你好');
  expect(decodeText(bytes('c3a9c3a9c3'), true)?.text).toBe('éé');
});

test.for([
  ['UTF-8 that was cut within a character', `bda0 ${'e4bb8a'.repeat(20)}`, `\ufffd\ufffd${'今'.repeat(20)}`, 2],
  ['UTF-8 with a broken byte', `${'e4bb8a'.repeat(20)} ff 0a`, `${'今'.repeat(20)}\ufffd\n`, 1],
  ['English with a broken byte', `${'61'.repeat(40)} ff`, `${'a'.repeat(40)}\ufffd`, 1],
  ['GBK with a broken byte', `${'bdf1'.repeat(20)} ff 0a`, `${'今'.repeat(20)}\ufffd\n`, 1],
  ['GBK that looks like UTF-8 here and there', 'c4bfc2bc c4bfc2bc b0a1', '目录目录啊', 0],
] as const)('%s is still text', ([, hex, text, broken]) => {
  // One or two broken characters among more than twenty pass the limit of a fifth: for the first
  // row, 2 * 5 <= 22.
  expect(decodeText(bytes(hex), false)).toMatchObject({ text, broken });
});

test('what GBK can’t write makes the file UTF-8', () => {
  expect(encodeText('你😀', decodeText(bytes('c4e3'), false)!.format).toString()).toBe('你😀');
});

test.for([
  ['a picture', '89504e470d0a1a0a 0000000d'],
  ['bytes of no encoding', '61 ff 62'],
  ['a PDF of plain letters', '255044462d312e340a'],
  ['UTF-32', 'fffe0000 61000000'],
])('not text: %s', ([, hex]) => {
  // `61 ff 62` has one broken character among three, and 5 > 3.
  expect(decodeText(bytes(hex!), false)).toBeNull();
});
