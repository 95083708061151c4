import type { Program } from './program.ts';
import type { Word } from './shell.ts';

export interface Arguments {
  /** All that are neither options nor their values. */
  operands: Word[];
  /** Files that options name. */
  reads: Word[];
  writes: Word[];
}

/** Sorts a program's arguments. Undefined if there is an option that its list doesn't have. */
export function sortArguments({ options, commands, anyCase }: Program, args: Word[]): Arguments | undefined {
  const sorted: Arguments = { operands: [], reads: [], writes: [] };
  const listed = options === undefined ? undefined : readOptions(options, anyCase);
  const left = [...args];

  /** `kind` is what the list has after the option's name. */
  function takeValue(kind: string, attached: string | undefined): boolean {
    const value = attached === undefined ? left.shift() : { text: attached };
    if (!value || value.open || value.globbed || /^-\D/.test(value.text)) return false;
    if (kind === '<') sorted.reads.push(value);
    if (kind === '>') sorted.writes.push(value);
    return kind.length === 1 || kind.slice(1).split('|').includes(value.text.toLowerCase());
  }

  while (left.length > 0) {
    // What follows a sub-command is for that one to judge.
    if (commands && sorted.operands.length > 0) break;
    const word = left.shift()!;
    if (!listed) {
      if (word.text.startsWith('-')) sorted.reads.push(word);
      else sorted.operands.push(word);
      continue;
    }
    if (word.open || word.globbed) return undefined;
    if (word.text === '--') break;
    if (/^-\d+$/.test(word.text)) continue;
    if (!/^-./.test(word.text)) {
      sorted.operands.push(word);
      continue;
    }
    const [, name, attached] = (anyCase ? /^([^:]+)(?::(.*))?$/s : /^([^=]+)(?:=(.*))?$/s).exec(word.text) ?? [];
    const kind = listed.get(anyCase ? name!.toLowerCase() : name!);
    if (kind === '' && attached === undefined) continue;
    if (kind) {
      if (!takeValue(kind, attached)) return undefined;
      continue;
    }
    // Several letters in one, the last of them possibly with its value: `-rnk2`.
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

const readOptions = (list: string, anyCase = false) =>
  new Map(
    list
      .split(/\s+/)
      .filter(Boolean)
      .map((option) => {
        const [, name, kind] = /^([^=<>]+)(.*)$/.exec(option)!;
        return [anyCase ? name!.toLowerCase() : name!, kind!];
      }),
  );
