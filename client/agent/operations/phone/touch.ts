/** Looks at the screen just before a step touches it: whether the persona may, and whether she means what is there now. */
import { withoutOwnKeys } from '../../../platform/log-forwarding/text.ts';
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import { appInFront } from './apps.ts';
import { callDeviceQuietly, lookBeforeStep } from './calls.ts';
import type { PhoneAction, PhoneOperation } from './grammar.ts';
import { keepOffOwnApp, leavesApp } from './own-app.ts';
import { noteTouch } from './reading.ts';
import { worksInBackground } from './run-mode.ts';
import { changedSince } from './same-place.ts';
import { parseScreen } from './screen/nodes.ts';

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
  const info = worksInBackground(run) ? { text: '' } : await lookBeforeStep(run, '手机设备信息');
  if (!info && !leavesApp(step)) return UNKNOWN_APP;
  let dump: Promise<string> | undefined;
  const sight = {
    front: appInFront(info),
    dump: () => (dump ??= lookBeforeStep(run, '手机查看界面').then((reply) => withoutOwnKeys(reply?.text ?? ''))),
    items: async () => parseScreen(await sight.dump()),
    shot: () => callDeviceQuietly(run, '手机截图'),
  };
  const refusal = (await keepOffOwnApp(run, step, sight)) ?? (await changedSince(run, step, sight));
  if (!refusal) noteTouch(run, sight.front?.pkg ?? '');
  return refusal;
}
