import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser } from '../../test/persona-browser.ts';

const { pages, take, open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('fills in a form and sends it with Enter', async () => {
    pages['/done'] = (asked, reply) => reply.setHeader('content-type', 'text/html').end(new URL(asked.url!).search);
    const seen = await open(`<form action="/done"><input name="a" aria-label="词"><select name="b" aria-label="市">
      <option value="1">甲<option value="2">乙</select><input name="c" type="date" aria-label="日"><button>去</button></form>
      <div contenteditable aria-label="编辑器"></div>`);
    await use(seen, '编辑器', '你好');
    await use(seen, '市', '乙');
    await use(seen, '日', '2030-01-31');
    expect(await use(seen, '词', 'x')).toContain('编辑器 ＝ 你好');
    expect(await take('press_enter')).toContain('?a=x&b=2&c=2030-01-31');
  });

  it('takes the steps of one reply by the numbers that she has read', async () => {
    const seen =
      await open(`<input aria-label="姓名" oninput="wipe.hidden = false"><button id="wipe" hidden>清空</button>
      <input aria-label="电话"><button onclick="this.textContent = '已提交'">提交</button>`);
    expect(seen).toMatch(/\[2\] 输入框：电话\n\[3\] 按钮：提交/);
    await take('type', { ref: '1', text: '小雨', reply: 'a' });
    await take('type', { ref: '2', text: '123', reply: 'a' });
    const done = await take('click', { ref: '3', reply: 'a' });
    expect(done).toMatch(/姓名 ＝ 小雨\n\[2\] 按钮：清空\n\[3\] 输入框：电话 ＝ 123\n\[4\] 按钮：已提交/);
    expect(await take('type', { ref: '3', text: '456', reply: 'b' })).toContain('电话 ＝ 456');
  });

  it('uses controls that the page has drawn itself, and sees what is chosen there', async () => {
    const drawn =
      '<i style="position: relative; display: inline-block; width: 16px; height: 16px; background: red"></i>';
    const seen =
      await open(`<style>input { position: absolute } .none { display: none } .empty { width: 0; opacity: 0 }</style>
      <div><label style="position: relative"><input type="checkbox">${drawn} 同意<a href="/terms">条款</a></label></div>
      <div><label><input type="checkbox" class="none">${drawn} 订阅</label></div>
      <div><label><input type="checkbox" class="none"><a href="/privacy">隐私声明</a>已读</label></div>
      <div><label><input type="radio" class="empty" style="pointer-events: none">${drawn} 快递</label></div>
      <div><input type="checkbox" role="switch" class="none" id="night"><label for="night">${drawn} 夜间</label></div>
      <div role="checkbox" aria-label="阅读" aria-checked="false" onclick="this.ariaChecked = 'true'" style="display: inline-block">
        ${drawn} 阅读<a href="/rules">会员须知</a></div>
      <form><input type="checkbox" class="none" aria-label="陷阱"><input></form>
      <div><span>城市</span><div style="border: 1px solid; position: relative; height: 20px" onclick="city.textContent = '上海'">
        <input role="combobox" readonly style="opacity: 0"><span id="city" style="position: relative; display: block">北京</span></div></div>`);
    expect(seen).not.toMatch(/已选中|陷阱/);
    expect(seen).toContain('下拉框：城市 ＝ 北京');
    for (const label of ['同意条款', '订阅', '隐私声明已读', '快递', '夜间', '阅读'])
      expect(await use(seen, label), label).toMatch(new RegExp(`(框|开关)：${label} （已选中）`));
    expect(await use(seen, '城市')).toContain('下拉框：城市 ＝ 上海');
  });

  it('says why something could not be done', async () => {
    let remove = () => {};
    pages['/wait'] = (_, reply) => (remove = () => void reply.end());
    const seen = await open(`<h1>邮箱</h1><button id="gone">消失</button><input type="file" aria-label="文件">
      <ul><li><b id="mail">广告</b> <button>删除</button></ul>
      <div style="position: relative"><button>被挡</button><div style="position: absolute; inset: 0"></div></div>
      <div style="position: relative"><label><input type="checkbox">勾选</label>
        <div role="dialog" style="position: absolute; inset: 0" onclick="this.remove()"></div></div>
      <script>fetch('/wait').then(() => { gone.remove(); mail.textContent = '录取' })</script>`);
    remove();
    await expect(use(seen, '被挡')).rejects.toThrow('挡住');
    await expect(use(seen, '勾选')).rejects.toThrow('挡住');
    await expect(use(seen, '消失')).rejects.toThrow('不在页面上');
    await expect(use(seen, '删除')).rejects.toThrow('旁边的内容变了');
    await expect(use(seen, '文件', 'x')).rejects.toThrow('由用户在窗口里做');
    await expect(take('click', { ref: '9' })).rejects.toThrow('没有编号 9');
  });

  it('presses what never comes to rest', async () => {
    const seen =
      await open(`<style>@keyframes pulse { to { transform: scale(1.2) } } p { animation: pulse 0.3s infinite alternate }</style>
      <p><button onclick="this.textContent = '抢到了'">立即抢购</button></p>`);
    expect(await use(seen, '立即抢购')).toContain('抢到了');
  });

  it('tells what the browser itself objects to in a form', async () => {
    const seen = await open(
      `<form><label>姓名<input></label><label>手机<input required></label><button>提交</button></form>`,
    );
    expect(await use(seen, '姓名', '小雨')).not.toContain('没有提交');
    expect(await use(seen, '提交')).toMatch(/^表单没有提交：浏览器在「手机」那一栏提示「.+」。\n\n标题/);
  });

  it('waits for an address that is slow to answer', async () => {
    pages['/slow'] = (_, reply) =>
      void setTimeout(() => reply.setHeader('content-type', 'text/html').end('<p>slow</p>'), 6000);
    expect(await use(await open('<a href="/slow">去</a>'), '去')).toContain('slow');
  });

  it('follows a link into a new tab and back, and tells of dialogs and downloads', async () => {
    pages['/slow'] = (_, reply) =>
      void setTimeout(
        () => reply.setHeader('content-type', 'text/html').end('<button onclick="window.close()">close</button>'),
        800,
      );
    pages['/file'] = (_, reply) => reply.setHeader('content-disposition', 'attachment; filename=a.zip').end('zip');
    const seen = await open(`<a target="_blank" href="/slow">新标签</a><a href="/file">下载</a>
      <button onclick="this.textContent = confirm('确定吗？') ? '是' : '否'">询问</button>`);
    expect(await use(await use(seen, '新标签'), 'close')).toContain('链接：下载');
    expect(await use(seen, '下载')).toMatch(/想下载「a.zip」，已经拒绝[^]*链接：新标签/);
    expect(await use(seen, '询问')).toMatch(/对话框「确定吗？」，已经选了「取消」[^]*按钮：否/);
  });
});
