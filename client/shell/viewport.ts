import { isNarrow } from '../ui/layout.ts';

/** Keeps the page as high as what the person sees of it, also above an on-screen keyboard. */
export function syncViewportHeight() {
  const { style } = document.documentElement;
  const height = Math.round(visualViewport?.height || innerHeight);
  const top = isNarrow() ? Math.max(0, visualViewport?.offsetTop ?? 0) : 0;
  if (height) style.setProperty('--app-height', `${height}px`);
  style.setProperty('--viewport-offset-top', `${Math.round(top)}px`);
}

addEventListener('resize', syncViewportHeight);
visualViewport?.addEventListener('resize', syncViewportHeight);
visualViewport?.addEventListener('scroll', syncViewportHeight);
