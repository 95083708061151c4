/**
 * Where her text of a page begins: at the top, or where she goes on. Pages change between two looks, so a place is found
 * anew by the lines around it.
 */
import type { Line } from './page-text.ts';

export interface Place {
  line: number;
  /** How many characters of that line lie before the place. */
  at: number;
}

/** Finds a place in the lines that a page has now. */
export type Start = (lines: readonly Line[]) => Place;

const TOP: Place = { line: 0, at: 0 };
export const fromTop: Start = () => TOP;

/** The most lines that may have gone behind a place for it to be found again. */
const MAX_GONE = 20;

/** The line without its number, which changes with each new thing above. */
const withoutNumber = ({ text }: Line) => text.replace(/\[\d+\] /, '');

/** The place where the page went on with these lines; the top if they are gone. */
export const samePlace =
  (before: readonly Line[], { line, at }: Place): Start =>
  (lines) => {
    if (line === 0 && at === 0) return TOP;
    const words = lines.map(withoutNumber);
    for (let old = line; old < Math.min(line + MAX_GONE, before.length); old++) {
      const wanted = withoutNumber(before[old]!);
      const [above, below] = [words.lastIndexOf(wanted, old), words.indexOf(wanted, old)];
      const found = below < 0 || (above >= 0 && old - above < below - old) ? above : below;
      if (found >= 0) return { line: found, at: old === line ? at : 0 };
    }
    return TOP;
  };

/** The first line that the page didn't have before, or its end. */
export const firstNew =
  (before: readonly Line[]): Start =>
  (lines) => {
    const known = new Map<string, number>();
    for (const words of before.map(withoutNumber)) known.set(words, (known.get(words) ?? 0) + 1);
    const line = lines.map(withoutNumber).findIndex((words) => {
      const left = known.get(words) ?? 0;
      known.set(words, left - 1);
      return left <= 0;
    });
    return { line: line < 0 ? lines.length : line, at: 0 };
  };
