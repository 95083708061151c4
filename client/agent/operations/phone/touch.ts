/** Decides about a step that touches the screen: whether the persona may, and whether she means what is there now. */
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import type { PhoneAction, PhoneOperation } from './grammar.ts';
import { keepOffOwnApp, leavesApp } from './own-app.ts';
import { noteTouch } from './reading.ts';
import { changedSince } from './same-place.ts';
import { lookAtScreen } from './sight.ts';

const TOUCHES: readonly PhoneAction[] = ['手机点击', '手机滑动', '手机输入', '手机按键'];

/** It might be our own. */
const UNKNOWN_APP: OperationResult = {
  ok: false,
  leadsOn: true,
  foreign: false,
  text: '手机没能说出屏幕上是哪个应用，所以没有执行。',
  advice: '再试一次；还是不行，就如实告诉用户。',
};

/** The refusal of a step that mustn't touch the screen as it is now; null when nothing speaks against it. */
export async function refusalOfTouch(run: AgentRun, step: PhoneOperation): Promise<OperationResult | null> {
  if (!TOUCHES.includes(step.action)) return null;
  const sight = await lookAtScreen(run);
  if (sight.isFrontUnknown && !leavesApp(step)) return UNKNOWN_APP;
  const refusal = (await keepOffOwnApp(run, step, sight)) ?? (await changedSince(run, step, sight));
  if (!refusal) noteTouch(run, sight.front?.pkg ?? '');
  return refusal;
}
