/** The files that a command for `sh` seems to name: enough to give advice, not to judge the command. */
import { resolve } from 'node:path';
import { inHome } from '../files/paths.ts';
import type { Grounds } from '../files/reach.ts';
import { asSpelled } from '../files/real-paths.ts';

const WORD = /(?:'[^']*'|"[^"]*"|\\.|[^\s'"|;&<>()\\])+/g;
const QUOTED = /'([^']*)'|"([^"]*)"|\\(.)/g;

/** A blank that keyboards don't have. */
const ODD_BLANK = /(?! )\p{Zs}/gu;
const MOST_NAMES = 5;

/** The words of a command without their quotes. */
export const wordsOf = (command: string): string[] =>
  (command.match(WORD) ?? []).map((word) => word.replace(QUOTED, '$1$2$3'));

/** Where each word of a command leads, if it is a path. */
export const pathsIn = (command: string, { workspace, home }: Grounds): string[] =>
  wordsOf(command).map((word) => resolve(workspace, inHome(word, home)));

/**
 * The paths that a command has written with plain blanks, and so hasn't found: Macs put a narrow one into the names of
 * screenshots. They come with a pattern in its place, ready for the next command.
 */
export async function namesWithOddBlanks(command: string, grounds: Grounds): Promise<string[]> {
  const paths = pathsIn(command, grounds).filter((path) => path.includes(' '));
  const spelled = await Promise.all(paths.slice(0, MOST_NAMES).map(asSpelled));
  return spelled
    .filter((path, at) => path !== paths[at] && path.search(ODD_BLANK) >= 0)
    .map((path) => `'${path.replaceAll("'", `'\\''`).replaceAll(ODD_BLANK, `'*'`)}'`);
}
