/**
 * What the view puts into the tree for `page-text.ts` to find there. The functions that run in the page get these as an
 * argument.
 */

/**
 * No text has these characters, so the library passes them on, while it drops white space or makes one blank of it. They
 * stand for a line's end, for a blank that code has, and for any white space between the parts of a sentence.
 */
export const LINE_END = '\ufdd0';
export const BLANK = '\ufdd1';
export const GAP = '\ufdd2';
/** Around words that are struck out, like a price that no longer holds. */
export const STRUCK = '\ufdd3';
export const STRUCK_END = '\ufdd4';
/** On both sides of what a page draws as chosen. */
export const CHOSEN = '\ufdd5';

/**
 * The library has no roles for an editor, for the head of a folded part and for a box that can be pressed, so they get
 * some that mean nothing for others.
 */
export const EDITOR = 'marquee';
export const FOLD = 'directory';
export const TARGET = 'tooltip';
