/*
 * Drives small inline pages through a real browser and checks what a step reads back after filling
 * a field, choosing from a list or moving a slider. Each test opens a page, names a thing by its
 * label, and matches the text that the step returns; that text can serve as the input of the next
 * step. Typing stays in its field until a later step leads elsewhere, so several cases need a
 * second step before the page's reaction shows. Without a browser, the suite is skipped.
 */
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser } from '../../test/persona-browser.ts';

const { open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('stays in a field until the next step, so that suggestions can be pressed', async () => {
    // The menu shows only at a keyup while the field holds exactly 北. That letter is inserted
    // without a key of its own, so the Shift press after it brings the keyup. A blur before the
    // pointerdown would hide the button again.
    const seen = await open(`<input id="field" aria-label="城市" value="旧" onkeyup="menu.hidden = this.value !== '北'"
        onblur="menu.hidden = !menu.isPressed">
      <script>addEventListener('click', ({ target }) => (menu.hidden ||= target !== field), true)</script>
      <div id="menu" hidden onpointerdown="this.isPressed = true"><button onclick="field.value = '北海'">去北海</button></div>`);
    expect(await use(await use(seen, '城市', '北'), '去北海')).toContain('城市 ＝ 北海');
  });

  it('leaves a field for what wakes or shows only then, and presses that once', async () => {
    // Both buttons write to one counter, so a press that was tried twice would show as an extra 次.
    const count = `onclick="count.textContent += '次'"`;
    const seen =
      await open(`<input aria-label="姓名" onchange="off.disabled = false" onfocus="panel.hidden = false" onblur="panel.hidden = true">
      <button id="off" disabled ${count}>提交</button>
      <div style="position: relative"><button ${count}>保存</button><div id="panel" hidden style="position: absolute; inset: 0"></div></div>
      <p id="count">按了</p>`);
    expect(await use(await use(seen, '姓名', '王'), '提交')).toMatch(/按了次\n?$/);
    expect(await use(await use(seen, '姓名', '李'), '保存')).toMatch(/按了次次\n?$/);
  });

  it('presses once, also for what listens to the whole window', async () => {
    const seen = await open(`<input aria-label="姓名"><button>保存</button><p id="count"></p>
      <script>addEventListener('pointerdown', ({ target }) => (count.textContent += target.localName + ' '), true)</script>`);
    // The `input` entry comes from the press that `enter` makes before typing into a one-line
    // field.
    expect(await use(await use(seen, '姓名', '王'), '保存')).toMatch(/\ninput button\n?$/);
  });

  it('types letter by letter, and never Enter for a line break', async () => {
    const box = '<input maxlength="1" oninput="this.nextElementSibling?.focus()"';
    const seen = await open(`<div>${box} aria-label="甲">${box} aria-label="乙">${box} aria-label="丙"></div>
      <div contenteditable aria-label="聊天" onkeydown="if (event.key === 'Enter') this.textContent = '已发送'"></div>
      <input aria-label="一行"><textarea aria-label="多行"></textarea>`);
    // Each digit needs its own key: 1 fills 甲 and moves the focus, so 3 lands in 乙 and 5 in 丙.
    expect(await use(seen, '甲', '135')).toMatch(/甲 ＝ 1\n.*乙 ＝ 3\n.*丙 ＝ 5\n/);
    await use(seen, '聊天', '你好\n再见');
    await use(seen, '一行', '你好\n再见');
    // These 5200 characters go in at once, as only one-line fields get single keys.
    const all = await use(seen, '多行', `${'长'.repeat(25)}\n`.repeat(200));
    expect(all).toMatch(/聊天 ＝ 你好 再见\n.*一行 ＝ 你好 再见\n.*多行 ＝ 长{25} 长/);
  });

  it('puts a date into the form of its field, and leaves the field alone if it can’t', async () => {
    const seen = await open('<input type="date" aria-label="日期"><input type="time" aria-label="时间">');
    await use(seen, '日期', '2026年12月30日');
    // The refusal comes before the field is touched, so the earlier date must still stand in the
    // next check.
    await expect(use(seen, '日期', '明天')).rejects.toThrow('要写成 2030-01-31 这样');
    expect(await use(seen, '时间', '下午3点')).toMatch(/日期 ＝ 2026-12-30\n.*时间 ＝ 15:00/);
  });

  it('tells which words a page has thrown away, but not of those that it has taken', async () => {
    const seen = await open(`<input aria-label="日期" onblur="if (/月/.test(this.value)) this.value = ''">
      <input id="phone" aria-label="手机" onblur="this.value = this.value.replace(/^(...)(....)/, '$1 $2 ')">
      <input aria-label="短" maxlength="2"><button onclick="phone.value = ''">发送</button>`);
    const lost = /填的「12月30日」没有照样留下/;
    // The field still has the focus here, and its blur handler empties it only when the next step
    // leaves.
    expect(await use(seen, '日期', '12月30日')).not.toMatch(lost);
    expect(await use(seen, '发送')).toMatch(lost);
    await use(seen, '日期', '12月30日');
    expect(await use(seen, '手机', '13800138000')).toMatch(lost);
    // Blur turns the number into 138 0013 8000, which counts as kept because blanks are ignored.
    // The click then empties the field, so the value noted at mouseup is what gets compared.
    expect(await use(seen, '发送')).not.toContain('没有照样留下');
    expect(await use(seen, '短', '一二三')).toContain('填的「一二三」没有照样留下');
  });

  it('types into an item of a list, which has a number for its value', async () => {
    const seen = await open(
      '<ul><li contenteditable aria-label="待办">买菜</li></ul><button onclick="this.remove()">保存</button>',
    );
    // A `li` has a number as its `value`, so the watch gives null instead of comparing it with the
    // words.
    expect(await use(await use(seen, '待办', '做饭'), '保存')).toContain('待办 ＝ 做饭');
  });

  it('finds the words kept where a list shows beside its field what was chosen', async () => {
    const seen =
      await open(`<div><input role="combobox" aria-label="同事" oninput="menu.hidden = false"><span id="chosen"></span></div>
      <div id="menu" role="option" hidden onclick="chosen.textContent = '陈默'; this.hidden = true;
        document.querySelector('input').value = ''; document.querySelector('input').focus()">陈默 技术部</div>`);
    // The field itself is empty by now; 陈默 is found in the text of the small box around it.
    expect(await use(await use(seen, '同事', '陈默'), '陈默 技术部')).not.toContain('没有照样留下');
  });

  it('loses no letters where a page draws its field late', async () => {
    const seen = await open(
      `<input aria-label="备注" oninput="const { value } = this; setTimeout(() => (this.value = value), 10)">`,
    );
    // The text must begin with the title, since a report of lost words would stand before it.
    expect(await use(seen, '备注', 'abcdefghij 1234567890')).toMatch(/^标题[^]*备注 ＝ abcdefghij 1234567890\n?$/);
  });

  it('tells when the page has taken the keys to another field', async () => {
    const seen =
      await open(`<input type="password" aria-label="密码" oninput="if (this.value.length === 3) user.focus()">
      <input id="user" aria-label="用户名">`);
    // The password field keeps only abc, and the other keys go to the user name.
    expect(await use(seen, '密码', 'abcdef')).toContain('没有照样留下');
  });

  it('chooses where the options are there twice, and from a box that takes no words', async () => {
    const options = `<div role="option">病假</div>`;
    const seen =
      await open(`<div role="combobox" tabindex="0" aria-label="请假类型" onclick="menu.hidden = false">年假</div>
      <div id="menu" hidden><div style="width: 0; height: 0; overflow: hidden">${options}</div>
      <div onclick="document.querySelector('[role=combobox]').textContent = '病假'; menu.hidden = true">${options}</div></div>`);
    // The first copy of the option has no area and is passed over, so the click reaches the
    // second.
    expect(await use(seen, '请假类型', '病假')).toContain('请假类型 ＝ 病假');
  });

  it('chooses several from one list', async () => {
    const seen = await open('<select multiple><option>辣<option>酸<option>甜</select>');
    await use(seen, '辣');
    expect(await use(seen, '甜')).toMatch(/辣 （已选中）\n.*酸\n.*甜 （已选中）/);
  });

  it('chooses from drawn lists, and moves drawn sliders', async () => {
    const seen =
      await open(`<input role="combobox" readonly aria-label="省份" id="field" onclick="menu.hidden = !menu.hidden">
      <ul id="menu" hidden><li onclick="field.value = '浙江'; menu.hidden = true">浙江</li></ul>
      <div role="slider" tabindex="0" aria-label="音量" aria-valuenow="0" onkeydown="this.ariaValueNow = Number(this.ariaValueNow) + 5"
        style="width: 9px; height: 9px" onkeyup="volume.textContent = this.ariaValueNow"></div><p id="volume"></p>`);
    expect(await use(seen, '省份', '浙江')).toContain('省份 ＝ 浙江');
    // The list is pressed twice, with ten looks after each press, before the step is refused.
    await expect(use(seen, '省份', '火星')).rejects.toThrow('没有出现这个选项');
    // Four presses of the right arrow, at 5 each, lead from 0 to 20.
    expect(await use(seen, '音量', '20')).toMatch(/\n20\n?$/);
  });
});
