type Encoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030';

/** How a text file is written, so that a new text can be written the same way. */
export interface Format {
  encoding: Encoding;
  /** The byte order mark at the file's start, which some programs need; empty without one. */
  mark: Buffer;
}

export const UTF_8: Format = { encoding: 'utf-8', mark: Buffer.alloc(0) };

const MARKED: Format[] = [
  { encoding: 'utf-8', mark: Buffer.from([0xef, 0xbb, 0xbf]) },
  { encoding: 'utf-16le', mark: Buffer.from([0xff, 0xfe]) },
  { encoding: 'utf-16be', mark: Buffer.from([0xfe, 0xff]) },
];

/**
 * The encodings of files without a mark, in the order in which they are tried. GB18030 is GBK with all other characters
 * added. Few of its texts are valid UTF-8, so it comes second.
 */
const UNMARKED: Format[] = [UTF_8, { ...UTF_8, encoding: 'gb18030' }];

/**
 * The text in a file's bytes; null for what isn't text. With `isCut`, the bytes are only the file's beginning, and may
 * end within a character.
 */
export function decodeText(bytes: Buffer, isCut: boolean): { text: string; format: Format } | null {
  const marked = MARKED.find(({ mark }) => mark.equals(bytes.subarray(0, mark.length)));
  for (const format of marked ? [marked] : UNMARKED) {
    try {
      const text = new TextDecoder(format.encoding, { fatal: true }).decode(bytes, { stream: isCut });
      return text.includes('\0') ? null : { text, format };
    } catch {
      // The text isn't in this encoding.
    }
  }
  return null;
}

export function encodeText(text: string, { encoding, mark }: Format): Buffer {
  if (encoding === 'gb18030') return encodeGbk(text) ?? Buffer.from(text);
  const bytes = Buffer.from(text, encoding === 'utf-8' ? 'utf8' : 'utf16le');
  return Buffer.concat([mark, encoding === 'utf-16be' ? bytes.swap16() : bytes]);
}

/** A text in GBK, which Node can only read, so its table is read backwards. Null when a character isn't in it. */
function encodeGbk(text: string): Buffer | null {
  const codes: number[] = [];
  for (let lead = 0x81; lead <= 0xfe; lead++)
    for (let trail = 0x40; trail <= 0xfe; trail++) if (trail !== 0x7f) codes.push((lead << 8) | trail);
  const pairs = Buffer.from(Uint16Array.from(codes).buffer).swap16();
  const characters = new TextDecoder('gb18030').decode(pairs);
  const codeOf = new Map(codes.map((code, at) => [characters[at], code]));

  const bytes: number[] = [];
  for (const character of text) {
    const code = character < '\x80' ? character.charCodeAt(0) : codeOf.get(character);
    if (code === undefined) return null;
    if (code > 0xff) bytes.push(code >> 8);
    bytes.push(code & 0xff);
  }
  return Buffer.from(bytes);
}
