/**
 * What the user copies from the conversation. Browsers would copy a formula as one symbol per line, and lists without
 * their marks, and of a picture only its address on this server. So selections that hold any are written out here:
 * formulas as they were written, lists as in markdown, pictures as themselves.
 */
import { isPictureAddress } from '../../../common/pictures-apart.ts';
import { view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';

const TEXT = '.whitespace-pre-wrap';
const FORMULA = 'math[data-source]';
const PICTURE = 'img.message-image';
/** What can't be selected, as the style sheet has it, or isn't shown. */
const LEFT_OUT =
  '.msg-head > :not(.msg-name, .ai-speaker-name), .ai-voice-card, .turn-summary, .resend-line, .math-display + br, [hidden], .hidden';
const LINE = 'div, li, tr, pre, .math-display';
const PARAGRAPH = '.message-item, p, h2, h3, h4, h5, h6, ul, ol, blockquote, table, .rmd-code';

export function startCopying() {
  document.addEventListener('copy', (event) => {
    // A field has a selection of its own.
    if (event.defaultPrevented || (event.target as Element).matches?.('input, textarea')) return;
    // Ctrl+A reaches the conversation below another page, too.
    if (view.mainPart !== 'conversation' || view.cover) return;
    const range = selectedHistory();
    const copied = range && copyOf(range);
    if (!copied) return;
    event.preventDefault();
    event.clipboardData!.setData('text/plain', copied.text);
    event.clipboardData!.setData('text/html', copied.markup);
  });
}

/** The selected part of the history, with whole formulas. */
function selectedHistory(): Range | null {
  const selection = getSelection();
  const history = elements.conversationHistory!;
  if (!selection || selection.isCollapsed || !selection.getRangeAt(0).intersectsNode(history)) return null;
  const range = selection.getRangeAt(0).cloneRange();
  if (!history.contains(range.startContainer)) range.setStart(history, 0);
  if (!history.contains(range.endContainer)) range.setEnd(history, history.childNodes.length);
  const [first, last] = [range.startContainer, range.endContainer].map((node) => around(node).closest(FORMULA));
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  return range;
}

const around = (node: Node) => (node instanceof Element ? node : node.parentElement!);

/** The selected part as text and as markup; null when the browser copies it just as well. */
function copyOf(range: Range): { text: string; markup: string } | null {
  const parent = around(range.commonAncestorContainer);
  const text = parent.closest<HTMLElement>(TEXT);
  // Lists and tables are none without the elements around them.
  const inner = text ? (parent.cloneNode() as Element) : document.createElement('div');
  inner.append(range.cloneContents());
  if (!inner.querySelector(`${FORMULA}, li, ${PICTURE}`)) return null;
  for (const image of inner.querySelectorAll(PICTURE)) takePicture(image);

  const firstItem = around(range.startContainer).closest('li');
  const firstCopied = inner.querySelector('li');
  if (firstItem && firstCopied) firstCopied.value = numberOf(firstItem);
  for (const element of inner.querySelectorAll(LEFT_OUT)) element.remove();
  let outer = inner;
  for (let next = parent; text && next !== text;) {
    next = next.parentElement!;
    const copy = next.cloneNode() as Element;
    copy.append(outer);
    outer = copy;
  }
  for (const each of text ? [outer] : inner.querySelectorAll(TEXT)) each.setAttribute('style', 'white-space: pre-wrap');
  return { text: writtenOut(inner, text !== null), markup: outer.outerHTML };
}

/** Puts a picture itself in place of its address, which leads nowhere from other computers. */
function takePicture(image: Element) {
  const address = image.getAttribute('src');
  if (!isPictureAddress(address)) return;
  const shown = [...elements.conversationHistory!.querySelectorAll<HTMLImageElement>(PICTURE)].find(
    (each) => each.getAttribute('src') === address && each.naturalWidth > 0,
  );
  if (!shown) return;
  const canvas = document.createElement('canvas');
  [canvas.width, canvas.height] = [shown.naturalWidth, shown.naturalHeight];
  canvas.getContext('2d')!.drawImage(shown, 0, 0);
  image.setAttribute('src', canvas.toDataURL('image/jpeg'));
}

/** The number that the page shows at an item of a numbered list. */
function numberOf(item: HTMLLIElement): number {
  const before = item.previousElementSibling as HTMLLIElement | null;
  if (item.hasAttribute('value')) return item.value;
  return before ? numberOf(before) + 1 : firstNumber(item.parentElement!);
}

const firstNumber = (list: Element) => (list instanceof HTMLOListElement ? list.start : 1);

function writtenOut(box: Element, isText: boolean): string {
  const pieces: string[] = [];
  /** The line breaks before the next words. */
  let breaks = 0;
  const write = (words: string) => {
    if (!words) return;
    if (pieces.length > 0) pieces.push('\n'.repeat(breaks));
    breaks = 0;
    pieces.push(words);
  };
  const writeAll = (parent: Element, keepsSpace: boolean) => {
    let number = firstNumber(parent) - 1;
    for (const node of parent.childNodes) {
      // White space between the tags of a template isn't shown.
      if (node instanceof Text) write(keepsSpace ? node.data : node.data.trim());
      if (!(node instanceof Element)) continue;
      const apart = node.matches(PARAGRAPH) ? 2 : node.matches(LINE) ? 1 : 0;
      breaks = Math.max(breaks, node.previousElementSibling ? apart : Math.min(apart, 1));
      if (node instanceof HTMLLIElement) {
        number = node.hasAttribute('value') ? node.value : number + 1;
        write(parent.matches('ol') ? `${number}. ` : '- ');
      }
      if (node.matches('td + td, th + th')) write('\t');
      if (node.matches('br')) breaks += 1;
      else if (node.matches(FORMULA)) write(node.getAttribute('data-source')!);
      else if (node.matches('.rmd-check')) write(node.textContent ? '[x] ' : '[ ] ');
      else writeAll(node, keepsSpace || node.matches(TEXT));
      breaks = Math.max(breaks, apart);
    }
  };
  writeAll(box, isText);
  return pieces.join('');
}
