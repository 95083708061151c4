import type { Page } from 'playwright-core';
import { fileWorkerFor } from '../ask-file-worker.ts';
import { Refused } from '../http.ts';
import { type Way, waysToTabs } from './beyond.ts';
import type * as work from './executable.ts';
import type { Thing } from './page-text.ts';
import { press } from './press.ts';
import type { ProxySetting } from './proxy.ts';
import { fromTop, type Start } from './reading.ts';
import { Recognition } from './same-thing.ts';
import { isAnswer, readWhenStill, type Sight } from './settle.ts';
import { takeSnapshot } from './snapshot.ts';
import { Typing } from './typing.ts';
import { type BrowserWindow, openWindow } from './window.ts';
import { within } from './within.ts';

const inFileWorker = fileWorkerFor<typeof work>();

const STEP_MS = 45_000;
const ACTION_MS = 5000;
const READ_MS = 10_000;
const LOAD_MS = 20_000;
const WORDS_MS = 500;

interface StepArgs {
  url: string;
  ref: string;
  text: string;
  /** Names the reply of the persona that asks for the step. */
  reply?: string | undefined;
}

const NO_BROWSER =
  '这台电脑上没有找到 Chrome 或 Edge，所以打不开网页。请用户装一个，或用环境变量 OSTREL_BROWSER 指出它的位置。';
const NOT_OPEN = '浏览器没有打开，也就没有页面。先用 goto 打开一个网址。';
const CLOSED = '浏览器在这一步完成以前关掉了。需要的话用 goto 重新打开网址。';
const LOGIN = '这个网站要用户名和密码才能打开。请用户在浏览器窗口里填好，等用户说好了，再看一次页面。';
const FAILED = '这一步没有做完：网页正在变化，或者它的标签页刚刚关掉了。再看一次页面。';
const STUCK = '这个网页卡住了，一直没有反应，它的标签页已经关掉。请换一个网址。';

const UNANSWERED = '页面还没有回应这一步，也许还在处理。过一会儿再看一次页面，不要重复点击。';
const UNCHANGED =
  '这一步以后，页面上的文字没有变化：也许已经生效，只是文字里看不出来，也许还在处理。要确认就再看一次页面，不要重复点击。';
const LOADING = '页面还在加载，下面可能不全。需要的话，过一会儿再看一次页面。';

/** The steps after which a page usually shows something else. */
const PRESSES = new Set(['click', 'press_enter']);
/** The steps that set nothing off. */
const LOOKS = new Set(['open', 'snapshot']);
/** The steps that open the window. */
const OPENING = new Set(['open', 'goto']);

interface Seen extends Sight {
  text: string;
  /** What she can use, by its number. A tab without a page has nothing. */
  things?: readonly (Thing | Way)[];
  /** Where her text of the page begins. */
  start?: Start;
}

export interface BrowserSetting extends ProxySetting {
  /** The path of the browser that the user has named. */
  browser?: string | undefined;
}

/** The steps that the persona takes in her browser window, one at a time. */
export class BrowserSteps {
  readonly #setting: BrowserSetting;
  /** The window, also while it is still opening. */
  #window: Promise<BrowserWindow> | null = null;
  /** Ends the steps that wait for a window which is closed. */
  #closing = new AbortController();
  #latest: Promise<unknown> = Promise.resolve();
  /** What she has seen last. */
  #seen: Seen | null = null;
  /** What she had seen before her reply. She hasn't read yet what the reply's first steps have brought. */
  #known: Seen | null = null;
  #reply: string | undefined;
  readonly #recognition = new Recognition();
  readonly #typing = new Typing();
  /** Whether the page still owes her the answer to what she has pressed. */
  #isUnanswered = false;

  constructor(setting: BrowserSetting) {
    this.#setting = setting;
  }

  isOpen(): boolean {
    return this.#window !== null;
  }

