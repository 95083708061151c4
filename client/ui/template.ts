/** Draws views. A view is a template of its records; `draw` renders it into a box and changes only what differs. */
import { html, render, type TemplateResult } from 'lit-html';
import { markLongRuns } from './long-runs.ts';

export { html, nothing, type TemplateResult } from 'lit-html';
export { repeat } from 'lit-html/directives/repeat.js';
/** Puts markup into a template as it is. Use this only for markup of our own renderer. */
export { unsafeHTML } from 'lit-html/directives/unsafe-html.js';

/**
 * A browser that translates the page puts a `<font>` with its own words in each text's place. lit-html takes that for its
 * text and sets its `data`, so the new words are given the place here.
 */
Object.defineProperty(HTMLFontElement.prototype, 'data', {
  set(this: HTMLFontElement, words: unknown) {
    this.replaceWith(String(words));
  },
});

export function draw(box: HTMLElement, view: unknown) {
  keepFocus(box, () => {
    render(view, box);
    markLongRuns();
  });
}

const REDRAW_MS = 120;

/**
 * Returns a function that draws soon, and once for all calls until then. For views of records that change faster than
 * anybody reads.
 */
export function throttled(drawNow: () => void): () => void {
  let next: ReturnType<typeof setTimeout> | undefined;
  return () => {
    next ??= setTimeout(() => {
      next = undefined;
      drawNow();
    }, REDRAW_MS);
  };
}

/** A drawing from the page's sprite, by its name there without "i-". */
export const icon = (name: string, className = 'icon'): TemplateResult =>
  html`<svg class=${className}><use href="#i-${name}"></use></svg>`;

/**
 * Changes the content of a box without losing the focus: an element that has moved keeps it, and one
 * that is gone passes it on to the element in its place.
 */
export function keepFocus(box: HTMLElement, change: () => void) {
  const focused = box.contains(document.activeElement) ? (document.activeElement as HTMLElement) : null;
  const stops = focused ? stopsIn(box) : [];
  const place = focused ? stops.indexOf(focused) : -1;
  change();
  if (!focused) return;
  if (document.activeElement !== focused) focused.focus({ preventScroll: true });
  if (place < 0 || (focused.isConnected && !focused.matches(':disabled'))) return;
  // After a deletion, the focus goes to the next delete button: the user may want to go on.
  const isSameKind = ({ isConnected, className, dataset }: HTMLElement) =>
    isConnected && className === focused.className && dataset.action === focused.dataset.action;
  const next = stops.slice(place).find(isSameKind) ?? stops.slice(0, place).findLast(isSameKind);
  next?.focus({ preventScroll: true });
  if (!next || document.activeElement !== next) focusNearby(box, place);
}

const stopsIn = (box: Element): HTMLElement[] => [...box.querySelectorAll<HTMLElement>('button, [tabindex]')];

/** Focuses the Tab stop at this index, else the nearest one that takes the focus, else the box. */
function focusNearby(box: HTMLElement, place: number) {
  const stops = stopsIn(box);
  for (const stop of [...stops.slice(place), ...stops.slice(0, place).reverse()]) {
    stop.focus({ preventScroll: true });
    if (document.activeElement === stop) return;
  }
  box.tabIndex = -1;
  box.focus({ preventScroll: true });
}
