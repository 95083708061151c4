import { inSystem32, outputOf } from '../../programs/system.ts';
import { type Decoded, encodeText, type Format, GBK, UTF_8 } from './encoding.ts';

// Programs of Windows take UTF-8 in files with these names for something else. PowerShell reads these patterns, too.

/** Excel and PowerShell 5.1 know UTF-8 by its mark. */
export const MARKED_FILES = String.raw`\.(csv|ps1|psm1|psd1)$`;
/** Windows' script host and its registry editor know UTF-16, which is the same in every country. */
export const WIDE_FILES = String.raw`\.(vbs|reg)$`;
/** Word and old browsers know a page by it, too, unless the page itself names its encoding. */
const PAGES = String.raw`\.html?$`;
const NAMES_ENCODING = 'charset';
/** `cmd` reads the system's code page, unless the text itself chooses UTF-8. */
export const BATCH_FILES = String.raw`\.(bat|cmd)$`;
export const CHOOSES_UTF_8 = String.raw`chcp\s+65001`;

const MARKED: Format = { encoding: 'utf-8', mark: Buffer.from('\ufeff') };
const WIDE: Format = { encoding: 'utf-16le', mark: Buffer.from('\ufeff', 'utf16le') };

const fits = (pattern: string, text: string) => new RegExp(pattern, 'i').test(text);

/** The bytes of a text, as the readers of such a file expect them. Where there is an `old` text, it tells what they expect. */
export async function bytesFor(path: string, text: string, old?: Decoded): Promise<Buffer> {
  const isBatch = fits(BATCH_FILES, path);
  const ending = /\r?\n/.exec(old?.text ?? '')?.[0] ?? (isBatch || fits(WIDE_FILES, path) ? '\r\n' : undefined);
  const lines = ending ? text.replaceAll(/\r?\n/g, ending) : text;
  // Plain ASCII is the same to all of them.
  const isTelling = old && (old.format.mark.length > 0 || !isAscii(old.text));
  return encodeText(lines, isTelling ? old.format : await newFormat(path, text), isBatch);
}

async function newFormat(path: string, text: string): Promise<Format> {
  if (isAscii(text)) return UTF_8;
  if (fits(MARKED_FILES, path) || (fits(PAGES, path) && !fits(NAMES_ENCODING, text))) return MARKED;
  if (fits(WIDE_FILES, path)) return WIDE;
  const isInCodePage = fits(BATCH_FILES, path) && !fits(CHOOSES_UTF_8, text);
  return isInCodePage && (await isSystemInGbk()) ? GBK : UTF_8;
}

// oxlint-disable-next-line no-control-regex
const isAscii = (text: string) => /^[\0-\x7f]*$/.test(text);

async function isSystemInGbk(): Promise<boolean> {
  if (process.platform !== 'win32') return false;
  const key = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\Nls\CodePage`;
  return /\s936$/.test(await outputOf(inSystem32('reg.exe'), 'query', key, '/v', 'OEMCP'));
}
