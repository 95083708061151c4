import { isUtf8 } from 'node:buffer';

/**
 * Decodes what programs have printed. On a Chinese Windows, some print GBK and a few UTF-16, whatever their console is set
 * to, beside others that print UTF-8.
 */
export function decodeOutput(bytes: Buffer): string {
  if (!bytes.includes(0)) return decodeLines(bytes);
  const parts: string[] = [];
  let from = 0;
  for (const { index, 0: found } of bytes.toString('latin1').matchAll(UTF_16)) {
    parts.push(decodeLines(bytes.subarray(from, index)));
    from = index + found.length;
    parts.push(bytes.toString('utf16le', index, from).replace(/^\ufeff/, ''));
  }
  return parts.join('') + decodeLines(bytes.subarray(from));
}

/**
 * Whole lines in UTF-16, of Latin letters, signs, Chinese, Korean and emoji. In other text, the end of one of the next two
 * lines would be half of a character that isn't among these.
 */
const UTF_16 =
  // oxlint-disable-next-line no-control-regex
  /(?<=^|\n\0?)(\xff\xfe)?([\t\n\r -\xff]\0|[\0-\xff][\x01-\x04\x20-\x27\x30-\x33\x4e-\x9f\xac-\xdf\xff])*\n\0/g;

/** Each line has an encoding of its own. */
function decodeLines(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  const lines: string[] = [];
  for (let from = 0; from <= bytes.length;) {
    const found = bytes.indexOf('\n', from);
    const to = found < 0 ? bytes.length : found;
    const line = bytes.subarray(from, to);
    lines.push(!isUtf8(line) && isGbk(line) ? GBK!.decode(line) : line.toString());
    from = to + 1;
  }
  return lines.join('\n');
}

const GBK = gbkDecoder();

/** Null where Node knows few encodings, as on Alpine. */
function gbkDecoder(): TextDecoder | null {
  try {
    return new TextDecoder('gbk');
  } catch {
    return null;
  }
}

/**
 * Whether a text that isn't valid UTF-8 is GBK. It may also be UTF-8 that is damaged, or was cut within a character, as by
 * `cut -c`. Read in the wrong encoding, Chinese has hardly any character that is in common use, or valid at all.
 */
export function isGbk(bytes: Buffer): boolean {
  if (!GBK) return false;
  const pairs = bytes.toString('latin1').match(/[\x81-\xfe][\x40-\xfe]/g) ?? [];
  const common = pairs.filter((pair) => /[\xa1-\xa3\xb0-\xd7][\xa1-\xfe]/.test(pair));
  const asUtf8 = bytes.toString();
  const valid = asUtf8.match(/[\u0800-\udfff\uf900-\ufffc]/g) ?? [];
  const broken = asUtf8.match(/\ufffd/g) ?? [];
  // A character has two bytes in GBK and three in UTF-8.
  if (common.length * 2 > valid.length * 3) return true;
  // Traditional characters are all uncommon, but leave more broken pieces in UTF-8 than a cut does.
  return broken.length > valid.length + 3 || (valid.length === 0 && pairs.length > 1);
}
