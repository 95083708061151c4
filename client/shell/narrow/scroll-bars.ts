/** The scroll bars of a narrow page, which show only while something scrolls. */
import { isNarrow } from '../../base/layout.ts';

const FADE_MS = 700;

const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>();

export const fadeScrollBars = () =>
  document.addEventListener('scroll', showScrollBar, { capture: true, passive: true });

function showScrollBar({ target }: Event) {
  const scrolled = target === document ? document.scrollingElement : target;
  if (!isNarrow() || !(scrolled instanceof Element)) return;
  clearTimeout(timers.get(scrolled));
  scrolled.classList.add('is-scrolling');
  timers.set(
    scrolled,
    setTimeout(() => scrolled.classList.remove('is-scrolling'), FADE_MS),
  );
}
