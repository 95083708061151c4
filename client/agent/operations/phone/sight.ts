/** What a screen shows just before a step touches it. */
import { withoutOwnKeys } from '../../../platform/log-forwarding/text.ts';
import type { DeviceExecResult } from '../../../platform/phone/device.ts';
import type { AgentRun } from '../../run.ts';
import { type App, appInFront } from './apps.ts';
import { callDeviceQuietly, lookBeforeStep } from './calls.ts';
import { worksInBackground } from './run-mode.ts';

export interface Sight {
  /** The app in front; null when the phone doesn't say. Of the second display it never does. */
  front: App | null;
  /** Whether the phone has failed when it was asked for that. */
  isFrontUnknown: boolean;
  /** All that stands there, in the phone's words. They are read at the first call alone: that takes a phone some time. */
  dump(): Promise<string>;
  shot(): Promise<DeviceExecResult | null>;
}

export async function lookAtScreen(run: AgentRun): Promise<Sight> {
  const info = worksInBackground(run) ? {} : await lookBeforeStep(run, '手机设备信息');
  let dump: Promise<string> | undefined;
  return {
    front: appInFront(info),
    isFrontUnknown: info === null,
    dump: () => (dump ??= lookBeforeStep(run, '手机查看界面').then((reply) => withoutOwnKeys(reply?.text ?? ''))),
    shot: () => callDeviceQuietly(run, '手机截图'),
  };
}
