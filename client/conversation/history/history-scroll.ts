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

export function watchChatScroll() {
  history.addEventListener('scroll', () => {
    const { scrollTop, scrollHeight, clientHeight } = history;
    const below = scrollHeight - clientHeight - scrollTop;
    // Whoever moves up, however slowly, wants to leave the end.
    atEnd = below < 2 || (below < NEAR_PX && scrollTop >= lastTop);
    lastTop = scrollTop;
  }, { passive: true });
  // An on-screen keyboard takes its room from the history.
  new ResizeObserver(stickChatScrollToBottom).observe(history);
}
