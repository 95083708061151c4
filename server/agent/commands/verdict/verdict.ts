import { READS_SECRETS } from '../../../../common/protocol/agent.ts';
import type { Folders } from '../../free-places.ts';
import { seeksSecrets } from '../../secret-files.ts';
import { type Arguments, sortArguments } from './arguments.ts';
import { type Call, type Shell, SOME_NUMBER, Unclear, type Word } from './call.ts';
import { Places } from './places.ts';
import { POWERSHELL } from './powershell.ts';
import type { Program } from './program.ts';
import { RISKS } from './risks.ts';
import { SH } from './sh.ts';

/**
 * Why a command is dangerous, for the user; empty if it is harmless. Only what is known to be harmless passes. So a
 * trick that this code doesn't know costs the user a question, and not their files. For Windows, `tree` is what PowerShell
 * has made of the command.
 */
export function dangersOf(command: string, ground: Folders, tree?: string): string[] {
  const shell = ground.platform === 'win32' ? POWERSHELL : SH;
  try {
    const places = new Places(ground);
    const calls = shell.read(command, ground.home, ground.documents, tree);
    const dangers = calls.flatMap((call) => dangerOf(call, shell, places) ?? []);
    return [...new Set(dangers)];
  } catch (error) {
    // Brackets without end may also exhaust the stack.
    return [error instanceof Unclear ? error.message : new Unclear().message];
  }
}

const UNKNOWN_FILE = '无法确定它会用到哪个文件';
const REACHES_DATA = '会用到本程序自己的数据';
const TAKES_SECRETS = '复制或移动存着密钥或密码的文件';

/** Why one of the programs that a command runs is dangerous. */
function dangerOf(
  { words, reads, writes, looksUp = [], input, isConcurrent }: Call,
  shell: Shell,
  places: Places,
): string | undefined {
  const redirected = dangerOfFiles([...reads, ...writes, ...looksUp], places);
  if (redirected) return redirected;
  if (!writes.every((word) => places.isFree(word.text))) return '覆盖工作区之外的文件，或写入别的程序会自己去读的东西';
  if (reads.some(({ text }) => places.holdsSecrets(text))) return READS_SECRETS;

  const [name, ...args] = words;
  if (!name) return undefined;
  if (name.open || (name.globbed && name.text !== '[') || /^$|[\\/]/.test(name.text))
    return '运行一个脚本或程序，无法确定它会做什么';
  if (/^\w+\+?=/.test(name.text)) return '改变环境变量，可能影响接下来运行的程序';
  const program = shell.program(name.text, args[0]);
  if (!program) return riskOf(shell.nameOf(name.text));
  const replaced = dangerOfOrigin(name.text, program, args, places);
  if (replaced) return replaced;

  const { isCmdlet, pipeInput } = program;
  if (input && isCmdlet && pipeInput !== 'anything' && !pipeInput?.includes(input)) return UNKNOWN_FILE;
  if (isConcurrent && /copy|move/.test(program.writes ?? '')) return '在管道里复制或移动，那时文件可能已经变了';
  const otherwise = program.otherwise ?? '有的程序这样用，可能改动文件或运行别的程序';
  if (!isCmdlet && args.some((word) => word.globbed && places.findsOptions(word.text))) return otherwise;
  return dangerOfArguments(program, args, otherwise, places);
}

function riskOf(name: string): string {
  if (Object.hasOwn(RISKS, name)) return RISKS[name]!;
  // The user reads this name: it mustn't be what somebody wants to tell them.
  return `不认识${/^[\w.+-]{1,40}$/.test(name) ? ` ${name}` : '这个程序'}，无法确定它会做什么`;
}

/** Why the file that runs under a program's name may do something else than the program that we know. */
function dangerOfOrigin(name: string, program: Program, args: Word[], places: Places): string | undefined {
  const { isCmdlet, isAutoloaded, opensFound } = program;
  const files = isCmdlet && !isAutoloaded ? [] : places.programFiles(name);
  if (isAutoloaded && files.length > 0) return `有一个名叫 ${name} 的脚本会抢先运行`;
  if (files.some((file) => places.isReplaceable(file))) return `${name} 装在用户目录里，可能被改过`;
  // BusyBox follows the links in a folder that it searches.
  const followsLinks = opensFound && files.some((file) => file.endsWith('/busybox'));
  return followsLinks && args.some(({ text }) => /^-\w*r/.test(text)) ? UNKNOWN_FILE : undefined;
}

function dangerOfFiles(words: Word[], places: Places): string | undefined {
  const names = words.map((word) => word.text.replaceAll(SOME_NUMBER, '*'));
  if (words.some((word) => word.open) || names.some((name) => places.isOdd(name))) return UNKNOWN_FILE;
  return names.some((name) => places.data.isReachedBy(name)) ? REACHES_DATA : undefined;
}

/** Why a program may not open all files in these folders. */
function dangerOfSearch(folders: string[], places: Places): string | undefined {
  const found = places.findsBelow(folders);
  return found && { data: REACHES_DATA, secrets: READS_SECRETS }[found];
}

/** Why a program may not get whatever `find` comes across. */
function dangerOfFound(
  { onlyLists, writes, enters, mostOperands, fileNames }: Program,
  { foundIn }: Word,
  places: Places,
): string | undefined {
  if (!foundIn || onlyLists) return undefined;
  if (mostOperands || (fileNames && !foundIn.folders.every((folder) => fileNames.test(folder)))) return UNKNOWN_FILE;
  if (writes || enters || foundIn.folders.some((folder) => places.isOdd(folder))) return UNKNOWN_FILE;
  if (foundIn.folders.some((folder) => places.holdsSecrets(folder)) || foundIn.conditions.some(seeksSecrets))
    return READS_SECRETS;
  if (!foundIn.areFiles && foundIn.folders.some((folder) => places.holdsLinks(folder))) return UNKNOWN_FILE;
  return dangerOfSearch(foundIn.folders, places);
}

