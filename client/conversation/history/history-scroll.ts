/**
 * Keeps what the user reads in its place on the screen when heights above it change: rows are drawn, pictures load,
 * lines break anew in a narrower window. At the end of the history, the user stays at the end. Browsers have scroll
 * anchoring of their own, but not all, so the style sheet switches it off.
 */
import { port } from '../../base/port.ts';
import { elements } from '../../ui/elements.ts';
import { sameWords, wordsBelow } from './words.ts';

const NEAR_PX = 80;
/** The pause after which a scroll counts as finished. */
const REST_MS = 150;

/** The user has gone to the first or the last row by this key, or scrolls down. */
export const userWent = port<['Home' | 'End' | 'down']>('[Chat] 没有翻到对话的开头:');

const history = elements.conversationHistory!;
const historyEnd = document.getElementById('historyEnd')!;

let list: HTMLElement | undefined;
let atEnd = true;
export const isReadingEnd = () => atEnd;
/** The scroll position at the last check, and the sizes that limited it. */
let lastTop = 0;
let lastSizes = { scrollHeight: 0, clientHeight: 0, lineWidth: 0 };
/**
 * What to keep in place, from the outermost element to the innermost, or to words in it, with the distance from the upper
 * edge. An inner one may be drawn anew; then the next outer one counts.
 */
let held: { part: Element | Range; top: number }[] = [];
/**
 * Whether `held` contains the elements at the upper edge. False until these are laid out; the earlier ones count
 * meanwhile.
 */
let isEdgeHeld = false;
/**
 * The list's upper margin, which makes up for changed heights while the user scrolls: in some browsers, a new scroll
 * position would end their scroll. When the scroll has ended, the margin goes back to 0.
 */
let shift = 0;
let restTimer = 0;
let isTouched = false;

const endPosition = () => history.scrollHeight - history.clientHeight;

const topOf = (part: Element | Range) => part.getBoundingClientRect().top - history.getBoundingClientRect().top;

const hold = (...parts: (Element | Range)[]) => (held = parts.map((part) => ({ part, top: topOf(part) })));

/** Whether something still stands in the page. Words that are gone leave an empty range. */
const isThere = (part: Element | Range) => (part instanceof Range ? !part.collapsed : part.isConnected);

export function scrollChatToBottom() {
  atEnd = true;
  shiftList(0);
  history.scrollTop = endPosition();
  // The browser may stop a fraction before that, since sizes are rounded.
  lastTop = history.scrollTop;
  if (list?.lastElementChild) hold(list.lastElementChild);
}

/** Scrolls to a row, which then stays there until the user scrolls on. */
export function scrollToRow(row: HTMLElement) {
  shiftList(0);
  row.scrollIntoView({ block: row.offsetHeight > history.clientHeight ? 'start' : 'center' });
  atEnd = false;
  lastTop = history.scrollTop;
  hold(row);
  isEdgeHeld = true;
}

/**
 * Keeps what the user reads in its place. This runs before each frame; call it after a change of heights only if
 * something reads positions before that.
 */
export function keepPlace() {
  followScroll();
  if (atEnd) scrollChatToBottom();
}

/**
 * How far the user has scrolled since the last check. Browsers scroll, too: up to the end, whenever it is above the scroll
 * position. Several heights may have changed since then, one after the other, as when a bar goes and then a reply comes.
 * So the end may have been further up for a moment than it was before or is now, and anywhere if all lines broke anew.
 */
function scrolledByUser(): number {
  const { scrollTop, scrollHeight, clientHeight } = history;
  const lineWidth = list?.clientWidth ?? 0;
  const lastEnd = lastSizes.scrollHeight - lastSizes.clientHeight;
  const highestEnd =
    lineWidth === lastSizes.lineWidth
      ? Math.min(scrollHeight, lastSizes.scrollHeight) - Math.max(clientHeight, lastSizes.clientHeight)
      : 0;
  // Anywhere between these two, the browser may have scrolled by itself. As sizes are rounded, the end may be a pixel off.
  const [top, bottom] = [highestEnd < lastEnd ? Math.min(lastTop, highestEnd - 1) : lastTop, lastTop];
  lastTop = scrollTop;
  lastSizes = { scrollHeight, clientHeight, lineWidth };
  return Math.min(0, scrollTop - top) + Math.max(0, scrollTop - bottom);
}

function followScroll() {
  // A hidden history has no scroll position.
  if (history.clientHeight === 0) return;
  const scrolled = scrolledByUser();
  if (scrolled < 0) atEnd = false;
  if (scrolled >= 1) userWent.call('down');

  const ledTo = Math.abs(scrolled) > 2 * history.clientHeight && middleRow();
  if (ledTo) hold(ledTo);
  else for (const each of held) each.top -= scrolled;
  const kept = held.findLast(({ part }) => isThere(part));
  const moved = kept && !atEnd ? topOf(kept.part) - kept.top : 0;
  if (Math.abs(moved) >= 1) {
    shiftList(shift - moved);
    // What changed may stand between this part and the outer ones.
    for (const each of held) if (each !== kept) each.top = topOf(each.part);
  }
  const isAtTop = lastTop <= Math.max(0, shift);
  if (isAtTop || !restTimer) settleShift();

  // Any scroll upwards leaves the end, even a slow one.
  if (scrolled >= 0) atEnd ||= endPosition() - lastTop < (scrolled > 0 ? NEAR_PX : 2);
  if (scrolled !== 0 || !kept) isEdgeHeld = false;
  if (!atEnd && !isEdgeHeld) holdUpperEdge();
}

