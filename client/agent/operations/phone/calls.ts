/** Has the phone carry out steps, each within a time limit. */
import { withTimeout } from '../../../base/with-timeout.ts';
import { deviceBridge } from '../../../platform/edition.ts';
import type { DeviceExecResult } from '../../../platform/phone/device.ts';
import { state } from '../../../state/app-state.ts';
import type { AgentRun } from '../../run.ts';
import { currentBackendId } from './backends.ts';
import { kindOf, type PhoneAction, type PhoneOperation } from './grammar.ts';
import { phoneWorkOf } from './run-mode.ts';

/** How long a step may take beyond the time that it is told to wait. */
const STEP_MS = 30_000;
const MAX_WAIT_MS = 86_400_000;

export const NO_ANSWER = '手机一直没有回应，这一步可能只做了一部分。';
const NO_DEVICE =
  '设备能力还没接入：这个版本里没有手机操作的原生插件，这一步没有真正执行。（网页版就是这样，请用带原生设备层的 APK）';

/** Carries out a step in the run's own way. */
export async function execPhoneOperation(run: AgentRun, step: PhoneOperation): Promise<DeviceExecResult> {
  const work = phoneWorkOf(run);
  const reply = await exec(run, step, work.isChosen);
  work.usedBackend = reply.backend || work.usedBackend;
  return reply;
}

/** Reads something from the phone that the persona hasn't asked for. Null when that fails. */
export const callDeviceQuietly = (run: AgentRun, action: PhoneAction): Promise<DeviceExecResult | null> =>
  lookBeforeStep(run, action).catch(() => null);

/** The same before a step. Throws when the phone doesn't answer, since it would let the step wait as long again. */
export async function lookBeforeStep(run: AgentRun, action: PhoneAction): Promise<DeviceExecResult | null> {
  // The other way shows another screen than the one that the run works on.
  const strictBackend = kindOf(action) === 'screen' && phoneWorkOf(run).isChosen;
  try {
    return await exec(run, { action, args: '' }, strictBackend);
  } catch (error) {
    if (!run.signal.aborted) console.warn('[Agent] 辅助设备调用失败:', error);
    if ((error as Error).message === NO_ANSWER) throw error;
    return null;
  }
}

async function exec(run: AgentRun, step: PhoneOperation, strictBackend: boolean): Promise<DeviceExecResult> {
  run.signal.throwIfAborted();
  const device = deviceBridge();
  if (!device?.exec) throw new Error(NO_DEVICE);
  const backend = phoneWorkOf(run).backend || currentBackendId();
  const done = device.exec({ action: step.action, args: phoneArgsForNative(step), backend, strictBackend });
  return withTimeout(done, STEP_MS + waitingTime(step), NO_ANSWER);
}

const waitingTime = ({ action, args }: PhoneOperation) =>
  kindOf(action) === 'wait' ? Math.min(Number.parseInt(args, 10) || 0, MAX_WAIT_MS) : 0;

/**
 * The arguments as the phone takes them. "saf:" stands for the folder that the user has opened to her. The phone's results
 * name files so, too, and she may copy that.
 */
function phoneArgsForNative({ action, args }: PhoneOperation): string {
  if (!state.settings.agentFolderUri.trim() || kindOf(action) !== 'file') return args;
  const [path = '', ...content] = action === '手机写文件' ? args.split('|') : [args];
  const isWhole = path.trim() !== '' && (action !== '手机写文件' || content.length > 0);
  return isWhole ? [path.trim().replace(/^(?:saf:)?/, 'saf:'), ...content].join('|') : args;
}
