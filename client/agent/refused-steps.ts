/** Spares the user the question that they have just answered with no, and keeps the files that they wouldn't have changed. */
import { textsIn } from './addresses.ts';
import { onlyShows } from './only-shows.ts';
import { OstrelOps } from './ops.ts';
import type { RefusedStep } from './progress.ts';

/** The operations whose `path` tells which file they are about. */
const FILE_STEPS = ['file_read', 'file_write', 'file_delete'];

/** The programs that take files away or replace them, with what they do that to, and where other output goes. */
const CHANGES = new RegExp(
  '(?:^|[\\s;&|(])(?:rm|rmdir|unlink|shred|truncate|tee|mv|cp|del|erase|rd|ren|move|copy|' +
    '(?:remove|move|rename|copy|clear|set)-\\w+)\\s+([^;&|<>\\n]+?)(?=\\s*(?:\\d?[;&|<>\\n]|$))|>\\s*(?!&|/dev/)([^\\s;&|<>]+)',
  'gi',
);
const WORDS = /"([^"]*)"|'([^']*)'|([^\s"']+)/g;

/**
 * Whether the user has refused this very step, or one that would have changed a file which this one names. The same file
 * may have several paths, so its name counts. She may still look at it. Whatever else she tries asks for itself where it
 * has to.
 */
export function wasRefused(refusals: readonly RefusedStep[], step: RefusedStep): boolean {
  const operation = OstrelOps.resolve(step.name);
  const texts = isFileStep(step) ? [step.args.path] : textsIn(step.args);
  return refusals.some((refused) => {
    const isSame = OstrelOps.resolve(refused.name) === operation && inOneLine(refused) === inOneLine(step);
    if (isSame || (isLook(step) && !isLook(refused))) return isSame;
    return filesOf(refused).some((file) => texts.some((text) => names(String(text), file)));
  });
}

const isFileStep = ({ name }: RefusedStep): boolean => FILE_STEPS.includes(OstrelOps.resolve(name)?.name ?? '');

const isLook = ({ name, args }: RefusedStep): boolean =>
  OstrelOps.resolve(name)?.risk === 'safe' || onlyShows(args.command);

const inOneLine = ({ args }: RefusedStep): string => textsIn(args).join(' ').replace(/\s+/g, ' ').trim();

/** The names of the files that a step would have changed. */
function filesOf(step: RefusedStep): string[] {
  const paths = isFileStep(step)
    ? [String(step.args.path)]
    : [...String(step.args.command ?? '').matchAll(CHANGES)].flatMap(([, operands, target]) =>
        [...(operands ?? target)!.matchAll(WORDS)].map(([, ...word]) => word.find(Boolean) ?? ''),
      );
  // In `rm -r 店/*`, the folder tells more than the star.
  return paths
    .filter((path) => !path.startsWith('-'))
    .flatMap((path) => path.split(/[\\/]/).findLast((name) => /[\p{L}\p{N}]/u.test(name)) ?? []);
}

/** Whether a text names a file, which may be a pattern. Some systems don't tell A.txt from a.txt. */
function names(text: string, file: string): boolean {
  const name = file
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^\\s\\\\/]*')
    .replaceAll('?', '.');
  return new RegExp(`(?:^|[\\s\\\\/"'=<>(,])${name}(?:$|[\\s\\\\/"');&|<>,])`, 'i').test(text);
}
