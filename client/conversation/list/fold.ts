/** Folds a part of the page below its heading, and unfolds it: what is in it slides out from under the heading. */
import { prefersReducedMotion } from '../../ui/motion.ts';

const TIMING: KeyframeAnimationOptions = { duration: 280, easing: 'cubic-bezier(.4, 0, .2, 1)' };

/**
 * Plays the way from the present height to the one that `change` leads to, also when the last way is still under way.
 * `clip` cuts off what doesn't fit, and has `content` alone in it.
 */
export function playFold(clip: HTMLElement, change: () => void) {
  const content = clip.firstElementChild!;
  const from = clip.getBoundingClientRect().height;
  for (const part of [clip, content]) for (const animation of part.getAnimations()) animation.cancel();
  change();
  if (prefersReducedMotion()) return;
  const to = clip.getBoundingClientRect().height;
  const full = content.getBoundingClientRect().height;
  const hidden = (height: number) => `translateY(${height - full}px)`;
  clip.animate({ height: [`${from}px`, `${to}px`] }, TIMING);
  content.animate({ transform: [hidden(from), hidden(to)] }, TIMING);
}
