/** Checks the places that the model names against the size of the phone's screen. */
import type { DeviceExecResult } from '../../../../platform/phone/device.ts';
import type { Size } from './pictures.ts';

/** The size of the screen in its own pixels, as the last screenshot gave it; null before. */
export let screenSize: Size | null = null;

export function noteScreenSize({ screenWidth: width, screenHeight: height }: DeviceExecResult) {
  if (width && height) screenSize = { width, height };
}

/**
 * Why a tap or swipe can't be meant: its coordinates lie off the screen. Empty if they don't. The phone may have been
 * turned, so a new screenshot is taken before any refusal.
 */
export async function coordsProblem(
  step: { action: string; args: string },
  takeShot: () => Promise<DeviceExecResult | null>,
): Promise<string> {
  if (!problemNow(step)) return '';
  const shot = await takeShot();
  if (shot) noteScreenSize(shot);
  return problemNow(step);
}

function problemNow({ action, args }: { action: string; args: string }): string {
  if (!screenSize) return '';
  const { width, height } = screenSize;
  const numbers = args.trim().split(/\s+/).map(Number);
  const [x = NaN, y = NaN, endX = NaN, endY = NaN] = numbers;
  const isOff = (x: number, y: number) => !(x >= 0 && x <= width && y >= 0 && y <= height);
  const size = `（${width}×${height}）`;
  if (action === '手机点击' && Number.isFinite(x) && Number.isFinite(y) && isOff(x, y))
    return `坐标 (${x},${y}) 超出屏幕${size}。请先 [操作:手机查看界面] 重读一次界面，再按最新坐标点击。`;
  if (action === '手机滑动' && numbers.length >= 4 && (isOff(x, y) || isOff(endX, endY)))
    return `滑动坐标超出屏幕${size}。请先 [操作:手机查看界面] 重读一次界面，再按最新坐标滑动。`;
  return '';
}
