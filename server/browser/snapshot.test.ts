import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser, SITE } from '../../test/persona-browser.ts';

const { pages, open, ownAddress } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('tells a page in its order: sentences whole, and a line for each thing to use', async () => {
    const seen = await open(`<title>茶馆</title>
      <h1>龙井</h1><p>产于<a href="/a">杭州</a>的<b>绿茶</b>，见 [1]。</p>
      <ul><li><a href="/b">普洱</a><p>¥120</p><button>购买</button></li><li><a href="/c">白茶</a><p>¥88</p><button>购买</button></li></ul>
      <table><tr><th>车次</th><th>时间</th></tr><tr><td>G1</td><td>09:00</td><td><button>预订</button></td></tr></table>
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
      <iframe src="${ownAddress()}/frame"></iframe>`);
    expect(seen).toBe(`标题：茶馆
地址：${SITE}/

# 龙井
产于杭州的绿茶，见［1］。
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
[7] 输入框：用户名 ＝ 小明
[8] 输入框：密码 ＝ （已填写，不显示）
[9] 输入框：Password ＝ （已填写，不显示）
[10] 数字框：验证码 ＝ （已填写，不显示）
[11] 勾选框：记住我 （已选中）
[12] 下拉框：城市 ＝ 上海 可选：北京、上海
[13] 输入框：（没有名字） ＝ 留言
[14] 可点：自制按钮
[15] 折叠栏：更多
[16] 按钮：提交 （不可用）
[17] 按钮：影子
[18] 按钮：框内
（这里嵌着另一个网页，没有打开 ${new URL(ownAddress()).host}（这个地址属于运行本程序的电脑自己，浏览器不能打开它）。）`);
  });

  it('reads a page around what is embedded there and never answers', async () => {
    pages['/never'] = () => {};
    pages['/stuck'] = '<script>for (;;);</script>';
    const elsewhere = SITE.replace(/7$/, '8');
    const seen = await open(`<iframe src="file:///etc/passwd"></iframe><object data="file:///"></object>
      <iframe src="/never"></iframe><iframe src="${elsewhere}/never"></iframe><iframe src="${elsewhere}/stuck"></iframe>
      <iframe srcdoc="<iframe src='file:///'></iframe><button>框内</button>"></iframe>
      <div id="host"></div><script>host.attachShadow({ mode: 'open' }).innerHTML = '<iframe src="/never"></iframe>'</script>
      <summary>更多</summary><button>外面</button><div style="height: 9999px"></div><iframe loading="lazy" src="/later"></iframe>`);
    const lost = '（这里嵌着另一个网页，它没有反应。）';
    expect(seen.split('\n\n')[1]).toBe([lost, '[1] 按钮：框内', lost, '[2] 折叠栏：更多', '[3] 按钮：外面'].join('\n'));
  });

  it('keeps the things of a long page in sight, and says what is missing', async () => {
    const seen = await open(`${`<p>${'长'.repeat(999)}</p>`.repeat(60)}<button>最后</button>`);
    expect(seen.length).toBeLessThanOrEqual(50_000);
    expect(seen).toContain('[1] 按钮：最后');
    expect(seen).toMatch(/没有读完：页面太长，还有 ?\d+ 个字的正文没有列出/);
  });
});
