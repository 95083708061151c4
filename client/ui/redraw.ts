import { keepFocus } from './keep-focus.ts';

/**
 * Makes a box look like what was newly built, by changing what is there. Elements stay the same
 * ones, so a press that has begun still finds its button, and keys and screen readers keep their
 * place. Elements with a `data-key` are recognised wherever they have moved to.
 *
 * Only what is written in markup follows: listen on the box, not on what is built.
 */
export function redraw(box: Element, ...wanted: readonly (Node | string)[]) {
  const fragment = document.createDocumentFragment();
  fragment.append(...wanted);
  keepFocus(box as HTMLElement, () => follow(box, fragment));
}

function follow(old: Node, wanted: Node) {
  const wantedKeys = new Set([...wanted.childNodes].map(keyOf));
  const keyed = new Map<string, ChildNode>();
  for (const child of [...old.childNodes]) {
    const key = keyOf(child);
    if (key && wantedKeys.has(key)) keyed.set(key, child);
    // It goes first, so that nothing has to move past it: what moves loses a press that has begun.
    else if (key) child.remove();
  }
  let place = old.firstChild;
  for (const next of [...wanted.childNodes]) {
    const key = keyOf(next);
    const match = key ? keyed.get(key) : place;
    if (!match || !isAlike(match, next)) {
      old.insertBefore(next, place);
      continue;
    }
    if (match === place) place = place.nextSibling;
    else old.insertBefore(match, place);
    if (isBusy(match)) continue;
    if (match instanceof Element) followAttributes(match, next as Element);
    else if (match.nodeValue !== next.nodeValue) match.nodeValue = next.nodeValue;
    follow(match, next);
  }
  while (place) {
    const { nextSibling } = place;
    place.remove();
    place = nextSibling;
  }
}

const keyOf = (node: Node) => (node instanceof HTMLElement ? node.dataset.key : undefined);

/** A button at work says so itself until it is done. */
const isBusy = (node: Node) => node instanceof HTMLElement && 'busy' in node.dataset;

const isAlike = (a: Node, b: Node) => a.nodeName === b.nodeName && keyOf(a) === keyOf(b);

function followAttributes(old: Element, wanted: Element) {
  for (const name of old.getAttributeNames()) if (!wanted.hasAttribute(name)) old.removeAttribute(name);
  for (const name of wanted.getAttributeNames()) {
    const value = wanted.getAttribute(name)!;
    if (old.getAttribute(name) !== value) old.setAttribute(name, value);
  }
}
