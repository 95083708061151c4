/**
 * Marks in the log what was said in a conversation, so that it can be left out where the log is passed on. What others
 * quote has no such marks; `server/talks/hide.ts` finds it.
 */

/** Quotes what was said. */
export const quoteTalk = (text: string): string => `『${text.replace(/[『』]/g, '"')}』`;

/** Finds those quotations, also one that was cut off with its line. */
export const QUOTED_TALK = /『([^』]*)(?:』|$)/g;
