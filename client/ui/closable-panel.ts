import { isComposingKey } from './composing.ts';
import { closeOverlayPanel, giveFocusBack, openOverlayPanel } from './overlay.ts';

/**
 * A panel over the page. It takes the focus and gives it back, and it closes by its button, by
 * Escape or by a click beside it.
 */
export function closablePanel(overlay: HTMLElement, closeButton: HTMLElement) {
  let focusedBefore: Element | null = null;
  let pressedBeside = false;
  const isOpen = () => !overlay.classList.contains('hidden');

  function open() {
    if (!isOpen()) focusedBefore = document.activeElement;
    openOverlayPanel(overlay);
    overlay.querySelector<HTMLElement>('[role="dialog"]')?.focus();
  }

  function close() {
    closeOverlayPanel(overlay);
    giveFocusBack(focusedBefore);
  }

  closeButton.addEventListener('click', close);
  // Selecting text may end beside the panel; only what also began there means to leave.
  overlay.addEventListener('pointerdown', ({ target }) => (pressedBeside = target === overlay));
  overlay.addEventListener('click', ({ target }) => pressedBeside && target === overlay && close());
  document.addEventListener('keydown', (event) => {
    const layer = (event.target as Element).closest('.modal-overlay') ?? overlay;
    if (event.key === 'Escape' && !isComposingKey(event) && isOpen() && !overlay.inert && layer === overlay) close();
  });
  return { open, close };
}
