/** Layers above the page: shown at once, faded out before they are hidden. */
import { fadeOut } from './motion.ts';

/** By layer: gives up a fade-out that has not ended. */
const fading = new WeakMap<Element, () => void>();

export function openOverlayPanel(panel: HTMLElement | null) {
  if (!panel) return;
  fading.get(panel)?.();
  panel.classList.remove('animate-overlay-out', 'hidden');
  panel.classList.add('flex');
}

/** `onDone` is called once the layer is hidden, and never when it is opened again before. */
export function closeOverlayPanel(panel: HTMLElement | null, onDone?: () => void) {
  if (!panel || panel.classList.contains('hidden')) return onDone?.();
  fading.get(panel)?.();
  const giveUp = fadeOut(panel, () => {
    panel.classList.add('hidden');
    panel.classList.remove('flex');
    onDone?.();
  });
  fading.set(panel, giveUp);
}
