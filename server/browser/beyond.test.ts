/*
 * Opens small pages in a browser and checks the text that tells of them, with the numbered ways
 * that `beyond` and `waysToTabs` add. A test picks a way or a field by words of its label in the
 * text it got last, and gets the next text for it, so the steps build on each other. Without
 * Chromium, all of this is skipped.
 */
import { describe, expect, it } from 'vitest';
import { CHROMIUM } from '../../test/browser.ts';
import { personaBrowser, SITE } from '../../test/persona-browser.ts';

const { pages, take, open, use } = personaBrowser();

const ON = '继续往下';
/**
 * Drops the numbers, which may differ for the same line from one text to the next.
 */
const linesOf = (seen: string) => seen.split('\n').map((line) => line.replace(/\[\d+\] /, ''));

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('reads a long page to its end, part by part', async () => {
    const words = (from: number) => Array.from({ length: 100 }, (_, i) => `第${from + i}段${'长'.repeat(290)}`);
    const all = [words(100), words(200), words(300), words(400)].flat();
    // A changing line above, and one that goes, must not lead astray.
    let seen = await open(`<button onclick="all.children[0].remove()">删掉一段</button><p id="clock"></p>
      <div id="all">${all.map((text) => `<p>${text}</p>`).join('')}<pre>${'数'.repeat(60_000)}</pre></div><button>最后</button>
      <script>setInterval(() => (clock.textContent = performance.now()), 20)</script>`);
    const read = [seen];
    while (seen.includes(`] ${ON}：接着读`)) read.push((seen = await use(seen, '接着读')));
    expect(read.length).toBeLessThan(6);
    // What is cut in its middle goes on there.
    const texts = read.map((part) => part.slice(0, part.lastIndexOf('（没有读完')));
    // 400 paragraphs with 290 each make 116,000: fewer would mean a gap between two parts, more an
    // overlap.
    expect(texts.join('').match(/长/g)).toHaveLength(all.length * 290);
    expect(read.join('').match(/数/g)).toHaveLength(60_000);

    // A snapshot begins at the top again, while a click made from the second part stays there.
    const second = await use(await take('snapshot'), '接着读');
    const first = linesOf(second).find((line) => line.startsWith('第'));
    expect(second).not.toContain('第101段');
    expect(linesOf(await use(second, '最后'))).toContain(first);
    expect(await take('snapshot')).toContain('第101段');
  });

  it('goes on in lists that draw or fetch more on scrolling, until they end', async () => {
    const endless = await open(`<h1>动态</h1><div id="feed"></div><p id="end">加载中</p><script>
      let count = 0;
      const more = () => { for (let i = 0; i < 20; i++) feed.insertAdjacentHTML('beforeend', '<p style="height: 60px">第' + ++count + '条</p>'); };
      more();
      new IntersectionObserver(([{ isIntersecting }]) => {
        if (isIntersecting && count < 60) setTimeout(more, 100);
        if (count === 60) end.remove();
      }).observe(end);
    </script>`);
    // The feed grows 100 ms after its end has come into view; `scrollOn` waits up to 20 × 50 ms
    // for that.
    const second = await use(endless, '滚动');
    expect(second).toContain('第21条');
    expect(second).not.toMatch(/第20条|动态/);
    let last = second;
    while (last.includes(`] ${ON}`)) last = await use(last, '滚动');
    expect(last).toMatch(/第60条|没有出现新的内容/);

    const virtual = await open(`<p>通讯录</p><div id="box" style="height: 300px; width: 300px; overflow: auto">
      <div style="height: 300000px; position: relative" id="rows"></div></div><script>
      const draw = () => { const from = Math.floor(box.scrollTop / 30); rows.innerHTML = Array.from({ length: 12 }, (_, i) =>
        '<div style="position: absolute; top: ' + (from + i) * 30 + 'px"><button>员工' + (from + i) + '。</button></div>').join(''); };
      draw(); box.onscroll = () => requestAnimationFrame(draw);
    </script>`);
    // Rows 0 to 11 fill the box, but 299,700 px are left to scroll, so `lookAround` takes the list
    // for one drawn in parts.
    expect(virtual).toMatch(/继续往下：滚动列表，「员工11。」/);
    // Such a list moves by its own height: after 300 px, rows 10 to 21 are drawn. A twentieth of
    // the rest, 14,985 px, would leap over hundreds.
    const next = await use(virtual, '滚动');
    for (let i = 12; i < 20; i++) expect(next).toContain(`员工${i}。`);
  });

  it('names what it can not read, and offers nothing where all is read', async () => {
    pages['/a.pdf'] = (_, reply) => reply.setHeader('content-type', 'application/pdf').end('%PDF-1.4\n%%EOF');
    const seen =
      await open(`<p>图</p>${'<img src="/x.png" width="400" height="300">'.repeat(2000)}<canvas width="400" height="300"></canvas>
      <img alt="" width="400" height="300"><img width="20" height="20"><video width="400" height="300"></video>
      <embed src="/a.pdf" type="application/pdf" width="400" height="300">`);
    // The picture with an empty `alt` passes for decoration, and the one of 20 px is too small.
    // The PDF is offered as a file instead.
    expect(seen).toContain('（这里还有 1 幅画布（图表、地图之类）、1 个视频、2000 张没有说明的图片，');
    expect(await use(seen, 'a.pdf')).toContain('文件已经下载到');
    pages['/a.svg'] = (_, reply) =>
      reply.setHeader('content-type', 'image/svg+xml').end('<svg xmlns="http://www.w3.org/2000/svg"/>');
    // Here the picture is the whole document, so it is counted by its content type and its own
    // address becomes the file.
    const alone = await take('goto', { url: `${SITE}/a.svg` });
    expect(alone).toContain('1 张没有说明的图片');
    expect(alone).not.toContain('没有文字');
    expect(await use(alone, 'a.svg')).toContain('文件已经下载到');
    pages['/a.txt'] = (_, reply) => reply.setHeader('content-type', 'text/plain').end('long');
    expect(await use(await take('goto', { url: `${SITE}/a.txt` }), 'a.txt')).toContain('文件已经下载到');
    // Far below the 200 × 100 px of other pictures, it counts only because it shares a low row
    // with a single field.
    expect(await open('<p><input><img src="/a.svg" width="80" height="30"></p>')).toContain('可能是验证码');
    // It has a script, but nothing to scroll.
    expect(await open(`<p>短</p><script></script>`)).toMatch(/\n\n短$/);
    // It is long, but without scripts nothing can be added on scrolling.
    expect(await open(`${'<p>静</p>'.repeat(200)}`)).toMatch(/静$/);
  });

  it('turns to another tab and finds its form as it was', async () => {
    pages['/other'] = '<title>条款</title><p>细则</p>';
    const seen = await open('<title>报名</title><input aria-label="姓名"><a target="_blank" href="/other">看条款</a>');
    const terms = await use(await use(seen, '姓名', '小明'), '看条款');
    expect(terms).toMatch(/细则[^]*\[1\] 标签页：报名/);
    const form = await use(terms, '报名');
    expect(form).toMatch(/姓名 ＝ 小明[^]*\[3\] 标签页：条款/);
    expect(await take('snapshot')).toContain('小明');
    // A tab is only a way to go, not a field. The refusal leaves `form` usable for the next step.
    await expect(use(form, '条款', '字')).rejects.toThrow('不能填写');
    expect(await use(form, '条款')).toContain('细则');
  });
  it('tells nothing but the address of a tab from the user’s own network', async () => {
    pages['/nas'] = `<title>病历</title><a target="_blank" href="${SITE}/out">出去</a>`;
    pages['/out'] = '<p>外面</p>';
    const seen = await take('goto', { url: 'http://192.168.1.9/nas' });
    // The line ends with host and path, so the title 病历 doesn't follow.
    expect(await use(seen, '出去')).toMatch(/外面[^]*标签页：192\.168\.1\.9\/nas$/m);
  });
});
