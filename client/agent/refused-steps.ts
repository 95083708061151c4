/** Spares the user the question that they have just answered with no, and keeps the files that they wouldn't have changed. */
import { inOneLine } from '../base/text.ts';
import { textsIn } from './addresses.ts';
import { wordsOf } from './command-words.ts';
import { onlyShows } from './only-shows.ts';
import { OstrelOps } from './ops.ts';
import type { RefusedStep } from './progress.ts';

/** The operations whose `path` tells which file they are about. */
const FILE_STEPS = ['file_read', 'file_write', 'file_delete'];

/** Calls of these programs with their files, and where other output goes. */
const callsOf = (programs: string) =>
  new RegExp(
    `(?:^|[\\s;&|(])(${programs})\\s+([^;&|<>\\n]+?)(?=\\s*(?:\\d?[;&|<>\\n]|$))|>\\s*(?!&|/dev/)("[^"]*"|'[^']*'|[^\\s;&|<>]+)`,
    'gi',
  );
const LOSES = 'rm|rmdir|unlink|shred|truncate|tee|del|erase|rd|remove-\\w+|clear-\\w+|set-content';
/** What takes files away, or writes over them. */
const LOSSES = callsOf(LOSES);
/** What may do so, unless the server finds that it has to ask. */
const CHANGES = callsOf(`${LOSES}|mv|cp|ren|move|copy|(?:move|rename|copy)-item`);

/**
 * Whether the user has refused this very step, or another one that would have changed the same file. That may have several
 * paths, so its name counts. She may still look at it, or copy it. Whatever else she tries asks for itself where it has to.
 */
export function wasRefused(refusals: readonly RefusedStep[], step: RefusedStep): boolean {
  const operation = OstrelOps.resolve(step.name);
  return refusals.some((refused) => {
    const isSame = OstrelOps.resolve(refused.name) === operation && textOf(refused) === textOf(step);
    if (isSame || (isLook(step) && !isLook(refused))) return isSame;
    // What she wasn't to read, no word of a command may name.
    const tellsFiles = isFileStep(step) || (typeof step.args.command === 'string' && !isLook(refused));
    const paths = tellsFiles ? pathsOf(step, CHANGES) : textsIn(step.args);
    const files = pathsOf(refused, LOSSES).map(nameOf).filter(Boolean);
    return files.some((file) => paths.some((path) => names(path, file) || names(file, nameOf(path))));
  });
}

/** Whether the user has refused a command that names this file. They then decide about it in every other way, too. */
export const isInRefusedCommand = (refusals: readonly RefusedStep[], path = ''): boolean =>
  refusals.some(({ args }) => typeof args.command === 'string' && names(args.command, nameOf(path)));

const isFileStep = ({ name }: RefusedStep): boolean => FILE_STEPS.includes(OstrelOps.resolve(name)?.name ?? '');

const isLook = ({ name, args }: RefusedStep): boolean =>
  OstrelOps.resolve(name)?.risk === 'safe' || onlyShows(args.command);

const textOf = ({ args }: RefusedStep): string => inOneLine(textsIn(args).join(' '));

/** The files that a step changes, or that she reads with it. */
function pathsOf(step: RefusedStep, calls: RegExp): string[] {
  if (isFileStep(step)) return [String(step.args.path)];
  return [...String(step.args.command ?? '').matchAll(calls)].flatMap(([, call, operands, target]) => {
    const words = (operands ?? target)!;
    const paths = (wordsOf(words) ?? words.split(/\s+/)).filter((word) => !word.startsWith('-'));
    // In a folder, the copy has the name of the file.
    return /^cp$|^copy/i.test(call ?? '') && nameOf(paths.at(-1) ?? '').includes('.') ? paths.slice(-1) : paths;
  });
}

/** In `rm -r 店/*`, the folder tells more than the star. */
const nameOf = (path: string): string => path.split(/[\\/]/).findLast((name) => /[\p{L}\p{N}]/u.test(name)) ?? '';

/** Whether a text names a file, which may be a pattern. Some systems don't tell A.txt from a.txt. */
function names(text: string, file: string): boolean {
  if (!file) return false;
  const name = file
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^\\s\\\\/]*')
    .replaceAll('?', '.');
  return new RegExp(`(?:^|[\\s\\\\/"'=<>(,])${name}(?:$|[\\s\\\\/"');&|<>,])`, 'i').test(text);
}
