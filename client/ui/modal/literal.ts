import { build } from '../build.ts';

/** Marks that nobody sees, that pass for a blank, or that change how others look. */
const HIDDEN_MARKS = /(?![\n\t ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;

/** A text in which nothing can hide. */
export function literalText(text: string): string {
  return text.replace(HIDDEN_MARKS, (mark) => `\\u{${mark.codePointAt(0)!.toString(16)}}`);
}

export const literalBlock = (text: string) => build('pre', 'modal-literal', literalText(text));
