/** Ignores what browsers take for the user's wish although it isn't: for all of the page, also for plug-ins. */
import { UNSEEN } from './early-presses.ts';
import { isTouching } from './keyboard.ts';

// The second press of a double click, when it was meant for what has gone meanwhile. After the first one something else
// may lie there: the next row of a list, the button that confirms a deletion, or the page below a dialog.

/**
 * How soon after the last press, and how near to it, a finger taps twice. Phones don't count taps; with a mouse, the
 * system does.
 */
const DOUBLE_TAP_MS = 500;
const DOUBLE_TAP_PX = 40;

/** What a press is meant for as a whole: a control, or else the layer around it. */
const PRESSED = 'button, a, label, summary, input, select, textarea, [role="row"], .modal-overlay, [popover], body';
/** Plug-ins may replace their buttons with each press, and mean the next one for them, too. */
const OF_PLUGIN = '[data-mod], [data-mod-box], .mod-settings-pane';

const pressedAt = (hit: Element | null) => hit?.closest(OF_PLUGIN) ?? hit?.closest(PRESSED) ?? null;

interface Press {
  /** Null once it has gone. */
  hit: Element | null;
  x: number;
  y: number;
  time: number;
}

const NONE: Press = { hit: null, x: 0, y: 0, time: -Infinity };
/** The last press that counted; null if one has come too early since, which is then made again. */
let last: Press | null = NONE;

/** Call this when an element that stays comes to mean something else, such as the button of the next question. */
export const notePressedGone = () => void (last = { ...(last ?? NONE), hit: null });

function isRepeated({ detail, clientX, clientY, timeStamp }: MouseEvent, { x, y, time }: Press): boolean {
  const isNear = Math.hypot(clientX - x, clientY - y) < DOUBLE_TAP_PX;
  return detail > 1 || (isTouching() && isNear && timeStamp - time < DOUBLE_TAP_MS);
}

/** Whether something else has taken the place of what was pressed last. */
const hasGone = ({ hit, x, y }: Press) => !hit || pressedAt(document.elementFromPoint(x, y)) !== hit;

function dropStray(event: MouseEvent) {
  // Scripts, keys and screen readers click without a pointer.
  if (event.detail === 0) return;
  const hit = pressedAt(event.target as Element);
  if (event.type === 'mousedown' && hit?.classList.contains(UNSEEN)) last = null;
  else if (last && isRepeated(event, last) && hit !== last.hit && hasGone(last)) {
    event.preventDefault();
    event.stopImmediatePropagation();
  } else if (event.type === 'mousedown') {
    last = { hit, x: event.clientX, y: event.clientY, time: event.timeStamp };
  }
}

// A press alone moves the focus, and opens some lists.
for (const type of ['mousedown', 'click'] as const) addEventListener(type, dropStray, { capture: true });

// A held Enter. It would press a button again and again, and answer each question that the button asks. In a text, it
// makes lines.

/** Where the key that is held was pressed. */
let heldIn: EventTarget | null = null;

function dropHeldEnter(event: KeyboardEvent) {
  // A plug-in's own elements hide what is in them.
  const [target = null] = event.composedPath();
  if (!event.repeat) heldIn = target;
  else if (event.key === 'Enter' && !(target === heldIn && isLongText(target))) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

const isLongText = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('textarea'));

addEventListener('keydown', dropHeldEnter, { capture: true });

// The wheel over a number field that has the focus: Chromium and Safari would change the number in place of scrolling.

function keepNumber() {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement) || field.type !== 'number' || field.readOnly) return;
  // The browser handles the wheel right after this event. The field keeps its focus, and what was typed.
  field.readOnly = true;
  setTimeout(() => (field.readOnly = false));
}

addEventListener('wheel', keepNumber, { capture: true, passive: true });
