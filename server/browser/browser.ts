import { fileWorkerFor } from '../ask-file-worker.ts';
import { Refused } from '../http.ts';
import type { Downloads } from './downloads.ts';
import type * as work from './executable.ts';
import { BrowserSteps, type StepArgs } from './steps.ts';
import { type BrowserWindow, openWindow, type WindowSetting } from './window.ts';

const inFileWorker = fileWorkerFor<typeof work>();

const STEP_MS = 45_000;

const NO_BROWSER =
  '这台电脑上没有找到 Chrome 或 Edge，所以打不开网页。请用户装一个，或用环境变量 OSTREL_BROWSER 指出它的位置。';
const NOT_OPEN = '浏览器没有打开，也就没有页面。先用 goto 打开一个网址。';
const CLOSED = '浏览器在这一步完成以前关掉了。需要的话用 goto 重新打开网址。';
const STILL_LOADING = '所以浏览器还没有关。文件下载完以后，它空闲几分钟会自己关掉；不想等，就请用户关掉那个窗口。';
const FAILED = '这一步没有做完：网页正在变化，或者它的标签页刚刚关掉了。再看一次页面。';

/** The steps that open the window. */
const OPENING = new Set(['open', 'goto']);

export interface BrowserSetting extends WindowSetting {
  /** The path of the browser that the user has named. */
  browser?: string | undefined;
}

/** The persona's browser: opens and closes her window, where she takes one step at a time. */
export class PersonaBrowser {
  readonly #setting: BrowserSetting;
  /** Her steps in the window that is open or opening. */
  #steps: BrowserSteps | null = null;
  /** The downloads of the latest window. The user may ask for them when it has closed. */
  #downloads: Downloads | null = null;
  /** Ends the steps that wait for a window which is closed. */
  #closing = new AbortController();
  #latest: Promise<unknown> = Promise.resolve();

  constructor(setting: BrowserSetting) {
    this.#setting = setting;
  }

  isOpen(): boolean {
    return this.#steps !== null;
  }

  /** The site of the page that she has seen last. */
  get site(): string | undefined {
    return this.#steps?.site;
  }

  /**
   * Whether a step opens the window, so that the user has to agree. Where there is no browser, they would be asked in
   * vain.
   */
  async wouldOpen(action: string): Promise<boolean> {
    return !this.isOpen() && OPENING.has(action) && (await this.executable()) !== null;
  }

  /** The path of the browser that she can use; null without any. */
  executable(): Promise<string | null> {
    const terms = { longestSilenceMs: 10_000, ifSilent: null, isLast: true } as const;
    return inFileWorker('findBrowser', [this.#setting.browser], terms);
  }

  /** Takes a step and completes with what the model reads. Once `stopped`, the step does nothing more. */
  take(action: string, args: StepArgs, stopped: AbortSignal): Promise<string> {
    // The window closes without waiting for other steps.
    if (action === 'close') return this.#closeIfLoaded();
    const closed = this.#closing.signal;
    const done = this.#latest.then(() => {
      const late = AbortSignal.timeout(STEP_MS);
      return limited((signal) => this.#step(action, args, signal), AbortSignal.any([stopped, closed, late]));
    });
    this.#latest = done.catch(() => {});
    return done;
  }

  /** Closes the window, unless what it is still loading would be lost. It then closes by itself, as when it is idle. */
  async #closeIfLoaded(): Promise<string> {
    const downloads = (await this.#steps?.window.catch(() => null))?.downloads;
    await downloads?.settle(true);
    const news = downloads?.news() ?? [];
    const outcome = downloads?.isLoading() ? STILL_LOADING : await this.close();
    return [...news, outcome].join('\n\n');
  }

  async close(): Promise<string> {
    if (!this.#steps) return '浏览器本来就没有打开。';
    this.#endSteps();
    const opened = await this.#steps.window.catch(() => null);
    await opened?.close();
    return '浏览器已经关闭。';
  }

  #endSteps() {
    this.#closing.abort(new Refused(409, 'CLOSED', CLOSED));
    this.#closing = new AbortController();
  }

  async #step(action: string, args: StepArgs, signal: AbortSignal): Promise<string> {
    // What has become of the last window's downloads.
    const news = this.#steps ? [] : (this.#downloads?.news() ?? []);
    if (!this.#steps && !OPENING.has(action)) {
      if (news.length > 0) return [...news, NOT_OPEN].join('\n\n');
      throw new Refused(409, 'NOT_OPEN', NOT_OPEN);
    }
    // Models add addresses to other steps, too.
    const url = action === 'goto' ? webAddress(args.url) : '';
    return [...news, await (this.#steps ?? this.#begin()).take(action, { ...args, url }, signal)].join('\n\n');
  }

  #begin(): BrowserSteps {
    const window = this.#open();
    window.then(
      ({ downloads }) => (this.#downloads = downloads),
      () => (this.#steps = null),
    );
    return (this.#steps = new BrowserSteps(window));
  }

  async #open(): Promise<BrowserWindow> {
    const executable = await this.executable();
    if (!executable) throw new Refused(409, 'NO_BROWSER', NO_BROWSER);
    return openWindow(executable, this.#setting, () => {
      this.#steps = null;
      this.#endSteps();
    });
  }
}

/** Rejects as soon as `signal` tells, whether or not the work heeds it. */
async function limited<T>(work: (signal: AbortSignal) => Promise<T>, signal: AbortSignal): Promise<T> {
  signal.throwIfAborted();
  const ended = Promise.withResolvers<never>();
  signal.addEventListener('abort', () => ended.reject(signal.reason));
  try {
    return await Promise.race([work(signal), ended.promise]);
  } catch (error) {
    const reason: unknown = signal.aborted ? signal.reason : error;
    if (reason instanceof DOMException && reason.name === 'TimeoutError')
      throw new Refused(504, 'STEP_TIMEOUT', `这一步超过 ${STEP_MS / 1000} 秒没有完成。可以再看一次页面，或换个网址。`);
    if (signal.aborted || reason instanceof Refused) throw reason;
    // The library's own reasons are English, and hold what was typed.
    throw new Refused(502, 'STEP_FAILED', FAILED);
  }
}

function webAddress(text: string): string {
  const url = URL.parse(text);
  if (url?.protocol === 'https:' || url?.protocol === 'http:') return url.href;
  throw new Refused(400, 'BAD_ADDRESS', `这不是网址：${text || '（没有给出）'}。只能打开 http 或 https 开头的地址。`);
}
