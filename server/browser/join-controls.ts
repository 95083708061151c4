import { withoutEnd } from '../../common/text.ts';
import { type Content, everyNode, FIELD, type Node, plain, wordsOf } from './tree.ts';
import { TARGET } from './view/marks.ts';

const SWITCH = /^(checkbox|radio|switch)$/;
/** What may stand between a field and its name. */
const PLAIN = /^(generic|group|img|button|option)$/;
/** What has a line of its own beside the field. */
const THING = new RegExp(`^(link|button|option|tab|treeitem|menuitem\\w*|img|iframe|${TARGET})$`);
/** What pages draw once more for the eye, such as the frame around a field. */
const COPY = /^(group|textbox|combobox)$/;

/** The most fields, and words, that are drawn together. */
const MAX_PARTS = 20;
/** The most characters of a name. Longer words would be cut with it. */
const MAX_NAME = 50;

interface Joined {
  node: Node;
  /** The fields and the words in it that may still belong to what lies around it. */
  fields: Node[];
  words: string[];
}

/**
 * Makes one thing of each control that a page has drawn as several: a checkbox and its label, or a list and the words
 * over it that tell what is chosen.
 */
export const joinControls = (node: Node): Node => joined(node).node;

function joined(original: Node): Joined {
  const node = { ...original };
  const inner = (node.children ?? []).flatMap((each): (Joined | string)[] => {
    if (typeof each === 'string') return [each];
    return each.ariaHidden && COPY.test(each.role) ? [] : [joined(each)];
  });
  const fields = inner.flatMap((each) => (typeof each === 'string' ? [] : each.fields)).slice(0, MAX_PARTS);
  const words = inner.flatMap((each) => (typeof each === 'string' ? each : each.words)).slice(0, MAX_PARTS);
  if (node.children) node.children = inner.map((each) => (typeof each === 'string' ? each : each.node));

  if (FIELD.test(node.role)) {
    const [inside] = fields;
    const hasOptions = everyNode(node.children ?? []).some(({ role }) => role === 'option');
    const showsChoice = node.role === 'combobox' && !hasOptions;
    node.name ||= inside?.name ?? '';
    node.text ||= inside?.text ?? '';
    if (showsChoice) node.text ||= words.filter((each) => bare(each) !== bare(node.name!)).join('、');
    // Some have the browser's own field inside, which can't be seen. What else is there stays, in a box of its own: options
    // right in a field would pass for the browser's, which are typed and not pressed.
    const others = outermost(node.children ?? []).filter((each) => !FIELD.test(each.role));
    if (inside || showsChoice) node.children = [{ role: 'generic', children: others }];
    return { node, fields: [node], words: [] };
  }
  if (!/^(generic|listitem|paragraph)$/.test(node.role)) {
    const own = THING.test(node.role) ? [] : [node.name, node.text, ...words];
    return { node, fields, words: own.flatMap((each) => each || []) };
  }
  for (const each of [node.text, node.name])
    if (each && !words.some((word) => bare(word).includes(bare(each)))) words.push(each);

  // Where the fields tell all the words in this box, only they stay.
  const [field] = fields;
  if (!field || fields.length === MAX_PARTS || words.length === MAX_PARTS) return { node, fields, words };
  if (fields.length === 1 && !field.name) field.name = nameBeside(node, field, words);
  const own = fields.map((each) => bare(`${each.name ?? ''}${each.text ?? ''}${wordsOf(each)}`));
  if (!words.every((each) => own.some((text) => text.includes(bare(each))))) return { node, fields, words };
  delete node.cursor;
  node.children = outermost(node.children ?? []);
  return { node, fields, words: [] };
}

/** The only words beside a field, if they can be its name. What follows a text may also be a hint. */
function nameBeside(box: Node, field: Node, words: readonly string[]): string {
  const [name, ...others] = words.filter(bare);
  const [first, ...rest] = box.children ?? [];
  const isBefore = first && (typeof first === 'string' || !everyNode([first]).includes(field));
  const isPlain = everyNode([first ?? '', ...rest]).every((each) => PLAIN.test(each.role) || each === field);
  const isName =
    name && name.length <= MAX_NAME && others.length === 0 && isPlain && (isBefore || SWITCH.test(field.role));
  return isName ? withoutEnd(plain(name).replace(/^[\s*]+/, ''), /[\s:：*]/) : '';
}

/** The fields and other things in these contents, without the words around them. */
const outermost = (contents: readonly Content[]): Node[] =>
  contents.flatMap((each) => {
    if (typeof each === 'string') return [];
    return FIELD.test(each.role) || THING.test(each.role) ? [each] : outermost(each.children ?? []);
  });

/** A text without what may differ between a label and a name. */
const bare = (text: string) => plain(text).replace(/[\s:：*、]/g, '');
