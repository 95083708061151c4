import type { Frame, Page } from 'playwright-core';
import { cutText, MAX_MATERIAL } from '../../common/text.ts';
import { beyond, type Way } from './beyond.ts';
import { type Line, type Look, type Thing, writeDown } from './page-text.ts';
import { firstNew, type Place, samePlace, type Start } from './places.ts';
import { everyNode, hasFailed, type Node, plain } from './tree.ts';
import { reach } from './view/index.ts';
import { type Limits, within } from './within.ts';

/** Room for the notes before and after a part of a long page. */
const NOTES_LENGTH = 200;

/** The most characters of the title, and of the address. */
const MAX_HEAD = 2000;

/** A password in an address, where careless forms put it. */
const PASSWORD = /([?&](?=[^?=&#]*(?:passw|pwd|\bpw))[^?=&#]*=)[^&#]+/gi;
export const withoutPasswords = (address: string) => address.replace(PASSWORD, '$1…');

/** The most things that the browser is asked about one by one. */
const MAX_ASKED = 500;

/** The time that an embedded page has to answer, and the rest of the page when one doesn't. */
const FRAME_MS = 1500;

/** What she reads of a page after a step. */
export interface Snapshot {
  page: Page;
  url: string;
  /** The page's text for the model. Our own page marks it as material. */
  text: string;
  /** What changes there when the page answers a press: its title and its text. */
  shown: string;
  /** The field that has the cursor, by the browser's name. */
  cursor?: string | undefined;
  /** When the page showed this, in milliseconds. */
  at: number;
  isEmpty: boolean;
  /** What she can use there, by its number. */
  things: (Thing | Way)[];
  /** Finds the place again where this text begins. */
  start: Start;
}

/**
 * What a page shows now, from `start` on. `failureIn` tells why an embedded page hasn't opened, `tabs` are the ways to the
 * other ones.
 */
export async function takeSnapshot(
  page: Page,
  start: Start,
  tabs: readonly Way[],
  failureIn: (frame: Frame) => string,
  limits: Limits,
): Promise<Snapshot> {
  const frames = await readableFrames(page);
  const look = await readTree(page, frames, limits);
  const { nodes } = look;
  const failures = await failuresIn(page, nodes, failureIn, limits);
  const { lines, things } = writeDown(look, failures);
  const title = await within(limits.timeout, page.title(), '');
  const head = `标题：${cutText(plain(title), MAX_HEAD)}\n地址：${cutText(withoutPasswords(page.url()), MAX_HEAD)}\n\n`;

  // After scrolling, she reads on behind what she has read by now.
  const { note, ways } = await beyond(frames, (now) => firstNew(lines.slice(0, next?.line))(now));
  const from = start(lines);
  const endOf = (others: readonly Way[]) =>
    [note, ...others.map(({ label }, index) => `[${things.length + index + 1}] ${label}`)].filter(Boolean).join('\n');
  const room = MAX_MATERIAL - head.length - endOf([...ways, ...tabs]).length - NOTES_LENGTH;
  const { text, next } = fitted(lines, from, room);
  const rest = next && { label: '继续往下：接着读后面的内容', go: async () => samePlace(lines, next) };
  const others = [...(rest ? [rest] : []), ...ways, ...tabs];
  const end = endOf(others);
  return {
    page,
    url: page.url(),
    text: head + [text || (note ? '' : '（页面上没有文字）'), end].filter(Boolean).join('\n\n'),
    shown: [title, text, end].join('\n'),
    cursor: cursorIn(nodes),
    at: look.at,
    isEmpty: lines.length === 0 && !note,
    things: [...things, ...others],
    start: samePlace(lines, from),
  };
}

/** The page as it is now, without any text for the model. */
export async function lookAt(page: Page, limits: Limits): Promise<Look> {
  return readTree(page, await readableFrames(page), limits);
}

/**
 * The page and the embedded ones that can be read. Others are stuck, or have loaded nothing, such as a file or a frame
 * further down: those can't be read until somebody has looked at their empty document.
 */
async function readableFrames(page: Page): Promise<Frame[]> {
  const look = 'for (let i = 0; window[i]; i++) try { window[i].document } catch {}';
  const answers = page.frames().map(async (frame) => {
    const answer = Promise.all([reach(frame), frame.evaluate(look)]).then(() => [frame]);
    return within(FRAME_MS, answer, []);
  });
  return (await Promise.all(answers)).flat();
}

async function readTree(page: Page, readable: readonly Frame[], limits: Limits): Promise<Look> {
  const isWhole = readable.length === page.frames().length;
  const read = (timeout: number) => page.ariaSnapshotJSON({ mode: 'ai', ...limits, timeout });
  // When the time is up, the library gives what it has, without the embedded pages that didn't answer.
  const tree = isWhole ? read(limits.timeout) : read(FRAME_MS).catch(() => read(limits.timeout));
  return { nodes: (await tree) as unknown as Node[], at: Date.now() };
}

async function failuresIn(page: Page, nodes: readonly Node[], failureIn: (frame: Frame) => string, limits: Limits) {
  const failed = everyNode(nodes).filter(hasFailed).slice(0, MAX_ASKED);
  const failures = failed.map(async ({ ref = '' }): Promise<[string, string]> => {
    const element = page.locator(`aria-ref=${ref}`).elementHandle(limits);
    const frame = await element.then((each) => each.contentFrame()).catch(() => null);
    return [ref, frame ? failureIn(frame) : ''];
  });
  return new Map(await Promise.all(failures));
}

const FIELD = /^(textbox|searchbox|combobox|spinbutton)$/;
const cursorIn = (nodes: readonly Node[]) =>
  everyNode(nodes).find(({ active, role }) => active && FIELD.test(role))?.ref;

/**
 * Fits the lines from a place on into `max` characters. Things to use stay in sight for longer than the page's words.
 * `next` is the place of the first that is missing.
 */
function fitted(all: readonly Line[], from: Place, max: number): { text: string; next?: Place } {
  const lines = all.slice(from.line);
  // With the mark, the rest of a line can't pass for a thing to use.
  if (lines[0] && from.at > 0) lines[0] = { ...lines[0], text: `…${lines[0].text.slice(from.at)}` };
  const isTop = from.line === 0 && from.at === 0;
  const before = isTop ? '' : '（前面的已经读过。要从头看，就重新看页面。）\n\n';
  const whole = lines.map(({ text }) => text).join('\n');
  if (whole.length <= max) return { text: before + (whole || (isTop ? '' : '（没有出现新的内容。）')) };
  const shown: string[] = [];
  let left = max;
  /** The room that the things further down will take. A fifth is kept for them at most. */
  let needed = lines.reduce((sum, { text, isThing }) => sum + (isThing ? text.length + 1 : 0), 0);
  let lostWords = 0;
  let lostThings = 0;
  let next: Place | undefined;
  for (const [index, { text, isThing }] of lines.entries()) {
    const room = isThing ? left : lostWords > 0 ? 0 : left - 1 - Math.min(needed, max / 5);
    if (isThing) needed -= text.length + 1;
    const part = isThing && text.length >= room ? '' : cutText(text, Math.max(0, room));
    if (part) {
      shown.push(part);
      left -= part.length + 1;
    }
    if (part.length < text.length)
      next ??= { line: from.line + index, at: part.length + (index === 0 && from.at > 0 ? from.at - 1 : 0) };
    if (!isThing) lostWords += text.length - part.length;
    else if (!part) lostThings++;
  }
  const lost = [lostWords > 0 && `${lostWords} 个字的正文`, lostThings > 0 && `${lostThings} 个可以操作的元素`];
  const note = `（没有读完：页面太长，还有${lost.filter(Boolean).join('和')}没有列出。）`;
  return { text: `${before}${shown.join('\n')}\n\n${note}`, next };
}
