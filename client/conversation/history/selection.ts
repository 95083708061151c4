/** Keeps words of a message selected when their text is drawn anew: the nodes that they stood in are gone then. */
import { elements } from '../../ui/elements.ts';
import { sameEdge } from './words.ts';

const history = elements.conversationHistory!;

/**
 * Calls `change`, and selects the same words again if it has replaced them. `successor` takes the place of a text that is
 * gone.
 */
export function keepSelection<Result>(change: () => Result, successor?: Element | null): Result {
  const selection = getSelection();
  if (!selection) return change();
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  // Asked for `isCollapsed`, Chromium first lays out the whole page.
  if (anchorNode === focusNode && anchorOffset === focusOffset) return change();
  const { startContainer, startOffset, endContainer, endOffset } = selectedWords(selection);
  const isForward = anchorNode === startContainer && anchorOffset === startOffset;
  const findStart = finder(startContainer, startOffset, true);
  const findEnd = finder(endContainer, endOffset, false);
  const result = change();
  const isAsBefore =
    selection.anchorNode === anchorNode &&
    selection.anchorOffset === anchorOffset &&
    selection.focusNode === focusNode &&
    selection.focusOffset === focusOffset;
  if (isAsBefore) return result;
  const start = findStart(successor);
  const end = findEnd(successor);
  if (start && end) selection.setBaseAndExtent(...(isForward ? start : end), ...(isForward ? end : start));
  return result;
}

const textAround = (node: Node) =>
  (node instanceof Element ? node : node.parentElement)?.closest('.whitespace-pre-wrap');

/**
 * The selected range without what a triple click adds to it: it reaches to the beginning of whatever follows, even below
 * the conversation.
 */
function selectedWords(selection: Selection): Range {
  const range = selection.getRangeAt(0).cloneRange();
  const text = textAround(range.startContainer);
  if (!text || textAround(range.endContainer)) return range;
  const beyond = range.cloneRange();
  beyond.setStartAfter(text);
  if (!history.contains(range.endContainer)) beyond.setEnd(history, history.childNodes.length);
  if (beyond.toString().trim() === '') range.setEnd(text, text.childNodes.length);
  return range;
}

/** Notes where the selected words begin or end. The function that it returns finds the same place later. */
function finder(node: Node, offset: number, isStart: boolean) {
  const box = textAround(node);
  if (!box) return (): [Node, number] | undefined => (node.isConnected ? [node, offset] : undefined);
  const written = box.textContent;
  const before = new Range();
  before.setStart(box, 0);
  before.setEnd(node, offset);
  const { length } = before.toString();
  return (successor?: Element | null): [Node, number] | undefined => {
    const text = box.isConnected ? box : successor;
    return text ? sameEdge(written, length, isStart, text) : undefined;
  };
}
