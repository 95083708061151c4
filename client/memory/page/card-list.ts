/**
 * Lists of cards that may be thousands long. They are built in parts, as the user scrolls towards them. What is built
 * stays, so that a selection and the focus do.
 */
import { guard } from 'lit-html/directives/guard.js';
import { html, nothing, repeat, type TemplateResult } from '../../ui/template.ts';

/** More than a screen shows, and built in a few milliseconds. */
const PART = 24;

const reached = new Set<string>();
let observer: IntersectionObserver;

/** `redraw` is called when the user comes near a part that isn't built yet. */
export function startCardLists(scroller: Element, redraw: () => void) {
  const arrived = (parts: IntersectionObserverEntry[]) => {
    const near = parts.filter(({ isIntersecting }) => isIntersecting).map(({ target }) => target as HTMLElement);
    for (const part of near) {
      observer.unobserve(part);
      reached.add(part.dataset.part!);
    }
    if (near.length > 0) redraw();
  };
  observer = new IntersectionObserver(arrived, { root: scroller, rootMargin: '100%' });
}

/** `name` tells the lists of a page apart. Draws only anew what has changed, if `items` is a new array then. */
export function cardList<T>(
  name: string,
  items: readonly T[],
  idOf: (item: T) => string,
  card: (item: T) => TemplateResult,
): TemplateResult[] {
  return Array.from({ length: Math.ceil(items.length / PART) }, (_, at) => {
    const part = `${name}/${at}`;
    const isBuilt = at === 0 || reached.has(part);
    const own = () => items.slice(at * PART, (at + 1) * PART);
    const count = Math.min(PART, items.length - at * PART);
    return html`<div class="memory-cards" data-part=${part} style="--cards: ${count}"
      >${guard([items, isBuilt], () => (isBuilt ? repeat(own(), idOf, card) : nothing))}</div
    >`;
  });
}

/** To be called after drawing. */
export function watchCardLists(box: Element) {
  for (const part of box.querySelectorAll('.memory-cards:empty')) observer.observe(part);
}

/** The next lists begin with their first part again. */
export const resetCardLists = () => reached.clear();
