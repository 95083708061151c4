import type { Replace } from './prepare.ts';

/**
 * No text has these characters, so the library passes them on, while it drops white space or makes one blank of it. They
 * stand for a line's end, for a blank that code has, and for any white space between the parts of a sentence.
 */
export const LINE_END = '\ufdd0';
export const BLANK = '\ufdd1';
export const GAP = '\ufdd2';

/** Keeps the lines of code and the breaks in a text. Runs in the page. */
export function keepLines(replace: Replace) {
  const [lineEnd, blank, gap] = ['\ufdd0', '\ufdd1', '\ufdd2'];

  const isInline = (node: Node) => !(node instanceof Element) || getComputedStyle(node).display.startsWith('inline');

  /** What stands before or after a text in its line, `edge` where the line begins or ends there. */
  function beside(text: Text, side: 'previousSibling' | 'nextSibling'): 'words' | 'edge' | 'nothing' {
    for (let node: Node = text; ; node = node.parentElement!) {
      let next = node[side];
      while (next instanceof Comment) next = next[side];
      if (next) return isInline(next) ? 'words' : 'edge';
      if (!node.parentElement || !isInline(node.parentElement)) return node === text ? 'nothing' : 'edge';
    }
  }

  replace(Text.prototype, 'nodeValue', (node, text) => {
    if (!text || !node.parentElement) return text;
    const { whiteSpace } = getComputedStyle(node.parentElement);
    if (/^pre|break-spaces/.test(whiteSpace)) {
      const lines = text.replace(/\r?\n/g, lineEnd);
      return whiteSpace === 'pre-line' ? lines : lines.replace(/\s/g, blank);
    }
    const [before, after] = [beside(node, 'previousSibling'), beside(node, 'nextSibling')];
    if (!/\S/.test(text)) return before === 'words' && after === 'words' ? gap : text;
    const start = before === 'edge' || (before === 'words' && /^\s/.test(text)) ? gap : '';
    const end = after === 'edge' || (after === 'words' && /\s$/.test(text)) ? gap : '';
    return start + text.trim() + end;
  });

  // A break has no text, so the library would pass over it.
  const textOfBreak = () => document.createTextNode(lineEnd);
  replace(HTMLBRElement.prototype, 'firstChild', textOfBreak);
  replace(HTMLBRElement.prototype, 'childNodes', () => [textOfBreak()]);

  /** The numbers of a list's items, which are no text either. */
  const numbers = new WeakMap<Element, number>();
  function numberOf(item: HTMLLIElement): number {
    const before = item.previousElementSibling;
    const start = (item.parentElement as HTMLOListElement).start;
    const number = item.hasAttribute('value')
      ? item.value
      : before instanceof HTMLLIElement
        ? (numbers.get(before) ?? numberOf(before)) + 1
        : start;
    numbers.set(item, number);
    return number;
  }
  replace(HTMLLIElement.prototype, 'firstChild', (item, first) => {
    if (!(item.parentElement instanceof HTMLOListElement) || getComputedStyle(item).listStyleType === 'none')
      return first;
    const number = document.createTextNode(`${numberOf(item)}.${gap}`);
    Object.defineProperty(number, 'nextSibling', { value: first });
    return number;
  });
}
