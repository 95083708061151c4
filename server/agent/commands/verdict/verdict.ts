import type { Folders } from '../../free-places.ts';
import { type Arguments, sortArguments } from './arguments.ts';
import { Places } from './places.ts';
import { POWERSHELL } from './powershell.ts';
import type { Program } from './program.ts';
import { RISKS } from './risks.ts';
import { SH } from './sh.ts';
import { type Call, DIGITS, type Shell, Unclear, type Word } from './shell.ts';

/**
 * Why a command is dangerous, for the user; empty if it is harmless. Only what is known to be harmless passes. So a
 * trick that this code doesn't know costs the user a question, and not their files.
 */
export async function dangersOf(command: string, ground: Folders): Promise<string[]> {
  const shell = ground.platform === 'win32' ? POWERSHELL : SH;
  try {
    const places = new Places(ground);
    const calls = await shell.read(command, ground.home, ground.documents);
    const dangers = calls.flatMap((call) => dangerOf(call, shell, places) ?? []);
    return [...new Set(dangers)];
  } catch (error) {
    // Brackets without end may also exhaust the stack.
    return [error instanceof Unclear ? error.message : new Unclear().message];
  }
}

const UNKNOWN_FILE = '无法确定它会用到哪个文件';
const REACHES_DATA = '会用到本程序自己的数据';
const SHOWS_SECRETS = '会用到存着密钥或密码的文件';

function dangerOf(
  { words, reads, writes, input, isConcurrent }: Call,
  shell: Shell,
  places: Places,
): string | undefined {
  const redirected = dangerOfFiles([...reads, ...writes], places);
  if (redirected) return redirected;
  if (!writes.every((word) => places.isFree(word.text))) return '覆盖工作区之外的文件，或写入别的程序会自己去读的东西';

  const [name, ...args] = words;
  if (!name) return undefined;
  if (name.open || (name.globbed && name.text !== '[') || /^$|[\\/]/.test(name.text))
    return '运行一个脚本或程序，无法确定它会做什么';
  if (/^\w+\+?=/.test(name.text)) return '改变环境变量，可能影响接下来运行的程序';
  const program = shell.program(name.text, args[0]);
  if (!program) return riskOf(shell.nameOf(name.text));
  const files = program.isCmdlet && !program.isLoadedLate ? [] : places.programFiles(name.text);
  if (program.isLoadedLate && files.length > 0) return `有一个名叫 ${name.text} 的脚本会抢先运行`;
  if (files.some((file) => places.isReplaceable(file))) return `${name.text} 装在用户目录里，可能被改过`;
  // BusyBox follows the links in a folder that it searches.
  if (
    program.searches &&
    files.some((file) => file.endsWith('/busybox')) &&
    args.some(({ text }) => /^-\w*r/.test(text))
  )
    return UNKNOWN_FILE;
  if (input && program.isCmdlet && program.takes !== 'anything' && !program.takes?.includes(input)) return UNKNOWN_FILE;
  if (isConcurrent && /copy|move/.test(program.writes ?? '')) return '在管道里复制或移动，那时文件可能已经变了';
  const otherwise = program.otherwise ?? `${name.text} 的这种用法可能改动文件或运行别的程序`;
  if (!program.isCmdlet && args.some((word) => word.globbed && places.findsOptions(word.text))) return otherwise;
  return dangerOfArguments(program, args, otherwise, places);
}

function riskOf(name: string): string {
  if (Object.hasOwn(RISKS, name)) return RISKS[name]!;
  // The user reads this name: it mustn't be what somebody wants to tell them.
  return `不认识${/^[\w.+-]{1,40}$/.test(name) ? ` ${name}` : '这个程序'}，无法确定它会做什么`;
}

function dangerOfFiles(words: Word[], places: Places): string | undefined {
  const names = words.map((word) => word.text.replaceAll(DIGITS, '*'));
  if (words.some((word) => word.open) || names.some((name) => places.isOdd(name))) return UNKNOWN_FILE;
  return names.some((name) => places.data.isReachedBy(name)) ? REACHES_DATA : undefined;
}

/** Why a program may not get whatever `find` comes across. */
function dangerOfFound({ lists, writes, enters }: Program, { found }: Word, places: Places): string | undefined {
  if (!found || lists) return undefined;
  if (writes || enters || found.folders.some((folder) => places.isOdd(folder))) return UNKNOWN_FILE;
  if (!found.areFiles && found.folders.some((folder) => places.holdsLinks(folder))) return UNKNOWN_FILE;
  return places.data.isBelow(found.folders) ? REACHES_DATA : undefined;
}

