import type { Page } from 'playwright-core';
import { cutText, MAX_MATERIAL } from '../../common/text.ts';
import { everyNode, type Line, type Node, plain, writeDown } from './page-text.ts';

const SECRET =
  '[type=password], [autocomplete*=password], [autocomplete=one-time-code], [name*=passw i], [id*=passw i]';
const SECRET_NAME = /密\s*码|口令|passw|pwd|passphrase|\bpin\b/i;

/** Room for the note that something is missing. */
const NOTE_LENGTH = 100;

/** Of the title, and of the address. */
const MAX_HEAD = 2000;

/** Of things that the browser is asked about one by one. */
const MAX_ASKED = 500;

interface Snapshot {
  /** For the model. The page marks it as material. */
  text: string;
  /** By number: how the browser finds the thing. */
  refs: string[];
}

interface Limits {
  timeout: number;
  signal: AbortSignal;
}

/** What a page shows now. */
export async function takeSnapshot(page: Page, limits: Limits): Promise<Snapshot> {
  // The tree tells neither an editor nor the head of a folded part from any other box.
  const editors = await refsOf(page, '[contenteditable]:not([contenteditable=false])', limits);
  const folds = await refsOf(page, 'summary', limits);
  // The last tree is the one in which the browser finds things by their refs.
  const nodes = (await page.ariaSnapshotJSON({ mode: 'ai', ...limits })) as unknown as Node[];
  const secrets = await secretFields(page, nodes, limits);
  const { lines, refs } = writeDown(nodes, { editors, folds, secrets });
  const head = `标题：${cutText(plain(await page.title()), MAX_HEAD)}\n地址：${cutText(page.url(), MAX_HEAD)}\n\n`;
  return { text: head + fitted(lines, MAX_MATERIAL - head.length), refs };
}

/** Of the elements that match. */
async function refsOf(page: Page, selector: string, limits: Limits): Promise<Set<string>> {
  const found = await Promise.all(page.frames().map((frame) => frame.locator(selector).all()));
  const options = { mode: 'ai', depth: 0, ...limits } as const;
  // One that is gone by now isn't in the tree either.
  const asked = found.flat().slice(0, MAX_ASKED);
  const trees = await Promise.all(asked.map((each) => each.ariaSnapshotJSON(options).catch(() => [])));
  return new Set((trees.flat() as Node[]).flatMap(({ ref }) => ref ?? []));
}

/** Also where the page shows a password as plain text. */
async function secretFields(page: Page, nodes: readonly Node[], limits: Limits): Promise<Set<string>> {
  const filled = everyNode(nodes).filter(({ role, text }) => text && /box$|spinbutton/.test(role));
  const refs = filled.map(async ({ ref = '', name = '', placeholder = '' }, index) => {
    const isSecret =
      index >= MAX_ASKED ||
      SECRET_NAME.test(name + placeholder) ||
      (await page
        .locator(`aria-ref=${ref}`)
        .evaluate((field, selector) => field.matches(selector), SECRET, limits)
        .catch(() => true));
    return isSecret ? ref : [];
  });
  return new Set((await Promise.all(refs)).flat());
}

/** Of a page that is too long, things to use stay in sight for longer than its words. */
function fitted(lines: readonly Line[], max: number): string {
  const whole = lines.map(({ text }) => text).join('\n');
  if (whole.length <= max) return whole || '（页面上没有文字）';
  const shown: string[] = [];
  let left = max - NOTE_LENGTH;
  let lostWords = 0;
  let lostThings = 0;
  for (const { text, isThing } of lines) {
    const room = isThing ? left : lostWords > 0 ? 0 : left - max / 5;
    const part = isThing && text.length >= room ? '' : cutText(text, Math.max(0, room));
    if (part) {
      shown.push(part);
      left -= part.length + 1;
    }
    if (!isThing) lostWords += text.length - part.length;
    else if (!part) lostThings++;
  }
  const lost = [lostWords > 0 && `${lostWords} 个字的正文`, lostThings > 0 && `${lostThings} 个可以操作的元素`];
  return `${shown.join('\n')}\n\n（没有读完：页面太长，还有${lost.filter(Boolean).join('和')}没有列出。）`;
}
