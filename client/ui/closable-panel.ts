import { isComposingKey } from './composing.ts';
import { closeOverlayPanel, focusDialog, giveFocusBack, openOverlayPanel } from './overlay.ts';

export type ClosablePanel = ReturnType<typeof closablePanel>;

/**
 * A panel over the page. It takes the focus and gives it back. By its button, by Escape or by a
 * click beside it the person leaves, which closes it unless `leave` does more.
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
  // Selecting text may end beside the panel; only what also began there means to leave. Scripts press nothing.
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
