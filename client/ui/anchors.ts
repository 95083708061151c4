/** Links within one text, such as `[用法](#用法)`. Browsers would open the whole program in a new tab. */
import { prefersReducedMotion } from './motion.ts';

/** Links within a text as our markdown renderer writes them. Plug-ins have links of their own. */
const LINK = 'a[href^="#"][target="_blank"]';
/** The right button, which opens the browser's menu. */
const RIGHT = 2;
const BLOCK = '.rmd-p, .rmd-h, .rmd-list, .rmd-quote, .rmd-table-wrap';

export function startAnchors() {
  const follow = (event: MouseEvent) => {
    const link = event.target instanceof Element && event.target.closest(LINK);
    if (!link || event.button === RIGHT) return;
    event.preventDefault();
    const text = link.closest(BLOCK)?.parentElement;
    const anchor = anchorOf(decode(link.getAttribute('href')!.slice(1)));
    if (text) goTo(findHeading(text, anchor) ?? (anchor === '' || anchor === 'top' ? text.firstElementChild : null));
  };
  document.addEventListener('click', follow);
  // The middle button fires `auxclick`.
  document.addEventListener('auxclick', follow);
}

export const showHeading = (heading: Element) =>
  heading.scrollIntoView({ block: 'start', behavior: prefersReducedMotion() ? 'auto' : 'smooth' });

/** Scrolls to a part of the text. The Tab key goes on from there. */
function goTo(block: Element | null) {
  if (!(block instanceof HTMLElement)) return;
  block.tabIndex = -1;
  block.focus({ preventScroll: true });
  showHeading(block);
}

function decode(anchor: string): string {
  try {
    return decodeURIComponent(anchor);
  } catch {
    return anchor;
  }
}

/**
 * The anchor of a heading with these words. Code hosts name it in the same way, but also put dashes in place of emoji
 * and marks, which few authors write.
 */
const anchorOf = (text: string) =>
  text
    .normalize()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\s-]+/gu, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '');

/** The heading with this anchor. Of several with the same words, the second is called "words-1". */
function findHeading(text: Element, wanted: string): Element | null {
  const uses = new Map<string, number>();
  for (const heading of text.querySelectorAll(':scope > .rmd-h')) {
    const words = anchorOf(heading.textContent);
    let anchor = words;
    while (uses.has(anchor)) {
      uses.set(words, uses.get(words)! + 1);
      anchor = `${words}-${uses.get(words)}`;
    }
    uses.set(anchor, 0);
    if (anchor === wanted) return heading;
  }
  return null;
}
