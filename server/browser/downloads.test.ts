/*
 * Checks first, without a browser, which name a download gets, then drives a real window over
 * pages that the tests serve. Steps return text for the model, so the browser tests compare that
 * text with what has landed in the `downloads` folder. One `personaBrowser()` serves them all: the
 * hook empties the folder and allows downloads again, but doesn't close the window.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { CHROMIUM, until } from '../../test/browser.ts';
import { personaBrowser, SITE } from '../../test/persona-browser.ts';
import { nameFor } from './downloads.ts';

const { pages, downloads, isOpen, allowDownloads, profiles, take, open, use } = personaBrowser();

const saved = () => readdirSync(downloads).sort();
const attach = (name: string, headers = {}) => ({
  'content-disposition': `attachment; filename="${name}"`,
  ...headers,
});

beforeEach(() => {
  allowDownloads(true);
  rmSync(downloads, { recursive: true, force: true });
  mkdirSync(downloads);
  pages['/a.pdf'] = (_, reply) => reply.writeHead(200, { 'content-type': 'application/pdf' }).end('%PDF-1.4');
  pages['/zip'] = (_, reply) => reply.writeHead(200, attach('a.zip')).end('zip');
});

// The last extension decides, so `a.pdf.exe` counts as `.exe` and gives null. In `../../x.pdf` the
// slashes become underscores, and the result then gets one more in front as a special name.
test.each([
  ['时刻表.PDF', '时刻表.PDF'],
  ['旧.xls', '旧.xls'],
  ['a.pdf.exe', null],
  ['bashrc', null],
  ['../../x.pdf', '_.._.._x.pdf'],
  ['-rf.txt', '_-rf.txt'],
  ['AGENTS.md', '_AGENTS.md'],
  ['con.pdf', '_con.pdf'],
])('a file that a page calls %s is saved as %s', (suggested, name) => {
  expect(nameFor(suggested)).toBe(name);
});

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('saves what a press downloads under its own name, over nothing that is there, and tells where', async () => {
    // Takes the plain name, so the first PDF has to become `a (1).pdf`.
    writeFileSync(join(downloads, 'a.pdf'), 'old');
    pages['/exe'] = (_, reply) => reply.writeHead(200, attach('a.exe')).end('MZ');
    // The empty tab gets its address 100 ms after the press, so its download begins only when the
    // press itself is over.
    const seen = await open(`<title>首页</title><a href="/a.pdf">链接</a><a target="_blank" href="/a.pdf">新标签</a>
      <button onclick="const tab = window.open(''); setTimeout(() => (tab.location = '/a.pdf'), 100)">空标签</button>
      <a href="/zip">附件</a><a id="made" download="表.csv">网页做的</a><a href="/exe">程序</a>
      <script>made.href = URL.createObjectURL(new Blob(['1,2']))</script>`);
    // The order counts: three labels load the same PDF, and each copy takes the next free number.
    const files = { 链接: 'a (1).pdf', 新标签: 'a (2).pdf', 空标签: 'a (3).pdf', 附件: 'a.zip', 网页做的: '表.csv' };
    for (const [label, name] of Object.entries(files)) {
      const done = await use(seen, label);
      expect(done.split('\n\n')[0], label).toBe(`文件已经下载到 "${join(downloads, name)}"。`);
      expect(done, label).toContain('标题：首页');
      expect(done, label).not.toContain('标签页：');
    }
    expect(await use(seen, '程序')).toMatch(/^页面想下载「a.exe」，已经拒绝/);
    expect(saved()).toEqual([...Object.values(files), 'a.pdf'].sort());
    expect(readFileSync(join(downloads, 'a.pdf'), 'utf8')).toBe('old');
    expect(await take('goto', { url: `${SITE}/a.pdf` })).toMatch(/a \(4\)\.pdf"。\n\n标题：首页/);
  });

  it('saves ten files of one press, and none when the user wants to be asked', async () => {
    const seen = await open(`<button onclick="box.innerHTML = '<iframe src=/zip></iframe>'.repeat(67)">全部</button>
      <p id="box"></p>`);
    // Of 67 downloads, the first 10 are taken and the other 57 share one reason, so they are told
    // as one name and a number.
    expect(await use(seen, '全部')).toContain('「a.zip」等 57 个文件，已经拒绝');
    expect(saved()).toHaveLength(10);
    allowDownloads(false);
    expect(await take('goto', { url: `${SITE}/zip` })).toMatch(/「a.zip」，已经拒绝：.*逐条确认/);
    expect(saved()).toHaveLength(10);
    await take('close');
    expect(await take('goto', { url: `${SITE}/a.pdf` })).toContain('1 个 PDF 文件');
    await take('close');
  });

  it('stays open while a file comes, says how far it is, and leaves nothing of one that stops coming', async () => {
    // Its window has to go by the clock of this test.
    await take('close');
    // `setTimeout` and `performance` stay real, so `settle` still waits in real time while the age
    // of a download follows the faked `Date`.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    let reply!: ServerResponse;
    const part = Buffer.alloc(100_000);
    pages['/slow'] = (_, answer) => {
      reply = answer.writeHead(200, attach('slow.zip', { 'content-length': 10 * part.length }));
      reply.write(part);
    };
    const pass = async (ms: number) => {
      vi.advanceTimersByTime(ms);
      // The browser tells twice a second how far it is.
      await new Promise((wait) => setTimeout(wait, 700));
    };
    expect(await take('goto', { url: `${SITE}/slow` })).toMatch(/^「slow.zip」还在下载，已经有 10%/);
    // Pauses of 50 seconds stay below the 60 that count as stalled, yet add up to 350, more than
    // the 5.5 minutes that close an idle window below. Eight of ten parts have then come: 80%.
    for (let i = 0; i < 7; i++) {
      reply.write(part);
      await pass(50_000);
    }
    expect(await take('close')).toMatch(/已经有 80%[^]*还没有关/);
    expect(isOpen()).toBe(true);
    // Unfinished bytes lie in the profile, not in the user's folder.
    expect(saved()).toEqual([]);
    reply.end(Buffer.concat([part, part]));
    expect(await take('snapshot')).toContain('文件已经下载到');
    expect(saved()).toHaveLength(1);

    await take('goto', { url: `${SITE}/slow` });
    // After 61 seconds without new bytes, the next progress event cancels the download.
    await pass(61_000);
    expect(await take('snapshot')).toContain('没有下载完');
    await take('goto', { url: `${SITE}/slow` });
    // Permission is checked again at each progress event, so withdrawing it ends a download that
    // was allowed to begin.
    allowDownloads(false);
    reply.write(part);
    await pass(0);
    expect(await take('snapshot')).toContain('没有下载完');
    allowDownloads(true);
    await take('goto', { url: `${SITE}/slow` });
    await pass(61_000);
    await pass(5.5 * 60_000);
    await until(() => !isOpen() && profiles().length === 0);
    expect(saved()).toHaveLength(1);
    // The closed window's downloads are still remembered, so the loss is told before the note that
    // no browser is open, and the step doesn't reject.
    expect(await take('snapshot')).toMatch(/没有下载完[^]*浏览器没有打开/);
    vi.useRealTimers();
  });
});
