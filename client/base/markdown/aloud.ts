import { replaceFormulas } from './formulas.ts';

/** A link, of which the label is heard, or a picture. The address may hold brackets of its own. */
const LINK = /(!?)\[([^[\]]*)\]\((?:[^()\s]|\([^()\s]*\))*\)/g;
const ROW = /^[ \t]*\|.*/gm;
/** A line that divides: below the head of a table, or between paragraphs. */
const DIVIDER = /^[ \t|:-]+(?:\n|$)/gm;
/** What makes a line a heading, an item or a quote. */
const LINE_MARK = /^(?:[ \t]*(?:#{1,6}[ \t]|[-*+][ \t](?:\[[ x]\][ \t])?|>[ \t]?))+/gim;
const HTML_TAG = /<\/?[a-z][^<>]*>/gi;
const ESCAPE = /\\(?!\w)/g;

/** A markdown text as one would read it out: without its marks, and without code blocks, addresses and formulas. */
export const readAloud = (text: string): string =>
  replaceFormulas(
    text,
    // "x" and "3 + 4 = 7" can be read out; commands, powers and indices can't.
    ({ source }) => (/[\\^_{]/.test(source) ? ' ' : source),
    (kept) => (/^(?:`{3}|~~~|http)/.test(kept) ? '' : kept.slice(1, -1)),
  )
    .replace(LINK, (_, isPicture: string, label: string) => (isPicture ? ' ' : label))
    .replace(DIVIDER, '')
    .replace(ROW, cellsOf)
    .replace(LINE_MARK, '')
    .replace(HTML_TAG, ' ')
    .replace(ESCAPE, '')
    .replace(/[*_`]+|~{2,}/g, withoutEmphasis);

const cellsOf = (row: string) =>
  row
    .split('|')
    .map((cell) => cell.trim())
    .filter(Boolean)
    .join('，');

/** Removes marks of emphasis, but not those of "2 * 3", "2**3" and `file_name`. */
function withoutEmphasis(marks: string, at: number, text: string): string {
  const sides = [text[at - 1] ?? '\n', text[at + marks.length] ?? '\n'];
  const isOwnWord = sides.every((side) => /[ \t]/.test(side));
  const isInWord = sides.every((side) => /[a-z\d]/i.test(side));
  const isPower = marks === '**' && sides.every((side) => /\d/.test(side));
  return isPower || (marks.length === 1 && (isOwnWord || isInWord)) ? marks : '';
}
