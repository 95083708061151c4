import type { Word } from './call.ts';
import type { Program } from './program.ts';

/** A program's arguments, by what they are for. */
export interface Arguments {
  /** What stands for the program's `first`: the first operand, or the values of options in its place. */
  firsts: Word[];
  /** The other arguments that are neither options nor their values. */
  operands: Word[];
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
  const { options, first, operands, writes, mostOperands, isCmdlet, joins } = program;
  const sorted: Arguments = { firsts: [], operands: [], values: [], patterns: [], reads: [], writes: [] };
  const listed = readOptions(options ?? '', isCmdlet);
  const required = new Set(options?.toLowerCase().match(/\S+(?=!)/g));
  const left = [...args];

  while (options !== undefined && left.length > 0) {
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
    if ((writes || mostOperands) && !isCmdlet && sorted.operands.length > 0) return undefined;
    const option = isCmdlet ? readParameter(word.text, listed) : readOption(word.text, listed, joins);
    if (!option) return undefined;
    const { kind, value } = option;
    required.delete(option.name.toLowerCase());
    const isComplete = kind === '' || (kind === '[=]' && value === undefined);
    if (isComplete) continue;
    const next = value === undefined ? left.shift() : { text: value };
    // At the end, `find` and `xargs` may put several files, and only the first would be the value.
    if (!next || (next.foundIn && left.length === 0) || !sortValue(next, kind, sorted, isCmdlet)) return undefined;
  }
  sorted.operands.push(...left);
  if (first && sorted.firsts.length === 0) sorted.firsts = sorted.operands.splice(0, 1);
  return required.size > 0 ? undefined : sorted;
}

/** Notes an option's value. False if it isn't one that the list allows. */
function sortValue(value: Word, kind: string, sorted: Arguments, isCmdlet = false): boolean {
  const allowed = /^=(.+)/.exec(kind)?.[1]!.split('|');
  const isOption = !allowed && !value.isValue && /^-\D/.test(value.text);
  if ((value.open && !isCmdlet) || value.globbed || isOption) return false;
  switch (kind) {
    case ':':
      return true;
    case '~':
      sorted.firsts.push(value);
      // Some systems take it for a file if it comes late.
      return isCmdlet || sorted.operands.length === 0;
    case '@':
      sorted.operands.push(value);
      return true;
    case '*':
      sorted.patterns.push(value);
      return !value.open && !/[\\/:]/.test(value.text);
    case '<':
      sorted.reads.push(value);
      return true;
    case '>':
      sorted.writes.push(value);
      return true;
  }
  sorted.values.push(value);
  return !allowed || value.text.split(',').every((text) => allowed.includes(text.toLowerCase()));
}

/** The last option in a word, what it takes, and the value if that stands in the same word. */
interface Option {
  name: string;
  kind: string;
  value?: string | undefined;
}

/** Reads `-Name` or `-Name:value`. PowerShell also finds the value behind a blank: `-Name: value`. */
function readParameter(text: string, listed: Map<string, string>): Option | undefined {
  const [, name, colon, value] = /^([^:]+)(:?)(.*)$/s.exec(text)!;
  const kind = listed.get(name!.toLowerCase());
  return kind === undefined || (kind === '' && colon) ? undefined : { name: name!, kind, value: value || undefined };
}

/**
 * Reads a word of options. Only whole names count: `--out` would do for `--output`, but which names it fits differs from
 * one system to the next.
 */
function readOption(text: string, listed: Map<string, string>, joins: Program['joins']): Option | undefined {
  if (/^-\d+$/.test(text) && listed.has('-#')) return { name: text, kind: '' };
  if (joins === 'nothing') {
    const name = text.startsWith('/') ? text.toLowerCase() : text;
    return listed.has(name) ? { name, kind: listed.get(name)! } : undefined;
  }
  if (text.startsWith('--')) {
    const [, name, value] = /^([^=]+)(?:=(.*))?$/s.exec(text)!;
    const kind = listed.get(name!);
    return kind === undefined || (kind === '' && value !== undefined) ? undefined : { name: name!, kind, value };
  }
  for (let at = 1; at < text.length; at++) {
    const name = `-${text[at]}`;
    const kind = listed.get(name);
    if (kind === undefined) return undefined;
    const value = text.slice(at + 1) || undefined;
    if (kind) return joins && value ? undefined : { name, kind, value };
  }
  return { name: text, kind: '' };
}

/** The harmless ones among the options that every cmdlet has. The others either ask a question or set variables. */
const COMMON = ['-ErrorAction', '-EA', '-WarningAction']
  .map((option) => ` ${option}=silentlycontinue|ignore|stop|continue|0`)
  .join('');

const readOptions = (list: string, isCmdlet = false) =>
  new Map(
    (isCmdlet ? list + COMMON : list)
      .split(/\s+/)
      .filter(Boolean)
      .map((option) => {
        const [, name, kind] = /^([^=<>[@*!:~]+)!?(.*)$/.exec(option)!;
        return [isCmdlet ? name!.toLowerCase() : name!, kind!];
      }),
  );
