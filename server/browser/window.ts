import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContext, Page } from 'playwright-core';
import { type Egress, openEgress } from './egress.ts';

const IDLE_MS = 5 * 60 * 1000;
const PROFILE = 'ostrel-browser-';

/** A browser window of the persona's own, with a profile that lives no longer than the window. */
export interface BrowserWindow {
  /** The page that she works on: the newest tab that is open. */
  page(): Page;
  /** What happened beside the page since the last call, such as a refused download. */
  news(): string[];
  /** Whether the browser was kept from this address. */
  hasRefused(url: string): boolean;
  /** Puts off the end that comes with idleness. */
  touch(): void;
  close(): Promise<void>;
}

export async function openWindow(
  executablePath: string,
  ownPorts: () => readonly number[],
  closed: () => void,
): Promise<BrowserWindow> {
  const egress = await openEgress(ownPorts);
  const profile = await mkdtemp(join(tmpdir(), `${PROFILE}${process.pid}-`));
  let context: BrowserContext;
  try {
    context = await launch(executablePath, profile, egress);
  } catch (error) {
    await clear();
    throw error;
  }
  const news: string[] = [];
  let idle: NodeJS.Timeout;

  async function clear() {
    egress.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
  function touch() {
    clearTimeout(idle);
    idle = setTimeout(() => void context.close(), IDLE_MS);
    idle.unref();
  }
  function watch(page: Page) {
    page.on('download', (download) =>
      news.push(`页面想下载「${download.suggestedFilename()}」，已经拒绝：这个浏览器不下载文件。`),
    );
    page.on('dialog', (dialog) => {
      news.push(`页面弹出了对话框「${dialog.message()}」，已经关掉。`);
      void dialog.dismiss().catch(() => {});
    });
    // The user may be at work here, such as at a login.
    page.on('framenavigated', touch);
  }
  context.pages().forEach(watch);
  context.on('page', watch);
  context.on('close', () => {
    clearTimeout(idle);
    void clear().then(closed);
  });
  touch();

  return {
    page: () => context.pages().at(-1)!,
    news: () => news.splice(0),
    hasRefused: (url) => egress.hasRefused(URL.parse(url)?.host ?? ''),
    touch,
    close: () => context.close(),
  };
}

async function launch(executablePath: string, profile: string, egress: Egress) {
  // It takes a while to load, and few need it.
  const { chromium } = await import('playwright-core');
  return chromium.launchPersistentContext(profile, {
    executablePath,
    headless: false,
    chromiumSandbox: true,
    // The window's own size.
    viewport: null,
    acceptDownloads: false,
    proxy: { server: egress.url },
    handleSIGHUP: false,
    handleSIGINT: false,
    handleSIGTERM: false,
  });
}

/** Logins may be left in the profiles of a server that was killed. */
export async function removeOldProfiles() {
  for (const name of await readdir(tmpdir())) {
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
