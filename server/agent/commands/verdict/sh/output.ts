import type { Call, Word } from '../call.ts';

/** A word of a command for the POSIX shell. */
export interface ShWord extends Word {
  /** Whether the word is nothing but a number that is only known when the command runs. */
  isOpenNumber?: boolean;
  /** Whether the shell may make several words of it, or none. */
  splits?: true;
  /** Whether the shell looks for files whose names fit the word. */
  isPattern?: true;
}

export const isNumber = ({ text, open, isOpenNumber }: ShWord) => isOpenNumber || (!open && /^-?\d+$/.test(text));

/** What commands print: a number, a text that is no pattern for files, or any text. */
export type Output = 'number' | 'plain' | 'text';

/** Programs that print nothing, or nothing to the place where output is read. */
const SILENT = /^(:|\[|test|true|false|cd|sleep|mkdir|touch|read)$/;
/** Programs that print a part of their arguments, and texts without `*` and the like. */
const PLAIN = /^(date|whoami|uname|hostname|nproc|seq|basename|dirname|expr|id|sw_vers|echo|command|which)$/;

/** What `date` prints if it is asked for the day alone. That still holds when the command runs, right after its verdict. */
export function dayOf(command: string): string | undefined {
  const format = /^date (["']?)\+(["']?)((%[FYmd]|[-_.\p{L}\d])+)\2\1$/u.exec(command)?.[3];
  const time = new Date();
  const [year, month, day] = [time.getFullYear(), time.getMonth() + 1, time.getDate()].map((part) =>
    String(part).padStart(2, '0'),
  );
  return format?.replaceAll('%F', '%Y-%m-%d').replaceAll('%Y', year!).replaceAll('%m', month!).replaceAll('%d', day!);
}

export function outputOf(calls: Call[]): Output {
  const outputs = calls.filter(({ words }) => words[0] && !SILENT.test(words[0].text)).map(outputOfCall);
  if (outputs.includes('text')) return 'text';
  return outputs.includes('plain') || outputs.length === 0 ? 'plain' : 'number';
}

function outputOfCall({ words }: Call): Output {
  const [name, ...args] = words.map((word) => word.text);
  const last = args.at(-1) ?? '';
  if (name === 'wc' && args.every((arg) => /^-[lwcm]+$/.test(arg))) return 'number';
  if (name === 'date' && /^\+%[sYmdHMSju]$/.test(last)) return 'number';
  if (name === 'grep' && args.length === 2 && /^-[iv]*c[iv]*$/.test(args[0]!)) return 'number';
  if (name === 'stat' && /^-c ?%[sY] /.test(args.join(' '))) return 'number';
  if (/^(nproc|seq)$/.test(name!)) return 'number';
  const isPlain = words.every((word) => (!word.open || isNumber(word)) && !/[*?[\\]/.test(word.text));
  return PLAIN.test(name!) && isPlain ? 'plain' : 'text';
}
