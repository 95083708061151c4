/**
 * Makes the browser's back gesture lead through the page. On a narrow page, each place and layer above the home view has
 * an entry in the browser's history. This module alone adds and removes entries; they never change the address.
 *
 * Browsers skip the entries of a page that adds one before the user has touched it, or before they have touched it again
 * after going back. Entries that come too early wait for the next touch.
 */
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { layersChanged } from '../../ui/layers.ts';
import { addressOpening } from '../../ui/open-address.ts';
import { goBack, waysBack } from './back.ts';

/** The member of an entry's state that holds how many entries of this page lie before it. */
const INDEX = 'ostrelIndex';

/** How long the browser may take for a step. Some steps it never takes, and doesn't say so. */
const STEP_LIMIT_MS = 1000;

/** The pause before the entries follow what is open. By then, most browsers have told that the page is being left. */
const SETTLE_MS = 50;

const TOUCHES = ['mousedown', 'pointerup', 'touchend', 'keydown'];

/** The index of the entry on which the browser is. */
let at = 0;
/** The last entry to which the browser could go forward. */
let last = 0;
/** The index to which a step of our own is under way. Until it ends, nothing is added. */
let goal: number | null = null;
let stepTimer: ReturnType<typeof setTimeout> | undefined;
let isTouched = false;
let isWaiting = false;
/** Whether the page is being left, until the user touches it again: a step of ours would keep it here. */
let isLeaving = false;

export function startHistory() {
  // After a reload, the browser is still on an entry of what was open before.
  const index = indexOf(history.state);
  if (index === null) write('replaceState', 0);
  at = last = index ?? 0;
  addEventListener('popstate', ({ state }) => follow(indexOf(state)));
  for (const type of TOUCHES) addEventListener(type, notice, { capture: true, passive: true });
  const leave = () => void (isLeaving = true);
  addressOpening.add(leave);
  // Plug-ins don't announce it.
  addEventListener('beforeunload', leave);
  for (const change of [changes.view, layersChanged]) change.add(settleSoon);
}

/** Null for the entries of others, such as a plug-in's link to `#`. */
function indexOf(state: unknown): number | null {
  const index = (state as Record<string, unknown> | null)?.[INDEX];
  return typeof index === 'number' ? index : null;
}

function notice(event: Event) {
  isLeaving = false;
  // Browsers don't count this key as a touch either.
  if (event instanceof KeyboardEvent && event.key === 'Escape') return;
  isTouched = true;
  settleSoon();
}

const wantedIndex = () => (view.narrow ? waysBack().length : 0);

/** The browser has gone to another entry: by the user's gesture, or by a step of our own. */
function follow(index: number | null) {
  if (index === null) return;
  const isOwnStep = index === goal;
  // The browser may have skipped entries. Still the user has gone back once.
  const isBack = !isOwnStep && index < Math.min(at, wantedIndex());
  at = index;
  last = Math.max(last, at);
  if (isOwnStep) goal = null;
  if (isBack) {
    isTouched = false;
    goBack();
  }
  settleSoon();
}

/** Brings the entries into line a moment later: what closes one layer may open another, or leave the page. */
function settleSoon() {
  if (isWaiting) return;
  isWaiting = true;
  setTimeout(() => {
    isWaiting = false;
    if (goal === null && !isLeaving) settle();
  }, SETTLE_MS);
}

function settle() {
  const wanted = wantedIndex();
  if (wanted > at && isTouched) add(wanted);
  // What the user wanted to leave may have stayed open: then its entry lies ahead.
  else if (Math.min(wanted, last) !== at) step(Math.min(wanted, last));
}

function add(wanted: number) {
  while (at < wanted && write('pushState', at + 1)) {
    at += 1;
    last = at;
  }
}

/** False if the browser refuses: by an error, or silently, when a page has written too often. */
function write(how: 'pushState' | 'replaceState', index: number): boolean {
  try {
    history[how]({ [INDEX]: index }, '');
  } catch {
    return false;
  }
  return indexOf(history.state) === index;
}

function step(to: number) {
  goal = to;
  clearTimeout(stepTimer);
  stepTimer = setTimeout(() => (goal = null), STEP_LIMIT_MS);
  history.go(to - at);
}
