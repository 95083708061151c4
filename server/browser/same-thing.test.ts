/*
 * Checks that a thing read in one look at a page is found again after the page has changed, or
 * given up when it may be another. Most tests set a small page, look at it, change it by a script
 * and ask Recognition for the thing's present ref. That ref is turned into a place among things of
 * the same name, so that a wrong neighbour shows. The browser tests share one page, so each sets
 * its own content first. A Recognition is passed from step to step where what it remembers
 * matters; otherwise each search gets a fresh one.
 */
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { CHROMIUM, launchBrowser } from '../../test/browser.ts';
import type { Thing } from './page-text.ts';
import { press } from './press.ts';
import { Recognition } from './same-thing.ts';
import { lookAt } from './snapshot.ts';
import { everyNode } from './tree.ts';
import { changeView } from './view/index.ts';

/** How pages put an entry into a list, with what can be done to it. */
const ENTRIES: Readonly<Record<string, (title: string) => string>> = {
  rows: (title) => `<tr><td>${title}<td>9:00<td><button>编辑</button><button>删除</button></tr>`,
  'rows of links': (title) => `<tr><td><a href="#">${title}</a><td><a href="#">编辑</a> <a href="#">删除</a></tr>`,
  items: (title) => `<li><button>删除</button><b>${title}</b></li>`,
  checkboxes: (title) => `<div><input type="checkbox" aria-label="删除"><span>${title}</span></div>`,
  // Title and buttons lie in sibling boxes here, so the title is found only one box further out
  // than the button's parent.
  cards: (title) =>
    `<div><div><p>${title}</p><i>¥88</i></div><div><button>编辑</button><button>删除</button></div></div>`,
  'titles between buttons': (title) =>
    `<h3>${title}</h3><p>¥88</p><div><button>编辑</button><button>删除</button></div>`,
};

/** Gives a list other contents as frameworks do: its elements stay, with other words. */
const REUSE = `
  function fill(old, next) {
    if (old.nodeType === 3) return void (old.data = next.data);
    [...next.childNodes].forEach((each, i) => {
      if (old.childNodes[i]?.nodeName === each.nodeName) fill(old.childNodes[i], each);
      else old.append(each);
    });
    while (old.childNodes.length > next.childNodes.length) old.lastChild.remove();
  }
  function reuse(html) {
    const next = list.cloneNode();
    next.innerHTML = html;
    fill(list, next);
  }`;

it('finds a thing among 12,000 without keeping the server from all else', async () => {
  // Refs go by position, as if elements were used again. With one entry added in front, e9000 no
  // longer belongs to 信甲9000 but to 信丁8999.
  const entries = (titles: readonly string[]) =>
    titles.flatMap((text, i) => [
      { role: 'generic', text },
      { role: 'button', name: '删除', ref: `e${i}` },
    ]);
  const titles = Array.from({ length: 12_000 }, (_, i) => `信${'甲乙丙丁'[i % 4]}${i}`);
  const treeOf = (all: readonly string[]) => [{ role: 'generic', children: entries(all) }];
  // No box in this tree has a ref, so the quick check of a part of the page gives up before it
  // needs a locator. The fake page gets by without one.
  const page = { frames: () => [], ariaSnapshotJSON: async () => treeOf(['新', ...titles]) } as unknown as Page;
  const limits = { timeout: 1000, signal: new AbortController().signal };
  const thing = { ref: 'e9000', look: { nodes: treeOf(titles), at: Date.now() } };
  // The entry is still there, as e9001, but its old ref now stands beside other words. On a first
  // look that counts as a refusal, not as a move to follow.
  expect(await new Recognition().find(page, thing, limits)).toBeNull();
}, 20_000);

