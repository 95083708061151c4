/** Finds the words that the user reads in a long text. When its lines break anew, they stand elsewhere in it. */

const LETTER = /\p{L}/u;
/** Letters, and what markup hides: addresses behind words, and commands in formulas. */
const PARTS = /\]\([^)\s]*|\\[a-z]+|\p{L}/giu;
/** With how many letters the same words are looked for: fewer if there is markup among them. */
const LENGTHS = [16, 8, 4];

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
  return select(range, text, from + Math.max(0, text.data.slice(from).search(LETTER)));
}

/** The same words once the text has its markup. */
export function sameWords({ startContainer, startOffset }: Range, box: Element): Range | undefined {
  // A browser that translates the page takes texts out of it.
  if (!(startContainer instanceof Text)) return undefined;
  const at = sameLetter(startContainer.data, startOffset, box.textContent);
  return at === undefined ? undefined : select(new Range(), ...placeOf(at, box));
}

/**
 * Where selected words begin or end once their text has other markup. `edge` is the index in the text as it was written,
 * from which on, or up to which, they were selected.
 */
export function sameEdge(written: string, edge: number, isStart: boolean, box: Element): [Text, number] | undefined {
  const isSelected = ({ index }: { index: number }) => (isStart ? index >= edge : index < edge);
  const letters = lettersIn(written);
  const letter = isStart ? letters.find(isSelected) : letters.findLast(isSelected);
  const text = box.textContent;
  let at = letter && sameLetter(written, letter.index, text);
  if (at === undefined) return undefined;
  // The signs between that letter and the edge are selected, too. Those of the markup are gone.
  const step = isStart ? -1 : 1;
  for (let index = letter!.index + step; isSelected({ index }) && index >= 0; index += step)
    if (text[at + step] === written[index]) at += step;
  const [node, offset] = placeOf(at, box);
  return [node, isStart ? offset : offset + 1];
}

/** The index that the first letter from an index of one text on has in another text. */
function sameLetter(written: string, from: number, text: string): number | undefined {
  const letters = lettersIn(written);
  const before = letters.filter(({ index }) => index < from).length;
  const words = letters.slice(before, before + LENGTHS[0]!).join('');
  const others = lettersIn(text);
  return others[findNear(others.join(''), words, before)]?.index;
}

/** The node that has this letter of a box's text, and the letter's index in it. */
function placeOf(at: number, box: Element): [Text, number] {
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  let text = texts.nextNode() as Text;
  while (at >= text.length) {
    at -= text.length;
    text = texts.nextNode() as Text;
  }
  return [text, at];
}

const lettersIn = (text: string) => [...text.matchAll(PARTS)].filter(([part]) => part.length === 1);

/** Where a text has these words, as close as possible to a place: markup has a few more letters of its own. */
function findNear(text: string, words: string, place: number): number {
  for (const length of LENGTHS) {
    const start = words.slice(0, length);
    const found = [text.lastIndexOf(start, place), text.indexOf(start, place)].filter((at) => at >= 0);
    if (found.length > 0) return found.reduce((one, other) => (place - one <= other - place ? one : other));
  }
  return place;
}

function select(range: Range, text: Text, at: number): Range {
  range.setStart(text, at);
  range.setEnd(text, at + 1);
  return range;
}
