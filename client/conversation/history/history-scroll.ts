/** Keeps the end of a growing history in sight, as long as the user is there. */
import { elements } from '../../ui/elements.ts';

const NEAR_PX = 80;

const history = elements.conversationHistory!;

let atEnd = true;
let lastTop = 0;

/** Follows the end, but never pulls down a user who reads further up. */
export function stickChatScrollToBottom() {
  if (!atEnd) return;
  history.scrollTop = history.scrollHeight;
  lastTop = history.scrollTop;
}

export function scrollChatToBottom() {
  atEnd = true;
  stickChatScrollToBottom();
}

/** Before the page itself scrolls to another place. */
export function releaseChatScroll() {
  atEnd = false;
}

const distanceToBottom = () => history.scrollHeight - history.clientHeight - history.scrollTop;

/** Whatever comes in above an element doesn't move it on the screen. Not every browser sees to that itself. */
export function keepInPlace(element: Element | null, change: () => void) {
  const topBefore = element?.getBoundingClientRect().top ?? 0;
  change();
  if (!element?.isConnected || atEnd) return;
  const moved = element.getBoundingClientRect().top - topBefore;
  if (Math.abs(moved) >= 1) history.scrollTop += moved;
  // This was no scroll of the user's.
  lastTop = history.scrollTop;
}

export function watchChatScroll() {
  history.addEventListener(
    'scroll',
    () => {
      const below = distanceToBottom();
      const { scrollTop } = history;
      // Any scroll upwards leaves the end, however slow. New content below doesn't.
      if (scrollTop > lastTop) atEnd ||= below < NEAR_PX;
      else if (scrollTop < lastTop) atEnd = false;
      atEnd ||= below < 2;
      lastTop = scrollTop;
    },
    { passive: true },
  );
  // What the user opens stays where it is.
  history.addEventListener('click', () => (atEnd &&= distanceToBottom() < NEAR_PX));
  history.addEventListener('load', stickChatScrollToBottom, true);
  // An on-screen keyboard takes its room from the history.
  new ResizeObserver(stickChatScrollToBottom).observe(history);
}
