import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { CHROMIUM, until } from '../../test/browser.ts';
import { serverProcess } from '../../test/server-process.ts';
import { openSteps } from './steps.ts';

/**
 * The web, as the user's proxy shows it: so no test needs a network, though the browser refuses loopback. The address is
 * one that nobody has.
 */
const SITE = 'http://198.51.100.7';
type Page = string | ((asked: http.IncomingMessage, reply: http.ServerResponse) => void);
const pages: Record<string, Page> = {};
const web = http.createServer((asked, reply) => {
  const page = pages[new URL(asked.url!).pathname];
  if (typeof page === 'function') return page(asked, reply);
  reply.writeHead(page ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html>${page}`);
});

/** Stands for what only this computer may reach. */
const reached: string[] = [];
const own = http.createServer((asked, reply) => {
  reached.push(asked.url!);
  reply.end('secret');
});
const ownPort = () => (own.address() as AddressInfo).port;

const folder = mkdtempSync(join(tmpdir(), 'ostrel-test-'));
const browser = join(folder, 'browser.sh');
const profiles = () => readdirSync(folder).filter((name) => name.startsWith('ostrel-browser-'));

beforeAll(async () => {
  await Promise.all([web, own].map((server) => once(server.listen(0, '127.0.0.1'), 'listening')));
  vi.stubEnv('http_proxy', `http://127.0.0.1:${(web.address() as AddressInfo).port}`);
  vi.stubEnv('no_proxy', '');
  vi.stubEnv('TMPDIR', folder);
  writeFileSync(browser, `#!/bin/sh\nexec "${CHROMIUM}" --headless=new --no-sandbox "$@"\n`, { mode: 0o755 });
});
afterAll(() => {
  vi.unstubAllEnvs();
  for (const server of [web, own]) {
    server.closeAllConnections();
    server.close();
  }
  rmSync(folder, { recursive: true, force: true });
});

describe.skipIf(!CHROMIUM)('in a browser', () => {
  let steps: ReturnType<typeof openSteps>;
  const take = (
    action: string,
    args: { url?: string; ref?: string; text?: string } = {},
    stopped = new AbortController().signal,
  ) => steps.take(action, { url: '', ref: '', text: '', ...args }, stopped);
  const open = (html: Page, path = '/') => {
    pages[path] = html;
    return take('goto', { url: SITE + path });
  };
  /** Clicks or fills what has this label in the last text. */
  const use = (seen: string, label: string, text?: string) => {
    const ref = new RegExp(String.raw`\[(\d+)\] \S+：${label}`).exec(seen)![1]!;
    return text === undefined ? take('click', { ref }) : take('type', { ref, text });
  };

  beforeAll(() => {
    steps = openSteps({ browser, ownPorts: () => [ownPort()] });
  });
  afterAll(() => steps.close());
  beforeEach(() => {
    for (const path of Object.keys(pages)) delete pages[path];
  });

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
      <iframe src="http://127.0.0.1:${ownPort()}/frame"></iframe>`);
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
（这里嵌着另一个网页，它没有打开。）`);
  });

  it('keeps the things of a long page in sight, and says what is missing', async () => {
    const seen = await open(`${`<p>${'长'.repeat(999)}</p>`.repeat(60)}<button>最后</button>`);
    expect(seen.length).toBeLessThanOrEqual(50_000);
    expect(seen).toContain('[1] 按钮：最后');
    expect(seen).toMatch(/没有读完：页面太长，还有 ?\d+ 个字的正文没有列出/);
  });

  it('keeps a page from this computer, says so, and leads back', async () => {
    const secret = `http://127.0.0.1:${ownPort()}`;
    pages['/moved'] = (_, reply) => reply.writeHead(302, { location: `${secret}/moved` }).end();
    pages['/refresh'] = `<meta http-equiv="refresh" content="0; url=${secret}/refresh">`;
    const html = `<a target="_blank" href="${secret}/tab">新标签</a> <a href="/moved">转向</a> <a href="/refresh">刷新</a>
      <p id="out"></p><script>fetch('${secret}/fetch', { mode: 'no-cors' }).catch(() => (out.textContent = '拿不到'))</script>`;
    const seen = await open(html);
    expect(seen).toContain('拿不到');
    for (const label of ['新标签', '转向', '刷新']) {
      await expect(use(seen, label), label).rejects.toThrow('属于运行本程序的电脑自己');
      expect(await take('snapshot'), label).toContain('[1] 链接：新标签');
    }
    await expect(take('goto', { url: 'file:///etc/passwd' })).rejects.toThrow('只能打开 http 或 https');
    expect(reached).toEqual([]);
  });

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

  it('says why something could not be done', async () => {
    let remove = () => {};
    pages['/wait'] = (_, reply) => (remove = () => void reply.end());
    const seen = await open(`<button id="gone">消失</button><input type="file" aria-label="文件">
      <div style="position: relative"><button>被挡</button><div style="position: absolute; inset: 0"></div></div>
      <script>fetch('/wait').then(() => gone.remove())</script>`);
    remove();
    await expect(use(seen, '被挡')).rejects.toThrow('挡住');
    await expect(use(seen, '消失')).rejects.toThrow('不在页面上');
    await expect(use(seen, '文件', 'x')).rejects.toThrow('由用户在窗口里做');
    await expect(take('click', { ref: '9' })).rejects.toThrow('没有编号 9');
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

  it('gets away from a page that is stuck', async () => {
    const seen = await open('<button onclick="for (;;);">卡住</button>');
    await expect(use(seen, '卡住')).rejects.toThrow('没有反应');
    expect(await open('<p>又好了</p>', '/other')).toContain('又好了');
  });

  it('drops a step that nobody waits for any more, and closes in the middle of one', async () => {
    pages['/never'] = () => {};
    const stopped = new AbortController();
    const dropped = [
      take('goto', { url: `${SITE}/never` }, stopped.signal),
      take('goto', { url: `${SITE}/late` }, stopped.signal),
    ];
    setTimeout(() => stopped.abort(), 300);
    for (const { status } of await Promise.allSettled(dropped)) expect(status).toBe('rejected');
    expect(await open('<p>下一步</p>')).toContain('下一步');

    const waiting = expect(take('goto', { url: `${SITE}/never` })).rejects.toThrow('关掉了');
    await new Promise((wait) => setTimeout(wait, 300));
    expect(await take('close')).toBe('浏览器已经关闭。');
    await waiting;
    expect([steps.isOpen(), profiles()]).toEqual([false, []]);
    await expect(take('snapshot')).rejects.toThrow('浏览器没有打开');
  });

  it('closes after five idle minutes', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    await open('<p>空闲</p>');
    vi.advanceTimersByTime(4.5 * 60_000);
    await new Promise((wait) => setTimeout(wait, 300));
    expect(steps.isOpen()).toBe(true);
    vi.advanceTimersByTime(60_000);
    await until(() => !steps.isOpen() && profiles().length === 0);
    vi.useRealTimers();
  });

  it('asks the user first at level strict, and leaves nothing when the server is killed', async () => {
    pages['/'] = '<p>你好</p>';
    const server = await serverProcess({ OSTREL_BROWSER: browser });
    const ask = async (approvalToken?: string) => {
      const request = { access: 'strict', action: 'goto', args: { url: SITE }, approvalToken };
      const headers = { 'content-type': 'application/json' };
      const reply = await fetch(`${server.url}/api/agent/browser`, {
        method: 'POST',
        headers,
        body: JSON.stringify(request),
      });
      return reply.json();
    };
    const { needApproval, approvalToken } = await ask();
    expect([needApproval, profiles()]).toEqual([true, []]);
    expect((await ask(approvalToken)).text).toContain('你好');
    expect(profiles()).toHaveLength(1);
    await server.end();
    await until(() => profiles().length === 0);
  });
});

it('says so when the named browser is missing or does not start', async () => {
  const start = (path: string) =>
    openSteps({ browser: path, ownPorts: () => [] }).take(
      'open',
      { url: '', ref: '', text: '' },
      new AbortController().signal,
    );
  await expect(start(join(folder, 'nowhere'))).rejects.toThrow('OSTREL_BROWSER');
  const broken = join(folder, 'broken.sh');
  writeFileSync(
    broken,
    '#!/bin/sh\necho "error while loading shared libraries: libnss3.so: no such file" >&2; exit 127\n',
    { mode: 0o755 },
  );
  await expect(start(broken)).rejects.toThrow('缺少 libnss3.so');
  await until(() => profiles().length === 0);
});
