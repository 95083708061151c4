/** The settings' block about the bar that floats over other apps while she operates them. */
import { deviceBridge } from '../../../../platform/edition.ts';
import { showCustomAlert } from '../../../../ui/dialogs.ts';
import { byId } from '../../../../ui/elements.ts';
import { answered, answeredByUser } from './limits.ts';

export function startOverlaySection() {
  byId('overlayEnableBtn').addEventListener('click', () => void enableOverlay());
  byId('overlayCheckBtn').addEventListener('click', () => void refreshOverlayStatus());
}

/** Shows whether the system allows the bar. Never rejects. */
export async function refreshOverlayStatus() {
  const device = deviceBridge();
  byId('overlayBlock').classList.toggle('hidden', !device?.overlayStatus);
  if (!device?.overlayStatus) return;
  try {
    const canDraw = (await answered(device.overlayStatus()))?.canDraw === true;
    byId('overlayStatusDot').className = `agent-perm-dot is-${canDraw ? 'ok' : 'no'}`;
    byId('overlayStatusText').textContent = canDraw ? '已开启' : '未开启（AI 操作时会提示你开）';
    byId('overlayEnableBtn').textContent = canDraw ? '去系统设置检查' : '开启悬浮窗';
  } catch {
    byId('overlayStatusText').textContent = '检测失败';
  }
}

/**
 * Opens the system's page that allows the bar. With `quiet`, nothing is explained: the user has just agreed to it.
 * Never rejects.
 */
export async function enableOverlay({ quiet = false } = {}) {
  const tell = (text: string) => void showCustomAlert(text, '操作悬浮窗', { plain: true });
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
