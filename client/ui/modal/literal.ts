import { build } from '../build.ts';

/** Marks that change how others look, or that nobody sees. */
const HIDDEN_MARKS = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u00ad\u034f\u061c\u115f\u1160\u17b4\u17b5\u180e\u200b-\u200f\u2028-\u202e\u2060-\u206f\u3164\ufeff\uffa0\ufff0-\ufffb]/g;

/** A text in which nothing can hide. */
export function literalText(text: string): string {
  return text.replace(HIDDEN_MARKS, (mark) => `\\u{${mark.charCodeAt(0).toString(16)}}`);
}

export const literalBlock = (text: string) => build('pre', 'modal-literal', literalText(text));
