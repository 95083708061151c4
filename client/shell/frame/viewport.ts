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
  for (const type of ['focusin', 'focusout']) document.addEventListener(type, followFocus);
  addEventListener('resize', syncViewportHeight);
  visualViewport?.addEventListener('resize', syncViewportHeight);
  visualViewport?.addEventListener('scroll', syncViewportHeight);
  for (const input of [elements.initialTextInput!, elements.textInput!])
    input.addEventListener('focus', () => keepFocusedComposerVisible(input));
  syncViewportHeight();
}

/** Whether something has the focus for which an on-screen keyboard may be open. What a frame holds is unknown. */
const mayHaveKeyboard = () => document.activeElement?.matches(':read-write, iframe') === true;

const isZoomed = () => visualViewport !== null && visualViewport.scale > 1.01;

/**
 * The part of the page that the user can see, or reach by panning when they have zoomed in.
 *
 * Most browsers make the page smaller when the keyboard opens. Those of iOS lay it over the page and move what is in
 * sight. They may still tell so when it has closed, so without a field in use, all of the page counts as visible.
 */
function visiblePart() {
  const whole = document.documentElement.clientHeight;
  const visible = Math.round((visualViewport && visualViewport.height * visualViewport.scale) || innerHeight);
  const height = mayHaveKeyboard() ? visible : Math.max(visible, whole);
  const covered = Math.max(0, whole - height);
  const top = isZoomed() ? 0 : Math.round(visualViewport?.offsetTop ?? 0);
  return { height, covered, top: Math.max(0, Math.min(top, covered)) };
}

function syncViewportHeight() {
  const { style, classList } = document.documentElement;
  const { height, covered, top } = visiblePart();
  if (height) style.setProperty('--app-height', `${height}px`);
  style.setProperty('--viewport-offset-top', `${top}px`);
  classList.toggle('is-covered', covered > 0);
  // On a narrow page, the bottom bar makes room while the user types.
  const isTyping = height < BESIDE_KEYBOARD && isNarrow() && document.activeElement?.matches(':read-write') === true;
  document.body.classList.toggle('is-typing', isTyping);
  // The keyboard has just opened, maybe over the field of a dialog or a page.
  if (height < lastHeight && (covered || isTyping)) document.activeElement!.scrollIntoView({ block: 'nearest' });
  lastHeight = height;
}

function followFocus() {
  if (mayHaveKeyboard()) syncViewportHeight();
  else setTimeout(endTyping, TAP_MS);
}

function endTyping() {
  syncViewportHeight();
  // On iOS, the page may stay where the keyboard has pushed it.
  if (!mayHaveKeyboard() && !isZoomed()) scrollTo(0, 0);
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
