/** What joins the parts of a pictograph, as in `❤️`, `1️⃣` and `👨‍👩‍👧`. */
const JOINTS =
  /(?<=\p{Extended_Pictographic})\ufe0f|\ufe0f\u20e3|(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}\ufe0f])\u200d\p{Extended_Pictographic}/u;

/** Characters that are invisible, that pass for a space, or that change how others are shown. */
const HIDDEN_MARKS = new RegExp(
  String.raw`(?![\n\t ]|${JOINTS.source})[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]`,
  'gu',
);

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

/**
 * The same for the text of a file, where the wide blanks of Chinese paragraphs and the line ends of Windows are as good as
 * plain ones.
 */
export const literalContent = (text: string): string =>
  literalText(text.replaceAll('\r\n', '\n').replaceAll('\u3000', '  '));
