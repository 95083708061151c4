/*
 * Checks that pages can't bring up the browser's own questions, about printing or opening another
 * program, which would keep presses from the page. The pages try this while loading, on a press,
 * in frames and in new tabs. What shows success is that later presses still have their effect.
 */
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser } from '../../test/persona-browser.ts';

const { pages, open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('lets presses reach a page that has tried to print and to open other programs', async () => {
    // Each key is also the label of its control, so the loop below can press it by name.
    const ways = {
      打印: `<button>打印</button>`,
      链接: `<a href="weixin://a">链接</a>`,
      新标签: `<a target="_blank" href="weixin://a">新标签</a>`,
      空标签: `<button onclick="window.open('').location = 'weixin://a'">空标签</button>`,
      脚本: `<button onclick="location.href = 'weixin://a'">脚本</button>`,
      框: `<button onclick="document.body.append(Object.assign(document.createElement('iframe'), { src: 'weixin://a' }))">框</button>`,
      写成的框: `<button onclick="box.innerHTML = '<iframe src=weixin://a></iframe>'">写成的框</button><i id="box"></i>`,
      表单: `<form action="weixin://a"><button>表单</button></form>`,
    };
    // The listener writes down the label of what was pressed, which proves that the press arrived.
    // The title would change only if printing really began.
    const seen =
      await open(`<body onbeforeprint="document.title = '在打印'">${Object.values(ways).join('')}<p id="out"></p>
      <img src="steam://a:b/"><iframe src="weixin://a"></iframe><script>print(); addEventListener('click', ({ target }) => (out.textContent = target.textContent + '按过了'))</script>`);
    expect(seen).not.toContain('在打印');
    // The first button comes again at the end, after all the other ways have been tried.
    for (const name of [...Object.keys(ways), '打印'])
      expect(await use(seen, name), name).toMatch(new RegExp(`^标题：[^]*${name}按过了`));
  });

  it('lets a page open in a new tab, though another program was to open in one, too', async () => {
    // For a second both new tabs are blank, while only one request has failed. `closeNewTabs`
    // finds 2 tabs for a count of 1, closes none, and looks again every 250 ms until this page has
    // its address.
    pages['/pay'] = (_, reply) => void setTimeout(() => reply.end('Pay here'), 1000);
    const seen = await open(`<button onclick="window.open('/pay'); window.open('alipays://a')">付款</button>`);
    expect(await use(seen, '付款')).toContain('Pay here');
  });

  it('survives a frame that its server leads to another program', async () => {
    // The frame's `src` is an ordinary address, so `stayInPage` has nothing to remove; the foreign
    // one comes only with the redirect.
    pages['/app'] = (_, reply) => void reply.writeHead(302, { location: 'weixin://a' }).end();
    expect(await open('<p>店里</p><iframe src="/app"></iframe>')).toContain('店里');
    expect(await open('<p>还在</p>')).toContain('还在');
  });

  it('leaves the browser what it opens itself', async () => {
    // `FOREIGN` leaves out `data:`, `blob:` and `javascript:`, and these must go on working.
    const seen = await open(`<iframe src="data:text/html;charset=utf-8,数据"></iframe><iframe id="frame"></iframe>
      <a href="javascript:void(document.title = '脚本好了')">脚本</a>
      <script>frame.src = URL.createObjectURL(new Blob(['对象'], { type: 'text/html; charset=utf-8' }))</script>`);
    expect(seen).toMatch(/数据[^]*对象/);
    expect(await use(seen, '脚本')).toContain('标题：脚本好了');
  });
});
