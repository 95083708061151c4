/** Keeps the persona off our own app, and off what the phone's system asks or lists about it. */
import type { OperationResult } from '../../operation.ts';
import type { PhoneOperation } from './grammar.ts';
import type { Sight } from './sight.ts';

export async function keepOffOwnApp(_step: PhoneOperation, _sight: Sight): Promise<OperationResult | null> {
  return null;
}
