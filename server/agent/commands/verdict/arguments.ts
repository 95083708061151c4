import type { Program } from './program.ts';
import type { Word } from './shell.ts';

export interface Arguments {
  /** The arguments that are neither options nor their values. */
  operands: Word[];
  /** The values of options that stand in the place of the first of them. */
  firsts?: Word[];
  /** The values of options that aren't said to name files. */
  values: Word[];
  /** Patterns for the names of files. */
  patterns: Word[];
  /** Files that options name. */
  reads: Word[];
  writes: Word[];
}

/** Sorts a program's arguments. Undefined if there is an option that its list doesn't have. */
export function sortArguments(program: Program, args: Word[]): Arguments | undefined {
  const { options, operands, writes, most, isCmdlet, joins } = program;
  const sorted: Arguments = { operands: [], values: [], patterns: [], reads: [], writes: [] };
  if (options === undefined) return { ...sorted, operands: args };
  const listed = readOptions(options, isCmdlet);
  const required = new Set([...listed.keys()].filter((option) => listed.get(option) === '!'));
  const left = [...args];

  /** Notes an option's value. `kind` is what the list has after the option's name. */
  function takeValue(kind: string, value: Word | undefined): boolean {
    if (!value || (value.open && !isCmdlet) || value.globbed || (!value.isValue && /^-\D/.test(value.text)))
      return false;
    if (kind === ':') return true;
    if (kind === '~') {
      sorted.firsts = [...(sorted.firsts ?? []), value];
      // Some systems take it for a file if it comes late.
      return sorted.operands.length === 0;
    }
    if (kind === '@') {
      sorted.operands.push(value);
      return true;
    }
    if (kind === '*') {
      sorted.patterns.push(value);
      return !value.open && !/[\\/:]/.test(value.text);
    }
    sorted[kind === '<' ? 'reads' : kind === '>' ? 'writes' : 'values'].push(value);
    return !/^=./.test(kind) || kind.slice(1).split('|').includes(value.text.toLowerCase());
  }

  while (left.length > 0) {
    // `printf '%s' "$(date)"`
    if (operands === 'texts' && !isCmdlet && sorted.operands.length > 0) break;
    const word = left.shift()!;
    // PowerShell knows its own options before it fills in what is open.
    if (word.open && !isCmdlet) return undefined;
    if (word.text === '--' && !word.isValue) {
      // Behind an operand, some systems take it for another one. `find` has options behind it, too.
      if (isCmdlet || joins || sorted.operands.length > 0) return undefined;
      break;
    }
    if (isCmdlet ? word.isValue : !/^-./.test(word.text) && !listed.has(word.text.toLowerCase())) {
      sorted.operands.push(word);
      continue;
    }
    // Some systems take an option behind the first file for another file.
    if ((writes || most) && !isCmdlet && sorted.operands.length > 0) return undefined;
    const option = isCmdlet ? readParameter(word.text, listed) : readOption(word.text, listed, joins);
    if (!option) return undefined;
    const { kind, value } = option;
    if (kind === '!') required.delete(word.text.toLowerCase());
    const isComplete = kind === '' || kind === '!' || (kind === '[=]' && value === undefined);
    if (!isComplete && !takeValue(kind, value === undefined ? left.shift() : { text: value })) return undefined;
  }
  sorted.operands.push(...left);
  return required.size > 0 ? undefined : sorted;
}

/** What the last option in a word takes, and the value if that stands in the same word. */
interface Option {
  kind: string;
  value?: string | undefined;
}

/** Reads `-Name` or `-Name:value`. PowerShell also finds the value behind a blank: `-Name: value`. */
function readParameter(text: string, listed: Map<string, string>): Option | undefined {
  const [, name, colon, value] = /^([^:]+)(:?)(.*)$/s.exec(text)!;
  const kind = listed.get(name!.toLowerCase());
  return kind === undefined || (/^!?$/.test(kind) && colon) ? undefined : { kind, value: value || undefined };
}

/**
 * Reads a word of options. Only whole names count: `--out` would do for `--output`, but which names it fits differs from
 * one system to the next.
 */
function readOption(text: string, listed: Map<string, string>, joins: Program['joins']): Option | undefined {
  if (/^-\d+$/.test(text) && listed.has('-#')) return { kind: '' };
  if (joins === 'nothing') {
    const name = text.startsWith('/') ? text.toLowerCase() : text;
    return listed.has(name) ? { kind: listed.get(name)! } : undefined;
  }
  if (text.startsWith('--')) {
    const [, name, value] = /^([^=]+)(?:=(.*))?$/s.exec(text)!;
    const kind = listed.get(name!);
    return kind === undefined || (kind === '' && value !== undefined) ? undefined : { kind, value };
  }
  for (let at = 1; at < text.length; at++) {
    const kind = listed.get(`-${text[at]}`);
    if (kind === undefined) return undefined;
    const value = text.slice(at + 1) || undefined;
    if (kind) return joins && value ? undefined : { kind, value };
  }
  return { kind: '' };
}

/** The harmless ones among the options that every cmdlet has. The others either ask a question or set variables. */
const COMMON = ' -ErrorAction=silentlycontinue|ignore|stop|continue|0 -EA=silentlycontinue|ignore|stop|continue|0';

const readOptions = (list: string, isCmdlet = false) =>
  new Map(
    (isCmdlet ? list + COMMON : list)
      .split(/\s+/)
      .filter(Boolean)
      .map((option) => {
        const [, name, kind] = /^([^=<>[@*!:~]+)(.*)$/.exec(option)!;
        return [isCmdlet ? name!.toLowerCase() : name!, kind!];
      }),
  );
