/** Finds the words that the user reads in a long text. When its lines break anew, they stand elsewhere in it. */

const LETTERS = /\p{L}/gu;
/** The address of a link with words of its own, or its beginning. */
const ADDRESS = /\]\([^)\s]*/g;

/** The first letter that reaches below a height of the screen, in a text without markup. */
export function wordsBelow(y: number, box: Element): Range | undefined {
  const text = [...box.childNodes].find((node): node is Text => node instanceof Text && node.data !== '');
  if (!text) return undefined;
  const range = new Range();
  let [from, to] = [0, text.length - 1];
  while (from < to) {
    const middle = (from + to) >> 1;
    select(range, text, middle);
    if (range.getBoundingClientRect().bottom > y) to = middle;
    else from = middle + 1;
  }
  // Blank lines have no letter, and other heights than the space between paragraphs.
  return select(range, text, from + Math.max(0, text.data.slice(from).search(LETTERS)));
}

/** The same words once the text has its markup, which has next to no letters of its own but in addresses. */
export function sameWords({ startContainer, startOffset }: Range, box: Element): Range | undefined {
  const read = (startContainer as Text).data.slice(0, startOffset).replace(ADDRESS, '');
  let before = read.match(LETTERS)?.length ?? 0;
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    for (const { index } of text.data.matchAll(LETTERS)) if (before-- === 0) return select(new Range(), text, index);
  }
  return undefined;
}

function select(range: Range, text: Text, at: number): Range {
  range.setStart(text, at);
  range.setEnd(text, at + 1);
  return range;
}
