/** Decides about a step that touches the screen: whether the persona may, and whether she means what is there now. */
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import type { PhoneAction, PhoneOperation } from './grammar.ts';
import { keepOffOwnApp } from './own-app.ts';
import { noteTouch } from './reading.ts';
import { changedSince } from './same-place.ts';
import { lookAtScreen } from './sight.ts';

const TOUCHES: readonly PhoneAction[] = ['手机点击', '手机滑动', '手机输入', '手机按键'];

/** The refusal of a step that mustn't touch the screen as it is now; null when nothing speaks against it. */
export async function refusalOfTouch(run: AgentRun, step: PhoneOperation): Promise<OperationResult | null> {
  if (!TOUCHES.includes(step.action)) return null;
  const sight = await lookAtScreen(run);
  const refusal = (await keepOffOwnApp(run, step, sight)) ?? (await changedSince(run, step, sight));
  if (!refusal) noteTouch(run, sight.front?.pkg ?? '');
  return refusal;
}
