/**
 * What the user reads stays where it is on the screen, whatever changes its height above: rows that are
 * drawn, pictures that load, lines that break anew in a narrower window. Whoever is at the end stays there.
 * Browsers do the former in their own ways or not at all, so the style sheet switches that off.
 */
import { elements } from '../../ui/elements.ts';

const NEAR_PX = 80;

const history = elements.conversationHistory!;

let list: Element | undefined;
let atEnd = true;
/** Where the history was scrolled to when its contents were last in place. */
let lastTop = 0;
/** What is kept in place, with its distance from the upper edge. The inner ones may be drawn anew, so the outer ones stand in. */
let held: { element: Element; top: number }[] = [];

const end = () => history.scrollHeight - history.clientHeight;

const topOf = (element: Element) => element.getBoundingClientRect().top - history.getBoundingClientRect().top;

const hold = (...kept: Element[]) => (held = kept.map((element) => ({ element, top: topOf(element) })));

export function scrollChatToBottom() {
  atEnd = true;
  held = [];
  lastTop = history.scrollTop = end();
}

/** Leads to a row, which then stays there until the user scrolls on. */
export function scrollToRow(row: HTMLElement) {
  row.scrollIntoView({ block: row.offsetHeight > history.clientHeight ? 'start' : 'center' });
  atEnd = false;
  lastTop = history.scrollTop;
  hold(row);
}

/** To be called after a change of heights, if the page must not look wrong before the next frame is drawn. */
export function keepPlace() {
  noteScroll();
  if (atEnd) scrollChatToBottom();
}

function noteScroll() {
  // Behind another page it has no scroll position.
  if (history.clientHeight === 0) return;
  // Once it has become shorter, the browser has moved it too.
  const scrolled = history.scrollTop - Math.min(lastTop, end());
  if (scrolled < 0) atEnd = false;
  const kept = held.findLast(({ element }) => element.isConnected);
  const moved = kept ? topOf(kept.element) - kept.top + scrolled : 0;
  // Unlike a new `scrollTop`, this lets a scroll go on that is under way.
  if (Math.abs(moved) >= 1) history.scrollBy(0, moved);
  lastTop = history.scrollTop;
  // Any scroll upwards leaves the end, however slow.
  if (scrolled >= 0) atEnd ||= end() - lastTop < (scrolled > 0 ? NEAR_PX : 2);
  if (atEnd) held = [];
  else if (scrolled !== 0 || !kept) holdUpperEdge();
}

/** The chunk at the upper edge, its row there, and the paragraph of a long message. */
function holdUpperEdge() {
  const atEdge = (elements: Iterable<Element> = []) =>
    [...elements].find((element) => element.getBoundingClientRect().bottom > history.getBoundingClientRect().top);
  const chunk = atEdge(list?.children);
  const row = atEdge(chunk?.children);
  const paragraph = atEdge(row?.querySelectorAll('.whitespace-pre-wrap > *'));
  hold(...[chunk, row, paragraph].filter((element) => element !== undefined));
}

const resized = new ResizeObserver(keepPlace);

/** Takes the list of the conversation that is opened. */
export function watchList(opened: Element) {
  if (list) resized.unobserve(list);
  list = opened;
  resized.observe(list);
}

export function watchChatScroll() {
  history.addEventListener('scroll', noteScroll, { passive: true });
  // What the user opens stays where it is.
  history.addEventListener('click', () => (atEnd &&= end() - history.scrollTop < NEAR_PX));
  resized.observe(history);
  resized.observe(document.getElementById('historyEnd')!);
}
