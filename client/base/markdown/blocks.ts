import { escapeMarkdownText, renderInline } from './inline.ts';

const HEADING = /^(#{1,6})\s+(.+)$/;
const RULE = /^\s{0,3}([-*_])(?:\s*\1){2,}\s*$/;
const QUOTE = /^\s*>/;
/** Nobody counts to a thousand: "1998. 我出生了" is a sentence. */
const ITEM = /^\s*(?:[-*+]|(\d{1,3})[.)])\s+(.*)$/;
const TASK = /^\[([ xX])\]\s+(.*)$/;
/** The start of a line that ends the paragraph before it. */
const BREAKS_PARAGRAPH = /^\s*(?:#{1,6}\s|>|```|~~~|(?:[-*+]|\d{1,3}[.)])\s)/;

// A code block in backquotes, for other patterns that must skip code. One that is never closed runs to the end of the
// text.
export const BACKQUOTED_CODE = '(?<!`)(?<fence>`{3,})(?!`)[\\s\\S]*?(?:(?<!`)\\k<fence>(?!`)|(?![\\s\\S]))';
export const TILDED_CODE = '(?<![^\\n])~~~[\\w+-]*\\n[\\s\\S]*?(?:\\n~~~|(?![\\s\\S]))';

/** The most columns of a table. Each row gets as many cells as the head, so a malicious head could create millions. */
const MAX_COLUMNS = 64;

interface Block {
  markup: string;
  /** The index of the line after the block. */
  end: number;
}

/** The attribute for boxes that scroll sideways: without it, no key would reach their ends in Safari. */
const FOCUSABLE = 'tabindex="0"';

/** Parses the block that starts at a line; null when another kind of block starts there. */
type Reader = (lines: readonly string[], at: number) => Block | null;

/** The readers of all blocks. The first that finds its block wins. */
const READERS: readonly Reader[] = [readCode, readHeading, readRule, readTable, readQuote, readList, readParagraph];

export function renderBlocks(text: unknown): string[] {
  const lines = toLines(text);
  const blocks: string[] = [];
  for (let at = 0; at < lines.length;) {
    const block = lines[at]!.trim() ? readBlock(lines, at) : null;
    if (block) blocks.push(block.markup);
    at = block?.end ?? at + 1;
  }
  return blocks;
}

/** Splits a text into lines, at everything that `.` doesn't match; otherwise the patterns above would fail. */
export const toLines = (text: unknown) => String(text ?? '').split(/\r\n?|[\n\u2028\u2029]/);

function readBlock(lines: readonly string[], at: number): Block | null {
  for (const read of READERS) {
    const block = read(lines, at);
    if (block) return block;
  }
  return null;
}

/**
 * The first line of a code block. After tildes, only a language name may follow: "~~~好呀" is a drawn-out voice, not
 * code.
 */
const FENCE = /^(?:(`{3,})(?![^`]*`)\s*(\S*)|(~~~)\s*([\w+-]*)$)/;

/** Reads a code block. One that is never closed runs to the end of the text. */
export function readFence(lines: readonly string[], at: number): { label: string; code: string[]; end: number } | null {
  const [, backquotes, language, tildes, word] = FENCE.exec(lines[at]!.trim()) ?? [];
  const marker = backquotes ?? tildes;
  if (!marker) return null;
  const label = language ?? word ?? '';
  let end = at + 1;
  while (end < lines.length && lines[end]!.trim() !== marker) end += 1;
  return { label, code: lines.slice(at + 1, end), end: end + 1 };
}

function readCode(lines: readonly string[], at: number): Block | null {
  const fence = readFence(lines, at);
  if (!fence) return null;
  const label = fence.label && `<span class="rmd-code-lang">${escapeMarkdownText(fence.label)}</span>`;
  return {
    markup: `<div class="rmd-code">${label}<pre ${FOCUSABLE}><code>${escapeMarkdownText(fence.code.join('\n'))}</code></pre></div>`,
    end: fence.end,
  };
}

export function readHeadingLine(line: string): { level: number; text: string } | null {
  const [, marks, text] = HEADING.exec(line.trimEnd()) ?? [];
  return marks && text ? { level: marks.length, text: text.replace(/(?<=\S)\s+#+$/, '') } : null;
}

function readHeading(lines: readonly string[], at: number): Block | null {
  const heading = readHeadingLine(lines[at]!);
  if (!heading) return null;
  const { level, text } = heading;
  // The page already has an h1.
  const tag = `h${Math.max(2, level)}`;
  return { markup: `<${tag} class="rmd-h rmd-h${level}">${renderInline(text)}</${tag}>`, end: at + 1 };
}

function readRule(lines: readonly string[], at: number): Block | null {
  return RULE.test(lines[at]!) ? { markup: '<hr class="rmd-hr">', end: at + 1 } : null;
}

/** Splits a row into cells. In code, a bar is no end of a cell, with a backslash before it or not. */
const splitRow = (line: string) =>
  line
    .trim()
    .replace(/`[^`]+`/g, (code) => code.replace(/\\?\|/g, '\0'))
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map((cell) => cell.replaceAll('\0', '|').trim());

const TAG_OR_BREAK = /<code>[^<]*<\/code>|<[^<>]*>|&lt;br\s{0,9}\/?&gt;/gi;

/** The markup of a cell, in which only `<br>` can begin a new line. */
const cellMarkup = (cell: string) =>
  renderInline(cell).replace(TAG_OR_BREAK, (found) => (found.startsWith('&') ? '<br>' : found));

/** A short cell with a number that could break in it, such as a date or "5 / 12". It stays on one line. */
const FIGURE = /^(?=.*\d)(?=.*[\s/–-])[^\u3040-\u9fff]{1,20}$/;

/** Whether a table's head is at this line. A dash alone below it is an empty item of a list. */
const isTable = (lines: readonly string[], at: number) =>
  lines[at]!.includes('|') &&
  lines[at + 1]?.trim() !== '-' &&
  splitRow(lines[at + 1] ?? '').every((cell) => /^:?-+:?$/.test(cell)) &&
  splitRow(lines[at]!).length <= MAX_COLUMNS;

function readTable(lines: readonly string[], at: number): Block | null {
  if (!isTable(lines, at)) return null;
  const head = splitRow(lines[at]!);
  const rows: string[][] = [];
  let end = at + 2;
  for (; lines[end]?.includes('|'); end++) {
    const cells = splitRow(lines[end]!);
    rows.push(head.map((_, column) => cells[column] ?? ''));
  }
  const row = (cells: string[]) =>
    `<tr>${cells.map((cell) => `<td${FIGURE.test(cell) ? ' class="is-figure"' : ''}>${cellMarkup(cell)}</td>`).join('')}</tr>`;
  const headRow = `<tr>${head.map((cell) => `<th>${cellMarkup(cell)}</th>`).join('')}</tr>`;
  const table = `<table class="rmd-table"><thead>${headRow}</thead><tbody>${rows.map(row).join('')}</tbody></table>`;
  return { markup: `<div class="rmd-table-wrap" ${FOCUSABLE}>${table}</div>`, end };
}

function readQuote(lines: readonly string[], at: number): Block | null {
  const quoted: string[] = [];
  for (let end = at; QUOTE.test(lines[end] ?? ''); end++) quoted.push(lines[end]!.replace(/^\s*>\s?/, ''));
  if (quoted.length === 0) return null;
  const text = quoted.map((line) => (line.trim() ? renderInline(line) : '<br>')).join(' ');
  return { markup: `<blockquote class="rmd-quote">${text}</blockquote>`, end: at + quoted.length };
}

interface Item {
  /** Empty for a bullet. */
  number: string;
  text: string;
}

function readItem(lines: readonly string[], at: number): Item | null {
  const line = lines[at];
  if (line === undefined || RULE.test(line) || isTable(lines, at)) return null;
  const [, number = '', text] = ITEM.exec(line) ?? [];
  return text === undefined ? null : { number, text };
}

/** Reads a list. Nested lists are not supported: indentation is ignored. */
function readList(lines: readonly string[], at: number): Block | null {
  const first = readItem(lines, at);
  if (!first) return null;
  const items = [first];
  for (
    let item = readItem(lines, at + 1);
    item && Boolean(item.number) === Boolean(first.number);
    item = readItem(lines, at + items.length)
  )
    items.push(item);
  const markup = first.number
    ? numberedList(items)
    : `<ul class="rmd-list">${items.map((item) => itemMarkup(item)).join('')}</ul>`;
  return { markup, end: at + items.length };
}

/**
 * A list with the numbers that were written: a countdown counts down, and a list whose items are apart goes on. Where
 * all are the same, the page is to count.
 */
function numberedList(items: readonly Item[]): string {
  const isUncounted = items.every(({ number }) => number === items[0]!.number);
  const numbers = items.map(({ number }, at) => Number(number) + (isUncounted ? at : 0));
  const start = numbers[0] === 1 ? '' : ` start="${numbers[0]}"`;
  const markup = items.map((item, at) => {
    const follows = at === 0 || numbers[at] === numbers[at - 1]! + 1;
    return itemMarkup(item, follows ? '' : ` value="${numbers[at]}"`);
  });
  const width = numbers.some((number) => number > 99) ? ' is-long' : '';
  return `<ol class="rmd-list${width}"${start}>${markup.join('')}</ol>`;
}

function itemMarkup({ text }: Item, value = ''): string {
  const [, tick, task] = TASK.exec(text) ?? [];
  if (!tick) return `<li class="rmd-li"${value}>${renderInline(text)}</li>`;
  const done = tick !== ' ';
  const box = `<span class="rmd-check" aria-hidden="true">${done ? '✓' : ''}</span>`;
  return `<li class="rmd-li rmd-task${done ? ' is-done' : ''}"${value}>${box}<span>${renderInline(task)}</span></li>`;
}

function readParagraph(lines: readonly string[], at: number): Block {
  let end = at + 1;
  while (
    end < lines.length &&
    lines[end]!.trim() &&
    !BREAKS_PARAGRAPH.test(lines[end]!) &&
    !isTable(lines, end) &&
    !RULE.test(lines[end]!)
  )
    end += 1;
  const text = lines.slice(at, end).map((line) => renderInline(line.trimEnd()));
  return { markup: `<p class="rmd-p">${text.join('<br>')}</p>`, end };
}
