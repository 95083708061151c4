/*
 * Tries out presses on small pages in a real browser, and is skipped where there is no Chromium.
 * `open` shows the given HTML and resolves to a text of the page; `use` looks a label up in that
 * text, acts on it and resolves to the text afterwards. Since the labels come from the earlier
 * text, a test can change the page in between and see whether the press is refused.
 */
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser } from '../../test/persona-browser.ts';

const { pages, take, open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('uses controls that the page has drawn itself, and sees what is chosen there', async () => {
    // This box is all that a user would see of a control; the input itself is covered, undisplayed
    // or without size.
    const drawn =
      '<i style="position: relative; display: inline-block; width: 16px; height: 16px; background: red"></i>';
    // In the third row the label begins with its link. A press at the start would follow that, so
    // `placeIn` tries 8, 16, 24 pixels and so on until it is past the link. The form's checkbox
    // has neither a label nor a box that it shares with no other input, so it must not be offered.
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
    // Nothing may be chosen yet, or the checks after each press would prove nothing.
    expect(seen).not.toMatch(/已选中|陷阱/);
    expect(seen).toContain('下拉框：城市 ＝ 北京');
    for (const label of ['同意条款', '订阅', '隐私声明已读', '快递', '夜间', '阅读'])
      expect(await use(seen, label), label).toMatch(new RegExp(`(框|开关)：${label} （已选中）`));
    // The input is transparent and lies under the city's name, so the press has to go to the
    // bordered box around both.
    expect(await use(seen, '城市')).toContain('下拉框：城市 ＝ 上海');
  });

  it('says why something could not be done', async () => {
    let remove = () => {};
    // Holds the image's request open until the test calls `remove`, so the page changes only after
    // its text was read.
    pages['/wait'] = (_, reply) => (remove = () => void reply.end());
    const seen = await open(`<h1>邮箱</h1><button id="gone">消失</button><input type="file" aria-label="文件">
      <ul><li><b id="mail">广告</b> <button>删除</button></ul>
      <div style="position: relative"><button>被挡</button><div style="position: absolute; inset: 0"></div></div>
      <div style="position: relative"><label><input type="checkbox">勾选</label>
        <div role="dialog" style="position: absolute; inset: 0" onclick="this.remove()"></div></div>
      <script>const late = new Image();
        late.onerror = () => { gone.remove(); mail.textContent = '录取' };
        late.src = '/wait';</script>`);
    // An empty reply is no image, so `onerror` runs: one button goes, and the words beside another
    // change.
    remove();
    await expect(use(seen, '被挡')).rejects.toThrow('挡住');
    // The dialog would vanish if pressed, but it doesn't contain the checkbox, so `isFree` refuses
    // every place on it.
    await expect(use(seen, '勾选')).rejects.toThrow('挡住');
    await expect(use(seen, '消失')).rejects.toThrow('不在页面上');
    await expect(use(seen, '删除')).rejects.toThrow('旁边的内容变了');
    await expect(use(seen, '文件', 'x')).rejects.toThrow('由用户在窗口里做');
    await expect(take('click', { ref: '9' })).rejects.toThrow('没有编号 9');
  });

  it('presses what never comes to rest', async () => {
    // The animation is on the paragraph, not on the button, so `holdStill` has to look through the
    // parents, too.
    const seen =
      await open(`<style>@keyframes pulse { to { transform: scale(1.2) } } p { width: fit-content; animation: pulse 0.3s infinite alternate }</style>
      <p><button onclick="this.textContent = '抢到了'">立即抢购</button></p>`);
    expect(await use(seen, '立即抢购')).toContain('抢到了');
  });
});
