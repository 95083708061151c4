import type { View } from './prepare.ts';

/** Keeps the lines of code, the breaks in a text and what is struck out. Runs in the page. */
export function keepLines({ replace, remember, marks }: View) {
  const { LINE_END, BLANK, GAP, STRUCK, STRUCK_END } = marks;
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

  // "12⁹⁹" would be read as 1299.
  const raised = (node: Node, text: string | null) =>
    node.parentElement?.localName === 'sup' && !node.previousSibling ? text && text.replace(/^\s*(?=\d)/, '^') : text;
  replace(Text.prototype, 'nodeValue', raised);
  replace(Text.prototype, 'textContent', raised);

  replace(Text.prototype, 'nodeValue', (node, text) => {
    if (!text || !node.parentElement) return text;
    const { whiteSpace } = getComputedStyle(node.parentElement);
    if (/^pre|break-spaces/.test(whiteSpace)) {
      const lines = text.replace(/\r?\n/g, LINE_END);
      return whiteSpace === 'pre-line' ? lines : lines.replace(/\s/g, BLANK);
    }
    const [before, after] = [beside(node, 'previousSibling'), beside(node, 'nextSibling')];
    if (!/\S/.test(text)) return before === 'words' && after === 'words' ? GAP : text;
    const start = before === 'edge' || (before === 'words' && /^\s/.test(text)) ? GAP : '';
    const end = after === 'edge' || (after === 'words' && /\s$/.test(text)) ? GAP : '';
    return start + text.trim() + end;
  });

  /** A line through a box goes through all that flows in it. */
  const isStruck = remember((box): boolean => {
    const { textDecorationLine, display, position } = getComputedStyle(box);
    if (textDecorationLine.includes('line-through')) return true;
    const flows = !display.startsWith('inline-') && position !== 'absolute' && position !== 'fixed';
    return flows && box.parentElement !== null && isStruck(box.parentElement);
  });
  const struck = (node: Node, text: string | null) =>
    text && /\S/.test(text) && node.parentElement && isStruck(node.parentElement)
      ? `${STRUCK}${text}${STRUCK_END}`
      : text;
  replace(Text.prototype, 'nodeValue', struck);
  replace(Text.prototype, 'textContent', struck);

  // A break has no text, so the library would pass over it.
  const textOfBreak = () => document.createTextNode(LINE_END);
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
    const number = document.createTextNode(`${numberOf(item)}.${GAP}`);
    Object.defineProperty(number, 'nextSibling', { value: first });
    return number;
  });
}
