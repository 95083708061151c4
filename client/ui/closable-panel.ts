import { isComposingKey } from './composing.ts';
import { closeOverlayPanel, focusDialog, giveFocusBack, openOverlayPanel } from './overlay.ts';

export type ClosablePanel = ReturnType<typeof closablePanel>;

/**
 * A panel over the page, which takes the focus and gives it back. The user closes it by its button, by
 * Escape or by a click beside it. With `leave`, these call `leave` instead, which decides what happens.
 */
export function closablePanel(overlay: HTMLElement, closeButton: HTMLElement, leave?: () => void) {
  const onLeave = () => (leave ?? close)();
  let focusedBefore: Element | null = null;
  let pressedBeside = false;
  const isOpen = () => !overlay.classList.contains('hidden');

  function open() {
    if (!isOpen()) focusedBefore = document.activeElement;
    openOverlayPanel(overlay);
    focusDialog(overlay);
  }

  function close() {
    if (!isOpen()) return;
    closeOverlayPanel(overlay);
    giveFocusBack(focusedBefore);
  }

  closeButton.addEventListener('click', onLeave);
  // A click counts only if it also began beside the panel: selecting text may end there. Clicks made by scripts have no press.
  overlay.addEventListener('pointerdown', ({ target }) => (pressedBeside = target === overlay));
  overlay.addEventListener(
    'click',
    ({ target, detail }) => (pressedBeside || detail === 0) && target === overlay && onLeave(),
  );
  document.addEventListener('keydown', (event) => {
    const layer = (event.target instanceof Element && event.target.closest('.modal-overlay')) || overlay;
    if (event.key === 'Escape' && !isComposingKey(event) && isOpen() && !overlay.inert && layer === overlay) onLeave();
  });
  return { open, close };
}