function dangerOfArguments(program: Program, args: Word[], otherwise: string, places: Places): string | undefined {
  const { first, operands: allowed, isCmdlet, takes, elsewhere } = program;
  const sorted = sortArguments(program, args);
  if (!sorted) return otherwise;
  if (first && !(sorted.firsts ?? [sorted.operands.shift()]).every((word) => isKnown(word, first))) return otherwise;
  if (sorted.operands.length > (program.most ?? Infinity)) return otherwise;
  if (program.names && !sorted.operands.every(({ text }) => program.names!.test(text))) return otherwise;
  if (allowed === 'texts') return undefined;
  const [handedOn] = args.flatMap((word) => dangerOfFound(program, word, places) ?? []);
  if (handedOn) return handedOn;
  if (allowed && !sorted.operands.every((word) => isKnown(word, allowed))) return otherwise;

  // Some systems take all that follows the first file for more files.
  const values = isCmdlet ? [] : sorted.values;
  const files = allowed ? [] : filesOf(program, sorted);
  const words = [...sorted.reads, ...sorted.writes, ...values, ...files]
    .filter(({ text }) => !text.split(',').every((path) => elsewhere?.test(path)))
    // What was found has been judged there. As a text, it may also mean a file of this name in the current folder.
    .map((word) => (word.isFound && takes?.includes('files') ? { text: word.text } : word));
  const danger = dangerOfFiles(words, places);
  return danger ?? (allowed ? undefined : dangerOfUse(program, sorted, files, otherwise, places));
}

const isKnown = (word: Word | undefined, pattern: Pick<RegExp, 'test'>) =>
  Boolean(word && !word.open && !word.globbed && !word.found && pattern.test(word.text));

/** The files that a program writes, for `Set-Content a.txt text` as for `Set-Content text -Path a.txt`. */
const filesOf = ({ writes }: Program, { operands, writes: named }: Arguments) =>
  writes === 'first' ? operands.slice(0, named.length > 0 ? 0 : 1) : operands;

/** Why it is dangerous what the program does with its files; empty if it is harmless. */
function dangerOfUse(
  program: Program,
  args: Arguments,
  files: Word[],
  otherwise: string,
  places: Places,
): string | undefined {
  const { writes, searches, follows, enters, finds } = program;
  const [given, paths, patterns] = [args.reads, files, args.patterns].map((words) =>
    words.map((word) => word.text),
  ) as [string[], string[], string[]];
  const read = [...given, ...paths];
  const isShown = searches || finds || /copy|move|rename/.test(writes ?? '');
  if (isShown && [...read, ...patterns].some((name) => places.holdsSecrets(name))) return SHOWS_SECRETS;
  if (searches && places.data.isBelow(read)) return REACHES_DATA;
  if (follows && read.some((path) => places.holdsLinks(path))) return otherwise;
  if (finds) {
    // The second is a pattern for names. With a slash, it would lead to another folder.
    if (paths.slice(1).some((path) => /[\\/]/.test(path))) return otherwise;
    places.data.noteSearch(read);
  }
  if (enters) {
    const [named, ...others] = read;
    const folder = named || (enters === 'home' ? '~' : '.');
    // In some shells, `cd a b` puts b in the place of a.
    if (others.length > 0 || !places.enter(folder)) return otherwise;
  }
  return !writes || mayWrite(writes, args, given, paths, places) ? undefined : otherwise;
}

/** Whether a program may write what it is told to. `given` are files that options name, `paths` all others. */
function mayWrite(
  writes: NonNullable<Program['writes']>,
  { writes: named, values }: Arguments,
  given: string[],
  paths: string[],
  places: Places,
): boolean {
  const targets = named.map((word) => word.text);
  if (writes === 'copy' || writes === 'move' || writes === 'rename') {
    const sources = [...given, ...paths];
    const target = targets[0] ?? sources.pop();
    if (!target || sources.length === 0) return false;
    if (writes !== 'rename') return places.isFreeFor(target, sources, writes);
    const [file, ...others] = sources as [string, ...string[]];
    const renamed = file.replace(/[^\\/]*$/, () => target);
    return others.length === 0 && !/[\\/]/.test(target) && places.isFreeFor(renamed, [file], 'move');
  }
  const written = [...targets, ...paths];
  const isFolder = writes === 'folders' || (writes === 'items' && values.some(({ text }) => /^directory$/i.test(text)));
  return written.length > 0 && written.every((path) => places.isFree(path, isFolder ? 'folder' : 'file'));
}
