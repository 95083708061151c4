/** The person asked the system for a page that does not move. */
export const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Where animations don't run, as in a hidden tab, they count as over after this time. */
const FADE_LIMIT_MS = 300;

/** Fades an element out, then calls `done`. Returns the way to give that up. */
export function fadeOut(element: Element, done: () => void): () => void {
  if (prefersReducedMotion()) {
    done();
    return () => {};
  }
  const timer = setTimeout(end, FADE_LIMIT_MS);
  element.addEventListener('animationend', endOfOwn);
  element.classList.add('animate-overlay-out');

  function endOfOwn({ target }: Event) {
    if (target === element) end();
  }
  function end() {
    giveUp();
    done();
  }
  function giveUp() {
    clearTimeout(timer);
    element.removeEventListener('animationend', endOfOwn);
  }
  return giveUp;
}
