/** Decides which results of her steps are no secret of the user's. */
import type { ChatMessage } from '../state/records.ts';
import { textsIn } from './addresses.ts';
import { lettersIn } from './letters.ts';
import { onlyShows } from './only-shows.ts';
import type { OperationResult } from './operation.ts';
import { OstrelOps } from './ops.ts';
import { privateWordsIn } from './private-words.ts';
import type { AgentRun } from './run.ts';

/**
 * What she may tell of a step's result without asking: see `ChatMessage.tellable`. Notes in the run what later results
 * may hold of her own words.
 */
export async function tellableOf(
  run: AgentRun,
  name: string,
  args: Record<string, unknown>,
  { foreign, tellable = 'all', unchangedForMs = 0 }: OperationResult,
): Promise<ChatMessage['tellable']> {
  const { progress } = run;
  const operation = OstrelOps.resolve(name);
  if (operation?.isPublic?.(args)) {
    // A page shows what was typed or searched there.
    const told = textsIn(args).join('\n');
    const isHarmless = await privateWordsIn(run, told).then(
      (words) => words.length === 0,
      () => false,
    );
    if (!isHarmless) progress.told += lettersIn(told);
    return progress.told && tellable === 'all' ? 'rest' : tellable;
  }
  progress.hasWritten ||= operation?.risk !== 'safe' && !onlyShows(args.command);
  // The server's clock and this one may differ.
  const isOlder = unchangedForMs > Date.now() - progress.startedAt;
  return foreign && (isOlder || !progress.hasWritten) ? 'addresses' : undefined;
}