describe.skipIf(!CHROMIUM)('in a browser', () => {
  let browser: Browser;
  let page: Page;
  beforeAll(async () => {
    await changeView();
    browser = await launchBrowser();
    page = await browser.newPage();
  });
  afterAll(() => browser.close());

  const limits = { timeout: 10_000, signal: new AbortController().signal };

  /** The first thing whose name begins so, as she reads it. */
  async function read(name: string): Promise<Thing> {
    const look = await lookAt(page, limits);
    // If nothing has such a name, taking `ref` out of undefined throws, so a mistyped name fails
    // the test instead of passing as null.
    const { ref = '' } = everyNode(look.nodes).find((node) => (node.name ?? node.text)?.startsWith(name))!;
    return { ref, look };
  }

  /**
   * Finds the first thing with this name again after the page has changed, `seconds` after she looked. Gives its place
   * among those with the same name, null if it can't be used.
   */
  async function findAgain(name: string, change: string, seconds = 5, recognition = new Recognition()) {
    const { ref, look } = await read(name);
    await page.evaluate(change);
    // The look is dated back instead of waiting. The copy is also a new object, so Recognition
    // builds a new tree for it.
    const found = await recognition.find(page, { ref, look: { ...look, at: look.at - seconds * 1000 } }, limits);
    if (!found) return null;
    return page.locator(`aria-ref=${found}`).evaluate((element, name) => {
      const nameOf = (each: Element) => each.ariaLabel ?? each.textContent;
      const all = [...document.querySelectorAll('button, a, input, span')];
      // Names are compared by their beginning, since a button such as "抢购 01:01" has another
      // ending by now. A thing outside the selector above would give -1.
      return all.filter((each) => nameOf(each)!.startsWith(name)).indexOf(element);
    }, name);
  }

  it.each(Object.keys(ENTRIES))('tells one of several %s from another that has taken its place', async (kind) => {
    const entries = (titles: string) => [...titles].map(ENTRIES[kind]!).join('');
    const changes = {
      reuse: (titles: string) => `reuse(\`${entries(titles)}\`)`,
      redraw: (titles: string) => `list.innerHTML = \`${entries(titles)}\``,
      add: (titles: string) => `list.insertAdjacentHTML('afterbegin', \`${entries(titles)}\`)`,
    };
    // Each character is the title of one entry. "reuse" keeps the elements, so after 丙甲乙 the first
    // button stands beside 丙 and is refused. "redraw" makes new ones: the old ref is gone, and the
    // single entry with equal words is taken, at place 1. Of two equal entries 甲甲, nobody can tell
    // which one is left, hence null.
    const cases = [
      ['甲乙', 'reuse', '丙甲乙', null],
      ['甲乙', 'reuse', '乙', null],
      ['甲', 'reuse', '丙', null],
      ['甲', 'reuse', '丙甲', null],
      ['甲乙', 'reuse', '甲乙丙', 0],
      ['甲乙', 'add', '丙', 1],
      ['甲', 'add', '丙', 1],
      ['甲乙', 'redraw', '丙甲乙', 1],
      ['甲乙', 'redraw', '乙丙', null],
      ['甲甲', 'redraw', '甲', null],
    ] as const;
    for (const [before, change, after, expected] of cases) {
      // The HTML parser drops tr and td outside of a table, so both kinds of rows need one. The
      // scripts reach the element by its id, as the global `list`.
      const list = kind.startsWith('rows') ? '<table><tbody id="list">' : '<div id="list">';
      await page.setContent(
        `<script>${REUSE}</script><h1>信</h1><p>共 ${before.length} 封</p>${list}${entries(before)}`,
      );
      expect(await findAgain('删除', changes[change](after)), `${before} ${change} ${after}`).toBe(expected);
    }
  });

  // Each case has the name to look for, the page, the script that changes it, and the expected
  // place. Five seconds count as passed, so 00:12:33 may become 00:12:28, while 09:00 becoming
  // 10:00 is another appointment.
  it.each([
    // What the user has filled in is no other row, nor is what has come in addition.
    ['购买', '<li>龙井 <input id="x" aria-label="数量"><button>购买</button>', "x.value = '3'", 0],
    [
      '购买',
      '<li>龙井 <button>-</button><span id="x">1</span><button>+</button><button>购买</button>',
      "x.textContent = '2'",
      0,
    ],
    ['记住', '<li>登录 <input type="checkbox" id="x" aria-label="记住">', 'x.checked = true', 0],
    [
      '发送',
      '<div id="x"><p>在吗</p><p>在</p></div><div><textarea></textarea><button>发送</button></div>',
      "x.append('好的')",
      0,
    ],
    ['提交', '<p id="x">旧</p><button>提交</button><p>新</p>', "x.nextSibling.nextSibling.textContent = '更新'", 0],
    [
      '下载',
      `<h1>文章</h1>${'<p>段落</p>'.repeat(99)}<button>下载</button><p id="x">旧</p>`,
      "x.textContent = '新'",
      0,
    ],
    // Time passes.
    ['抢购', '<li>龙井 剩 <b id="x">00:12:33</b> <button>抢购</button>', "x.textContent = '00:12:28'", 0],
    ['抢购', '<li>龙井 <button id="x">抢购 01:01</button>', "x.textContent = '抢购 00:56'", 0],
    ['回复', '<li>小明 <i id="x">刚刚</i> <button>回复</button>', "x.textContent = '1 分钟前'", 0],
    ['预约', '<li>王医生 <i id="x">09:00</i> <button>预约</button>', "x.textContent = '10:00'", null],
    // Words that are close, though in no list.
    ['付款', '<p>合计 <b id="x">¥35</b></p><button>付款</button>', "x.textContent = '¥350'", null],
    [
      '确定',
      '<div role="dialog"><p id="x">删除广告？</p><button>确定</button></div>',
      "x.textContent = '删除账单？'",
      null,
    ],
  ])('finds %s in %s after %s', async (name, html, change, expected) => {
    await page.setContent(html);
    expect(await findAgain(name, change)).toBe(expected);
  });

  it('lets her use a thing beside which something changes all the time, once she has looked again', async () => {
    const row = (name: string) => `<li>${name} <b>1.0</b> <button>买入</button></li>`;
    const recognition = new Recognition();
    const tick = (text: string) =>
      findAgain('买入', `document.querySelector('b').textContent = '${text}'`, 5, recognition);
    await page.setContent(row('甲') + row('乙'));
    // The first change is refused but remembered together with the time of the look. The next look
    // has another time, so the same number may then go on changing.
    expect(await tick('1.1')).toBe(null);
    expect(await tick('1.2')).toBe(0);
    expect(await tick('1.3')).toBe(0);
    // Another one's number isn't known to change.
    await page.setContent(row('丙') + row('乙'));
    // A number is remembered by the words around it as well as by its place. With 丙 instead of 甲
    // it is a new one and is refused again.
    expect(await tick('1.1')).toBe(null);
  });

  it('uses nothing that has changed until she has looked again, however often she asks', async () => {
    for (const [before, after] of [
      ['转账 90 元', '转账 9000 元'],
      ['删除广告', '删除账单'],
    ]) {
      const recognition = new Recognition();
      await page.setContent(`<li><b>${before}</b> <button>确定</button>`);
      const seen = await read('确定');
      await page.evaluate(`document.querySelector('b').textContent = '${after}'`);
      // The same look is passed each time. Only looks with another time count as looking again, so
      // neither the changed number nor the changed word is let through by repeating.
      for (let i = 0; i < 4; i++) expect(await recognition.find(page, seen, limits)).toBeNull();
    }
  });

  it('lets her use the only thing of its kind beside words that change all the time', async () => {
    const recognition = new Recognition();
    await page.setContent('<p><b>公告</b> <button>买入</button></p>');
    const tick = (text: string) =>
      findAgain('买入', `document.querySelector('b').textContent = '${text}'`, 5, recognition);
    // Changed words need more patience than changed numbers: two earlier refused looks at the same
    // kind of thing, and no other of that kind on the page. These two calls are the first two
    // refusals.
    expect([await tick('休市'), await tick('开市')]).toEqual([null, null]);
    // That says nothing of other things.
    await page.setContent('<p><b>广告</b> <button>删除</button></p>');
    expect(await findAgain('删除', "document.querySelector('b').textContent = '录取'", 5, recognition)).toBe(null);
    await page.setContent('<p><b>公告</b> <button>买入</button></p>');
    // Asking for 删除 in between has started the count anew, so 买入 is refused twice more before the
    // third look gets it. The calls run one after another, as the count requires.
    expect([await tick('休市'), await tick('开市'), await tick('涨停')]).toEqual([null, null, 0]);
  });

  it('tells equal entries by the list that they are in', async () => {
    const lists = (names: string) =>
      [...names]
        .map(
          (name) => `<div><h3>${name}</h3><ul><li>周一 <button>预约</button><li>周二 <button>预约</button></ul></div>`,
        )
        .join('');
    await page.setContent(`<script>${REUSE}</script><div id="list">${lists('甲乙')}`);
    expect(await findAgain('预约', `reuse(\`${lists('丙甲乙')}\`)`)).toBe(null);
    // The page now shows 丙甲乙, so the first button is 丙's 周一. After redrawing as 甲丙乙, two buttons
    // of 甲 come before it, which makes its place 2.
    expect(await findAgain('预约', `list.innerHTML = \`${lists('甲丙乙')}\``)).toBe(2);
  });

  it('looks once more when a thing was covered for a while', async () => {
    await page.setContent(`<li><b id="mail">广告</b> <button onclick="mail.append('已删除')">删除</button>
      <div id="cover" style="position: fixed; inset: 0"></div>`);
    const thing = await read('删除');
    const element = page.locator(`aria-ref=${thing.ref}`);
    // This isn't awaited yet, so that the page can change while the cover still keeps the click
    // off. The callback fails the test's own expectation as soon as the thing isn't found under
    // its old ref.
    const pressed = press(element, limits, async () => {
      expect(await new Recognition().find(page, thing, limits)).toBe(thing.ref);
      return element;
    });
    await page.evaluate("setTimeout(() => { mail.textContent = '录取'; cover.remove() }, 500)");
    // The word "null" comes from that failed expectation: the mail has become 录取 and the button
    // counts as another one. A click would have added 已删除 to the text below.
    await expect(pressed).rejects.toThrow('null');
    expect(await page.textContent('#mail')).toBe('录取');
  });

  it('presses what is drawn for the checkbox that was found again, not for the one before', async () => {
    // The input itself has no size and can't be seen, so what can be pressed is its label. The two
    // boxes are alike, and only their checked states show which label was used.
    const box = '<div><label><input type="checkbox" style="opacity: 0; width: 0; height: 0">勾选</label></div>';
    await page.setContent(box + box);
    const boxes = page.locator('input');
    await press(boxes.first(), limits, async () => boxes.last());
    expect([await boxes.first().isChecked(), await boxes.last().isChecked()]).toEqual([false, true]);
  });

  it('finds an entry in a list that moves on all the time, once she has looked again', async () => {
    const entries = (titles: string) => [...titles].map(ENTRIES.rows!).join('');
    const recognition = new Recognition();
    await page.setContent(`<script>${REUSE}</script><table><tbody id="list">${entries('甲乙')}`);
    expect(await findAgain('删除', `reuse(\`${entries('丙甲乙')}\`)`, 5, recognition)).toBe(null);
    // Here 丙 is the first entry that she reads, and it moves to place 1. Its old element now says
    // 丁, so the equal entry is taken only because an earlier look was refused.
    expect(await findAgain('删除', `reuse(\`${entries('丁丙甲乙')}\`)`, 5, recognition)).toBe(1);
  });

  it('never takes the number of the next row for one that changes', async () => {
    const orders = (...numbers: number[]) =>
      numbers.map((number) => `<li>订单 ${number} <button>取消</button></li>`).join('');
    await page.setContent(`<script>${REUSE}</script><ul id="list">${orders(1, 2, 3, 4, 5)}`);
    const recognition = new Recognition();
    const found = [];
    // Between 订单 1 and 订单 2 only a number differs, as with a price that changes. But 订单 2 was
    // already seen beside another button, so the first button is refused, and the number isn't
    // remembered as one that may change. Otherwise the second or third step would cancel the wrong
    // order.
    for (const next of [orders(2, 3, 4, 5), orders(3, 4, 5), orders(4, 5)])
      found.push(await findAgain('取消', `reuse(\`${next}\`)`, 5, recognition));
    expect(found).toEqual([null, null, null]);
  });
});
