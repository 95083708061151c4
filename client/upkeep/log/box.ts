/** The box of the log tab: a note, and below it the lines. */
import { LOG_CAPACITY } from '../../../common/log-lines.ts';
import type { LogEntry } from '../../../common/protocol/log.ts';
import { painted } from '../../ui/motion.ts';
import { draw } from '../../ui/template.ts';
import { lineView } from './line-view.ts';

/** The page reacts between two blocks, and laying out long lines takes the browser a while. */
const BLOCK_CHARACTERS = 10_000;
/** What a line has before its message, roughly. */
const LINE_HEAD = 60;

/** Who sees the newest lines wants to see the next, too. */
const NEAR_END_PX = 60;

const box = document.getElementById('logPageBox')!;
const lines = box.getElementsByClassName('log-line');

export const lineCount = () => lines.length;

/** Shows a note in place of all lines. New lines follow below it. */
export function showNote(text: string, className = '') {
  // Screen readers would read it out again with each poll.
  if (box.textContent === text) return;
  const note = Object.assign(document.createElement('p'), { className: `log-note ${className}`, textContent: text });
  box.replaceChildren(note);
}

/** Shows these lines alone, the last ones first, and their end. Ends early once they aren't wanted any more. */
export async function fillBox(entries: readonly LogEntry[], isWanted: () => boolean) {
  let follows = true;
  box.replaceChildren();
  for (const block of blocksOf(entries).reverse()) {
    if (!isWanted()) return;
    box.prepend(drawn(block));
    if (follows) scrollToEnd();
    await painted();
    // The user may have begun to read.
    follows = isNearEnd();
  }
}

/** Adds lines at the end. Where `follows` is true and the end was in sight, it stays there. */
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