/** Why a program may not be called with these arguments. `otherwise` is the answer to all that isn't known. */
function dangerOfArguments(program: Program, args: Word[], otherwise: string, places: Places): string | undefined {
  const { operands: allowed, isCmdlet, pipeInput, otherPaths } = program;
  const sorted = sortArguments(program, args);
  if (!sorted || !areOperandsKnown(program, sorted)) return otherwise;
  if (allowed === 'texts') return undefined;
  const [handedOn] = args.flatMap((word) => dangerOfFound(program, word, places) ?? []);
  if (handedOn) return handedOn;
  if (allowed && !sorted.operands.every((word) => isKnown(word, allowed))) return otherwise;

  // Some systems take options behind the first file for more files, and so their values, too.
  const values = isCmdlet ? [] : [...sorted.values, ...sorted.patterns];
  const files = allowed ? [] : filesOf(program, sorted);
  const words = [...sorted.reads, ...sorted.writes, ...values, ...files]
    .filter(({ text }) => !text.split(',').every((path) => otherPaths?.test(path)))
    // What was found has been judged there. As a text, it may also mean a file of this name in the current folder.
    .map((word) => (word.isJudged && pipeInput?.includes('files') ? { text: word.text } : word));
  const danger = dangerOfFiles(words, places);
  if (danger || allowed) return danger;
  const opensFolders = program.opensFound === '-r' ? args.some(({ text }) => /^-\w*r/.test(text)) : program.opensFound;
  return dangerOfUse({ ...program, opensFound: opensFolders || undefined }, sorted, files, otherwise, places);
}

function areOperandsKnown({ first, mostOperands, fileNames, last }: Program, { firsts, operands }: Arguments): boolean {
  if (last && operands.at(-1)?.text !== last) return false;
  if (first && first !== 'texts' && !(firsts.length > 0 && firsts.every((word) => isKnown(word, first)))) return false;
  if (mostOperands !== undefined && (operands.length > mostOperands || operands.some((word) => word.globbed)))
    return false;
  return !fileNames || operands.every(({ text }) => fileNames.test(text));
}

const isKnown = ({ text, open, globbed, foundIn }: Word, pattern: Pick<RegExp, 'test'>) =>
  !open && !globbed && !foundIn && pattern.test(text);

/** The files that a program gets, without the text in `Set-Content a.txt text` and `Set-Content text -Path a.txt`. */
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
  const { writes, opensFound, followsLinks, enters, finds, onlyLists, isCmdlet } = program;
  const paths = textsOf(files);
  const read = [...textsOf(args.reads), ...paths];
  const isHandedOn = opensFound || finds || /copy|move|rename/.test(writes ?? '');
  // Other programs open their files unless they say otherwise.
  const isShown = isHandedOn || !(isCmdlet || onlyLists || enters || writes);
  // Cmdlets that open files get them through the pipe if none is named.
  const isHere = read.length === 0 && (finds || (opensFound && !isCmdlet));
  const shown = isHere ? ['.'] : read;
  const patterns = textsOf([...args.patterns, ...(finds ? files : [])]);
  if (isShown && (shown.some((name) => places.holdsSecrets(name)) || patterns.some(seeksSecrets)))
    return writes ? TAKES_SECRETS : READS_SECRETS;
  const found = opensFound && dangerOfSearch(shown, places);
  if (found) return found;
  if (followsLinks && read.some((path) => places.holdsLinks(path))) return otherwise;
  if (finds) {
    // The second is a pattern for names. With a slash, it would lead to another folder.
    if (paths.slice(1).some((path) => /[\\/]/.test(path))) return otherwise;
    // `gci notes -Recurse` looks for this name in all folders here.
    places.noteSearch([...read, '.']);
  }
  if (enters) {
    const [named, ...others] = read;
    const folder = named || (enters === 'home' ? '~' : '.');
    // In some shells, `cd a b` puts b in the place of a.
    if (others.length > 0 || !places.enter(folder)) return otherwise;
  }
  return !writes || mayWrite(writes, args, paths, places) ? undefined : otherwise;
}

/** Whether a program may write what it is told to. `paths` are the files that stand behind no option. */
function mayWrite(writes: NonNullable<Program['writes']>, args: Arguments, paths: string[], places: Places): boolean {
  const targets = textsOf(args.writes);
  if (writes === 'copy' || writes === 'move' || writes === 'rename') {
    const sources = [...textsOf(args.reads), ...paths];
    const target = targets[0] ?? sources.pop();
    if (!target || sources.length === 0) return false;
    return writes === 'rename' ? mayRename(sources, target, places) : places.isFreeFor(target, sources, writes);
  }
  const written = [...targets, ...paths];
  const isFolder =
    writes === 'folders' || (writes === 'items' && args.values.some(({ text }) => /^directory$/i.test(text)));
  return written.length > 0 && written.every((path) => places.isFree(path, isFolder ? 'folder' : 'file'));
}

function mayRename([file, ...others]: string[], name: string, places: Places): boolean {
  const renamed = file!.replace(/[^\\/]*$/, () => name);
  return others.length === 0 && !/[\\/]/.test(name) && places.isFreeFor(renamed, [file!], 'move');
}

const textsOf = (words: Word[]) => words.map(({ text }) => text);
