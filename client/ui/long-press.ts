/** A long press or a right click on a row opens its menu, where there is no room for buttons on every row. */

const LONG_PRESS_MS = 520;
const MAX_MOVE_PX = 9;
/** How long the click that follows a long press may take. That click must not open the row. */
const CLICK_DELAY_MS = 800;

/** Calls `open` with the row that was pressed long. `selector` matches the rows. */
export function onLongPress(container: HTMLElement, selector: string, open: (row: HTMLElement) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let start = { x: 0, y: 0 };
  let ignoreClicksUntil = 0;
  let isPointerDown = false;
  let isHeld = false;

  const rowOf = ({ target }: Event) => {
    const row = (target as Element).closest<HTMLElement>(selector);
    const button = (target as Element).closest('button');
    return row && (!button || button === row) ? row : null;
  };
  const openMenu = (row: HTMLElement) => {
    clearTimeout(timer);
    // No click follows the keyboard's menu key.
    isHeld = isPointerDown;
    if (isHeld) ignoreClicksUntil = Infinity;
    open(row);
  };
  const release = () => {
    clearTimeout(timer);
    if (isHeld) ignoreClicksUntil = performance.now() + CLICK_DELAY_MS;
    isHeld = isPointerDown = false;
  };

  container.addEventListener('pointerdown', (event) => {
    clearTimeout(timer);
    isPointerDown = true;
    ignoreClicksUntil = 0;
    const row = rowOf(event);
    if (!row || !event.isPrimary || event.button !== 0) return;
    start = event;
    timer = setTimeout(openMenu, LONG_PRESS_MS, row);
  });
  container.addEventListener('pointermove', ({ x, y }) => {
    if (Math.hypot(x - start.x, y - start.y) > MAX_MOVE_PX) clearTimeout(timer);
  });
  container.addEventListener('pointerleave', () => clearTimeout(timer));
  for (const end of ['pointerup', 'pointercancel']) document.addEventListener(end, release, true);
  container.addEventListener('contextmenu', (event) => {
    const row = rowOf(event);
    if (!row) return;
    event.preventDefault();
    if (!isHeld) openMenu(row);
  });
  container.addEventListener(
    'click',
    (event) => {
      if (performance.now() < ignoreClicksUntil) event.stopImmediatePropagation();
    },
    true,
  );
}
