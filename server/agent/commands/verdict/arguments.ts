import type { Program } from './program.ts';
import type { Word } from './shell.ts';

export interface Arguments {
  /** The arguments that are neither options nor their values. */
  operands: Word[];
  /** The values of options that aren't said to name files. */
  values: Word[];
  /** Files that options name. */
  reads: Word[];
  writes: Word[];
}

/** Sorts a program's arguments. Undefined if there is an option that its list doesn't have. */
export function sortArguments({ options, operands, writes, anyCase }: Program, args: Word[]): Arguments | undefined {
  const sorted: Arguments = { operands: [], values: [], reads: [], writes: [] };
  if (options === undefined) return { ...sorted, operands: args };
  const listed = readOptions(options, anyCase);
  const left = [...args];

  /** Notes an option's value. `kind` is what the list has after the option's name. */
  function takeValue(kind: string, attached: string | undefined): boolean {
    const value = attached === undefined ? left.shift() : { text: attached };
    if (!value || (value.open && !anyCase) || value.globbed || /^-\D/.test(value.text)) return false;
    sorted[kind === '<' ? 'reads' : kind === '>' ? 'writes' : 'values'].push(value);
    return kind.length === 1 || kind.slice(1).split('|').includes(value.text.toLowerCase());
  }

  while (left.length > 0) {
    // `printf '%s' "$(date)"`
    if (operands === 'texts' && !anyCase && sorted.operands.length > 0) break;
    const word = left.shift()!;
    // PowerShell knows its own options before it fills in what is open.
    if (word.open && !anyCase) return undefined;
    // `find` has options behind `--`, too, and in PowerShell it may be a text.
    if (word.text === '--') return undefined;
    if (!(anyCase ? /^-[a-z?]/i : /^-./).test(word.text)) {
      sorted.operands.push(word);
      continue;
    }
    // Some systems take an option behind the first file for another file.
    if (writes && !anyCase && sorted.operands.length > 0) return undefined;
    const [, name, attached] = (anyCase ? /^([^:]+)(?::(.*))?$/s : /^([^=]+)(?:=(.*))?$/s).exec(word.text) ?? [];
    const kind = listed.get(/^-\d+$/.test(word.text) ? '-#' : anyCase ? name!.toLowerCase() : name!);
    if (kind === '' && attached === undefined) continue;
    if (kind) {
      // `--color` takes no next word.
      if (attached === undefined && !anyCase && word.text.startsWith('--')) return undefined;
      if (!takeValue(kind, attached)) return undefined;
      continue;
    }
    // The word may be several letters in one, the last of them possibly with its value: `-rnk2`.
    if (anyCase || !/^-\w/.test(word.text)) return undefined;
    for (let at = 1; at < word.text.length; at++) {
      const letter = listed.get(`-${word.text[at]}`);
      if (letter === undefined) return undefined;
      if (!letter) continue;
      if (!takeValue(letter, word.text.slice(at + 1) || undefined)) return undefined;
      break;
    }
  }
  sorted.operands.push(...left);
  return sorted;
}

/** The harmless one among the options that every cmdlet has. The others either ask a question or set variables. */
const COMMON = ' -ErrorAction=silentlycontinue|ignore|stop|continue';

const readOptions = (list: string, anyCase = false) =>
  new Map(
    (anyCase ? list + COMMON : list)
      .split(/\s+/)
      .filter(Boolean)
      .map((option) => {
        const [, name, kind] = /^([^=<>]+)(.*)$/.exec(option)!;
        return [anyCase ? name!.toLowerCase() : name!, kind!];
      }),
  );
