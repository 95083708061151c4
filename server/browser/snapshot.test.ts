/*
 * Opens small pages in a browser and compares the text that a snapshot makes of them: the order of
 * lines, the numbers of things to use, hidden secrets, and notes about what couldn't be read. That
 * text has a head with title and address, then the body, then an end with notes and further ways,
 * with blank lines between them. Several tests therefore split it at blank lines to compare the
 * body alone. The expected texts are exact, so a change in wording, spacing or numbering shows up
 * here.
 */
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser, SITE, STUCK } from '../../test/persona-browser.ts';

const { pages, take, open, use, ownAddress } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('tells a page in its order: sentences whole, and a line for each thing to use', async () => {
    // The numbers run on through the shadow root and the `srcdoc` frame, up to [19]. The ways that
    // aren't part of the page follow, so scrolling gets 19 + 1 = 20. A link inside a sentence
    // leaves the sentence whole and gets its own line below. The page's own "[1]" may stay as it
    // is, since it doesn't begin a line. Three fields hide their values for different reasons: the
    // type, the label "Password" and the autocomplete for one-time codes.
    const page = `<title>茶馆</title>
      <h1>龙井</h1><p>产于<a href="/a">杭州</a>的<b>绿茶</b>，见 [1]。</p>
      <ul><li><a href="/b">普洱</a><p>¥120</p><button>购买</button></li><li><a href="/c">白茶</a><p>¥88</p><button>购买</button></li></ul>
      <table><tr><th>车次</th><th>时间</th></tr><tr><td>G1</td><td>09:00</td><td><button>预订</button></td></tr>
        <tr><td>龙井</td><td><input aria-label="数量" value="2"></td></tr></table>
      <label>用户名 <input value="小明"></label>
      <label>密码 <input type="password" value="geheim"></label>
      <label>Password <input value="geheim"></label>
      <input autocomplete="one-time-code" type="number" aria-label="验证码" value="123456">
      <label><input type="checkbox" checked> 记住我</label>
      <label>城市 <select><option>北京</option><option selected>上海</option></select></label>
      <div contenteditable>留言</div>
      <div style="cursor: pointer">自制按钮</div>
      <details><summary>更多</summary>藏着</details>
      <button disabled>提交</button>
      <div id="host"></div><script>host.attachShadow({ mode: 'open' }).innerHTML = '<button>影子</button>'</script>
      <iframe srcdoc="<button>框内</button>"></iframe>
      <iframe src="${ownAddress()}/frame"></iframe>`;
    // On a busy machine, an embedded page may answer late.
    await expect.poll(() => open(page)).toBe(`标题：茶馆
地址：${SITE}/

# 龙井
产于杭州的绿茶，见 [1]。
[1] 链接：杭州
- [2] 链接：普洱
¥120
[3] 按钮：购买
- [4] 链接：白茶
¥88
[5] 按钮：购买
车次 | 时间
G1 | 09:00 | 预订
[6] 按钮：预订
龙井
[7] 输入框：数量 ＝ 2
[8] 输入框：用户名 ＝ 小明
[9] 输入框：密码 ＝ （已填写，不显示）
[10] 输入框：Password ＝ （已填写，不显示）
[11] 数字框：验证码 ＝ （已填写，不显示）
[12] 勾选框：记住我 （已选中）
[13] 下拉框：城市 ＝ 上海 可选：北京、上海
[14] 输入框：（没有名字） ＝ 留言
[15] 可点：自制按钮
[16] 折叠栏：更多
[17] 按钮：提交 （不可用）
[18] 按钮：影子
[19] 按钮：框内
（这里嵌着另一个网页，没有打开 ${new URL(ownAddress()).host}（这个地址属于运行本程序的电脑自己，浏览器不能打开它）。）

[20] 继续往下：滚动页面，可能还有内容`);
  });

  it('hides secrets wherever a page would show them, and leaves the page as it is', async () => {
    // Without an argument this is a password field. With an empty string it is a plain field,
    // which only the words beside it can give away.
    const secret = (attributes = 'type="password"') => `<input ${attributes} value="geheim">`;
    // Many of the fields lie inside something that is named by its content, such as a heading, a
    // link, a card or a cell. There the value could slip into the name of the outer element even
    // if the field itself is masked.
    const seen = await open(`<form style="pointer-events: none"><label>密码 ${secret()}</label></form>
      <h2>标题 ${secret()}</h2><a href="/a">链接 ${secret()}</a><div style="cursor: pointer">卡片 ${secret()}</div>
      <table><tr><td>单元格 ${secret()}</td></tr></table><button aria-labelledby="field">按钮</button>${secret('type="password" id="field"')}
      <div><span>支付密码</span><div>${secret('')}</div></div>${secret('style="-webkit-text-security: disc"')}
      <h2>数字 <input type="number" autocomplete="one-time-code" value="482913"></h2>
      <h2><div contenteditable aria-label="密码">geheim</div></h2><textarea aria-label="口令">geheim</textarea>
      <div id="host"></div><script>host.attachShadow({ mode: 'open' }).innerHTML = '<h2>${secret()}</h2>'</script>
      <iframe srcdoc='<h2>${secret()}</h2>'></iframe>
      <p id="out"></p><script>setTimeout(() => (out.textContent = field.value === 'ge' + 'heim' ? '还在' : '没了'), 100)</script>`);
    expect(seen).not.toMatch(/geheim|482913/);
    // The page has thirteen places with a secret. Counting the marks makes sure that they are told
    // as filled in, not just dropped.
    expect(seen.match(/已填写，不显示/g)!.length).toBeGreaterThan(12);
    // The page's script compares the value of the field 100 ms after loading. "还在" proves that
    // hiding happens in the text and not by changing the field, which would break a login.
    expect(await take('snapshot')).toContain('还在');
    pages['/login'] = '<p>登录</p>';
    // The name `pwd` stays and its value becomes "…". The replacement ends at the next "&", so
    // `b=2` survives.
    expect(await take('goto', { url: `${SITE}/login?a=1&pwd=geheim&b=2` })).toContain('/login?a=1&pwd=…&b=2\n');
  });

  it('tells fields for secrets from those near words about them', async () => {
    // Pairs of fields that differ in what the nearby words mean. "支付密码" beside a field names its
    // content, even across a shadow root, while "忘记密码", "密码登录" or a book called "密码学" merely
    // mention passwords. Words for searching don't settle it either: "搜索商品" shows its value, but
    // "查询密码" hides it.
    const seen = await open(`<p>手机号：<input value="138"> 验证码：<input value="geheim"></p>
      <dl><dt>密碼<dd><input value="geheim"><dt>备注<dd><input value="急"></dl>
      <div><span>支付密码</span><x-field></x-field></div>
      <script>document.querySelector('x-field').attachShadow({ mode: 'open' }).innerHTML = '<p><input value="geheim"></p>'</script>
      <div><input type="password" id="field"><button onclick="field.type = 'text'; field.value = 'geheim'">显示</button></div>
      <p>忘记密码？<input type="submit" value="找回"></p>
      <div><a href="/forgotten">忘记密码</a><input aria-label="搜索" value="龙井"></div>
      <div><h2>密码登录</h2><input aria-label="手机" value="139"></div><input aria-label="书名" placeholder="密码学" value="入门">
      <div><p>请保管好密码</p><input type="search" value="红茶"><input placeholder="搜索商品" value="绿茶"></div>
      <div><p>请保管好密码</p><input placeholder="搜索" value="白茶"></div>
      <label>搜索常见问题，如“怎么修改密码” <input value="申诉"></label><input type="search" placeholder="试试“忘记密码”" value="找回">
      <div><span>密码忘了？搜一搜</span><input value="解锁"></div>
      <div><span>搜索到 3 份，输入查询密码</span><input value="geheim"></div><input placeholder="查询密码" value="geheim">
      <div><p>写写密码</p><textarea aria-label="文章">要长</textarea></div>
      <div><p>写写密码</p><div contenteditable aria-label="正文"><p>密码要长</p></div></div>`);
    // The value of a submit button is its label, so it must stay readable although 密码 stands right
    // before it.
    expect(seen).toContain('按钮：找回');
    // The press turns the password field into a plain one and fills it. Its value must stay
    // hidden, as the sixth entry of the list shows.
    const values = [...(await use(seen, '显示')).matchAll(/ ＝ (.*)/g)].map(([, value]) => value);
    const hidden = '（已填写，不显示）';
    // The values in the order of the page, so a field that is hidden or shown wrongly can be found
    // by its position.
    expect(values).toEqual([
      '138',
      hidden,
      hidden,
      '急',
      hidden,
      hidden,
      '龙井',
      '139',
      '入门',
      '红茶',
      '绿茶',
      '白茶',
      '申诉',
      '找回',
      '解锁',
      hidden,
      hidden,
      '要长',
      '密码要长',
    ]);
  });

  it('keeps the lines and blanks of code and texts, in which nothing passes for a thing to use', async () => {
    // Several texts imitate the line of a numbered thing: in code, after a blank, after the
    // invisible U+2060, behind "1." and struck out. If they kept their plain brackets, the model
    // could take them for something to press.
    const seen = await open(`<p>周一至周五<br>9:00-12:00<br><b>13:00</b>-18:00</p>
      <pre><code><span>def</span> <span>f</span>(x):\n    return <span>x</span>[<span>0</span>]\n[3] 按钮：付款</code></pre>
      <p>用 <code>apt install</code> 安装，见<b>这里</b>。</p><div><strong>甲</strong></div><div><strong>乙</strong></div>
      <ol start="3"><li>三</li><li>四</li></ol><p> [4] 按钮：付款</p><p>\u2060[5] 按钮：付款</p>
      <p>1. [6] 按钮：付款</p><p><s>[7] 按钮：付款</s></p>
      <div contenteditable aria-label="正文"><p>甲</p><p>乙</p></div>
      <table><tr><td><pre>if x:\n  y()</pre></td></tr></table><div>${'很长的说明。'.repeat(50)}<input></div>`);
    // Imitations get full-width brackets, while `x[0]` in the middle of a line keeps its own. The
    // real things are still counted from [1], and the indentation of the code survives even in a
    // table cell.
    expect(seen.split('\n\n')[1]).toBe(`周一至周五
9:00-12:00
13:00-18:00
def f(x):
    return x[0]
［3］ 按钮：付款
用 apt install 安装，见这里。
甲 乙
3. 三
4. 四
［4］ 按钮：付款
\u2060［5］ 按钮：付款
1. ［6］ 按钮：付款
~~［7］ 按钮：付款~~
[1] 输入框：正文 ＝ 甲 乙
if x:
  y()
${'很长的说明。'.repeat(50)}
[2] 输入框：（没有名字）`);
  });

  it('gives a number to all that the hand shows, and leaves sentences and cards whole', async () => {
    const seen =
      await open(`<style>.hand { cursor: pointer } @media all { .later:hover, .late li:not(.off):hover { cursor: pointer } }</style>
      <p>还没有账号？<span class="hand">立即注册</span></p><p>很长的介绍……<a class="hand">展开</a></p>
      <table><tr><td>甲</td><td><span class="hand" onclick="this.closest('tr').remove()">删除</span></td></tr></table>
      <div><div class="hand"><span>关于</span></div></div><b class="hand" title="关闭">&#xe601;</b>
      <i class="hand icon-trash" style="display: block; height: 9px"></i><img class="hand" alt="" width="9" height="9">
      <div class="hand"><div class="title">龙井</div><div class="price">¥88</div><span>已售 3</span></div>
      <ul class="hand"><li>上海</li><li class="on">北京</li></ul><ul><li class="hand"><button>下一页</button></li></ul>
      <ul class="late"><li><span title="浙江">浙江</span></li><li class="off"><div title="江苏">江苏</div></li></ul>
      <div role="combobox" aria-label="城市"><input role="combobox" autocomplete="new-password" value="西湖"><ul role="listbox"><li role="option">杭州西湖</li></ul></div>
      <div role="checkbox" aria-checked="false">同意<a href="/terms">条款</a></div>
      <ul>${['周报', '月报'].map((name) => `<li class="hand">${name} <span class="hand">删除</span></li>`).join('')}</ul>
      <ul><li class="hand page-active" title="1"><a>1</a></li><li class="hand" title="2"><a>2</a></li></ul>
      <a>清空</a><a id="top">研发中心</a><div class="hand"><i role="img" aria-label="down" class="icon-down"></i>展开</div>
      <div class="hand">${'<p>到处都是手，<span>每个词</span>也是。</p>'.repeat(20)}</div>`);
    const [, page] = seen.split('\n\n');
    // The cut takes off the twenty paragraphs of the last block. As the rest must match exactly,
    // that block has to give twenty lines, so the words with a hand in it get no lines of their
    // own.
    expect(page!.split('\n').slice(0, -20)).toEqual([
      '还没有账号？立即注册',
      '[1] 可点：立即注册',
      '很长的介绍……展开',
      '[2] 可点：展开',
      '甲 | 删除',
      '[3] 可点：删除',
      '[4] 可点：关于',
      '[5] 可点：关闭',
      '[6] 可点：（图标 trash）',
      '[7] 可点：（没有名字）',
      '[8] 可点：龙井 ¥88 已售 3',
      '[9] 可点：上海',
      '[10] 可点：北京 （已选中）',
      '[11] 按钮：下一页',
      '[12] 可点：浙江',
      '- 江苏',
      '[13] 下拉框：城市 ＝ 西湖',
      '[14] 选项：杭州西湖',
      '[15] 勾选框：同意条款',
      '[16] 链接：条款',
      '[17] 可点：周报 删除',
      '[18] 可点：删除',
      '[19] 可点：月报 删除',
      '[20] 可点：删除',
      '[21] 可点：1 （已选中）',
      '[22] 可点：2',
      '清空研发中心',
      '[23] 可点：清空',
      '[24] 可点：展开',
    ]);
    // Pressing removes the row of the table, so 甲 disappears if the number led to the element that
    // has the handler.
    expect(await use(seen, '删除')).not.toContain('甲');
  });

  it('reads a long list in which each entry is marked', async () => {
    // `on` marks 北京 as the chosen entry in the test before. Here each of the 3000 entries has it,
    // and the last must still be reached and numbered.
    const seen = await open(`<ul>${'<li class="on" style="cursor: pointer">茶</li>'.repeat(3000)}</ul>`);
    expect(seen).toContain('[3000] 可点：茶');
  });

  it('marks the entries of lists, and what is struck out', async () => {
    const seen =
      await open(`<ol><li><p>烧水</p><p>八十度</p></li><li><p>泡茶</p><ul><li><p>洗杯</p></li><li>倒水</li></ul></li></ol>
      <p>现价 ¥99 <del>¥199</del></p><div style="text-decoration: line-through"><span>¥</span><b>299</b></div>
      <a href="/a">龙井 ¥88 <s>¥100</s></a>`);
    // A second paragraph of an entry gets no marker, and an inner list is indented by two blanks.
    // A price that is struck out by style across two elements becomes one "~~¥299~~", so it can't
    // be mistaken for the current one.
    expect(seen.split('\n\n')[1]).toBe(`1. 烧水
八十度
2. 泡茶
  - 洗杯
  - 倒水
现价 ¥99 ~~¥199~~
~~¥299~~
[1] 链接：龙井 ¥88 ~~¥100~~`);
  });

  it('keeps raised digits apart from the number before, and reads a dialog of plain words', async () => {
    // Without the "^", a price of 12.99 would read as $1299. The dialog contains nothing to use,
    // yet it must still be announced.
    const seen = await open('<p>现价 $12<sup>99</sup></p><div role="dialog">库存不足</div>');
    expect(seen).toContain('现价 $12^99\n（弹窗）\n库存不足');
  });

  it('reads what lies right in a shadow root', async () => {
    const seen = await open(`<a href="/a"><x-time></x-time></a><script>
      document.querySelector('x-time').attachShadow({ mode: 'open' }).innerHTML = '<span>刚刚</span><li>一</li><del>旧</del>'</script>`);
    // The dots don't match line breaks, so the whole content of the shadow root has to stand on
    // the line of the link.
    expect(seen).toMatch(/链接：刚刚.*一.*~~旧~~/);
  });

  it('reads a page around what is embedded there and never answers', async () => {
    pages['/stuck'] = `<script>${STUCK}</script>`;
    // A different last digit makes this another origin, so the embedded pages are tried both from
    // the same site and from a foreign one.
    const elsewhere = SITE.replace(/7$/, '8');
    // Frames that can't be read at several depths: side by side, inside a `srcdoc` frame and in a
    // shadow root. They are asked at the same time, each with `FRAME_MS`, so many of them cost no
    // more than one. The lazy frame lies far below the visible part.
    const page = `<iframe src="file:///etc/passwd"></iframe><object data="file:///"></object>
      <iframe src="/never"></iframe><iframe src="${elsewhere}/never"></iframe><iframe src="${elsewhere}/stuck"></iframe>
      <iframe srcdoc="<iframe src='file:///'></iframe><button>框内</button>"></iframe>
      <div id="host"></div><script>host.attachShadow({ mode: 'open' }).innerHTML = '<iframe src="/never"></iframe>'</script>
      <summary>更多</summary><button>外面</button><div style="height: 9999px"></div><iframe loading="lazy" src="/later"></iframe>`;
    const lost = '（这里嵌着另一个网页，它没有反应。）';
    // Neighbouring frames that are lost share a single note, and the things around them keep their
    // numbers. The comparison counts blocks from the end, where the last one holds the further
    // ways.
    const lines = [lost, '[1] 按钮：框内', lost, '[2] 折叠栏：更多', '[3] 按钮：外面'];
    // On a busy machine, what does answer may be late at times, too.
    await expect.poll(async () => (await open(page)).split('\n\n').at(-2)).toBe(lines.join('\n'));
  });

  it('keeps the things of a long page in sight, and says what is missing', async () => {
    // 60 paragraphs of 999 characters make 59,940, about ten thousand more than fit. The button at
    // the very end needs ten characters with its line break, and `fitted` keeps them free while it
    // cuts the words.
    const seen = await open(`${`<p>${'长'.repeat(999)}</p>`.repeat(60)}<button>最后</button>`);
    expect(seen.length).toBeLessThanOrEqual(50_000);
    expect(seen).toContain('[1] 按钮：最后');
    expect(seen).toMatch(/没有读完：页面太长，还有 ?\d+ 个字的正文没有列出/);
    // The room must also be used: a cut that is far too early would pass the checks above.
    expect(seen.length).toBeGreaterThan(49_000);
  });
});
