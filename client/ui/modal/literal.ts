/** Characters that are invisible, that pass for a space, or that change how others are shown. */
const HIDDEN_MARKS = /(?![\n\t ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;

/** The text with its invisible characters written out, so that a command can hide nothing from the user who approves it. */
export function literalText(text: string): string {
  return text.replace(HIDDEN_MARKS, (mark) => `\\u{${mark.codePointAt(0)!.toString(16)}}`);
}
