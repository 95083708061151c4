/** The settings' block about the bar that floats over other apps while she operates them. */
import { deviceBridge } from '../../../../platform/edition.ts';
import { answered } from '../../../../platform/phone/answered.ts';
import { byId } from '../../../../ui/elements.ts';
import { enableOverlay } from '../overlay-permission.ts';

/** Withdraws the advice of what to do in the system's settings, once it has been followed. */
let followed = new AbortController();

export function startOverlaySection() {
  byId('overlayEnableBtn').addEventListener('click', () => {
    followed = new AbortController();
    void enableOverlay({ signal: followed.signal });
  });
  byId('overlayCheckBtn').addEventListener('click', () => void refreshOverlayStatus());
}

/** Shows whether the system allows the bar. Never rejects. */
export async function refreshOverlayStatus() {
  const device = deviceBridge();
  byId('overlayBlock').classList.toggle('hidden', !device?.overlayStatus);
  if (!device?.overlayStatus) return;
  try {
    const canDraw = (await answered(device.overlayStatus()))?.canDraw === true;
    if (canDraw) followed.abort();
    byId('overlayStatusDot').className = `agent-perm-dot is-${canDraw ? 'ok' : 'no'}`;
    byId('overlayStatusText').textContent = canDraw ? '已开启' : '未开启（AI 操作时会提示你开）';
    byId('overlayEnableBtn').textContent = canDraw ? '去系统设置检查' : '开启悬浮窗';
  } catch {
    byId('overlayStatusText').textContent = '检测失败';
  }
}
