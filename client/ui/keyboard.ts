/** Whether an input method takes the key to compose characters. Older web views only set the code 229. */
export function isComposingKey({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return isComposing || keyCode === 229;
}

let isLastTouch = false;
for (const type of ['pointerdown', 'keydown'] as const)
  addEventListener(type, (event) => (isLastTouch = (event as PointerEvent).pointerType === 'touch'), { capture: true });

/**
 * Whether the user has last touched the screen, and used neither mouse nor keys. The click itself doesn't say so in every
 * browser.
 */
export const isTouching = () => isLastTouch;

/** Lets Escape empty a search field. In an empty field, Escape leaves the layer that the field is in. */
export function emptyByEscape(field: HTMLInputElement, emptied: () => void) {
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !field.value || isComposingKey(event)) return;
    event.stopPropagation();
    field.value = '';
    emptied();
  });
}

/**
 * Keyboard navigation for a long list, which is a single Tab stop (a roving tabindex). Up, Down, Home
 * and End move between rows, Left and Right between the buttons of a row. Rows and buttons start with
 * a `tabIndex` of -1.
 */
export function navigateByArrows(list: HTMLElement, rowSelector: string) {
  /** The row that Tab leads to: the last one that had the focus. */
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
    /** Call this after drawing the list: if the Tab stop is gone, `row` becomes the new one, else the first row. */
    settle(row?: HTMLElement | null): HTMLElement | null {
      if (!list.contains(stop)) setStop(row ?? list.querySelector<HTMLElement>(rowSelector));
      return stop;
    },
  };
}
