/** Folds a part of the page below its heading, and unfolds it: what is in it slides out from under the heading. */
import { prefersReducedMotion } from '../../ui/motion.ts';

const TIMING: KeyframeAnimationOptions = { duration: 280, easing: 'cubic-bezier(.4, 0, .2, 1)' };

/**
 * Plays the way from the present height to the one that `change` leads to, also when the last way is still under way.
 * `clip` cuts off what doesn't fit, and has `content` alone in it.
 */
export function playFold(clip: HTMLElement, change: () => void) {
  if (prefersReducedMotion()) return change();
  const content = clip.firstElementChild!;
  // Nobody sees the rest of a long part, which would rush by.
  const heightOf = (part: Element) => Math.min(part.getBoundingClientRect().height, innerHeight);
  const from = heightOf(clip);
  for (const part of [clip, content]) for (const animation of part.getAnimations()) animation.cancel();
  change();
  const to = heightOf(clip);
  const full = heightOf(content);
  const hidden = (height: number) => `translateY(${height - full}px)`;
  clip.animate({ height: [`${from}px`, `${to}px`] }, TIMING);
  content.animate({ transform: [hidden(from), hidden(to)] }, TIMING);
}
