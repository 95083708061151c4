/** Keeps the end of a growing history in sight, as long as the person is there. */
import { elements } from '../../ui/elements.ts';

const NEAR_PX = 80;

const history = elements.conversationHistory!;

let atEnd = true;
let lastTop = 0;

/** Follows the end, but never pulls down a person who reads further up. */
export function stickChatScrollToBottom() {
  if (!atEnd) return;
  history.scrollTop = history.scrollHeight;
  lastTop = history.scrollTop;
}

export function scrollChatToBottom() {
  atEnd = true;
  stickChatScrollToBottom();
}

/** The person is led elsewhere. */
export function releaseChatScroll() {
  atEnd = false;
}

const belowSight = () => history.scrollHeight - history.clientHeight - history.scrollTop;

export function watchChatScroll() {
  history.addEventListener(
    'scroll',
    () => {
      const below = belowSight();
      const { scrollTop } = history;
      // Whoever moves up, however slowly, wants to leave the end. What grows below them doesn't take them away from it.
      atEnd = below < 2 || (scrollTop >= lastTop && (atEnd || below < NEAR_PX));
      lastTop = scrollTop;
    },
    { passive: true },
  );
  // What the person opens, they want to read where it is.
  history.addEventListener('click', () => (atEnd &&= belowSight() < NEAR_PX));
  history.addEventListener('load', stickChatScrollToBottom, true);
  // An on-screen keyboard takes its room from the history.
  new ResizeObserver(stickChatScrollToBottom).observe(history);
}
