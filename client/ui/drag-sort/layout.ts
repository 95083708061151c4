/** What moves around a dragged item: the others that make way, and the list when it is longer than the page. */
import { prefersReducedMotion } from '../motion.ts';

export const SLIDE = { duration: 180, easing: 'cubic-bezier(.2, .8, .3, 1)' };
const SCROLL_ZONE_PX = 48;

const slides = new WeakMap<Element, Animation>();
export const slideOf = (element: Element) => slides.get(element);

/** Scrolls a list that is longer than the page while the pointer is near its upper or lower edge. */
export function scrollNearEdges(
  scroller: Element,
  pointerY: () => number | null,
  scrolled: () => void,
  signal: AbortSignal,
) {
  let last = scroller.scrollTop;
  const look = () => {
    if (signal.aborted) return;
    const y = pointerY();
    if (y !== null) {
      const { top, bottom } = scroller.getBoundingClientRect();
      const above = Math.max(top, 0) + SCROLL_ZONE_PX - y;
      const below = y - Math.min(bottom, innerHeight) + SCROLL_ZONE_PX;
      const speed = (depth: number) => Math.min(Math.max(depth, 0), SCROLL_ZONE_PX) / 4;
      scroller.scrollTop += speed(below) - speed(above);
    }
    // The user may also have turned the wheel.
    if (scroller.scrollTop !== last) scrolled();
    last = scroller.scrollTop;
    requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

export function scrollerOf(element: Element): Element {
  for (let box: Element | null = element; box; box = box.parentElement)
    if (/auto|scroll/.test(getComputedStyle(box).overflowY)) return box;
  return document.scrollingElement ?? document.documentElement;
}

/**
 * Keeps a panel from moving a fixed item in it. A panel that is transformed, or whose entry animation holds its last
 * frame, would place the item and cut it off.
 */
export function holdPanel(panel: HTMLElement | null): () => void {
  if (!panel) return () => {};
  const { style } = panel;
  const saved = ['transform', 'animation-fill-mode'].map(
    (name) => [name, style.getPropertyValue(name), style.getPropertyPriority(name)] as const,
  );
  for (const [name] of saved) style.setProperty(name, 'none', 'important');
  return () => {
    for (const [name, value, priority] of saved) style.setProperty(name, value, priority);
  };
}

/** Changes the layout, and lets all that has moved in these containers slide from its old place to the new one. */
export function flipDragLayout(containers: Element[], item: Element, change: () => void) {
  if (prefersReducedMotion()) return change();
  const measure = (element: Element) => [element, element.getBoundingClientRect()] as const;
  // The containers around the item stand still, since a transform would take the item along.
  const elements = [...new Set(containers)]
    .flatMap(({ children }) => [...children])
    .filter((one) => !one.contains(item));
  const before = new Map(elements.map(measure));
  for (const element of elements) slides.get(element)?.cancel();
  change();
  for (const [element, { left, top }] of elements.map(measure)) {
    const [x, y] = [before.get(element)!.left - left, before.get(element)!.top - top];
    if (!x && !y) continue;
    const from = { transform: `translate(${x}px, ${y}px)` };
    slides.set(element, element.animate([from, { transform: 'none' }], SLIDE));
  }
}
