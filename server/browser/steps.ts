import type { Page } from 'playwright-core';
import { Refused } from '../http.ts';
import { type Way, waysToTabs } from './beyond.ts';
import { press } from './press.ts';
import { fromTop } from './places.ts';
import { Recognition } from './same-thing.ts';
import { isAnswer, isUnchanged, readWhenStill } from './settle.ts';
import { type Snapshot, takeSnapshot } from './snapshot.ts';
import { Typing } from './typing.ts';
import type { BrowserWindow } from './window.ts';
import { within } from './within.ts';

const ACTION_MS = 5000;
const READ_MS = 10_000;
const LOAD_MS = 20_000;
const WORDS_MS = 500;

export interface StepArgs {
  url: string;
  ref: string;
  text: string;
  /** Names the reply of the persona that asks for the step. */
  reply?: string | undefined;
}

const LOGIN = '这个网站要用户名和密码才能打开。请用户在浏览器窗口里填好，等用户说好了，再看一次页面。';
const STUCK = '这个网页卡住了，一直没有反应，它的标签页已经关掉。请换一个网址。';

const UNANSWERED = '页面还没有回应这一步，也许还在处理。过一会儿再看一次页面，不要重复点击。';
const UNCHANGED =
  '这一步以后，页面上的文字没有变化：也许已经生效，只是文字里看不出来，也许还在处理。要确认就再看一次页面，不要重复点击。';
const LOADING = '页面还在加载，下面可能不全。需要的话，过一会儿再看一次页面。';

/** The steps after which a page usually shows something else. */
const PRESSES = new Set(['click', 'press_enter']);
/** The steps that set nothing off. */
const PASSIVE = new Set(['open', 'snapshot']);

/** The address of a tab without a page. */
const BLANK = 'about:blank';

/** The steps that the persona takes in a window, and what she has seen there. */
export class BrowserSteps {
  /** The window, also while it is still opening. */
  readonly window: Promise<BrowserWindow>;
  /** What she has seen last. */
  #seen: Snapshot | null = null;
  /** What she had seen before her reply. She hasn't read yet what the reply's first steps have brought. */
  #known: Snapshot | null = null;
  #reply: string | undefined;
  readonly #recognition = new Recognition();
  readonly #typing = new Typing();
  /** Whether the page still owes her the answer to what she has pressed. */
  #isUnanswered = false;

  constructor(window: Promise<BrowserWindow>) {
    this.window = window;
  }

  /** The site of the page that she has seen last. */
  get site(): string | undefined {
    return this.#seen ? new URL(this.#seen.url).origin : undefined;
  }

  /** Takes a step and completes with what the model reads. An address among `args` is opened. */
  async take(action: string, args: StepArgs, signal: AbortSignal): Promise<string> {
    if (!args.reply || args.reply !== this.#reply) this.#known = this.#seen;
    this.#reply = args.reply;
    const open = await this.window;
    const endStep = open.beginStep();
    const giveUp = () => {
      // A page that is stuck may keep what follows waiting for good.
      endStep();
      void open.stopLoading().catch(() => {});
    };
    signal.addEventListener('abort', giveUp);
    try {
      const isStuck = await open.dropStuck(await open.page());
      if (isStuck && !args.url) throw new Refused(409, 'PAGE_STUCK', STUCK);
      signal.throwIfAborted();
      const page = await open.page();
      // Whoever looks at a page anew reads it from its top.
      if (this.#seen && (args.url || action === 'snapshot')) this.#seen.start = fromTop;
      if (!PASSIVE.has(action)) this.#isUnanswered = false;
      open.activity.begin(this.#isUnanswered);
      const error = args.url ? await goTo(page, args.url, signal) : undefined;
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

  async #use(page: Page, action: 'click' | 'type', { ref, text }: StepArgs, signal: AbortSignal) {
    const known = this.#known?.things[Number(ref) - 1];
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
    const hasAnswered = (snapshot: Snapshot) =>
      open.hasNews() || open.downloads.haveBegun() || isAnswer(snapshot, before, isPress);
    const { activity } = open;
    const snapshot = await readWhenStill(activity, {
      opened: () => open.page(),
      async words() {
        const page = await open.page();
        await page.waitForLoadState('domcontentloaded', { timeout: ACTION_MS }).catch(() => {});
        return within(WORDS_MS, page.innerText('body', { timeout: WORDS_MS }), '');
      },
      read: (isLast) => this.#read(open, signal, isLast, error),
      isAnswer: hasAnswered,
      isPassive: PASSIVE.has(action),
      signal,
    });
    if (snapshot.url !== BLANK) this.#seen = snapshot;
    const isSamePage = snapshot.page === before?.page && snapshot.url === before.url;
    this.#isUnanswered = activity.isWaiting() && isSamePage && (isPress || this.#isUnanswered);
    await open.downloads.settle(action === 'snapshot');
    const news = [...open.news(), ...open.downloads.news(), ...(await this.#typing.news())];
    if (this.#isUnanswered) news.push(UNANSWERED);
    else if (isPress && !hasAnswered(snapshot)) news.push(isUnchanged(snapshot, before) ? UNCHANGED : UNANSWERED);
    else if (activity.isWaiting()) news.push(LOADING);
    return [...news, snapshot.text].join('\n\n');
  }

  /** Reads the page. Gives null if it changes meanwhile, unless this is the `last` attempt. */
  async #read(open: BrowserWindow, signal: AbortSignal, isLast: boolean, error?: string): Promise<Snapshot | null> {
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
    if (url === BLANK) {
      const text = '浏览器已经打开，还没有网页。';
      return {
        page,
        url,
        text,
        shown: '',
        at: Date.now(),
        isEmpty: !open.downloads.haveBegun(),
        things: [],
        start: fromTop,
      };
    }
    if (!/^(https?|blob):/.test(url))
      throw new Refused(403, 'NO_WEB_PAGE', '这个标签页里是浏览器自己的或电脑上的内容，不是网页，所以没有读。');
    const isSame = this.#seen?.page === page && this.#seen.url === url;
    const start = isSame ? this.#seen!.start : fromTop;
    const tabs = await waysToTabs(open);
    try {
      const snapshot = await takeSnapshot(page, start, tabs, open.failureIn, { timeout: READ_MS, signal });
      // Meanwhile, the page may have led on by itself.
      if (open.failure(page)) return await this.#read(open, signal, isLast);
      return snapshot;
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
