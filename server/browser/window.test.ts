/*
 * Drives a real browser through the persona's steps and checks what she gets to read, what reaches
 * this computer and what is left once the window has closed. Tests hand HTML to `open` or fill
 * `pages`, then act with `use` and `take` on the snapshot text that came back. They share the
 * profiles, so several wait until none is left before they end. The last test needs no Chromium:
 * it names programs that can't start as a browser.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { CHROMIUM, until } from '../../test/browser.ts';
import { personaBrowser, SITE, STUCK } from '../../test/persona-browser.ts';
import { serverProcess } from '../../test/server-process.ts';
import { PersonaBrowser } from './browser.ts';

const { pages, userProxy, reached, ownAddress, folder, program, profiles, isOpen, take, open, use } = personaBrowser();

describe.skipIf(!CHROMIUM)('in a browser', () => {
  it('keeps a page from this computer, says so, and leads back', async () => {
    const secret = ownAddress();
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

  it('keeps calls between browsers from this computer, which know no proxy', async () => {
    const heard = vi.fn();
    const socket = createSocket('udp4', heard);
    await once(socket.bind(0, '127.0.0.1'), 'listening');
    const seen = open(`<p id="out"></p><script>
      const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${socket.address().port}' }] });
      call.createDataChannel('x');
      call.createOffer().then((offer) => call.setLocalDescription(offer)).then(() => (out.textContent = '在呼叫'));
    </script>`);
    // The text appears only after setLocalDescription has succeeded, which is what makes a browser
    // look for its candidates. Without this check, a page whose script failed would pass the next
    // one too.
    expect(await seen).toContain('在呼叫');
    expect(heard).not.toHaveBeenCalled();
    socket.close();
  });

  it('outlasts a page that opens others without end, and tells no more of dialogs than anyone would read', async () => {
    pages['/more'] = '<p>更多</p>';
    const seen = await open(`<title>${'长'.repeat(100_000)}</title>
      <button onclick="for (let i = 0; i < 30; i++) alert(i)">提示</button>
      <button onclick="setInterval(() => window.open('/more'), 5)">弹出</button>`);
    expect(seen.length).toBeLessThan(3000);
    // The page calls alert 30 times, yet the window's news take no more than MAX_NEWS, 10, until
    // they are read; the other dialogs are dismissed untold.
    expect((await use(seen, '提示')).match(/弹出了提示/g)).toHaveLength(10);
    // How this step ends doesn't matter. With a 21st tab the oldest one closes, so at some point
    // the page with the timer goes too, and its timer with it.
    await use(seen, '弹出').catch(() => {});
    // On a busy machine, one more tab may open after she has left for the next page.
    await until(async () => (await open('<p>清静了</p>', '/calm').catch(String)).includes('清静了'));
    await take('close');
    await until(() => profiles().length === 0);
  });

  it('gets away from a page that is stuck', async () => {
    const seen = await open(`<button onclick="${STUCK}">卡住</button>`);
    await expect(use(seen, '卡住')).rejects.toThrow('没有反应');
    expect(await open('<p>又好了</p>', '/other')).toContain('又好了');
  });

  it('drops a step that nobody waits for any more, and closes in the middle of one', async () => {
    await open('<p>这一页</p>');
    const stopped = new AbortController();
    const dropped = [
      take('goto', { url: `${SITE}/never` }, stopped.signal),
      take('goto', { url: `${SITE}/late` }, stopped.signal),
    ];
    setTimeout(() => stopped.abort(), 300);
    for (const { status } of await Promise.allSettled(dropped)) expect(status).toBe('rejected');
    expect(await take('snapshot')).toContain('这一页');

    // The expectation is attached before the close that makes the step fail, so that the rejection
    // has a handler when it comes; it is awaited further down.
    const waiting = expect(take('goto', { url: `${SITE}/never` })).rejects.toThrow('关掉了');
    await new Promise((wait) => setTimeout(wait, 300));
    expect(await take('close')).toBe('浏览器已经关闭。');
    await waiting;
    expect(isOpen()).toBe(false);
    // On a busy machine, the browser may write for some seconds while it ends.
    await until(() => profiles().length === 0);
    await expect(take('snapshot')).rejects.toThrow('浏览器没有打开');
  });

  it('closes after five idle minutes', async () => {
    // setTimeout stays real, because the browser answers in real time. The fakes must come before
    // the window opens, since its idle check sets up its timer then.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    await open('<p>空闲</p>');
    // That is 270 of the 300 seconds, or 18 checks at 15 seconds each. The checks ask the page for
    // key presses, hence the real pause before the result is read. Another 60 seconds make 330,
    // past the limit.
    vi.advanceTimersByTime(4.5 * 60_000);
    await new Promise((wait) => setTimeout(wait, 300));
    expect(isOpen()).toBe(true);
    vi.advanceTimersByTime(60_000);
    await until(() => !isOpen() && profiles().length === 0);
    vi.useRealTimers();
  });

  it('closes after five idle minutes also when its page has got stuck in a step', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    await open(`<input autofocus onkeydown="${STUCK}">`);
    const stopped = new AbortController();
    const dropped = take('press_enter', {}, stopped.signal);
    setTimeout(() => stopped.abort(), 1000);
    await expect(dropped).rejects.toThrow('aborted');
    // The stuck page can't tell how often a key was pressed. After five real seconds that counts
    // as 0, so it isn't taken for use and the window still closes.
    vi.advanceTimersByTime(5.5 * 60_000);
    await until(() => !isOpen() && profiles().length === 0);
    vi.useRealTimers();
  });

  it('asks the user first at level strict, downloads nothing then, and leaves nothing when the server is killed', async () => {
    pages['/'] = '<p>你好</p><iframe src="/file"></iframe>';
    pages['/file'] = (_, reply) => reply.setHeader('content-disposition', 'attachment; filename=a.zip').end('zip');
    const server = await serverProcess({ OSTREL_BROWSER: program, http_proxy: userProxy() });
    // The browser of an earlier test may still write while it ends.
    const ownProfiles = () => profiles().filter((name) => name.includes(`-${server.pid()}-`));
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
    // The first request carries no token, as JSON.stringify leaves out undefined, and must end
    // with the question alone: no profile means that no browser has started yet.
    expect([needApproval, ownProfiles()]).toEqual([true, []]);
    expect((await ask(approvalToken)).text).toMatch(/「a.zip」，已经拒绝：「逐条确认」[^]*你好/);
    expect(ownProfiles()).toHaveLength(1);
    await server.end();
    await until(() => ownProfiles().length === 0);
  });
});

it('says so when the named browser is missing or does not start', async () => {
  const start = (path: string) =>
    new PersonaBrowser({
      browser: path,
      ownPorts: () => [],
      proxyFor: async () => null,
      knownFolders: async () => ({}),
      mayDownload: () => false,
    }).take('open', { url: '', ref: '', text: '' }, new AbortController().signal);
  await expect(start(join(folder, 'nowhere'))).rejects.toThrow('OSTREL_BROWSER');
  const broken = join(folder, 'broken.sh');
  // Acts like a browser that lacks a system library: it prints a loader's message and exits with
  // 127. The error must name the library from that message.
  writeFileSync(
    broken,
    '#!/bin/sh\necho "error while loading shared libraries: libnss3.so: no such file" >&2; exit 127\n',
    { mode: 0o755 },
  );
  await expect(start(broken)).rejects.toThrow('缺少 libnss3.so');
  await until(() => profiles().length === 0);
});
