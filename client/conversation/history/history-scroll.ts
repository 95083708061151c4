/**
 * What the user reads stays where it is on the screen, whatever changes its height above: rows that are
 * drawn, pictures that load, lines that break anew in a narrower window. Whoever is at the end stays there.
 * Browsers do the former in their own ways or not at all, so the style sheet switches that off.
 */
import { elements } from '../../ui/elements.ts';

const NEAR_PX = 80;
/** After as long without a move, no scroll is under way. */
const REST_MS = 150;

const history = elements.conversationHistory!;

let list: HTMLElement | undefined;
let atEnd = true;
/** Where the history was scrolled to when it was last looked at. */
let lastTop = 0;
/** What stays in place, with its distance from the upper edge. The inner ones may be drawn anew, so the outer ones stand in. */
let held: { element: Element; top: number }[] = [];
/** False while what stands at the upper edge has yet to be laid out. Until then, what was held before tells where that goes. */
let isEdgeHeld = false;
/**
 * The list's upper margin, which makes up for changed heights while the user scrolls: in some browsers a new
 * scroll position would end their scroll. It goes when the history comes to rest.
 */
let shift = 0;
let restTimer = 0;
let isTouched = false;

const end = () => history.scrollHeight - history.clientHeight;

const topOf = (element: Element) => element.getBoundingClientRect().top - history.getBoundingClientRect().top;

const hold = (...kept: Element[]) => (held = kept.map((element) => ({ element, top: topOf(element) })));

export function scrollChatToBottom() {
  atEnd = true;
  shiftList(0);
  lastTop = history.scrollTop = end();
  if (list?.lastElementChild) hold(list.lastElementChild);
}

/** Leads to a row, which then stays there until the user scrolls on. */
export function scrollToRow(row: HTMLElement) {
  shiftList(0);
  row.scrollIntoView({ block: row.offsetHeight > history.clientHeight ? 'start' : 'center' });
  atEnd = false;
  lastTop = history.scrollTop;
  hold(row);
  isEdgeHeld = true;
}

/** Keeps what the user reads in its place. This runs by itself before each frame. Whoever changes heights calls it too if others may look before that. */
export function keepPlace() {
  followScroll();
  if (atEnd) scrollChatToBottom();
}

function followScroll() {
  // Behind another page it has no scroll position.
  if (history.clientHeight === 0) return;
  // Once it has become shorter, the browser has moved it too.
  const scrolled = history.scrollTop - Math.min(lastTop, end());
  lastTop = history.scrollTop;
  if (scrolled < 0) atEnd = false;

  const ledTo = Math.abs(scrolled) > 2 * history.clientHeight && middleRow();
  if (ledTo) hold(ledTo);
  else for (const each of held) each.top -= scrolled;
  const kept = held.findLast(({ element }) => element.isConnected);
  const moved = kept && !atEnd ? topOf(kept.element) - kept.top : 0;
  if (Math.abs(moved) >= 1) shiftList(shift - moved);
  const isAtTop = lastTop <= Math.max(0, shift);
  if (isAtTop || !restTimer) settleShift();

  // Any scroll upwards leaves the end, however slow.
  if (scrolled >= 0) atEnd ||= end() - lastTop < (scrolled > 0 ? NEAR_PX : 2);
  if (scrolled !== 0 || !kept) isEdgeHeld = false;
  if (!atEnd && !isEdgeHeld) holdUpperEdge();
}

/** The first that reaches below a height of the screen. */
const reaching = (y: number, candidates: Iterable<Element> = []) =>
  [...candidates].find((element) => element.getBoundingClientRect().bottom > y);

/** The row in the middle, where the browser's own search shows what it has found. Rows on the way to it have yet to be laid out, so nothing else tells its place. */
function middleRow(): Element | undefined {
  const middle = history.getBoundingClientRect().top + history.clientHeight / 2;
  return reaching(middle, reaching(middle, list?.children)?.children);
}

/** The chunk at the upper edge, its row there, and the paragraph of a long message. */
function holdUpperEdge() {
  const edge = history.getBoundingClientRect().top;
  const atEdge = (candidates: Iterable<Element> = []) => reaching(edge, candidates) ?? [...candidates].at(-1);
  const chunk = atEdge(list?.children);
  if (!chunk?.matches('.is-near, .is-at-end')) return;
  const row = atEdge(chunk.children);
  const paragraph = atEdge(row?.querySelectorAll('.whitespace-pre-wrap > *'));
  hold(...[chunk, row, paragraph].filter((element) => element !== undefined));
  isEdgeHeld = true;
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
  // Its new position may include what the user has scrolled since the last look, which has yet to be followed.
  lastTop = Math.max(0, Math.min(lastTop + owed, end()));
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

/** Takes the list of the conversation that is opened. */
export function watchList(opened: HTMLElement) {
  if (list) resized.unobserve(list);
  list = opened;
  held = [];
  shift = 0;
  resized.observe(list);
}

/** Leads to the first or the last row. When the browser does it, heights change on the way, and it ends elsewhere. */
function goToEnd(event: KeyboardEvent) {
  const { target, key, altKey, shiftKey } = event;
  const first = list?.querySelector<HTMLElement>('.message-item');
  if (target !== history || altKey || shiftKey || !first || !['Home', 'End'].includes(key)) return;
  event.preventDefault();
  if (key === 'End') scrollChatToBottom();
  else scrollToRow(first);
}

/** Follows the user's scrolling from the start on. */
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
      // What is touched may be drawn anew, and the end of the touch is then told to it alone.
      for (const type of ['touchend', 'touchcancel']) event.target!.addEventListener(type, followTouch);
    },
    { passive: true },
  );
  history.addEventListener('keydown', goToEnd);
  // What the user opens stays where it is.
  history.addEventListener('click', () => {
    atEnd &&= end() - history.scrollTop < NEAR_PX;
    if (!atEnd) holdUpperEdge();
  });
  resized.observe(history);
  resized.observe(document.getElementById('historyEnd')!);
}
