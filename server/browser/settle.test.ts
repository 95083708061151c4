/*
 * Checks when a page counts as having answered a press. The table calls `isAnswer` directly with
 * hand-made snapshots. The browser tests serve small pages from `pages`, read them with `open` and
 * press their buttons with `use`, whose text shows at which moment the page was read. Handlers
 * that reply late, or not at all, set the timing, so the delays here must be read against the
 * limits in `settle.ts`.
 */
import type { ServerResponse } from 'node:http';
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser, SITE } from '../../test/persona-browser.ts';
import { isAnswer } from './settle.ts';
import type { Snapshot } from './snapshot.ts';

const { pages, take, open, use } = personaBrowser();

const answerAfter = (ms: number, text: string) => (_: unknown, reply: ServerResponse) =>
  void setTimeout(() => reply.end(text), ms);

// The text before is "配送处理中，还剩 30 分钟". "正在热映" passes because 热映 is no word for work, while
// "正在为您转接客服" fails, as up to four characters may stand between 正在 and 转接. In the last row the line
// about delivery is known once its numbers are gone, so the new line "已催单" decides.
it.each([
  ['正在热映', true],
  ['正在直播', true],
  ['正在努力加载…', false],
  ['正在为您转接客服', false],
  ['配送处理中，还剩 30 分钟（不可用）', false],
  ['正在下单，请勿关闭页面', false],
  ['支付中，还剩 04:58', false],
  ['配送处理中，还剩 29 分钟\n已催单', true],
])('tells whether a page that shows "%s" after a press has answered', (shown, expected) => {
  // Without `page` and with the same `url` on both sides, the snapshots count as one page, so the
  // exception for long pages elsewhere can't apply.
  const before = { url: SITE, shown: '配送处理中，还剩 30 分钟', at: 0 } as Snapshot;
  expect(isAnswer({ ...before, shown, at: 5000 }, before, true)).toBe(expected);
});

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('reads a page once it has answered, whichever way it does that', async () => {
    // One request takes 600 ms, so two in a row and the timer of 200 ms bring the answer after
    // about 1.4 seconds.
    pages['/first'] = pages['/second'] = answerAfter(600, '好了');
    pages['/inner'] = `<button onclick="fetch('/first').then(() => (this.textContent = '框内好了'))">框内</button>`;
    const ways = {
      两次请求: `fetch('/first').then(() => fetch('/second')).then(() => setTimeout(say, 200))`,
      定时: 'setTimeout(say, 900)',
      先说一声: `say('正在提交…'); setTimeout(say, 900)`,
      逐字: `let text = ''; const timer = setInterval(() => { say(text += '字'); if (text.length > 9) { say(); clearInterval(timer); } }, 100)`,
      '#改地址': `location.hash = 'next'; setTimeout(say, 900)`,
      跳转: `location = '/interim'`,
      新标签: `const tab = open(''); fetch('/first').then(() => (tab.location = '/app'))`,
    };
    // The address is new, but the text says 正在跳转 and is shorter than `MAX_INTERIM`, so this page
    // must not pass for the answer.
    pages['/interim'] = '<meta http-equiv="refresh" content="1; url=/arrived"><p>登录成功，正在跳转…</p>';
    pages['/arrived'] = '<p>好了</p>';
    pages['/app'] = `<div id="app"></div><script src="/bundle"></script>`;
    // The script, its two requests and the timer leave the page without words for about two
    // seconds. An empty page is owed more time, up to `EMPTY_MS`.
    pages['/bundle'] = answerAfter(
      600,
      `fetch('/first').then(() => fetch('/second')).then(() => setTimeout(() => (app.textContent = '好了'), 200))`,
    );
    // The code goes into an attribute in double quotes, so it can't contain any itself.
    const buttons = Object.entries(ways).map(([name, code]) => `<button onclick="${code}">${name}</button>`);
    const page = `<p id="out"></p><script>const say = (text = '好了') => (out.textContent = text)</script>${buttons.join('')}`;
    // The `m` flag wants 好了 as a whole line, which "正在提交…" or a half-written text doesn't give.
    for (const name of Object.keys(ways)) expect(await use(await open(page), name), name).toMatch(/^好了$/m);
    expect(await use(await open('<iframe src="/inner"></iframe>'), '框内')).toContain('框内好了');
  });

  it('says that a page has not answered a press yet, until it has', async () => {
    let answer = () => {};
    pages['/order'] = (_, reply) => void (answer = () => reply.end('下单成功'));
    const seen = await open(
      `<button onclick="fetch('/order').then((reply) => reply.text()).then((text) => (this.textContent = text))">下单</button>`,
    );
    expect(await use(seen, '下单')).toMatch(/还没有回应这一步[^]*不要重复点击[^]*按钮：下单/);
    // This look starts before the reply is let go and is awaited after it, so the answer arrives
    // while the look is under way.
    const look = take('snapshot');
    answer();
    expect(await look).toMatch(/^标题：[^]*按钮：下单成功/);
  });

  it('waits for an order that is sent a moment after the press, whatever else changes by then', async () => {
    pages['/order'] = answerAfter(300, '');
    // The answer comes about 1.3 seconds after the press, later than `QUIET_MS`. A reading before
    // that must be recognised as unchanged, which gives the page up to `SILENT_MS`.
    const order = `setTimeout(() => fetch('/order').then(() => (this.textContent = '下单成功')), 1000)`;
    const countdown = `<p>优惠还剩 04:<b id="left">59</b></p><button onclick="left.textContent--; ${order}">下单</button>`;
    expect(await use(await open(countdown), '下单')).toMatch(/^标题：[^]*按钮：下单成功/);
    // Here the press takes the cursor out of the field, which `isUnchanged` doesn't count as news.
    const form = `<input aria-label="地址"><button onclick="${order}">下单</button>`;
    expect(await use(await use(await open(form), '地址', '北京'), '下单')).toMatch(/^标题：[^]*按钮：下单成功/);
  });

  it('takes a changed number and a cursor in another field for an answer', async () => {
    const seen = await open(`<p>购物车 <b id="count">1</b></p><button onclick="count.textContent++">加购</button>
      <button onclick="field.focus()">写评论</button><input id="field" aria-label="评论">`);
    for (const name of ['加购', '写评论']) expect(await use(seen, name), name).toMatch(/^标题：/);
  });

  it('is not held up by what a page does all the time', async () => {
    pages['/poll'] = () => {};
    pages['/news'] = answerAfter(50, '');
    const seen = await open(`<p id="count"></p><button onclick="this.textContent = '好了'">签到</button><script>
      let count = 0;
      setInterval(() => (count.textContent = count++), 50);
      setInterval(() => fetch('/news'), 200);
      fetch('/poll?1');
      document.querySelector('button').addEventListener('click', () => fetch('/poll?2'));</script>`);
    expect(seen).toContain('页面还在加载');
    const start = performance.now();
    expect(await use(seen, '签到')).toMatch(/^标题：[^]*按钮：好了/);
    // Less than `BUSY_MS`: the page must be found still, not given up on.
    expect(performance.now() - start).toBeLessThan(5000);
  });
});
