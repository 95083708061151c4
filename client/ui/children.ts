/**
 * Gives a box these children in this order. Those that are there already stay in place, with all
 * that the person has opened, selected or scrolled in them. One that fades out may finish.
 */
export function setChildren(box: Element, wanted: readonly Element[]) {
  const kept = new Set(wanted);
  for (const child of [...box.children]) {
    if (!kept.has(child) && !isLeaving(child)) child.remove();
  }
  let place = box.firstElementChild;
  for (const child of wanted) {
    while (place && isLeaving(place)) place = place.nextElementSibling;
    if (child === place) place = place.nextElementSibling;
    else box.insertBefore(child, place);
  }
}

const isLeaving = (child: Element) => child.classList.contains('animate-overlay-out');
