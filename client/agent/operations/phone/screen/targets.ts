/** Finds what a step touches on the screen. */
import type { PhoneOperation } from '../grammar.ts';
import type { ScreenItem } from './nodes.ts';

export type Place = Pick<ScreenItem, 'x' | 'y'>;

/** How far a place may lie from the middle of a control: models round, and layouts move a little. */
export const REACH_PX = 40;
/** From this length on, a finger that moves up or down scrolls, and presses nothing. */
const SCROLLING_PX = 100;

/** What lies at a place, the nearest first. */
export const itemsAt = (place: Place, items: readonly ScreenItem[]): ScreenItem[] => {
  const distance = ({ x, y }: Place) => Math.hypot(x - place.x, y - place.y);
  return items.filter((item) => distance(item) <= REACH_PX).sort((a, b) => distance(a) - distance(b));
};

/** Where a finger touches something; null for other steps. */
export function placeOf({ action, args }: PhoneOperation): Place | null {
  const [x = NaN, y = NaN, endX = x, endY = y] = args.split(/\s+/).map(Number);
  const height = Math.abs(endY - y);
  const isScrolling = height >= SCROLLING_PX && height > Math.abs(endX - x);
  return action === '手机点击' || (action === '手机滑动' && !isScrolling) ? { x, y } : null;
}

/** What a step may touch. Several things may share an id, of which the phone takes the first. */
export function targetsOf(step: PhoneOperation, items: readonly ScreenItem[]): ScreenItem[] {
  const place = placeOf(step);
  if (place) return itemsAt(place, items);
  // Apps name a control "package:id/name", of which models may write the name alone.
  const [, wanted = ''] = (step.action === '手机按键' && /^id:\s*(\S+)/.exec(step.args)) || [];
  return items.filter(({ id }) => wanted !== '' && (id === wanted || id.endsWith(`/${wanted}`)));
}
