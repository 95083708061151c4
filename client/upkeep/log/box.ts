/** The box of the log tab: a note, and below it the lines. */
import { LOG_CAPACITY } from '../../../common/log-lines.ts';
import type { LogEntry } from '../../../common/protocol/log.ts';
import { painted } from '../../ui/motion.ts';
import { draw } from '../../ui/template.ts';
import { lineView } from './line-view.ts';

/** The size of a block: the page reacts between two, and laying out long lines takes the browser a while. */
const BLOCK_CHARACTERS = 10_000;
/** The rough length of what a line has before its message. */
const LINE_HEAD = 60;

/** The distance from the end within which the box follows new lines. */
const NEAR_END_PX = 60;

const box = document.getElementById('logPageBox')!;
const lines = box.getElementsByClassName('log-line');

export const lineCount = () => lines.length;

/** Shows a note in place of all lines. New lines follow below it. */
export function showNote(text: string, className = '') {
  // A screen reader would read out the same note with each poll.
  if (box.textContent === text) return;
  const note = Object.assign(document.createElement('p'), { className: `log-note ${className}`, textContent: text });
  box.replaceChildren(note);
}

/**
 * Shows only these lines, building the last ones first, and scrolls to their end. Stops when nobody wants them any
 * more.
 */
export async function fillBox(entries: readonly LogEntry[], isWanted: () => boolean) {
  let follows = true;
  box.replaceChildren();
  for (const block of blocksOf(entries).reverse()) {
    if (!isWanted()) return;
    box.prepend(drawn(block));
    if (follows) scrollToEnd();
    await painted();
    // The user may have begun to read earlier lines.
    follows = isNearEnd();
  }
}

/** Adds lines at the end. If the end was in sight and `follows` is true, the box scrolls along. */
export async function addToBox(entries: readonly LogEntry[], isWanted: () => boolean, follows: () => boolean) {
  for (const block of blocksOf(entries)) {
    if (!isWanted()) return;
    const scrolls = follows() && isNearEnd();
    box.append(drawn(block));
    while (lines.length > LOG_CAPACITY) box.firstElementChild!.remove();
    if (scrolls) scrollToEnd();
    await painted();
  }
}

function blocksOf(entries: readonly LogEntry[]): LogEntry[][] {
  const blocks: LogEntry[][] = [];
  let room = 0;
  for (const entry of entries) {
    if (room <= 0) {
      blocks.push([]);
      room = BLOCK_CHARACTERS;
    }
    blocks.at(-1)!.push(entry);
    room -= LINE_HEAD + entry.message.length;
  }
  return blocks;
}

function drawn(block: readonly LogEntry[]): HTMLElement {
  const element = document.createElement('div');
  draw(element, block.map(lineView));
  return element;
}

const isNearEnd = () => box.scrollHeight - box.scrollTop - box.clientHeight < NEAR_END_PX;
const scrollToEnd = () => (box.scrollTop = box.scrollHeight);
