import { sortArguments } from './arguments.ts';
import { type Ground, openPlaces, type Places } from './places.ts';
import type { Program } from './program.ts';
import { POWERSHELL } from './powershell.ts';
import { SH } from './sh.ts';
import { type Call, type Shell, Unclear, type Word } from './shell.ts';

/**
 * Why a command is dangerous, for the user; empty if it is harmless.
 *
 * Only what is known to be harmless passes. So a trick that this code doesn't know costs the user a question,
 * and not their files.
 */
export function dangersOf(command: string, ground: Ground): string[] {
  const shell = ground.platform === 'win32' ? POWERSHELL : SH;
  const places = openPlaces(ground);
  try {
    const calls = shell.read(command);
    const dangers = calls.flatMap((call) => dangerOf(call, shell, places) ?? []);
    if (dangers.length === 0 && runsOthers(calls, shell, places)) dangers.push('这里的设置会让它运行别的程序');
    return [...new Set(dangers)];
  } catch (error) {
    // Brackets without end may also exhaust the stack.
    return [error instanceof Unclear ? error.message : new Unclear().message];
  }
}

const UNKNOWN_FILE = '无法确定它会用到哪个文件';
const REACHES_DATA = '会用到本程序自己的数据';

/** Whether a program of the command goes by settings that make it run others. */
function runsOthers(calls: Call[], shell: Shell, places: Places): boolean {
  const programs = calls.map(({ words }) => shell.program(words[0]?.text ?? ''));
  const tests = programs.map((program) => (typeof program === 'object' ? program.runsOthers : undefined));
  // Settings are read before the command runs, so no other part of it may write any.
  const writes = programs.map(
    (program, at) =>
      calls[at]!.writes.some(({ text }) => text !== '/dev/null') ||
      (typeof program === 'object' && program.writes !== undefined && program.writes !== 'empty'),
  );
  if (tests.some((test, at) => test && writes.some((does, other) => does && other !== at))) return true;
  return [...new Set(tests)].some((test) => test?.(places.folders));
}

function dangerOf({ words, reads, writes, input }: Call, shell: Shell, places: Places): string | undefined {
  const files = dangerOfFiles([...reads, ...writes], places);
  if (files) return files;
  if (!writes.every((word) => places.isFree(word.text))) return '覆盖工作区之外的文件，或改动会自己启动的东西';

  const [name, ...args] = words;
  if (!name) return undefined;
  if (name.open || (name.globbed && name.text !== '[') || /^$|[\\/]/.test(name.text))
    return '运行一个脚本或程序，无法确定它会做什么';
  if (/^\w+\+?=/.test(name.text)) return '改变环境变量，可能影响接下来运行的程序';
  const program = shell.program(name.text);
  // The user reads this: it must be a name, and not what somebody wants to tell them.
  const known = /^[\w.+-]{1,40}$/.test(name.text) ? ` ${name.text}` : '这个程序';
  if (program === undefined) return `不认识${known}，无法确定它会做什么`;
  if (typeof program === 'string') return program;
  if (!program.anyCase && places.isReplaceable(name.text)) return `${name.text} 装在用户目录里，可能被改过`;
  if (program.takes && input && !namesNoOthers(input, program.takes, shell)) return UNKNOWN_FILE;
  const otherwise = program.otherwise ?? `${name.text} 的这种用法可能改动文件或运行别的程序`;
  return dangerOfArguments(program, args, otherwise, places);
}

/** Whether what comes through the pipe is either files that were really found, or only text. */
function namesNoOthers({ words, input }: Call, taken: NonNullable<Program['takes']>, shell: Shell): boolean {
  const program = shell.program(words[0]?.text ?? '');
  if (typeof program !== 'object') return false;
  // Programs that are no cmdlets only print.
  const given = program.anyCase ? program.gives : 'lines';
  return given !== undefined && taken.includes(given) && (!input || namesNoOthers(input, taken, shell));
}

function dangerOfFiles(words: Word[], places: Places): string | undefined {
  if (words.some((word) => word.open || places.isOdd(word.text))) return UNKNOWN_FILE;
  return words.some((word) => places.reachesData(word.text)) ? REACHES_DATA : undefined;
}

function dangerOfArguments(program: Program, args: Word[], otherwise: string, places: Places): string | undefined {
  const { first, operands: allowed, commands } = program;
  if (program.prints && program.options === undefined) return undefined;
  const sorted = sortArguments(program, args);
  if (!sorted) return otherwise;
  const { operands } = sorted;
  if (first && !isKnown(operands.shift(), first)) return otherwise;
  if (program.prints) return undefined;

  const named = dangerOfFiles([...sorted.reads, ...sorted.writes], places);
  if (named) return named;
  if (program.runsOthers) sorted.reads.forEach((folder) => places.enter(folder.text));
  if (commands) {
    const [command, ...others] = operands;
    // `git --version`
    if (!command) return args.length > 0 ? undefined : otherwise;
    const known = !command.open && Object.hasOwn(commands, command.text) && commands[command.text];
    return known ? dangerOfArguments(known, others, otherwise, places) : otherwise;
  }
  if (allowed) return operands.every((word) => isKnown(word, allowed)) ? undefined : otherwise;
  const files = program.writes === 'first' ? operands.slice(0, 1) : operands;
  return dangerOfFiles(files, places) ?? dangerOfUse(program, files, sorted.writes, otherwise, places);
}

const isKnown = (word: Word | undefined, pattern: RegExp) => Boolean(word && !word.open && pattern.test(word.text));

/** What the program does with its files. */
function dangerOfUse(program: Program, files: Word[], named: Word[], otherwise: string, places: Places) {
  const paths = files.map((word) => word.text);
  if (program.searches && places.holdsData(paths)) return REACHES_DATA;
  if (program.moves) (paths.length === 0 && program.moves === 'home' ? ['~'] : paths).forEach(places.enter);
  const written = [...named.map((word) => word.text), ...writtenFiles(program.writes, paths, places)];
  if (program.writes && written.length === 0) return otherwise;
  return written.every(places.isFree) ? undefined : otherwise;
}

function writtenFiles(writes: Program['writes'], operands: string[], places: Places): string[] {
  if (!writes) return [];
  if (writes !== 'copy' && writes !== 'move') return operands;
  const sources = operands.slice(0, -1);
  const copies = sources.map((source) => places.copyOf(source, operands.at(-1)!));
  return writes === 'move' ? [...sources, ...copies] : copies;
}
