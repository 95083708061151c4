import { isGbk } from '../../programs/decoding.ts';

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

/** GB18030 is GBK with all other characters added. */
export const GBK: Format = { ...UTF_8, encoding: 'gb18030' };

export interface Decoded {
  /** The text; what couldn't be read in it is `BROKEN`. */
  text: string;
  format: Format;
  /** How many characters couldn't be read. */
  broken: number;
}

/** Stands for bytes that are no character. */
export const BROKEN = '\ufffd';

/** PDFs may consist of plain letters. */
const PDF = Buffer.from('%PDF-');

/**
 * The text in a file's bytes; null for what isn't text. With `isCut`, the bytes are only the file's beginning, and may
 * end within a character. A few broken characters, as in a log that was cut, don't make a text unreadable.
 */
export function decodeText(bytes: Buffer, isCut: boolean): Decoded | null {
  const marked = MARKED.find(({ mark }) => mark.equals(bytes.subarray(0, mark.length)));
  const asMarked = decodeAs(marked ?? UTF_8, bytes, isCut);
  const found = !marked && asMarked.broken > 0 && isGbk(bytes) ? decodeAs(GBK, bytes, isCut) : asMarked;
  const isText = found.broken === 0 ? !found.text.includes('\0') : isNearlyWhole(found);
  return isText && !PDF.equals(bytes.subarray(0, PDF.length)) ? found : null;
}

/** Many bytes that mean something else can be read as GBK, but not without some control characters among them. */
const isNearlyWhole = ({ text, broken }: Decoded) =>
  // oxlint-disable-next-line no-control-regex
  broken * 5 <= text.length && !/[\0-\x08\x0e-\x1a\x1c-\x1f]/.test(text);

function decodeAs(format: Format, bytes: Buffer, isCut: boolean): Decoded {
  const decode = (fatal: boolean) => new TextDecoder(format.encoding, { fatal }).decode(bytes, { stream: isCut });
  try {
    return { text: decode(true), format, broken: 0 };
  } catch {
    const text = decode(false);
    return { text, format, broken: text.split(BROKEN).length - 1 };
  }
}

/** With `mayDropSymbols`, a symbol that GBK lacks becomes `?`. Otherwise it makes the text UTF-8, as a letter does. */
export function encodeText(text: string, { encoding, mark }: Format, mayDropSymbols = false): Buffer {
  if (encoding === 'gb18030') return encodeGbk(text, mayDropSymbols) ?? Buffer.from(text);
  // Models that know of the mark write it themselves.
  const plain = mark.length > 0 ? text.replace(/^\ufeff/, '') : text;
  const bytes = Buffer.from(plain, encoding === 'utf-8' ? 'utf8' : 'utf16le');
  return Buffer.concat([mark, encoding === 'utf-16be' ? bytes.swap16() : bytes]);
}

/** A text in GBK, which Node can only read, so its table is read backwards. Null when a character isn't in it. */
function encodeGbk(text: string, mayDropSymbols: boolean): Buffer | null {
  const codes: number[] = [];
  for (let lead = 0x81; lead <= 0xfe; lead++)
    for (let trail = 0x40; trail <= 0xfe; trail++) if (trail !== 0x7f) codes.push((lead << 8) | trail);
  const pairs = Buffer.from(Uint16Array.from(codes).buffer).swap16();
  const characters = new TextDecoder('gb18030').decode(pairs);
  const codeOf = new Map(codes.map((code, at) => [characters[at], code]));

  const bytes: number[] = [];
  for (const character of text) {
    const code = character < '\x80' ? character.charCodeAt(0) : codeOf.get(character);
    if (code === undefined && (!mayDropSymbols || /\p{L}/u.test(character))) return null;
    if (code && code > 0xff) bytes.push(code >> 8);
    bytes.push((code ?? 0x3f) & 0xff);
  }
  return Buffer.from(bytes);
}
