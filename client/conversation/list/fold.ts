/** Folds a part of the page below its heading, and unfolds it: what is in it slides out from under the heading. */
import { prefersReducedMotion } from '../../ui/motion.ts';

const TIMING: KeyframeAnimationOptions = { duration: 280, easing: 'cubic-bezier(.4, 0, .2, 1)' };

/**
 * Animates `clip` from its present height to the one that it has after `change`, also while it is still folding or
 * unfolding. It cuts off what doesn't fit, and has a single child that holds all its content.
 */
export function playFold(clip: HTMLElement, change: () => void) {
  if (prefersReducedMotion()) return change();
  const content = clip.firstElementChild!;
  // Of a long part, only a screenful moves: at full height it would rush by.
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
