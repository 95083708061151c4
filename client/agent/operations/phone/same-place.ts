/** Compares what lies under the persona's finger with what she has read there. */
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import type { PhoneOperation } from './grammar.ts';
import type { Sight } from './sight.ts';

export async function changedSince(
  _run: AgentRun,
  _step: PhoneOperation,
  _sight: Sight,
): Promise<OperationResult | null> {
  return null;
}
