/** Layers above the page: dialogs, panels and drawers. They fade out, and a modal one keeps the focus inside. */
import { elements } from './elements.ts';
import { isComposingKey } from './keyboard.ts';
import { fadeOut } from './motion.ts';

/** By layer: cancels the fade-out that is under way. */
const fading = new WeakMap<Element, () => void>();

/** The open modal layers, the topmost last. */
const modalLayers = new Set<Element>();
const watched = new WeakSet<Element>();

export function openOverlayPanel(panel: HTMLElement | null) {
  if (!panel) return;
  fading.get(panel)?.();
  panel.classList.remove('animate-overlay-out', 'hidden');
  panel.classList.add('flex');
  // Above a modal layer, any other must be modal too: otherwise it would be inert.
  if (topLayer() || panel.querySelector('[aria-modal="true"]')) makeModal(panel);
  else updateInert();
}

/** `onDone` is called once the layer is hidden; never, if it opens again before that. */
export function closeOverlayPanel(panel: HTMLElement | null, onDone?: () => void) {
  if (!panel || panel.classList.contains('hidden')) return onDone?.();
  fading.get(panel)?.();
  modalLayers.delete(panel);
  const cancel = fadeOut(panel, () => {
    panel.classList.add('hidden');
    panel.classList.remove('flex', 'animate-overlay-out');
    onDone?.();
  });
  fading.set(panel, cancel);
  updateInert();
}

/** Focuses the dialog itself and no button: if the user is typing just then, a key must not answer it. */
export function focusDialog(panel: Element) {
  panel.querySelector<HTMLElement>('[role="dialog"]')?.focus();
}

/** Returns the focus to what opened a layer or, if that is hidden or gone by now, to the header's first button. */
export function giveFocusBack(to: Element | null) {
  // First of all, so that a field in the layer fires its blur event even if nothing takes the focus.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  if (!(to instanceof HTMLElement) || to === document.body) return;
  to.focus();
  // The page below stays inert or hidden until all listeners have heard that the layer closed.
  queueMicrotask(() => {
    for (const next of [to, elements.showSidebar]) if (document.activeElement === document.body) next?.focus();
  });
}

function makeModal(panel: Element) {
  // Plug-ins may hide it by its class alone.
  if (!watched.has(panel)) new MutationObserver(updateInert).observe(panel, { attributeFilter: ['class'] });
  watched.add(panel);
  modalLayers.delete(panel);
  modalLayers.add(panel);
  updateInert();
}

const topLayer = () => [...modalLayers].findLast((layer) => !layer.classList.contains('hidden'));

/**
 * Makes everything behind the top layer inert, except for status messages, and popups, which lie above all layers.
 * Without a modal layer, that is only a page that another one covers.
 */
function updateInert() {
  const top = topLayer();
  const page = [...document.querySelectorAll('.page-overlay:not(.hidden, .animate-overlay-out)')].at(-1);
  const isBehind = (layer: Element) =>
    top
      ? layer !== top && !layer.matches('[role="status"], [popover]')
      : page !== undefined && layer !== page && layer.matches('.page-overlay');
  for (const layer of document.body.children) layer.toggleAttribute('inert', isBehind(layer));
}

// Until the page is shown at its start, nothing in it can take the focus.
new MutationObserver(() => {
  const top = topLayer();
  if (top) focusDialog(top);
}).observe(document.documentElement, { attributeFilter: ['data-ui-boot'] });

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
    const focused = document.activeElement;
    // It may be elsewhere by now: on a button beside the panel, or where a panel below this one has just given it back.
    if (overlay.contains(focused) || focused === document.body) giveFocusBack(focusedBefore);
  }

  // The second click of a double click was meant for the panel above, whose button may have been at the same place.
  closeButton.addEventListener('click', ({ detail }) => detail < 2 && onLeave());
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
