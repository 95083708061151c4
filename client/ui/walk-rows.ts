/**
 * Makes a long list one stop for Tab. Up, down, Home and End walk from row to row, right and left
 * through the buttons of a row. Rows and buttons are built with a `tabIndex` of -1.
 */
export function walkRows(list: HTMLElement, rowSelector: string) {
  /** The row to which Tab leads: the one in which the keys were last. */
  let stop: HTMLElement | null = null;

  function setStop(row: HTMLElement | null) {
    if (stop) stop.tabIndex = -1;
    stop = row;
    if (stop) stop.tabIndex = 0;
  }

  list.addEventListener('focusin', ({ target }) =>
    setStop((target as Element).closest<HTMLElement>(rowSelector) ?? stop),
  );
  list.addEventListener('keydown', (event) => {
    const target = event.target as HTMLElement;
    const row = target.closest<HTMLElement>(rowSelector);
    if (!row || event.altKey || event.ctrlKey || event.metaKey) return;
    const rows = [...list.querySelectorAll<HTMLElement>(rowSelector)];
    const at = rows.indexOf(row);
    const inRow = [row, ...row.querySelectorAll('button')];
    const atInRow = inRow.indexOf(target);
    const ways: Readonly<Record<string, HTMLElement | undefined>> = {
      ArrowDown: rows[at + 1],
      ArrowUp: rows[at - 1],
      Home: rows[0],
      End: rows.at(-1),
      ArrowRight: inRow[atInRow + 1],
      ArrowLeft: inRow[atInRow - 1],
    };
    const next = ways[event.key];
    if (!next) return;
    event.preventDefault();
    next.focus({ preventScroll: true });
    next.scrollIntoView({ block: 'nearest' });
  });

  return {
    /** After the list was drawn: where the stop is gone, this row takes its place, or else the first. Returns the stop. */
    settle(row?: HTMLElement | null): HTMLElement | null {
      if (!list.contains(stop)) setStop(row ?? list.querySelector<HTMLElement>(rowSelector));
      return stop;
    },
  };
}
