import type { Readable } from 'node:stream';
import { setImmediate, setTimeout as wait } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { withoutEnd } from '../../common/text.ts';
import { decodeOutput } from './decoding.ts';

/** The most characters that are shown: 20,000 reach the page, with a note on how the command ended. */
const LONGEST = 19_900;
/** The bytes that are kept of each end: enough for all characters that are shown, whatever their encoding. */
const KEPT_BYTES = 4 * LONGEST;

const PAUSE_MS = 20;
const LAST_OUTPUT_MS = 200;

/**
 * Waits after a program's end for what it has printed just before. Others that it has left in the background may keep its
 * output open for good, so `closed`, which completes with that, gets little time.
 */
export async function lastOutput(closed: Promise<unknown>) {
  await Promise.race([closed, wait(LAST_OUTPUT_MS)]);
  // On a busy computer, that time may be over before the server has read anything, which it does now.
  await setImmediate();
}

/**
 * Reads what a program prints that nobody waits for. Some print without end, which shouldn't keep this server busy; to be
 * cut off would end them.
 */
export function readSlowly(output: Readable, take?: (chunk: Buffer) => void) {
  output.on('data', (chunk: Buffer) => {
    take?.(chunk);
    output.pause();
    setTimeout(() => output.resume(), PAUSE_MS);
  });
}

/** Collects what a command prints: the beginning and the end, however much it is. */
export function collectOutput() {
  const start = Buffer.alloc(KEPT_BYTES);
  const end = Buffer.alloc(KEPT_BYTES);
  let total = 0;

  return {
    add(chunk: Buffer) {
      if (total < KEPT_BYTES) chunk.copy(start, total);
      const last = chunk.subarray(-KEPT_BYTES);
      end.copyWithin(0, last.length);
      last.copy(end, KEPT_BYTES - last.length);
      total += chunk.length;
    },
    /** The output as a terminal would show it, without colours. A note stands for what is missing. */
    text(): string {
      if (total > 2 * KEPT_BYTES) {
        const [last, first] = [characterStart(start, KEPT_BYTES - 1, -1), characterStart(end, 0, 1)];
        return shorten(readable(start.subarray(0, last)), readable(end.subarray(first)), total);
      }
      const rest = end.subarray(KEPT_BYTES - Math.max(0, total - KEPT_BYTES));
      const text = readable(Buffer.concat([start.subarray(0, total), rest]));
      return text.length > LONGEST ? shorten(text, text, total) : text;
    },
  };
}

function shorten(start: string, end: string, total: number): string {
  const note = `\n…（输出共 ${Math.ceil(total / 1024)} KB，中间的部分省略了；要看那一部分，请用更精确的命令）…\n`;
  const half = (LONGEST - note.length) / 2;
  // Neither half may end in half an emoji.
  return start.slice(0, half).replace(/[\uD800-\uDBFF]$/, '') + note + end.slice(-half).replace(/^[\uDC00-\uDFFF]/, '');
}

/** The nearest place where a UTF-8 character begins, so that none is cut in two. */
function characterStart(bytes: Buffer, at: number, step: 1 | -1): number {
  for (let tried = 0; tried < 3 && (bytes[at]! & 0xc0) === 0x80; tried++) at += step;
  return at;
}

/**
 * Titles of windows and addresses of links, which may hold Chinese; and all that begins like a colour. Of a title without
 * an end, only the beginning goes: Node would look for the end in all that follows, each time.
 */
// oxlint-disable-next-line no-control-regex
const UNSEEN = /\x1b\](?:[^\x07\x1b\n]*(?:\x07|\x1b\\))?|\x1b\[[0-?]*[ -/]*[@-~]/g;
/** The way of spinners to the beginning of their line. */
// oxlint-disable-next-line no-control-regex
const TO_START = /\x1b\[1?G/g;

function readable(bytes: Buffer): string {
  const text = decodeOutput(bytes).replace(TO_START, '\r').replace(UNSEEN, '');
  const lines = stripVTControlCharacters(text).replaceAll('\r\n', '\n').split('\n');
  return layOut(lines.map(lastState)).join('\n').replace(CONTROL, '');
}

// oxlint-disable-next-line no-control-regex
const CONTROL = /[\0-\x08\x0b-\x1f\x7f]/g;

/** What a line shows in the end: progress bars return to its beginning to overwrite it. */
function lastState(line: string): string {
  const shown = withoutEnd(line, /\r/);
  return overwritten(shown.slice(shown.lastIndexOf('\r') + 1)).trimEnd();
}

/** What a line shows after steps back, by which progress is counted, and on Macs manuals print their bold letters. */
function overwritten(line: string): string {
  if (!line.includes('\b')) return line;
  const cells: string[] = [];
  let at = 0;
  for (const character of line)
    if (character === '\b') at = Math.max(0, at - 1);
    else cells[at++] = character;
  return cells.join('');
}

/** Between the cells of a row, as in ASCII. Only who has all rows of a table knows how wide its columns are. */
const CELL_END = '\x1f';
/** A column is no wider: beside one long path, all other rows would be mostly blanks. */
const WIDEST = 40;

/** Puts the cells of successive rows below each other. */
function layOut(lines: string[]): string[] {
  const shown: string[] = [];
  for (let from = 0; from < lines.length;) {
    let to = from;
    while (to < lines.length && lines[to]!.includes(CELL_END)) to++;
    for (const row of layOutTable(lines.slice(from, to))) shown.push(row);
    if (to < lines.length) shown.push(lines[to++]!);
    from = to;
  }
  return shown;
}

function layOutTable(lines: string[]): string[] {
  const rows = lines.map((line) => line.split(CELL_END));
  const widths: number[] = [];
  for (const row of rows)
    row.forEach((cell, i) => (widths[i] = Math.max(widths[i] ?? 0, Math.min(widthOf(cell), WIDEST))));
  return rows.map((row) =>
    row
      .map((cell, i) => cell + ' '.repeat(Math.max(0, widths[i]! - widthOf(cell))))
      .join('  ')
      .trimEnd(),
  );
}

/** The columns that a text takes in a terminal, where a Chinese character is as wide as two letters. */
const widthOf = (text: string) =>
  text.replace(/[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff00-\uff60]/g, '__').length;
