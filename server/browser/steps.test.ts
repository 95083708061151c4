/*
 * Takes steps on pages in a browser, such as typing, choosing, clicking and pressing Enter, and
 * checks the text that comes back after each. `use` finds a thing by its name in a text read
 * before, while `take` calls a step directly with its number. The tests cover what goes beyond a
 * single page: sent forms, numbers that shift between steps, and tabs, dialogs and downloads.
 */
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser } from '../../test/persona-browser.ts';

const { pages, take, open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('fills in a form and sends it with Enter', async () => {
    // Sends back the query, so the next page shows what the form has submitted. `new URL` without
    // a base needs a full address in `asked.url`.
    pages['/done'] = (asked, reply) => reply.setHeader('content-type', 'text/html').end(new URL(asked.url!).search);
    const seen = await open(`<form action="/done"><input name="a" aria-label="词"><select name="b" aria-label="市">
      <option value="1">甲<option value="2">乙</select><input name="c" type="date" aria-label="日"><button>去</button></form>
      <div contenteditable aria-label="编辑器"></div>`);
    await use(seen, '编辑器', '你好');
    await use(seen, '市', '乙');
    await use(seen, '日', '2030-01-31');
    // This step comes last because Enter goes to the field that has the cursor, and the editor
    // lies outside the form.
    expect(await use(seen, '词', 'x')).toContain('编辑器 ＝ 你好');
    // The choice 乙 is sent as its value 2, and the date in the form year-month-day.
    expect(await take('press_enter')).toContain('?a=x&b=2&c=2030-01-31');
  });

  it('takes the steps of one reply by the numbers that she has read', async () => {
    // Typing the name reveals a button between the two fields, which moves each later number up by
    // one.
    const seen =
      await open(`<input aria-label="姓名" oninput="wipe.hidden = false"><button id="wipe" hidden>清空</button>
      <input aria-label="电话"><button onclick="this.textContent = '已提交'">提交</button>`);
    expect(seen).toMatch(/\[2\] 输入框：电话\n\[3\] 按钮：提交/);
    await take('type', { ref: '1', text: '小雨', reply: 'a' });
    // The phone field is now [3], but within reply `a` the number 2 still means what it meant when
    // the reply began.
    await take('type', { ref: '2', text: '123', reply: 'a' });
    const done = await take('click', { ref: '3', reply: 'a' });
    expect(done).toMatch(/姓名 ＝ 小雨\n\[2\] 按钮：清空\n\[3\] 输入框：电话 ＝ 123\n\[4\] 按钮：已提交/);
    // A new reply goes by the latest text, so 3 is now the phone field and no longer the button.
    expect(await take('type', { ref: '3', text: '456', reply: 'b' })).toContain('电话 ＝ 456');
  });

  it('tells what the browser itself objects to in a form', async () => {
    const seen = await open(
      `<form><label>姓名<input></label><label>手机<input required></label><button>提交</button></form>`,
    );
    expect(await use(seen, '姓名', '小雨')).not.toContain('没有提交');
    // The browser's own wording is left open, as it can differ. The note must stand before the
    // title.
    expect(await use(seen, '提交')).toMatch(/^表单没有提交：浏览器在「手机」那一栏提示「.+」。\n\n标题/);
  });

  it('follows a link into a new tab and back, and tells of dialogs and downloads', async () => {
    pages['/slow'] = (_, reply) =>
      void setTimeout(
        () => reply.setHeader('content-type', 'text/html').end('<button onclick="window.close()">close</button>'),
        800,
      );
    pages['/file'] = (_, reply) => reply.setHeader('content-disposition', 'attachment; filename=a.exe').end('MZ');
    const seen = await open(`<a target="_blank" href="/slow">新标签</a><a href="/file">下载</a>
      <button onclick="this.textContent = confirm('确定吗？') ? '是' : '否'">询问</button>`);
    // The new tab answers after 800 ms, so its button is found only if the step waits. Closing it
    // must lead back to the first page.
    expect(await use(await use(seen, '新标签'), 'close')).toContain('链接：下载');
    expect(await use(seen, '下载')).toMatch(/想下载「a.exe」，已经拒绝[^]*链接：新标签/);
    // `confirm` gives false when the dialog is cancelled, hence 否.
    expect(await use(seen, '询问')).toMatch(/对话框「确定吗？」，已经选了「取消」[^]*按钮：否/);
  });
});
