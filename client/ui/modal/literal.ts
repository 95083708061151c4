/** Characters that are invisible, that pass for a space, or that change how others are shown. */
const HIDDEN_MARKS = /(?![\n\t ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;

/** More blank lines or blanks than any text needs between paragraphs, or to line things up. */
const BLANK_LINES = /\n(?:[ \t]*\n){3,}/g;
const BLANKS = /[ \t]{80,}/g;

/**
 * The text with its invisible characters written out, and long gaps as numbers, so that a command can hide nothing
 * from the user who approves it.
 */
export function literalText(text: string): string {
  return text
    .replace(HIDDEN_MARKS, (mark) => `\\u{${mark.codePointAt(0)!.toString(16)}}`)
    .replace(BLANK_LINES, (lines) => `\n（${lines.split('\n').length - 2} 个空行）\n`)
    .replace(BLANKS, ({ length }) => `（${length} 个空格）`);
}
