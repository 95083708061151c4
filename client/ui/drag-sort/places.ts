/**
 * Decides where a dragged item would fall. The answer goes by the places that all items had at the press, and not by
 * the page: there they make way for the item, and the answer would change with every one that moves.
 */

interface Place {
  element: Element;
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Items side by side. `y` is the centre of the first one. */
interface Row {
  y: number;
  places: Place[];
}

type DragSnapshot = readonly Row[];

interface Point {
  x: number;
  y: number;
}

const ROW_TOLERANCE_PX = 8;

/** How far above or below a container the pointer may be before the item leaves it, or how far inside before it returns. */
const EDGE_PX = 24;

/** The centres of a container's items, the dragged one included, in rows from left to right. */
export function buildFlatDragSnapshot(container: Element, itemSelector: string): DragSnapshot {
  const rows: Row[] = [];
  const places = [...container.children]
    .filter((element) => element.matches(itemSelector))
    .map(placeOf)
    .filter(({ width, height }) => width > 0 || height > 0)
    .sort((a, b) => a.y - b.y);
  for (const place of places) {
    const row = rows.find(({ y }) => Math.abs(y - place.y) <= Math.max(ROW_TOLERANCE_PX, place.height / 2));
    if (row) row.places.push(place);
    else rows.push({ y: place.y, places: [place] });
  }
  for (const row of rows) row.places.sort((a, b) => a.x - b.x);
  return rows;
}

function placeOf(element: Element): Place {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { element, x: left + width / 2, y: top + height / 2, width, height };
}

/**
 * The element before which the dragged item falls when its centre is at this point; null for the end of the container,
 * and the item itself for the place that it came from. Undefined over what it can be dropped on: while it is there,
 * nothing moves, or the target would slip away.
 */
export function pickDragInsertTarget(
  rows: DragSnapshot,
  item: Element,
  centre: Point,
  isDropTarget: (element: Element) => boolean,
): Element | null | undefined {
  const isOther = ({ element }: Place) => element !== item;
  const all = rows.flatMap(({ places }) => places);
  const others = all.filter(isOther);
  const own = rows.findIndex(({ places }) => places.some(({ element }) => element === item));
  if (others.length === 0) return own < 0 ? null : item;

  const distance = ({ y }: Row) => Math.abs(y - centre.y);
  const nearest = rows.reduce((best, row) => (distance(row) < distance(best) ? row : best));
  if (nearest.places.some(({ element }) => isDropTarget(element))) return undefined;
  // In its own row the item passes another one centre by centre. In every other row it takes the place of the one that
  // it covers: further down that one moves up, further up it moves down.
  const lean = Math.sign(own < 0 ? centre.y - nearest.y : rows.indexOf(nearest) - own);
  const width = rows[own]?.places.find(({ element }) => element === item)?.width ?? 0;
  const left = Math.min(...all.map((place) => place.x - place.width / 2)) + width / 2;
  const right = Math.max(...all.map((place) => place.x + place.width / 2)) - width / 2;
  // A hand that strays sideways out of the list means its outermost column.
  const x = lean === 0 ? centre.x : Math.max(left, Math.min(right, centre.x));
  const isPassed = (place: Place) => place.x < x + (lean * Math.max(place.width, width)) / 2;

  const before = rows.slice(0, rows.indexOf(nearest)).flatMap(({ places }) => places);
  const passed = [...before, ...nearest.places.filter(isPassed)].filter(isOther).length;
  return others[passed]?.element ?? null;
}

/** Whether the item is now outside the container that it came from. The band at the edges keeps it from flickering between the two. */
export function hasLeft({ left, right, top, bottom }: DOMRect, { x, y }: Point, wasOutside: boolean): boolean {
  const band = wasOutside ? -EDGE_PX : EDGE_PX;
  return x < left || x > right || y < top - band || y > bottom + band;
}
