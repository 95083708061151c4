/** Keeps the page as high as its visible part, also while an on-screen keyboard covers the rest. */
import { isNarrow } from '../../base/layout.ts';
import { scrollChatToBottom } from '../../conversation/history/history-scroll.ts';
import { elements } from '../../ui/elements.ts';

/** The moments at which the page scrolls to the focused field: the layout changes while the keyboard slides in. */
const KEYBOARD_MS = [0, 180, 360];

/** On a lower page than this, in px, a field with the focus means that an on-screen keyboard covers the rest. */
const BESIDE_KEYBOARD = 560;

/** How long a tap may take that ends the typing. Whatever the bottom bar moves or covers must still be hit. */
const TAP_MS = 400;

let lastHeight = 0;

export function followViewport() {
  for (const type of ['focusin', 'focusout']) document.addEventListener(type, followTyping);
  addEventListener('resize', syncViewportHeight);
  visualViewport?.addEventListener('resize', syncViewportHeight);
  visualViewport?.addEventListener('scroll', syncViewportHeight);
  for (const input of [elements.initialTextInput!, elements.textInput!])
    input.addEventListener('focus', () => keepFocusedComposerVisible(input));
  syncViewportHeight();
}

/** Zooming in makes the visible part smaller, which must not shrink the page. */
const visibleHeight = () => Math.round((visualViewport && visualViewport.height * visualViewport.scale) || innerHeight);

function syncViewportHeight() {
  const { style } = document.documentElement;
  const height = visibleHeight();
  const top = isNarrow() ? Math.max(0, visualViewport?.offsetTop ?? 0) : 0;
  if (height) style.setProperty('--app-height', `${height}px`);
  style.setProperty('--viewport-offset-top', `${Math.round(top)}px`);
  followTyping();
  // The keyboard has just opened, maybe over the field of a dialog or a page.
  if (height < lastHeight && isTyping()) document.activeElement!.scrollIntoView({ block: 'nearest' });
  lastHeight = height;
}

/** Makes room on a narrow page while the user types: the bottom bar goes. */
function followTyping() {
  if (isTyping()) showTyping();
  else setTimeout(showTyping, TAP_MS);
}

const showTyping = () => document.body.classList.toggle('is-typing', isTyping());

/** The height comes last, since it may need a layout. */
const isTyping = () =>
  document.activeElement?.matches(':read-write') === true && isNarrow() && visibleHeight() < BESIDE_KEYBOARD;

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
