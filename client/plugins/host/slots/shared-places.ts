/**
 * Several plug-ins draw into one place of the page. Each gets a box of its own there, so that it takes nothing from the
 * others when it empties its box to draw anew. If a plug-in empties the whole place, the boxes come back.
 */

/** By place, the boxes that belong there. */
const boxes = new WeakMap<Node, Set<HTMLElement>>();
/** The places in which boxes are missing. */
const incomplete = new Set<Node>();

const isBox = (node: Node): node is HTMLElement => (node as HTMLElement).dataset?.modBox !== undefined;
const missingFrom = (place: Node) => boxesIn(place).filter((box) => box.parentNode !== place);

const watcher = new MutationObserver((changes) => {
  for (const { target } of changes) {
    // Safari doesn't notice by itself when what a style asks of ":empty" inside of ":has()" has changed.
    if (isBox(target)) target.toggleAttribute('data-filled', target.hasChildNodes());
    if (missingFrom(target).length === 0) continue;
    // The boxes are back before the user sees it. And a plug-in that empties the place again at once doesn't hold up
    // the page.
    if (incomplete.size === 0) requestAnimationFrame(restore);
    incomplete.add(target);
  }
});

function restore() {
  const places = [...incomplete];
  incomplete.clear();
  // A plug-in may have put the whole place into its box, which then can't go into the place.
  for (const place of places) for (const box of missingFrom(place)) if (!box.contains(place)) place.appendChild(box);
}

export const boxesIn = (place: Node): HTMLElement[] => [...(boxes.get(place) ?? [])];

export function addBox(place: Element, modId: string): HTMLElement {
  const box = document.createElement('div');
  box.dataset.modBox = modId;
  if (!boxes.has(place)) {
    boxes.set(place, new Set());
    watcher.observe(place, { childList: true });
  }
  boxes.get(place)!.add(box);
  watcher.observe(box, { childList: true });
  place.append(box);
  return box;
}

export function removeBox(place: Element, box: HTMLElement) {
  boxes.get(place)?.delete(box);
  box.remove();
}
