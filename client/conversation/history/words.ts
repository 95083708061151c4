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
  const places: [text: Text, at: number][] = [];
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    for (const { index } of lettersIn(text.data)) places.push([text, index]);
  }
  const written = lettersIn((startContainer as Text).data);
  const before = written.filter(({ index }) => index < startOffset).length;
  const words = written.slice(before, before + LENGTHS[0]!).join('');
  const place = places[findNear(places.map(([text, at]) => text.data[at]).join(''), words, before)];
  return place && select(new Range(), ...place);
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
