/** The narrow page has no room for buttons on every row: a long press, or the second mouse button, asks for a row's menu. */
import { isNarrow } from './layout.ts';

const CONV_PICK_MS = 520;
const CONV_PICK_SLOP = 9;
/** The click that ends the press must not open the row. */
const SWALLOW_MS = 800;

/** Calls `open` for the element that matches `selector` and was pressed. */
export function onLongPress(container: HTMLElement, selector: string, open: (row: HTMLElement) => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let start = { x: 0, y: 0 };
  let swallowUntil = 0;
  let isPointerDown = false;
  let isHeld = false;

  const pressed = ({ target }: Event) => {
    const row = (target as Element).closest<HTMLElement>(selector);
    const button = (target as Element).closest('button');
    return isNarrow() && row && (!button || button === row) ? row : null;
  };
  const give = (row: HTMLElement) => {
    clearTimeout(timer);
    // A menu key ends without a click.
    isHeld = isPointerDown;
    if (isHeld) swallowUntil = Infinity;
    open(row);
  };
  const release = () => {
    clearTimeout(timer);
    if (isHeld) swallowUntil = performance.now() + SWALLOW_MS;
    isHeld = isPointerDown = false;
  };

  container.addEventListener('pointerdown', (event) => {
    clearTimeout(timer);
    isPointerDown = true;
    const row = pressed(event);
    if (!row || !event.isPrimary || event.button !== 0) return;
    start = event;
    timer = setTimeout(give, CONV_PICK_MS, row);
  });
  container.addEventListener('pointermove', ({ x, y }) => {
    if (Math.hypot(x - start.x, y - start.y) > CONV_PICK_SLOP) clearTimeout(timer);
  });
  container.addEventListener('pointerleave', () => clearTimeout(timer));
  for (const end of ['pointerup', 'pointercancel']) document.addEventListener(end, release, true);
  container.addEventListener('contextmenu', (event) => {
    const row = pressed(event);
    if (!row) return;
    event.preventDefault();
    if (!isHeld) give(row);
  });
  container.addEventListener(
    'click',
    (event) => {
      if (performance.now() < swallowUntil && isNarrow()) event.stopImmediatePropagation();
    },
    true,
  );
}
