/**
 * Lists of cards that may be thousands long. They are built in parts, as the user scrolls towards them. A part that is
 * built stays, and with it the user's selection and the focus.
 */
import { guard } from 'lit-html/directives/guard.js';
import { html, nothing, repeat, type TemplateResult } from '../../ui/template.ts';

/** The number of cards in a part: more than a screen shows, and built in a few milliseconds. */
const PART = 24;

const reached = new Set<string>();
let scroller: HTMLElement;
let observer: IntersectionObserver;
let redraw: () => void;

/** Prepares the page for card lists. `drawPage` is called when the user comes near a part that isn't built yet. */
export function startCardLists(box: HTMLElement, drawPage: () => void) {
  scroller = box;
  redraw = drawPage;
  const arrived = (parts: IntersectionObserverEntry[]) => {
    const near = parts.filter(({ isIntersecting }) => isIntersecting);
    for (const { target } of near) buildPart(target as HTMLElement);
    if (near.length > 0) redraw();
  };
  observer = new IntersectionObserver(arrived, { root: scroller, rootMargin: '100%' });
}

function buildPart(part: HTMLElement) {
  observer.unobserve(part);
  reached.add(part.dataset.part!);
}

const unbuiltParts = () => scroller.querySelectorAll<HTMLElement>('.memory-cards.is-far');

/** Watches for the user to come near the parts that aren't built yet. To be called after drawing. */
export function watchCardLists() {
  for (const part of unbuiltParts()) observer.observe(part);
}

/** Draws the page and scrolls until `element` stands where it stood on the screen, with all built that is in sight. */
export function drawAround(element: HTMLElement) {
  const { top } = element.getBoundingClientRect();
  let inSight: HTMLElement[];
  do {
    redraw();
    scroller.scrollTop += element.getBoundingClientRect().top - top;
    const screen = scroller.getBoundingClientRect();
    inSight = [...unbuiltParts()].filter((part) => {
      const place = part.getBoundingClientRect();
      return place.bottom > screen.top && place.top < screen.bottom;
    });
    inSight.forEach(buildPart);
  } while (inSight.length > 0);
}

/** One of the page's card lists, told apart by `name`. Its cards are only drawn anew when `items` is another array. */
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
    return html`<div class="memory-cards ${isBuilt ? '' : 'is-far'}" data-part=${part} style="--cards: ${count}"
      >${guard([items, isBuilt], () => (isBuilt ? repeat(own(), idOf, card) : nothing))}</div
    >`;
  });
}

/** Lets all lists begin with their first part again. */
export const resetCardLists = () => reached.clear();
