/** Panels above the page: dialogs and full-size pages. They fade out, and a modal one keeps the focus inside. */
import { keepFromEarlyPresses } from './early-presses.ts';
import { closeLayer, type Layer, layersChanged, openLayer, openLayers } from './layers.ts';
import { fadeOut } from './motion.ts';

/** The panels that are fading out, each with the function that cancels this. */
const fading = new WeakMap<Element, () => void>();

/** The panels that the user may not have seen yet, each with the function that lets them press there. */
const unseen = new WeakMap<Element, () => void>();

const panelLayers = new WeakMap<Element, Layer>();

/** The panel's layer, which says how the user leaves it. */
export function layerOf(panel: Element): Layer {
  const known = panelLayers.get(panel);
  if (known) return known;
  const layer: Layer = { element: panel };
  panelLayers.set(panel, layer);
  // Plug-ins may hide the panel by its class alone.
  new MutationObserver(() => {
    if (!panel.classList.contains('hidden') || !openLayers().includes(layer)) return;
    closeLayer(layer);
    layer.leave?.();
  }).observe(panel, { attributeFilter: ['class'] });
  return layer;
}

/** Opens a panel. If the user hasn't asked for it, it takes no press before they can have seen it. */
export function openOverlayPanel(panel: HTMLElement | null, isAskedFor = true) {
  if (!panel) return;
  unseen.get(panel)?.();
  if (!isAskedFor) unseen.set(panel, keepFromEarlyPresses(panel));
  fading.get(panel)?.();
  panel.classList.remove('animate-overlay-out', 'hidden');
  panel.classList.add('flex');
  openLayer(layerOf(panel));
}

/** Closes a panel. `onDone` is called once it is hidden; never, if it opens again before that. */
export function closeOverlayPanel(panel: HTMLElement | null, onDone?: () => void) {
  if (!panel || panel.classList.contains('hidden')) return onDone?.();
  closeLayer(layerOf(panel));
  unseen.get(panel)?.();
  fading.get(panel)?.();
  const cancel = fadeOut(panel, () => {
    panel.classList.add('hidden');
    panel.classList.remove('flex', 'animate-overlay-out');
    onDone?.();
  });
  fading.set(panel, cancel);
}

/** Focuses the dialog itself and no button: if the user is typing just then, a key must not answer it. */
export function focusDialog(panel: Element) {
  panel.querySelector<HTMLElement>('[role="dialog"]')?.focus();
}

/**
 * Where the focus goes when what had it is hidden or gone: on a wide page to the header, on a narrow one to the bar
 * below or, in a conversation, to the way back.
 */
const FALLBACKS = '#showSidebar, #mobileNav:not(.mobile-nav-hidden) > .active, #mobileBackBtn';

/** Returns the focus to what opened a layer, or to where the user can go on. */
export function giveFocusBack(to: Element | null) {
  // The focus leaves the layer first, so that its field fires a blur event even if nothing takes the focus.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  if (!(to instanceof HTMLElement) || to === document.body) return;
  to.focus();
  // The page below stays inert or hidden until all listeners have heard that the layer closed.
  queueMicrotask(() => {
    for (const next of [to, ...document.querySelectorAll<HTMLElement>(FALLBACKS)])
      if (document.activeElement === document.body) next.focus();
  });
}

const openPanels = () => openLayers().flatMap(({ element }) => (panelLayers.has(element) ? element : []));

/** The top panel, if it or one below is modal: whatever opens above a dialog would be inert otherwise. */
function modalPanel(): Element | undefined {
  const panels = openPanels();
  return panels.some((panel) => panel.querySelector('[aria-modal="true"]')) ? panels.at(-1) : undefined;
}

/**
 * Makes everything behind a modal panel inert, except for status messages, and popups, which lie above all panels.
 * Without a modal panel, only a page that another one covers is inert.
 */
layersChanged.add(() => {
  const modal = modalPanel();
  const page = openPanels().findLast((panel) => panel.matches('.page-overlay'));
  const isBehind = (part: Element) =>
    modal
      ? part !== modal && !part.matches('[role="status"], [popover]')
      : page !== undefined && part !== page && part.matches('.page-overlay');
  for (const part of document.body.children) part.toggleAttribute('inert', isBehind(part));
});

// Until the page is shown at its start, nothing in it can take the focus.
new MutationObserver(() => {
  const modal = modalPanel();
  if (modal) focusDialog(modal);
}).observe(document.documentElement, { attributeFilter: ['data-ui-boot'] });

export type ClosablePanel = ReturnType<typeof closablePanel>;

/**
 * Makes a panel that takes the focus when it opens, and gives it back. The user closes it by its button, by Escape or
 * by a click beside it. With `leave`, these call `leave` instead, which decides what happens.
 */
export function closablePanel(overlay: HTMLElement, closeButton: HTMLElement | null, leave?: () => void) {
  const onLeave = () => (leave ?? close)();
  let focusedBefore: Element | null = null;
  let pressedBeside = false;
  const isOpen = () => !overlay.classList.contains('hidden');

  function open(isAskedFor = true) {
    if (!isOpen()) focusedBefore = document.activeElement;
    openOverlayPanel(overlay, isAskedFor);
    focusDialog(overlay);
  }

  function close() {
    if (!isOpen()) return;
    closeOverlayPanel(overlay);
    const focused = document.activeElement;
    // The focus may be elsewhere by now: on a button beside the panel, or where a panel below this one has just given
    // it back.
    if (overlay.contains(focused) || focused === document.body) giveFocusBack(focusedBefore);
  }

  closeButton?.addEventListener('click', onLeave);
  // A click counts only if it also began beside the panel: selecting text may end there. Clicks made by scripts have no press.
  overlay.addEventListener('pointerdown', ({ target }) => (pressedBeside = target === overlay));
  overlay.addEventListener(
    'click',
    ({ target, detail }) => target === overlay && (detail === 0 || pressedBeside) && onLeave(),
  );
  // The panel may stay open, and the user goes on in its field.
  overlay.addEventListener('mousedown', (event) => event.target === overlay && event.preventDefault());
  layerOf(overlay).leave = onLeave;
  return { open, close };
}
