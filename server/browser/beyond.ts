/** What a page has beyond its text: what can't be read, and what shows only on scrolling or as a file. */
import type { Frame } from 'playwright-core';
import { isLocalAddress } from '../../common/local-address.ts';
import { cutEnd } from '../../common/text.ts';
import type { Start } from './places.ts';
import { plain } from './tree.ts';
import type { BrowserWindow } from './window.ts';
import { within } from './within.ts';

/** A way to what her text doesn't show, which she takes by a click on its number. */
export interface Way {
  label: string;
  /** Takes the way. Gives where her text of the page begins then, if not at the top. */
  go(): Promise<Start | void>;
}

/** These documents have answered just now, so they may take their time on a busy machine. */
const SEARCH_MS = 5000;
/** Other tabs may be stuck. */
const TITLE_MS = 1000;
/** The most lists of a page that she is offered to scroll, and the most files to download. */
const MAX_WAYS = 5;
const MAX_LABEL = 40;

/** What can't be read, by what `lookAround` counts. */
const UNREADABLE = {
  pdf: '个 PDF 文件',
  canvas: '幅画布（图表、地图之类）',
  video: '个视频',
  picture: '张没有说明的图片',
  code: '张输入框旁边的图片（可能是验证码）',
};

/** Looks for what lies beyond the text of these documents. `goneOn` finds where her text begins after scrolling. */
export async function beyond(frames: readonly Frame[], goneOn: Start): Promise<{ note: string; ways: Way[] }> {
  const answers = await Promise.all(frames.map((frame) => within(SEARCH_MS, searchIn(frame), null)));
  const found = answers.filter((each) => each !== null);
  const unreadable = Object.entries(UNREADABLE).flatMap(([kind, name]) => {
    const count = found.reduce((sum, { counts }) => sum + counts[kind as keyof typeof UNREADABLE], 0);
    return count > 0 ? `${count} ${name}` : [];
  });
  const ways = found.flatMap(({ handle, lists }) =>
    lists.map(({ last }, index): Way => {
      const words = cutEnd(plain(last), MAX_LABEL);
      return {
        label: `继续往下：${words ? `滚动列表，「${words}」后面可能还有` : '滚动页面，可能还有内容'}`,
        async go() {
          await handle.evaluate(scrollOn, index);
          return goneOn;
        },
      };
    }),
  );
  const downloads = found.flatMap(({ handle, files }) =>
    files.map((address, index): Way => {
      const name = /([^/]+\.\w{3,4})(?:[?#]|$)/.exec(address)?.[1] ?? '';
      return {
        label: `下载页面里的文件：${cutEnd(plain(name), MAX_LABEL)}`,
        go: () => handle.evaluate(download, index),
      };
    }),
  );
  const note =
    unreadable.length > 0 ? `（这里还有 ${unreadable.join('、')}，读不到里面的内容，用户在窗口里能看到。）` : '';
  return { note, ways: [downloads, ways].flatMap((each) => each.slice(0, MAX_WAYS)) };
}

export async function waysToTabs({ otherTabs, turnTo }: BrowserWindow): Promise<Way[]> {
  const tabs = otherTabs().filter((tab) => /^https?:/.test(tab.url()));
  const titles = await Promise.all(tabs.map((tab) => within(TITLE_MS, tab.title(), '')));
  return tabs.map((tab, index) => {
    const { host, pathname } = new URL(tab.url());
    // What the user's own network shows is private, except for its addresses, while this text may be told to anybody.
    const name = isLocalAddress(tab.url()) ? host + pathname : plain(titles[index]!) || host;
    return { label: `标签页：${cutEnd(name, MAX_LABEL)}`, go: () => turnTo(tab) };
  });
}

async function searchIn(frame: Frame) {
  const handle = await frame.evaluateHandle(lookAround);
  const { counts, lists, files } = await handle.evaluate(({ counts, lists, files }) => ({
    counts,
    lists: lists.map(({ last }) => ({ last })),
    files,
  }));
  if (lists.length + files.length === 0) await handle.dispose();
  return { handle, counts, lists, files };
}

type Surroundings = ReturnType<typeof lookAround>;

/**
 * Counts what can't be read in a document, and finds what may show more on scrolling. Whether a script waits for that,
 * only scrolling tells, so the page itself counts whenever it has scripts. Smaller boxes have to look like a list. Runs in
 * the page.
 */
function lookAround() {
  const isPicture = document.contentType.startsWith('image/');
  const counts = {
    pdf: Number(document.contentType === 'application/pdf'),
    canvas: 0,
    video: 0,
    picture: Number(isPicture),
    code: 0,
  };
  const lists: { box: Element; isDrawnInParts: boolean; last: string }[] = [];
  /** The addresses of a picture or text that is all there is, and of embedded PDFs. Those in frames have a button. */
  const files = isPicture || document.contentType === 'text/plain' ? [location.href] : [];
  const page = document.scrollingElement;

  const isShown = (element: Element, minWidth: number, minHeight: number) => {
    const { width, height } = element.getBoundingClientRect();
    const options = { opacityProperty: true, visibilityProperty: true };
    return width >= minWidth && height >= minHeight && element.checkVisibility(options);
  };

  function kindOf(element: Element): keyof typeof counts | undefined {
    // What has a name is told by it, and what is hidden from screen readers is decoration.
    const named = '[alt], [title], [aria-label], [role=presentation], [role=none]';
    if (!element.matches(`canvas:not([role=img][aria-label]), video, img:not(${named})`)) return undefined;
    if (isPicture || element.closest('a, button, [aria-hidden=true]')) return undefined;
    if (element.localName === 'img' && isShown(element, 50, 20) && isBesideField(element)) return 'code';
    if (!isShown(element, 200, 100)) return undefined;
    if (element.localName === 'canvas')
      return getComputedStyle(element).pointerEvents === 'none' ? undefined : 'canvas';
    return element.localName === 'video' ? 'video' : 'picture';
  }

  const MAX_ROW = 100;
  /** Whether a picture is in one row with a field, and no other is. */
  function isBesideField(picture: Element): boolean {
    const fields = 'input:not([type=hidden])';
    let row = picture.parentElement;
    while (row && row.clientHeight <= MAX_ROW && !row.querySelector(fields)) row = row.parentElement;
    return row !== null && row.clientHeight <= MAX_ROW && row.querySelectorAll(fields).length === 1;
  }

  /** The last text that is drawn in a box, and where that or the last picture ends. */
  function lastIn(box: Element) {
    const pictures = box.querySelectorAll('img, svg, canvas, video, iframe, input');
    const bottom = pictures[pictures.length - 1]?.getBoundingClientRect().bottom ?? -Infinity;
    const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
    const range = document.createRange();
    for (let text = texts.lastChild(); text; text = texts.previousNode()) {
      if (!text.nodeValue!.trim()) continue;
      range.selectNodeContents(text);
      const place = range.getBoundingClientRect();
      if (place.height > 0) return { text, bottom: Math.max(bottom, place.bottom) };
    }
    return { text: null, bottom };
  }

  function addList(box: Element) {
    const { scrollHeight, clientHeight, clientWidth, scrollTop } = box;
    const left = scrollHeight - clientHeight - scrollTop;
    if (left < 5 || clientHeight === 0) return;
    const overflow = getComputedStyle(box).overflowY;
    const isRoot = box === page;
    if (isRoot) {
      if ([box, document.body].some((each) => getComputedStyle(each).overflowY === 'hidden')) return;
    } else if (!/auto|scroll|hidden/.test(overflow) || !isShown(box, 120, 100)) return;
    const { text, bottom: drawn } = lastIn(box);
    const bottom = isRoot ? clientHeight : box.getBoundingClientRect().bottom;
    const isDrawnInParts = bottom + left - drawn > clientHeight;
    const isMain = isRoot || clientWidth * clientHeight > (innerWidth * innerHeight) / 2;
    if (!isDrawnInParts) {
      if (overflow === 'hidden' || box.closest('pre, textarea, nav, [role=navigation], [role=menu], [role=menubar]'))
        return;
      if (!isMain && ![box, ...box.querySelectorAll('*')].some(({ childElementCount }) => childElementCount >= 5))
        return;
    }
    const isNameless = (isRoot && window === top) || text?.parentElement?.closest('[contenteditable], [role=textbox]');
    lists.push({ box, isDrawnInParts, last: isNameless ? '' : (text?.nodeValue ?? '').slice(0, 200) });
  }

  function visit(root: Document | ShadowRoot) {
    for (const element of root.querySelectorAll('*')) {
      if (element.shadowRoot) visit(element.shadowRoot);
      const kind = kindOf(element);
      if (kind) counts[kind]++;
      if (element.matches('embed, object')) {
        const { type, src, data } = element as HTMLEmbedElement & HTMLObjectElement;
        const address = src ?? data;
        const isPdf = type === 'application/pdf' || /\.pdf([?#]|$)/i.test(address);
        // One often lies in the other, for older browsers.
        if (isPdf && !files.includes(address)) files.push(address);
      }
      if (document.scripts.length > 0) addList(element);
    }
  }
  visit(document);
  return { counts, lists, files };
}

/** Runs in the page. */
function download({ files }: Surroundings, index: number) {
  // The page may be a drawing, which has links of its own kind.
  const link = document.adoptNode(document.implementation.createHTMLDocument().createElement('a'));
  Object.assign(link, { href: files[index], download: '' }).click();
}

/**
 * Scrolls a list to its end, past all that waits to be seen, or until it has drawn its next part. Runs in the page.
 */
async function scrollOn({ lists }: Surroundings, index: number) {
  const { box, isDrawnInParts } = lists[index]!;
  if (!box.isConnected) throw new Error('The list is gone.');
  const before = box.textContent;
  const pause = () => new Promise((done) => setTimeout(done, 50));
  const end = box.scrollHeight - box.clientHeight;
  const stride = Math.max(box.clientHeight, isDrawnInParts ? 0 : (end - box.scrollTop) / 20);
  for (let i = 0; i < 20 && box.scrollTop < end - 1; i++) {
    box.scrollTo({ top: box.scrollTop + stride, behavior: 'instant' });
    await pause();
    for (let j = 0; isDrawnInParts && j < 4 && box.textContent === before; j++) await pause();
    if (isDrawnInParts && box.textContent !== before) return;
  }
  // Many a list takes a moment to ask for more.
  for (let i = 0; i < 20 && box.textContent === before; i++) await pause();
}
