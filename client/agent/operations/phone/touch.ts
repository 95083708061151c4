/** Looks at the screen just before a step touches it: whether the persona may, and whether she means what is there now. */
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import { appInFront } from './apps.ts';
import { callDeviceQuietly } from './calls.ts';
import type { PhoneAction, PhoneOperation } from './grammar.ts';
import { keepOffOwnApp } from './own-app.ts';
import { worksInBackground } from './run-mode.ts';
import { changedSince } from './same-place.ts';
import { parseScreen, type ScreenItem } from './screen/nodes.ts';
import type { Sight } from './sight.ts';

export const TOUCHES: readonly PhoneAction[] = ['手机点击', '手机滑动', '手机输入', '手机按键'];

/** Why a step isn't taken on the screen as it is now; null when nothing speaks against it. */
export async function mayNotTouch(run: AgentRun, step: PhoneOperation): Promise<OperationResult | null> {
  if (!TOUCHES.includes(step.action)) return null;
  let items: Promise<readonly ScreenItem[]> | undefined;
  const sight: Sight = {
    front: worksInBackground(run) ? null : await appInFront(run),
    items: () => (items ??= callDeviceQuietly(run, '手机查看界面').then((reply) => parseScreen(reply?.text ?? ''))),
  };
  return (await keepOffOwnApp(step, sight)) ?? changedSince(run, step, sight);
}
