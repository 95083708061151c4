import { spawn } from 'node:child_process';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContext } from 'playwright-core';
import { Refused } from '../http.ts';
import { type Downloads, type DownloadTarget, watchDownloads } from './downloads.ts';
import { preventQuestions } from './questions.ts';
import { changeView } from './view/index.ts';

const START_MS = 30_000;
const PROFILE = 'ostrel-browser-';

const PREFERENCES = {
  // The browser would offer to save the user's passwords, and lose them with the profile.
  credentials_enable_service: false,
  // A new profile of Edge signs in with the Windows account by itself. Websites still let the user sign in.
  signin: { allowed: false, allowed_on_next_startup: false },
  // The browser's list of downloads would open by itself, though the files soon lie elsewhere.
  download_bubble: { partial_view_enabled: false },
};

interface Launched {
  context: BrowserContext;
  downloads: Downloads;
  /** Removes what the browser leaves behind. */
  clear(): Promise<void>;
}

/** Starts a browser with an empty profile, whose way to the network is `proxy`. Rejects with the reason for the user. */
export async function launch(executablePath: string, proxy: string, target: DownloadTarget): Promise<Launched> {
  const profile = await mkdtemp(join(tmpdir(), `${PROFILE}${process.pid}-`));
  const endWatch = watchOver(profile);
  async function clear() {
    await rm(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }).catch(() => {});
    endWatch();
  }
  try {
    return { ...(await start(executablePath, profile, proxy, target)), clear };
  } catch (error) {
    await clear();
    throw new Refused(502, 'BROWSER_FAILED', `浏览器启动不了：${explain((error as Error).message)}`);
  }
}

async function start(executablePath: string, profile: string, proxy: string, target: DownloadTarget) {
  // The library takes a while to load, and few need it.
  const { chromium } = await import('playwright-core');
  await changeView();
  await mkdir(join(profile, 'Default'));
  // She can't read the browser's own viewer, but the file. Where she gets none, the user can still look at it.
  const preferences = { ...PREFERENCES, plugins: { always_open_pdf_externally: target.folder !== undefined } };
  await writeFile(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences));
  const context = await chromium.launchPersistentContext(profile, {
    executablePath,
    headless: false,
    chromiumSandbox: true,
    // Pages get the window's own size.
    viewport: null,
    // Until `watchDownloads` decides about each.
    acceptDownloads: false,
    // The library's own folder would stay behind when this server is killed.
    artifactsDir: profile,
    proxy: { server: proxy },
    args: [
      // Calls between browsers would go past the proxy.
      '--webrtc-ip-handling-policy=disable_non_proxied_udp',
      // On Windows, sites of the user's company would get their login unasked. No host has this name.
      '--auth-server-allowlist=_',
    ],
    timeout: START_MS,
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  });
  await preventQuestions(context);
  return { context, downloads: await watchDownloads(context, profile, target) };
}

function explain(message: string): string {
  if (/as root without --no-sandbox/.test(message)) return '它不肯用管理员（root）身份运行。请用普通用户启动本程序。';
  if (/No usable sandbox|SUID sandbox|Operation not permitted.{0,200}namespace/i.test(message))
    return '这个系统没有给它沙箱。请改用系统软件源或官网安装的 Chrome，再试一次。';
  if (/\$DISPLAY|X server|ozone_platform/i.test(message))
    return '这台电脑没有图形桌面，开不了窗口。请在有桌面的电脑上运行本程序。';
  const library = /error while loading shared libraries: ([^:\s]+)/.exec(message)?.[1];
  if (library) return `系统里缺少 ${library}。请重新安装浏览器，补上它需要的组件。`;
  if (/Timeout/.test(message)) return '等了很久也没有反应。请关掉一些程序再试，或重新安装浏览器。';
  const said = [...message.matchAll(/\[err\] (.*)/g)].at(-1)?.[1] ?? message.split('\n')[0];
  return `它没有启动就退出了。请看看它自己能不能打开，不行就重新安装。它最后说的是：${said}`;
}

/**
 * Starts a watcher that removes the browser's profile, with the user's logins, if this server is killed: the browser
 * ends by itself then, but leaves the folder. The watcher finds its input closed, and deletes for as long as the
 * browser may still write. Returns what closes the input. Windows has no watcher.
 */
function watchOver(profile: string): () => void {
  if (process.platform === 'win32') return () => {};
  const script = 'read -r _; for _ in 1 2 3 4 5 6 7 8 9; do rm -rf "$1"; sleep 1; done';
  const watcher = spawn('/bin/sh', ['-c', script, 'sh', profile], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  watcher.on('error', () => {});
  watcher.stdin.on('error', () => {});
  watcher.unref();
  return () => watcher.stdin.end();
}

/** Removes the profiles of servers that were killed where no watcher could help, such as by a power cut. */
export async function removeOldProfiles() {
  for (const name of await readdir(tmpdir()).catch(() => [])) {
    const pid = Number(name.startsWith(PROFILE) && name.slice(PROFILE.length).split('-')[0]);
    if (pid && !isRunning(pid)) await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {});
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
