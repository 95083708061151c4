import { pause } from '../base/pause.ts';

/** Whether the user has switched animations off in the system's settings. */
export const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Waits until the browser has shown what was drawn, and could react to the user. */
export const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

/** The longest wait for the first frame. A tab in the background has none, but the page must work there, too. */
const FIRST_FRAME_MS = 1000;

/** Waits until the user sees the page. */
export const firstFrame = () => Promise.race([shown(), pause(FIRST_FRAME_MS)]);

async function shown() {
  while ('uiBoot' in document.documentElement.dataset) await painted();
}

/** Hiding an element cancels its animation. With the class still there, it would play anew when the element appears. */
const ENDS = ['animationend', 'animationcancel'] as const;

/** Plays the animation that the style sheet gives to a class, from its start. */
export function playAnimation(element: Element, className: string) {
  element.classList.remove(className);
  // Without a layout in between, the browser wouldn't notice that the class was gone.
  element.getBoundingClientRect();
  element.classList.add(className);
  const end = ({ target }: Event) => {
    // An animation that was started anew tells of its first start, which was cancelled. A transition of the element may
    // outlast the animation.
    if (target !== element || element.getAnimations().some((playing) => playing instanceof CSSAnimation)) return;
    element.classList.remove(className);
    for (const type of ENDS) element.removeEventListener(type, end);
  };
  for (const type of ENDS) element.addEventListener(type, end);
}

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
