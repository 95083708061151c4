/** Checks the places that the model names against the size of the phone's screen. */
import type { DeviceExecResult } from '../../../../platform/phone/device.ts';
import type { Size } from './pictures.ts';

/** The size of the screen in its own pixels, as the last screenshot gave it; null before. */
export let screenSize: Size | null = null;

export function noteScreenSize({ screenWidth: width, screenHeight: height }: DeviceExecResult) {
  if (width && height) screenSize = { width, height };
}

/**
 * Why a tap or swipe can't be meant: its coordinates are no pixels, or lie off the screen. Empty if they can. The phone may
 * have been turned, so a new screenshot is taken before a place counts as off the screen.
 */
export async function coordsProblem(
  step: { action: string; args: string },
  takeShot: () => Promise<DeviceExecResult | null>,
): Promise<string> {
  if (isInFractions(step)) return FRACTIONS;
  if (!problemNow(step)) return '';
  const shot = await takeShot();
  if (shot) noteScreenSize(shot);
  return problemNow(step);
}

const FRACTIONS =
  '坐标要写屏幕上的像素，例如 手机点击 540 1200，不是 0 到 1 之间的比例。请先 [操作:手机查看界面]，照清单里的坐标写。';

/** Some models name places by their share of the screen's width and height. */
function isInFractions({ action, args }: { action: string; args: string }): boolean {
  if (action !== '手机点击' && action !== '手机滑动') return false;
  const places = args.trim().split(/\s+/).slice(0, 4).map(Number);
  return places.every((number) => number >= 0 && number <= 1) && !places.every(Number.isInteger);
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
