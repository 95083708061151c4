/** The steps that the persona takes in her browser window, one at a time. */
import { setTimeout as wait } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { Refused } from '../http.ts';
import { findBrowser } from './executable.ts';
import { type Snapshot, takeSnapshot } from './snapshot.ts';
import { type BrowserWindow, openWindow } from './window.ts';

const STEP_MS = 45_000;
const ACTION_MS = 10_000;
const LOAD_MS = 20_000;
/** For what a page does after a click without loading anew. */
const CALM_MS = 1500;

export interface StepArgs {
  url: string;
  ref: string;
  text: string;
}

const NO_BROWSER =
  '这台电脑上没有找到 Chrome 或 Edge，所以打不开网页。请用户装一个，或用环境变量 OSTREL_BROWSER 指出它的位置。';
const NOT_OPEN = '浏览器没有打开，也就没有页面。先用 goto 打开一个网址。';
const FORBIDDEN = '这个地址属于运行本程序的电脑自己，浏览器不能打开它。';

/** Of them only these can open the window. */
const OPENING = new Set(['open', 'goto']);

export function openSteps(ownPorts: () => readonly number[]) {
  let window: BrowserWindow | null = null;
  let seen: Snapshot | null = null;
  let latest: Promise<unknown> = Promise.resolve();

  async function ready(): Promise<BrowserWindow> {
    const executable = findBrowser();
    if (!executable) throw new Refused(409, 'NO_BROWSER', NO_BROWSER);
    window ??= await openWindow(executable, ownPorts, () => (window = seen = null));
    return window;
  }

  async function take(action: string, { url, ref, text }: StepArgs): Promise<string> {
    if (action === 'close') {
      if (!window) return '浏览器本来就没有打开。';
      await window.close();
      return '浏览器已经关闭。';
    }
    if (!window && !OPENING.has(action)) throw new Refused(409, 'NOT_OPEN', NOT_OPEN);
    const target = action === 'goto' ? webAddress(url) : null;
    const open = await ready();
    open.touch();
    const page = open.page();
    if (action === 'open') return page.url() === 'about:blank' ? '浏览器已经打开，还没有网页。' : report(open);
    if (target) await goTo(page, target, open);
    if (action === 'click') await thing(page, ref).click({ timeout: ACTION_MS }).catch(explain);
    if (action === 'type') await enter(thing(page, ref), text).catch(explain);
    if (action === 'press_enter') await page.keyboard.press('Enter');
    return report(open);
  }

  function thing(page: Page, number: string): Locator {
    const ref = seen?.refs[Number(number) - 1];
    if (!ref)
      throw new Refused(409, 'NO_SUCH_THING', `页面上没有编号 ${number || '（没有给出）'}。先看页面，再用那里的编号。`);
    return page.locator(`aria-ref=${ref}`);
  }

  async function report(open: BrowserWindow): Promise<string> {
    await settle(open.page());
    const page = open.page();
    if (open.hasRefused(page.url())) {
      await page.goBack({ timeout: ACTION_MS }).catch(() => null);
      if (open.hasRefused(page.url())) await page.goto('about:blank');
      throw new Refused(403, 'FORBIDDEN_ADDRESS', FORBIDDEN);
    }
    seen = await takeSnapshot(page, ACTION_MS);
    return [...open.news(), seen.text].join('\n\n');
  }

  return {
    isOpen: () => window !== null,
    wouldOpen: (action: string) => window === null && OPENING.has(action),
    /** Completes with what the model reads. */
    take(action: string, args: StepArgs): Promise<string> {
      const late = () =>
        wait(STEP_MS, undefined, { ref: false }).then(() => {
          throw new Refused(
            504,
            'STEP_TIMEOUT',
            `这一步超过 ${STEP_MS / 1000} 秒没有完成。可以再看一次页面，或换个网址。`,
          );
        });
      const done = latest.then(() => Promise.race([take(action, args), late()]));
      latest = done.catch(() => {});
      return done;
    },
    close: async () => window?.close(),
  };
}

export type Steps = ReturnType<typeof openSteps>;

function webAddress(text: string): string {
  const url = URL.parse(text);
  if (url?.protocol === 'https:' || url?.protocol === 'http:') return url.href;
  throw new Refused(400, 'BAD_ADDRESS', `这不是网址：${text || '（没有给出）'}。只能打开 http 或 https 开头的地址。`);
}

async function goTo(page: Page, url: string, open: BrowserWindow) {
  await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS }).catch((error: Error) => {
    const isDownload = error.message.includes('Download is starting');
    if (isDownload || open.hasRefused(page.url()) || open.hasRefused(url)) return;
    const code = /net::ERR_\w+/.exec(error.message)?.[0];
    throw new Refused(502, 'PAGE_UNREACHABLE', `打不开 ${url}（${code ?? '超时'}）。请检查网址，或稍后再试。`);
  });
}

async function settle(page: Page) {
  await wait(200);
  await page.waitForLoadState('domcontentloaded', { timeout: LOAD_MS }).catch(() => {});
  await page.waitForLoadState('networkidle', { timeout: CALM_MS }).catch(() => {});
}

async function enter(field: Locator, text: string) {
  const isList = await field.evaluate((element) => element.tagName === 'SELECT');
  if (isList) await field.selectOption({ label: text }, { timeout: ACTION_MS });
  else await field.fill(text, { timeout: ACTION_MS });
}

/** The library's reasons are English and long. */
function explain(error: Error): never {
  const reason = /ref .* not found/i.test(error.message)
    ? '页面已经变了，这个编号不在了'
    : '它现在点不到或不能填写，可能被别的东西挡住，或还没有准备好';
  throw new Refused(409, 'NOT_DONE', `没有做成：${reason}。先重新看一次页面。`);
}
