/**
 * Ignores the second click of a double click in a box when it hits something else than the first. After the first click
 * something else may lie under the pointer: the next row of a list, or the button that confirms a deletion.
 */
export function dropStrayClicks(box: HTMLElement) {
  let first: Element | null = null;
  const drop = (event: MouseEvent) => {
    const hit = (event.target as Element).closest('button, label, summary, textarea, [role="row"]');
    if (event.detail < 2) first = box.contains(hit) ? hit : null;
    else if (first && hit !== first) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  // A press alone moves the focus, and opens some lists.
  for (const type of ['mousedown', 'click'] as const) document.addEventListener(type, drop, { capture: true });
}
