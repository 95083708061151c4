import { parse } from 'node:path';

/** The name of a file that isn't the first of its name, as browsers write it: `a (1).txt`. */
export function numbered(whole: string, count: number): string {
  const { name, ext } = parse(whole);
  return count === 0 ? whole : `${name} (${count})${ext}`;
}
