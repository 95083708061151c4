/** Whether the user has switched animations off in the system's settings. */
export const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Waits until the browser has shown what was drawn, and could react to the user. */
export const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

/** The longest wait for the end of a fade. A hidden tab plays no animation, and never reports its end. */
const FADE_LIMIT_MS = 300;

/** Fades an element out, then calls `done`. Returns a function that cancels this. */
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
    cancel();
    done();
  }
  function cancel() {
    clearTimeout(timer);
    element.removeEventListener('animationend', endOfOwn);
  }
  return cancel;
}
