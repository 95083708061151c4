/**
 * Compares texts by their letters alone, so that no marks, blanks or encodings between or around them hide that one text
 * holds a part of another.
 */
import { withoutPercentSigns } from '../../common/percent-signs.ts';
import { textFromBase64 } from '../base/base64.ts';

/** So many letters in a row are no coincidence. */
export const ROW = 12;
/** Any row contains a whole block of this length, wherever the blocks of a text begin. */
const BLOCK = ROW / 2;

const LETTER = /[\p{L}\p{N}]/u;
const OTHERS = /[^\p{L}\p{N}]+/gu;

/** A text in which no letter is written by its number, as programs, JSON and web pages may do. */
export const withoutEscapes = (text: string): string =>
  text
    .replace(/\\u[\da-f]{4}|\\u\{[\da-f]{1,6}\}|\\x[\da-f]{2}|&#x[\da-f]{1,6};/gi, (escaped) =>
      characterOf(parseInt(/[\da-f]+\W?$/i.exec(escaped)![0], 16)),
    )
    .replace(/&#(\d{1,7});/g, (_, point) => characterOf(Number(point)));

const characterOf = (point: number) => (point <= 0x10ffff ? String.fromCodePoint(point) : '');

/** The text as it was before it was written for an address (also several times), for JSON or for a web page. */
export const decoded = (text: string): string =>
  withoutEscapes(withoutPercentSigns(text.replace(/%(?:25)+(?=[\da-f]{2})/gi, '%')));

export const lettersIn = (text: string): string => decoded(text).normalize('NFKC').toLowerCase().replace(OTHERS, '');

/** Returns a function that gives the letters of texts. It keeps those of the last call: most texts come again. */
export function keepingLetters() {
  let kept = new Map<string, string>();
  return (texts: readonly string[]): string[] => {
    kept = new Map(texts.map((text) => [text, kept.get(text) ?? lettersIn(text)]));
    return [...kept.values()];
  };
}

/** Those of the rows that stand in one of the texts. */
export function rowsWithin(rows: ReadonlySet<string>, texts: readonly string[]): Set<string> {
  const blocks = new Set<string>();
  for (const row of rows) for (let at = 0; at < BLOCK; at++) blocks.add(row.slice(at, at + BLOCK));
  const found = new Set<string>();
  for (const text of texts)
    for (let block = 0; block < text.length; block += BLOCK) {
      if (!blocks.has(text.slice(block, block + BLOCK))) continue;
      for (let at = Math.max(0, block - BLOCK + 1); at <= block; at++) {
        const row = text.slice(at, at + ROW);
        if (rows.has(row)) found.add(row);
      }
    }
  return found;
}

/** A text with its letters, each with its place. */
export function spelled(given: string) {
  const text = decoded(given).normalize('NFC');
  const letters: string[] = [];
  const places: number[] = [];
  let place = 0;
  for (const character of text) {
    for (const letter of character.normalize('NFKC').toLowerCase())
      if (LETTER.test(letter)) {
        // Places count as `slice` does.
        for (const unit of letter.split('')) {
          letters.push(unit);
          places.push(place);
        }
      }
    place += character.length;
  }
  return { text, letters: letters.join(''), places };
}

/** What a text says when it is read in other ways: without the names of a form's values, and from base64 or hex. */
export function readings(sent: string): string[] {
  const values = sent.replace(/(^|[?&;#])[^=&;?#/]*=/g, '$1');
  const plain = [...new Set([sent, values])];
  const tokens = plain.flatMap((text) => [/[^\w+/-]+/, /[^\w+-]+/].flatMap((gap) => decoded(text).split(gap)));
  const hidden = [...new Set(tokens)].flatMap((token) => (token.length < ROW ? [] : (textFromBase64(token) ?? [])));
  const bytes = sent.replace(/(?:[\da-f]{2}){6,}/gi, (digits) => digits.replace(/../g, '%$&'));
  return [...plain, ...hidden, ...(bytes === sent ? [] : [bytes])];
}
