/** Layers above the page: shown at once, faded out before they are hidden. */
import { elements } from './elements.ts';
import { fadeOut } from './motion.ts';

/** By layer: gives up a fade-out that has not ended. */
const fading = new WeakMap<Element, () => void>();

/** The open layers that say they are modal, the topmost last. */
const modalLayers = new Set<Element>();
const watched = new WeakSet<Element>();

export function openOverlayPanel(panel: HTMLElement | null) {
  if (!panel) return;
  fading.get(panel)?.();
  panel.classList.remove('animate-overlay-out', 'hidden');
  panel.classList.add('flex');
  // Whatever opens above a modal layer is meant to be used.
  if (topLayer() || panel.querySelector('[aria-modal="true"]')) holdKeysIn(panel);
}

/** `onDone` is called once the layer is hidden, and never when it is opened again before. */
export function closeOverlayPanel(panel: HTMLElement | null, onDone?: () => void) {
  if (!panel || panel.classList.contains('hidden')) return onDone?.();
  fading.get(panel)?.();
  modalLayers.delete(panel);
  keepKeysInTopLayer();
  const giveUp = fadeOut(panel, () => {
    panel.classList.add('hidden');
    panel.classList.remove('flex', 'animate-overlay-out');
    onDone?.();
  });
  fading.set(panel, giveUp);
}

/** The dialog itself takes the keys, and no button: what somebody is typing must not answer it. */
export function focusDialog(panel: Element) {
  panel.querySelector<HTMLElement>('[role="dialog"]')?.focus();
}

/** What opened a layer may be hidden by now, or gone. Then keys go on from the button that shows the list. */
export function giveFocusBack(to: Element | null) {
  // Also where nothing takes the focus back, whatever has it must hear that it was left.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  if (!(to instanceof HTMLElement) || to === document.body) return;
  to.focus();
  // What the layer covered comes back as soon as everybody has heard that it closed.
  queueMicrotask(() => {
    for (const next of [to, elements.showSidebar]) if (document.activeElement === document.body) next?.focus();
  });
}

function holdKeysIn(panel: Element) {
  // Others may hide it by its class alone.
  if (!watched.has(panel)) new MutationObserver(keepKeysInTopLayer).observe(panel, { attributeFilter: ['class'] });
  watched.add(panel);
  modalLayers.delete(panel);
  modalLayers.add(panel);
  keepKeysInTopLayer();
}

const topLayer = () => [...modalLayers].findLast((layer) => !layer.classList.contains('hidden'));

/** Neither Tab nor a screen reader reaches what lies behind. What is only read out still is, and popups belong to the layer that opens them. */
function keepKeysInTopLayer() {
  const top = topLayer();
  for (const layer of document.body.children)
    layer.toggleAttribute('inert', top !== undefined && layer !== top && !layer.matches('[role="status"], [popover]'));
}

// While the page is still hidden, nothing in it can take the focus.
new MutationObserver(() => {
  const top = topLayer();
  if (top) focusDialog(top);
}).observe(document.documentElement, { attributeFilter: ['data-ui-boot'] });
