/**
 * Finds texts in the page in which hundreds of signs or tabs follow each other, as when a model is stuck in a loop. They
 * would stop the browser for minutes, so the style sheet has their lines broken in a simpler way. This watches the whole
 * page: any text may come from outside, and no screen has to think of it.
 */
import { cutText } from '../base/text.ts';

const LONG_RUN = /(?<![\p{P}\p{S}])[\p{P}\p{S}]{300}|(?<!\t)\t{300}/u;
const MARK = 'data-long-run';

/**
 * Accents and invisible signs that pile up on one letter. Browsers take the time of their number squared to place them,
 * however the lines are broken, so most of them aren't drawn.
 */
const PILE = /(?<![\p{M}\p{Cf}])[\p{M}\p{Cf}]{300,}/u;
const PILES = new RegExp(PILE, 'gu');
const DRAWN = 30;

const has =
  (run: RegExp) =>
  ({ textContent }: Node) =>
    textContent!.length >= 300 && run.test(textContent!);
const hasLongRun = has(LONG_RUN);
const hasPile = has(PILE);

/** Marks the innermost elements that hold such a run. */
function markIn(element: Element) {
  const within = [...element.children].filter(hasLongRun);
  if (within.length > 0) within.forEach(markIn);
  else element.setAttribute(MARK, '');
}

function clearPiles(node: Node) {
  if (node instanceof Text) node.data = node.data.replace(PILES, (pile) => cutText(pile, DRAWN));
  else node.childNodes.forEach(clearPiles);
}

function markChanged(changes: readonly MutationRecord[]) {
  for (const { target, addedNodes } of changes) {
    const texts = target instanceof Text ? [target] : addedNodes;
    for (const node of texts) {
      if (hasPile(node)) clearPiles(node);
      const element = node instanceof Element ? node : node.parentElement;
      if (element && hasLongRun(node)) markIn(element);
      // Another text in it may still hold one.
      else if (element?.hasAttribute(MARK) && !hasLongRun(element)) element.removeAttribute(MARK);
    }
  }
}

const watcher = new MutationObserver(markChanged);
watcher.observe(document.documentElement, { subtree: true, childList: true, characterData: true });

/** Marks at once what has just been drawn, for those who measure it next. */
export const markLongRuns = () => markChanged(watcher.takeRecords());
