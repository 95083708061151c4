/** Spares the user the question that they have just answered with no. */
import { textsIn } from './addresses.ts';
import { onlyShows } from './only-shows.ts';
import { OstrelOps } from './ops.ts';
import type { RefusedStep } from './progress.ts';

/** The operations whose `path` tells which file they are about. */
const FILE_STEPS = ['file_read', 'file_write', 'file_delete'];

/**
 * Whether the user has refused this very step, or one of her file operations with a file of the same name: the same file
 * may have several paths. She may still look at what she mustn't change. Whatever else she tries asks for itself where it
 * has to.
 */
export function wasRefused(refusals: readonly RefusedStep[], step: RefusedStep): boolean {
  const operation = OstrelOps.resolve(step.name);
  return refusals.some((refused) => {
    const isSame = OstrelOps.resolve(refused.name) === operation && wordsOf(refused.args) === wordsOf(step.args);
    if (isSame || !isFileStep(refused) || (isLook(step) && !isLook(refused))) return isSame;
    const file = wordsOf(String(refused.args.path).replace(/^.*[\\/](?=.)/s, ''));
    return ` ${wordsOf(isFileStep(step) ? step.args.path : step.args)} `.includes(` ${file} `);
  });
}

const isFileStep = ({ name }: RefusedStep): boolean => FILE_STEPS.includes(OstrelOps.resolve(name)?.name ?? '');

const isLook = ({ name, args }: RefusedStep): boolean =>
  OstrelOps.resolve(name)?.risk === 'safe' || onlyShows(args.command);

/** The words and names in a step, in lower case: some systems don't tell A.txt from a.txt. */
const wordsOf = (value: unknown): string =>
  textsIn(value)
    .join(' ')
    .toLowerCase()
    .split(/[\s\\/"'`;|&<>()=,]+/)
    .filter(Boolean)
    .join(' ');
