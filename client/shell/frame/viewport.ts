/** Keeps the page as high as its visible part, also while an on-screen keyboard covers the rest. */
import { isNarrow } from '../../base/layout.ts';
import { scrollChatToBottom } from '../../conversation/history/history-scroll.ts';
import { elements } from '../../ui/elements.ts';

/** The moments at which the page scrolls to the focused field: the layout changes while the keyboard slides in. */
const KEYBOARD_MS = [0, 180, 360];

export function followViewport() {
  addEventListener('resize', syncViewportHeight);
  visualViewport?.addEventListener('resize', syncViewportHeight);
  visualViewport?.addEventListener('scroll', syncViewportHeight);
  for (const input of [elements.initialTextInput!, elements.textInput!])
    input.addEventListener('focus', () => keepFocusedComposerVisible(input));
  syncViewportHeight();
}

function syncViewportHeight() {
  const { style } = document.documentElement;
  // Zooming in makes the visible part smaller, which must not shrink the page.
  const height = Math.round((visualViewport && visualViewport.height * visualViewport.scale) || innerHeight);
  const top = isNarrow() ? Math.max(0, visualViewport?.offsetTop ?? 0) : 0;
  if (height) style.setProperty('--app-height', `${height}px`);
  style.setProperty('--viewport-offset-top', `${Math.round(top)}px`);
}

function keepFocusedComposerVisible(input: HTMLElement) {
  if (!isNarrow()) return;
  for (const delay of KEYBOARD_MS) {
    setTimeout(() => {
      if (document.activeElement !== input) return;
      syncViewportHeight();
      input.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      if (input === elements.textInput) scrollChatToBottom();
    }, delay);
  }
}