  /** The site of the page that she has seen last. */
  get site(): string | undefined {
    return this.#seen ? new URL(this.#seen.url).origin : undefined;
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
    if (action === 'close') return this.close();
    const closed = this.#closing.signal;
    const done = this.#latest.then(() => {
      const late = AbortSignal.timeout(STEP_MS);
      return limited((signal) => this.#step(action, args, signal), AbortSignal.any([stopped, closed, late]));
    });
    this.#latest = done.catch(() => {});
    return done;
  }

  async close(): Promise<string> {
    if (!this.#window) return '浏览器本来就没有打开。';
    this.#endSteps();
    const opened = await this.#window.catch(() => null);
    await opened?.close();
    return '浏览器已经关闭。';
  }

  #endSteps() {
    this.#closing.abort(new Refused(409, 'CLOSED', CLOSED));
    this.#closing = new AbortController();
  }

  async #step(action: string, args: StepArgs, signal: AbortSignal): Promise<string> {
    if (!args.reply || args.reply !== this.#reply) this.#known = this.#seen;
    this.#reply = args.reply;
    if (!this.#window && !OPENING.has(action)) throw new Refused(409, 'NOT_OPEN', NOT_OPEN);
    const target = action === 'goto' ? webAddress(args.url) : null;
    const open = await this.#ready();
    const endStep = open.beginStep();
    const giveUp = () => {
      // A page that is stuck may keep what follows waiting for good.
      endStep();
      void open.stopLoading().catch(() => {});
    };
    signal.addEventListener('abort', giveUp);
    try {
      const isStuck = await open.dropStuck(await open.page());
      if (isStuck && !target) throw new Refused(409, 'PAGE_STUCK', STUCK);
      signal.throwIfAborted();
      const page = await open.page();
      // Whoever looks at a page anew reads it from its top.
      if (this.#seen && (target || action === 'snapshot')) this.#seen.start = fromTop;
      if (!LOOKS.has(action)) this.#isUnanswered = false;
      open.activity.begin(this.#isUnanswered);
      const error = target ? await goTo(page, target, signal) : undefined;
      if (error) await open.stopLoading();
      if (action === 'press_enter') {
        await page.keyboard.press('Enter').catch(passClosedTab);
        this.#typing.handOver();
      }
      if (action === 'click' || action === 'type')
        await this.#use(page, action, args, signal).catch((error) => {
          // The step has led to an address that takes long to answer.
          if (!open.isLoading()) throw error;
        });
      if (PRESSES.has(action)) await open.noteObjection();
      return await this.#report(open, action, signal, error);
    } finally {
      signal.removeEventListener('abort', giveUp);
      endStep();
    }
  }

  #ready(): Promise<BrowserWindow> {
    if (this.#window) return this.#window;
    const opening = this.#open();
    opening.catch(() => (this.#window = null));
    return (this.#window = opening);
  }

  async #open(): Promise<BrowserWindow> {
    const executable = await this.executable();
    if (!executable) throw new Refused(409, 'NO_BROWSER', NO_BROWSER);
    return openWindow(executable, this.#setting, () => {
      this.#window = this.#seen = this.#known = null;
      this.#endSteps();
    });
  }

  async #use(page: Page, action: 'click' | 'type', { ref, text }: StepArgs, signal: AbortSignal) {
    const known = this.#known?.things?.[Number(ref) - 1];
    if (!known || this.#known?.page !== page) throw new Refused(409, 'NO_SUCH_THING', missing(ref, Boolean(known)));
    if ('go' in known) return this.#go(known, action, ref);
    const options = { timeout: ACTION_MS, signal };
    const find = async () => {
      const found = await this.#recognition.find(page, known, options);
      if (!found) throw new Refused(409, 'NO_SUCH_THING', missing(ref, true));
      return page.locator(`aria-ref=${found}`);
    };
    const thing = await find();
    const used = action === 'click' ? press(thing, options, find) : this.#typing.enter(thing, text, options);
    await used.catch(passClosedTab).catch(explain);
    this.#recognition.noteUse();
  }

  /** Takes her to something that the last snapshot didn't show. */
  async #go(way: Way, action: 'click' | 'type', ref: string) {
    if (action === 'type') throw new Refused(409, 'NOT_DONE', '没有做成：这一项不能填写，只能点。');
    const start = await way.go().catch(() => {
      throw new Refused(409, 'NO_SUCH_THING', missing(ref, true));
    });
    if (start && this.#seen) this.#seen.start = start;
  }

  /** What the model reads after a step. `error` is the browser's for an address that it hasn't opened. */
  async #report(open: BrowserWindow, action: string, signal: AbortSignal, error?: string): Promise<string> {
    const before = this.#seen;
    const isPress = PRESSES.has(action);
    const hasAnswered = (sight: Seen) => open.hasNews() || isAnswer(sight, before, isPress);
    const { activity } = open;
    const sight = await readWhenStill(activity, {
      opened: () => open.page(),
      async words() {
        const page = await open.page();
        await page.waitForLoadState('domcontentloaded', { timeout: ACTION_MS }).catch(() => {});
        return within(WORDS_MS, page.innerText('body', { timeout: WORDS_MS }), '');
      },
      read: (isLast) => this.#read(open, signal, isLast, error),
      isAnswer: hasAnswered,
      isLook: LOOKS.has(action),
      signal,
    });
    if (sight.things) this.#seen = sight;
    const isSamePage = sight.page === before?.page && sight.url === before.url;
    this.#isUnanswered = activity.isWaiting() && isSamePage && (isPress || this.#isUnanswered);
    const news = [...open.news(), ...(await this.#typing.news())];
    if (this.#isUnanswered) news.push(UNANSWERED);
    else if (isPress && !hasAnswered(sight)) news.push(sight.shown === before?.shown ? UNCHANGED : UNANSWERED);
    else if (activity.isWaiting()) news.push(LOADING);
    return [...news, sight.text].join('\n\n');
  }

  /** Reads the page. Gives null if it changes meanwhile, unless this is the `last` attempt. */
  async #read(open: BrowserWindow, signal: AbortSignal, isLast: boolean, error?: string): Promise<Seen | null> {
    const page = await open.page();
    const failure = open.failure(page, error);
    // The window goes on asking for user name and password.
    if (failure?.includes('INVALID_AUTH')) throw new Refused(409, 'LOGIN_NEEDED', LOGIN);
    if (failure) {
      await open.leave(page, this.#seen?.page === page ? this.#seen.url : undefined);
      // The news wait for the next snapshot: they hold a page's words, and the model would take a refusal for our own.
      throw new Refused(502, 'PAGE_UNREACHABLE', `没有打开 ${failure}。`);
    }
    const url = page.url();
    if (url === 'about:blank') return { page, url, text: '浏览器已经打开，还没有网页。', shown: '', isEmpty: true };
    if (!/^(https?|blob):/.test(url))
      throw new Refused(403, 'NO_WEB_PAGE', '这个标签页里是浏览器自己的或电脑上的内容，不是网页，所以没有读。');
    const isSame = this.#seen?.page === page && this.#seen.url === page.url();
    const start = (isSame && this.#seen?.start) || fromTop;
    const tabs = await waysToTabs(open);
    try {
      const snapshot = await takeSnapshot(page, start, tabs, open.failureIn, { timeout: READ_MS, signal });
      // Meanwhile, the page may have led on by itself.
      if (open.failure(page)) return await this.#read(open, signal, isLast);
      return { page, url: page.url(), ...snapshot };
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof Refused) throw error;
      const isSilent = (error as Error).name === 'TimeoutError';
      if (!isSilent && !isLast) return null;
      const reason = isSilent ? '它一直没有显示出来' : '它正在变化';
      throw new Refused(504, 'PAGE_NOT_READY', `没有读到页面：${reason}。过一会儿再看一次，或换个网址。`);
    }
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

/**
 * Opens an address. Returns the browser's error if that fails. A download is none: the page stays, and the window tells
 * of it.
 */
async function goTo(page: Page, url: string, signal: AbortSignal): Promise<string | undefined> {
  try {
    await page.goto(url, { waitUntil: 'commit', timeout: LOAD_MS, signal });
  } catch (error) {
    const { name, message } = error as Error;
    // The browser may show only now that the address before has failed, and then goes on to this one.
    if (/Download is starting|ERR_ABORTED|interrupted by another navigation/.test(message)) return undefined;
    return name === 'TimeoutError' ? 'net::ERR_TIMED_OUT' : (/net::\w+/.exec(message)?.[0] ?? 'net::ERR_FAILED');
  }
}

const missing = (ref: string, wasThere: boolean) =>
  wasThere
    ? `编号 ${ref} 那一项已经不在页面上了，或者它旁边的内容变了，所以没有动它。先重新看一次页面。`
    : `页面上没有编号 ${ref || '（没有给出）'}。先看页面，再用那里的编号。`;

/**
 * Ignores the error when the step has worked and the page has closed its own tab. Only the message's start is the
 * library's: later it quotes the page.
 */
function passClosedTab(error: Error) {
  if (!/^[\w.]+: Target page, context or browser has been closed/.test(error.message)) throw error;
}

/** What went wrong, by words in the library's long messages. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [/did not find some options/, '没有这个选项，请从列出的选项里选'],
  [/Input of type "file"/, '选文件要由用户在窗口里做'],
  [/cannot be filled|is not an <input>/i, '这一项不能填写，只能点'],
  [/not editable/, '这一项是只读的'],
  [/not enabled/, '它现在不可用，可能要先填好别的'],
  [/intercepts pointer events/, '它被别的东西挡住了，可能要先关掉弹窗'],
  [/not visible|outside of the viewport/, '它现在看不见，可能要先展开别的'],
];

function explain(error: Error): never {
  if (error instanceof Refused) throw error;
  const reason = REASONS.find(([pattern]) => pattern.test(error.message))?.[1] ?? '它没有反应';
  throw new Refused(409, 'NOT_DONE', `没有做成：${reason}。`);
}
