import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { Recognition } from './same-thing.ts';
import { lookAt } from './snapshot.ts';
import { everyNode } from './tree.ts';
import { changeView } from './view/index.ts';

/** How pages put an entry and what can be done with it into a list. */
const LISTS: Readonly<Record<string, (title: string) => string>> = {
  'a table': (title) => `<tr><td>${title}</td><td>9:00</td><td><button>编辑</button> <button>删除</button></td></tr>`,
  'a list': (title) => `<li><input type="checkbox"><button>删除</button><b>${title}</b></li>`,
  'a list of links': (title) => `<li><a href="#">${title}</a> <a href="#">编辑</a> <a href="#">删除</a></li>`,
  boxes: (title) => `<div><div><p>${title}</p><i>¥88</i></div><div><button>编辑</button><button>删除</button></div></div>`,
  'boxes with icons': (title) => `<div>${title}<div><button><svg></svg></button><button aria-label="删除"></button></div></div>`,
  'no boxes': (title) => `<h3>${title}</h3><p>¥88</p><div><button>编辑</button><button>删除</button></div>`,
  'lists in boxes': (title) => `<div><h3>${title}</h3><ul><li>茶杯 <button>删除</button></li><li>茶壶 <button>删除</button></li></ul></div>`,
};

/** What pages do to their elements, as functions of the page's world. */
const HELPERS = `
  function fill(list, html) {
    const next = list.cloneNode();
    next.innerHTML = html;
    reuse(list, next);
  }
  function reuse(old, next) {
    if (old.nodeType === 3) return void (old.data = next.data);
    [...next.childNodes].forEach((each, i) => {
      const at = old.childNodes[i];
      if (at && at.nodeName === each.nodeName) reuse(at, each);
      else old.appendChild(each);
    });
    while (old.childNodes.length > next.childNodes.length) old.lastChild.remove();
  }`;

describe.skipIf(!CHROMIUM)('in a browser', () => {
  let browser: Browser;
  let page: Page;
  beforeAll(async () => {
    await changeView();
    browser = await chromium.launch({ executablePath: CHROMIUM!, args: ['--no-sandbox'] });
    page = await browser.newPage();
  });
  afterAll(() => browser.close());

  const look = () => lookAt(page, { timeout: 5000, signal: new AbortController().signal });

  /** Looks at a page, lets it change, and finds the thing of that name again. Tells what stands in its row then. */
  async function findAfter(change: string, name: string, index = 0, recognition = new Recognition(), seconds = 0) {
    const seen = await look();
    const thing = everyNode(seen.nodes).filter((node) => node.name === name)[index]!;
    await page.evaluate(change);
    const now = await look();
    const found = recognition.find(thing.ref!, seen, { ...now, at: seen.at + seconds * 1000 });
    if ('obstacle' in found) return found.obstacle;
    return page.locator(`aria-ref=${found.ref}`).evaluate((element) => element.id || element.dataset.id || 'found');
  }

  const show = (html: string) => page.setContent(`<script>${HELPERS}</script>${html}`);

  it.each(Object.keys(LISTS))('tells the entries of %s', async (kind) => {
    const rows = (...titles: string[]) => titles.map(LISTS[kind]!).join('');
    const list = (...titles: string[]) => {
      const [tag] = kind === 'a table' ? ['tbody'] : ['ul'];
      return show(`<h1>收件箱</h1><p>共 ${titles.length} 封</p>${tag === 'tbody' ? '<table>' : ''}<${tag} id="list">${rows(...titles)}</${tag}>`);
    };
    const filled = (...titles: string[]) => `fill(list, ${JSON.stringify(rows(...titles))})`;
    const mark = `[...list.querySelectorAll('*')].forEach((each, i) => (each.dataset.id = i))`;
    void mark;
    await list('广告', '账单');
    expect(await findAfter(filled('录取', '广告', '账单'), '删除'), 'new entry').toBe('changed');
    await list('广告', '账单');
    expect(await findAfter(filled('账单'), '删除'), 'removed entry').toBe('changed');
    await list('广告');
    expect(await findAfter(filled('录取'), '删除'), 'another only entry').toBe('changed');
    await list('广告');
    expect(await findAfter(filled('录取', '广告'), '删除'), 'second entry').toBe('changed');
    await list('广告', '账单');
    expect(await findAfter(filled('广告', '账单', '录取'), '删除'), 'at the end').toBe('found');
    await list('广告', '账单');
    expect(await findAfter(`list.insertAdjacentHTML('afterbegin', ${JSON.stringify(rows('录取'))})`, '删除'), 'kept').toBe('found');
    await list('广告', '账单');
    expect(await findAfter(`list.innerHTML = ${JSON.stringify(rows('录取', '广告', '账单'))}`, '删除'), 'drawn anew').toBe('found');
  });
});
