/** Where a text has formulas: between dollars, or between the brackets `\(…\)` and `\[…\]`. */
import { BACKQUOTED_CODE, TILDED_CODE } from './blocks.ts';
import { WEB_ADDRESS } from './inline.ts';

export interface Formula {
  /** The TeX between the marks. */
  source: string;
  /** Whether it stands on a line of its own. */
  display: boolean;
  /** The formula as it was written, with its marks. */
  written: string;
}

// Text that holds no formula: code and addresses.
const KEPT = `(?<kept>${BACKQUOTED_CODE}|${TILDED_CODE}|\`[^\`\\n]+\`|${WEB_ADDRESS})`;

const CHINESE = String.raw`[\u3001-\u9fff\uff01-\uff5e]`;

/** What stands before a bracket in a regular expression, as in `'s/\(a\)\(b\)/'`, but hardly before a formula. */
const IN_PATTERN = String.raw`[\\/A-Za-z]|(?<!\S)['"]|\\\)`;
/** Words as in `\[OK\]` and `\[Verse 1\]`, or a class as in `\[a-z\]`. */
const LABEL = String.raw`\d+|${CHINESE}+|(?=[^\\]{0,99}(?:[A-Za-z]{2}|a-z|A-Z|0-9))[A-Za-z\d\s.,:!?'-]{2,99}`;
// In formulas, `\\[2pt]` ends a line. Another opening mark tells that the first one has no end.
const BRACKETED = String.raw`(?<!${IN_PATTERN})\\(?:\[(?!(?:${LABEL})\\\])(?<block>(?:[^\\]|\\[^[\]])+)\\\]|\((?!${CHINESE}+\\\))(?<line>(?:[^\\\n]|\n(?![^\S\n]*\n)|\\[^()])+)\\\))`;

const DISPLAY = String.raw`\$\$(?<display>[\s\S]+?)\$\$`;
/**
 * The rest of a price behind its dollar. Before the next dollar come Chinese words, which a formula has only in
 * commands, or that dollar belongs to another price.
 */
const PRICE = String.raw` ?\d(?:[^$\n\\]{0,200}${CHINESE}|[^$\n]{0,200}\$ ?\d)`;
/** Chinese right behind a dollar that ends a word, as in "5$和6$". */
const AFTER_WORD = String.raw`(?<=\w\$)${CHINESE}`;
/** A dollar that begins a word behind a separator or Chinese, as the second one in "$PATH和$HOME" and "$TSLA/$AAPL". */
const BEFORE_WORD = String.raw`\{|(?<![\w)\]}'|!]\$)[\w(\\]`;
const INLINE = String.raw`(?<![\\$])\$(?!${PRICE}|${AFTER_WORD})(?<inline>[^$\s](?:[^$\n]{0,198}[^$\s])?| [^$\n]{1,198} )\$(?!${BEFORE_WORD})`;

const FORMULA = new RegExp(`${KEPT}|${BRACKETED}|${DISPLAY}|${INLINE}`, 'g');

/** Whether a text may have formulas. Most have none, and this is quick to tell. */
export const mayHaveFormulas = (text: string) => /\$|\\[([]/.test(text);

/** Replaces the formulas of a text, and the code and the addresses between them. */
export const replaceFormulas = (
  text: string,
  replace: (formula: Formula) => string,
  replaceKept = (kept: string) => kept,
): string =>
  text.replace(FORMULA, (written: string, ...rest: unknown[]) => {
    const { kept, display, block, inline, line } = rest.at(-1) as Record<string, string | undefined>;
    if (kept) return replaceKept(kept);
    const ownLine = display ?? block;
    return replace({ source: (ownLine ?? inline ?? line)!, display: ownLine !== undefined, written });
  });