/** The first element that reaches below a height of the screen. */
const firstBelow = (y: number, candidates: Iterable<Element> = []) =>
  [...candidates].find((element) => element.getBoundingClientRect().bottom > y);

/**
 * The row in the middle of the screen, where the browser's own search scrolls to. The rows on the way there aren't laid
 * out yet, so nothing else tells its place.
 */
function middleRow(): Element | undefined {
  const middle = history.getBoundingClientRect().top + history.clientHeight / 2;
  return firstBelow(middle, firstBelow(middle, list?.children)?.children);
}

/**
 * Holds what is at the upper edge: a chunk, one of its rows, and a paragraph of it. A reply that is being written counts
 * more once it fills half the screen: messages may still arrive above it. In the end, a row takes its place.
 */
function holdUpperEdge() {
  const edge = history.getBoundingClientRect().top;
  const atEdge = (candidates: Iterable<Element> = []) => firstBelow(edge, candidates) ?? [...candidates].at(-1);
  const chunk = atEdge(list?.children);
  if (!chunk?.matches('.is-near, .is-at-end')) return;
  const row = atEdge(chunk.children);
  const below = historyEnd.firstElementChild;
  const reply = below && topOf(below) < history.clientHeight / 2 ? below : undefined;
  // A new message is still rising to its place.
  if ([row, reply].some((element) => element?.getAnimations().length)) return void hold(chunk);
  const text = (reply ?? row)?.querySelector('.whitespace-pre-wrap');
  // A text without markup has no paragraphs, however long it is.
  const inner = text ? (atEdge(text.children) ?? wordsBelow(edge, text)) : undefined;
  hold(...[chunk, row, reply, inner].filter((part) => part !== undefined));
  isEdgeHeld = true;
}

/** Stays with the words that the user reads in the preview of a reply, when this row is about to take its place. */
export function readOnIn(row: HTMLElement) {
  const words = held.at(-1);
  if (!(words?.part instanceof Range) || !historyEnd.contains(words.part.startContainer)) return;
  // A plug-in may have put something else in the text's place.
  const text = row.querySelector('.whitespace-pre-wrap');
  const same = text && sameWords(words.part, text);
  if (same) held.push({ part: same, top: words.top });
}

function shiftList(px: number) {
  if (px === shift) return;
  shift = px;
  list!.style.marginTop = `${px}px`;
}

function settleShift() {
  if (shift === 0) return;
  const owed = -shift;
  shiftList(0);
  history.scrollBy(0, owed);
  // The user may have scrolled since the last check. `followScroll` has yet to see that part.
  lastTop = Math.max(0, Math.min(lastTop + owed, endPosition()));
}

function settleSoon() {
  clearTimeout(restTimer);
  restTimer = window.setTimeout(() => {
    if (isTouched) return settleSoon();
    restTimer = 0;
    settleShift();
  }, REST_MS);
}

const resized = new ResizeObserver(keepPlace);

/** Watches the list of a newly opened conversation. */
export function watchList(opened: HTMLElement) {
  if (list) resized.unobserve(list);
  list = opened;
  held = [];
  shift = 0;
  resized.observe(list);
}

/**
 * Scrolls to the first or the last row for the keys Home and End. The browser would end elsewhere, since heights change
 * on the way.
 */
function goToEnd(event: KeyboardEvent) {
  const { target, key, altKey, shiftKey } = event;
  const first = list?.querySelector<HTMLElement>('.message-item');
  if (target !== history || altKey || shiftKey || !first || (key !== 'Home' && key !== 'End')) return;
  event.preventDefault();
  if (key === 'End') scrollChatToBottom();
  else scrollToRow(first);
  userWent.call(key);
}

/** Starts to follow the user's scrolling. */
export function watchChatScroll() {
  history.addEventListener('scroll', () => {
    settleSoon();
    followScroll();
  });
  const followTouch = (event: Event) => (isTouched = (event as TouchEvent).touches.length > 0);
  history.addEventListener(
    'touchstart',
    (event) => {
      followTouch(event);
      // The touched element may be drawn anew, and only it hears of the touch's end then.
      for (const type of ['touchend', 'touchcancel']) event.target!.addEventListener(type, followTouch);
    },
    { passive: true },
  );
  // In Firefox, the wheel moves the page only with the next frames, and a new scroll position would end that.
  history.addEventListener('wheel', ({ deltaY }) => (atEnd &&= deltaY >= 0), { passive: true });
  history.addEventListener('keydown', goToEnd);
  // When the user opens something in a message, it stays in its place.
  history.addEventListener('click', () => {
    atEnd &&= endPosition() - history.scrollTop < NEAR_PX;
    if (!atEnd) holdUpperEdge();
  });
  resized.observe(history);
  resized.observe(historyEnd);
}
