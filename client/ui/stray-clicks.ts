/**
 * The second press of a double click that began in this box means what the first one hit. Something
 * else may lie under the pointer by then: the next row after one was removed, or the button that
 * confirms a deletion. Nothing happens to that.
 */
export function dropStrayClicks(box: HTMLElement) {
  let first: Element | null = null;
  const drop = (event: MouseEvent) => {
    const hit = (event.target as Element).closest('button, label, summary');
    if (event.detail < 2) first = box.contains(hit) ? hit : null;
    else if (first && hit !== first) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  document.addEventListener('click', drop, { capture: true });
}
