/** Has the user allow the bar that floats over other apps, before the persona works on their screen. */
import { pause } from '../../../base/pause.ts';
import { deviceBridge } from '../../../platform/edition.ts';
import { answered, answeredByUser } from '../../../platform/phone/answered.ts';
import { showCustomAlert, showCustomModal } from '../../../ui/dialogs.ts';
import type { AgentRun } from '../../run.ts';
import { phoneWorkOf } from './run-mode.ts';

const QUESTION = `AI 正在操作手机。

开了悬浮窗，AI 切到别的应用时屏幕上会浮一个小条：你能看到它做到哪一步，随时点停止。不开也能操作，只是想停下时，要先切回本应用。
（在本应用里仍然用对话上方的状态条，不会多浮一条。）

现在去系统设置里打开「显示在其他应用上层」？`;

const askedRuns = new WeakSet<AgentRun>();
/** Whether the user doesn't want the bar. They aren't asked again while the page is open. */
let isRefused = false;

/** Resolves when the user has answered and is back from the system's settings; null while nothing is asked. */
let question: Promise<void> | null = null;

/**
 * Asks the user once a run, if the bar isn't allowed yet. Steps on their own screen wait for them, since no step must tap
 * about in the system's settings.
 */
export async function checkOverlayPermission(run: AgentRun) {
  const device = deviceBridge();
  if (device?.overlayStatus && !isRefused && !askedRuns.has(run) && !document.hidden && !question) {
    askedRuns.add(run);
    question = askForPermission(run, device.overlayStatus()).finally(() => (question = null));
  }
  if (phoneWorkOf(run).backend === 'module') return;
  await question;
  run.signal.throwIfAborted();
}

async function askForPermission(run: AgentRun, overlayStatus: Promise<{ canDraw?: boolean } | undefined>) {
  // Without an answer it isn't known whether there is anything to allow.
  const status = await answered(overlayStatus).catch(() => ({ canDraw: true }));
  if (status?.canDraw) return;
  const isWanted = await showCustomModal({
    title: '需要悬浮窗权限',
    message: QUESTION,
    confirmText: '去开启',
    cancelText: '这次不用',
    signal: run.signal,
  });
  if (run.signal.aborted) return;
  isRefused = isWanted !== true;
  if (!isRefused) await visitSettings();
}

/** The time in which the system's page must have come up. */
const OPENING_MS = 3000;

async function visitSettings() {
  const hasLeft = whenPageIs('hidden');
  await enableOverlay({ quiet: true });
  await Promise.race([hasLeft, pause(OPENING_MS)]);
  await whenPageIs('visible');
}

const whenPageIs = (wanted: DocumentVisibilityState) =>
  new Promise<void>((resolve) => {
    const check = () => {
      if (document.visibilityState !== wanted) return;
      document.removeEventListener('visibilitychange', check);
      resolve();
    };
    document.addEventListener('visibilitychange', check);
    check();
  });

/**
 * Opens the system's page that allows the bar. With `quiet`, nothing is explained: the user has just agreed to it.
 * `signal` withdraws the explanation. Never rejects.
 */
export async function enableOverlay({ quiet = false, signal }: { quiet?: boolean; signal?: AbortSignal } = {}) {
  const tell = (text: string) => void showCustomAlert(text, '操作悬浮窗', { plain: true, signal });
  const device = deviceBridge();
  if (!device?.requestOverlay) return tell('当前环境没有原生设备层（电脑版没有这个功能）。');
  try {
    await answeredByUser(device.requestOverlay());
    if (!quiet) tell(OPENED);
  } catch (error) {
    tell(`打开系统设置失败：${(error as Error).message}`);
  }
}

const OPENED = `已打开系统设置。

请找到并打开「显示在其他应用上层」/「悬浮窗」权限，然后返回本应用。

回来后在设置里点「重新检测」确认状态变成「已开启」。`;
