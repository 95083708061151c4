/** How much of a document is read. Hostile ones have no end, and a few of their bytes may stand for any number. */

/** Of so many characters, even Chinese ones, a copy can be kept (`copies.ts`). */
export const MOST_CHARACTERS = 10_000_000;
/** What is read as a whole has to fit into the memory twice. A table of a million rows has some 200 MB. */
export const MOST_BYTES = 256 * 1024 * 1024;
/** Ordinary books take a second. */
export const LONGEST_MS = 60_000;
