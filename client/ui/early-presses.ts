/**
 * A dialog that comes by itself appears under the finger and the keys of a user who is doing something else. So it takes
 * only presses that begin once they can have seen it.
 */

/** How long such a dialog must be in sight before a press can be meant for it. */
const UNSEEN_MS = 500;
/** The class of the dialog until then. Presses hit none of its parts, but the dialog as a whole. */
export const UNSEEN = 'is-unseen';

let isHandled = false;
for (const type of ['click', 'keydown', 'change', 'popstate'])
  addEventListener(
    type,
    () => {
      isHandled = true;
      setTimeout(() => (isHandled = false));
    },
    { capture: true },
  );

/** Whether the page is just handling what the user has done. What it opens then doesn't come by itself. */
export const isAnsweringUser = () => isHandled;

/**
 * Keeps a dialog that has come by itself from presses and keys that begin before the user can have seen it. Returns a
 * function that ends this early.
 */
export function keepFromEarlyPresses(dialog: HTMLElement): () => void {
  const over = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isSeen = false;
  /** Whether a press or a key is held. If it began too early, it also ends without an effect. */
  let isHeld = false;

  const end = () => {
    clearTimeout(timer);
    over.abort();
    dialog.classList.remove(UNSEEN);
  };
  /** Scripts press for a user who has decided elsewhere. */
  const listen = (types: string[], hear: (event: Event) => void) => {
    const options = { capture: true, signal: over.signal };
    for (const type of types) dialog.addEventListener(type, (event) => event.isTrusted && hear(event), options);
  };
  listen(['pointerdown', 'keydown'], (event) => {
    const { key, repeat } = event as KeyboardEvent;
    if (isSeen && !repeat) return end();
    isHeld = true;
    if (key === 'Enter' || key === 'Escape') event.stopPropagation();
  });
  listen(['pointerup', 'pointercancel', 'keyup'], () => (isHeld = false));
  listen(['click'], (event) => {
    event.preventDefault();
    event.stopPropagation();
    if (isSeen && !isHeld) end();
  });
  // In a hidden tab, the first frame comes when the user returns.
  requestAnimationFrame(() => {
    if (over.signal.aborted) return;
    timer = setTimeout(() => {
      isSeen = true;
      dialog.classList.remove(UNSEEN);
      if (!isHeld) end();
    }, UNSEEN_MS);
  });
  dialog.classList.add(UNSEEN);
  return end;
}
