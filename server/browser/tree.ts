import { inOneLine } from '../../common/text.ts';
import { BLANK, CHOSEN, GAP, LINE_END, STRUCK, STRUCK_END } from './view/marks.ts';

/** A node of the page's accessibility tree, as the library gives it. */
export interface Node {
  role: string;
  name?: string;
  text?: string;
  /** The name by which the library finds the element. */
  ref?: string;
  url?: string;
  placeholder?: string;
  cursor?: string;
  baseURI?: string;
  children?: Content[];
  [state: string]: unknown;
}
export type Content = Node | string;

/** Whether a node is an embedded page of which only the browser's error shows. */
export const hasFailed = ({ baseURI }: Node) => baseURI?.startsWith('chrome-error:') === true;

/** These nodes and all that lie in them. */
export function everyNode(contents: readonly Content[], found: Node[] = []): Node[] {
  for (const each of contents) {
    if (typeof each === 'string') continue;
    found.push(each);
    everyNode(each.children ?? [], found);
  }
  return found;
}

/** The roles of what can be filled in or ticked. */
export const FIELD = /^(textbox|searchbox|combobox|spinbutton|slider|checkbox|radio|switch)$/;

/** The roles of parts of a sentence. */
export const INLINE = /^(link|emphasis|strong|code|superscript|subscript|insertion|deletion|mark|time)$/;

const ICONS = /（图标 [\w-]+）/g;
export const isIcon = (name: string) => name !== '' && !name.replace(ICONS, '').trim();
/** A text without the names of its icons, if it has other words. */
export function withoutIcons(text: string): string {
  const icons = text.match(ICONS);
  if (!icons) return text;
  const words = text.replace(ICONS, '');
  return plain(words) ? words : icons[0];
}

/**
 * The words of a part of the page. `known` keeps them, for whoever asks about boxes that lie in each other: a page may
 * have put hundreds around a long text.
 */
export function wordsOf(content: Content, known?: Map<Node, string>): string {
  if (typeof content === 'string') return content;
  const before = known?.get(content);
  if (before !== undefined) return before;
  const inside = () =>
    (content.children ?? []).map((each) =>
      typeof each === 'string' || INLINE.test(each.role) ? wordsOf(each, known) : ` ${wordsOf(each, known)} `,
    );
  const words = withoutIcons(content.name || content.text || inside().join('').trim());
  known?.set(content, words);
  return words;
}

const MARKS = new RegExp(`[${LINE_END}${GAP}]`, 'g');
/** The ends of struck out words, and where such words go on. */
const STRIKES = new RegExp(`${STRUCK_END}(\\s*)${STRUCK}|${STRUCK}\\s*|\\s*${STRUCK_END}`, 'g');

/** Icons are letters that only the page's font knows. */
const NO_TEXT = new RegExp(`[${CHOSEN}\\ue000-\\uf8ff\\u{f0000}-\\u{10ffff}]`, 'gu');

/** A text in one line, which doesn't begin like one of a thing. */
export const plain = (text: string) =>
  inOneLine(text.replace(NO_TEXT, '').replace(MARKS, ' '))
    .replace(STRIKES, (_, between?: string) => between ?? '~~')
    .replaceAll(BLANK, ' ')
    .replace(/^((?:[-~\s\p{C}]|\d+\.)*)\[(\s*\d+\s*)\]/u, '$1［$2］');
