/**
 * Menus and lists that open beside a button, a row or a field, one at a time.
 *
 * They are popovers: nothing covers or clips them, and no dialog makes them inert. The browser would
 * dismiss an automatic popover when a press ends, and so close the menu that a long press has just
 * opened. Therefore they are manual ones, dismissed here when a press begins.
 */
import { closeLayer, type Layer, openLayer } from './layers.ts';

interface PopupOptions {
  /** The edge that the popup shares with its anchor. */
  align?: 'left' | 'right';
  gap?: number;
  /** A class that the anchor has while its popup is open. */
  anchorClass?: string;
}

interface OpenPopup extends PopupOptions {
  popup: HTMLElement;
  anchor: HTMLElement;
  layer: Layer;
}

/** The free space between a popup and the edge of the window, in pixels. */
const EDGE = 8;
const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };

let open: OpenPopup | null = null;

/** The anchor whose popup was closed by the press that is under way: the click must not open it again. */
let dismissedBy: HTMLElement | null = null;

/** Shows an element with the attribute `popover="manual"`. The focus goes to the chosen entry, else to the first. */
export function openPopup(popup: HTMLElement, anchor: HTMLElement, options: PopupOptions = {}) {
  closePopup();
  open = { popup, anchor, layer: { element: popup, leave: closePopup, takesEscape: true }, ...options };
  openLayer(open.layer);
  popup.classList.remove('hidden');
  popup.showPopover();
  placePopup();
  setAnchorState(open, true);
  (popup.querySelector<HTMLElement>('[aria-selected="true"]') ?? popup.querySelector('button'))?.focus();
}

/** Opens or closes a popup, for anchors that do both. */
export function togglePopup(popup: HTMLElement, anchor: HTMLElement, options?: PopupOptions) {
  if (open?.anchor === anchor) closePopup();
  else if (dismissedBy !== anchor) openPopup(popup, anchor, options);
}

/** Closes the open popup, or only this one. */
export function closePopup(popup = open?.popup) {
  if (!open || open.popup !== popup) return;
  const closed = open;
  open = null;
  closeLayer(closed.layer);
  const hadFocus = popup.contains(document.activeElement);
  popup.hidePopover();
  popup.classList.add('hidden');
  setAnchorState(closed, false);
  if (hadFocus) closed.anchor.focus({ preventScroll: true });
}

function setAnchorState({ anchor, anchorClass }: OpenPopup, isOpen: boolean) {
  if (anchorClass) anchor.classList.toggle(anchorClass, isOpen);
  if (anchor.ariaExpanded) anchor.ariaExpanded = String(isOpen);
}

/** Places the popup below its anchor, or above where there is more room. Where neither is enough, the popup scrolls. */
function placePopup() {
  if (!open) return;
  const { popup, anchor, align = 'right', gap = 6 } = open;
  const { left, right, top, bottom, width } = anchor.getBoundingClientRect();
  const above = top - gap - EDGE;
  const below = innerHeight - bottom - gap - EDGE;
  // Style sheets use these lengths. On a narrow page some popups are sheets at its lower edge.
  const set = (name: string, length: number) => popup.style.setProperty(`--popup-${name}`, `${length}px`);
  set('anchor-width', width);
  set('room', Math.max(above, below));
  const { offsetWidth, offsetHeight } = popup;
  const opensUp = offsetHeight > below && above > below;
  popup.classList.toggle('is-up', opensUp);
  const x = align === 'left' ? left : right - offsetWidth;
  set('x', Math.max(EDGE, Math.min(x, innerWidth - offsetWidth - EDGE)));
  set('y', opensUp ? top - gap - offsetHeight : bottom + gap);
}

const isIn = (element: HTMLElement | undefined, { target }: Event) => element?.contains(target as Node) === true;

function onKey(event: KeyboardEvent) {
  dismissedBy = null;
  if (!open) return;
  const entries = [...open.popup.querySelectorAll('button')];
  const step = STEPS[event.key];
  if (step) {
    entries.at((entries.indexOf(event.target as HTMLButtonElement) + step) % entries.length)?.focus();
    event.preventDefault();
  } else if (event.key === 'Tab' && entries.every(({ tabIndex }) => tabIndex < 0)) {
    // Closing the popup gives the focus back to the anchor, and Tab goes on from there.
    closePopup();
  }
}

document.addEventListener('keydown', onKey, true);
document.addEventListener(
  'pointerdown',
  (event) => {
    dismissedBy = open && isIn(open.anchor, event) ? open.anchor : null;
    if (!isIn(open?.popup, event)) closePopup();
  },
  true,
);
document.addEventListener(
  'click',
  (event) => {
    // The popup closes before its entry does its work, which may open something else.
    if (isIn(open?.popup, event) && (event.target as Element).closest('button')) closePopup();
  },
  true,
);
document.addEventListener('focusin', (event) => {
  if (!isIn(open?.popup, event) && !isIn(open?.anchor, event)) closePopup();
});
document.addEventListener('wheel', (event) => !isIn(open?.popup, event) && closePopup(), { passive: true });
// The anchor moves when the page scrolls, or when a phone's keyboard slides away.
document.addEventListener('scroll', placePopup, true);
addEventListener('resize', () => {
  // A narrow page may hide what a wide one shows.
  if (open?.anchor.checkVisibility() === false) closePopup();
  placePopup();
});
