import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserContext, Dialog, Frame, Page } from 'playwright-core';
import type { KnownFolders } from '../agent/files/known-folders.ts';
import { type Activity, watchActivity } from './activity.ts';
import type { Downloads } from './downloads.ts';
import { launch } from './launch.ts';
import { showsError, watchLoading } from './loading.ts';
import { openProxy, type ProxySetting } from './proxy.ts';
import { quoted } from './quoted.ts';
import { within } from './within.ts';

const IDLE_MS = 5 * 60 * 1000;
const USE_CHECK_MS = 15 * 1000;
const CLOSE_MS = 5000;
/** The time after which a page that can't even add two numbers is stuck. */
const STUCK_MS = 5000;
/** How long a page may take to tell what the browser objects to. A new one may be on its way. */
const OBJECTION_MS = 500;
/** The most tabs. With one more, the oldest closes: in the end also a page that opens others without end. */
const MAX_TABS = 20;
/** The most news that are kept: a page may repeat something without end, such as its dialogs. */
const MAX_NEWS = 10;

/** A browser window of the persona's own, with a profile that lives no longer than the window. */
export interface BrowserWindow {
  /** Begins a step of hers: until it ends, nobody answers what the page asks. Returns what ends it. */
  beginStep(): () => void;
  /** The page that she works on, once the address that it is asking for has answered: the tab that came to front last. */
  page(): Promise<Page>;
  /** The other tabs, the latest first. */
  otherTabs(): Page[];
  turnTo(tab: Page): Promise<void>;
  /** Whether a tab is asking for an address. Until that answers, the old page doesn't react. */
  isLoading(): boolean;
  stopLoading(): Promise<void>;
  activity: Activity;
  downloads: Downloads;
  /** Closes a page that is stuck for good, and says whether it was. */
  dropStuck(page: Page): Promise<boolean>;
  /** Why the page's latest address shows nothing but an error. `error` is what the browser has already told. */
  failure(page: Page, error?: string): string | undefined;
  /** Why a page that is embedded in another one hasn't opened there. */
  failureIn(frame: Frame): string;
  /** Leads back from an address that shows nothing, to the `last` one that she has seen in this tab. */
  leave(page: Page, last?: string): Promise<void>;
  hasNews(): boolean;
  /** Adds to the news what the browser itself objects to in a form: it shows that beside the page. */
  noteObjection(): Promise<void>;
  /** What happened beside the page since the last call, such as a dialog. */
  news(): string[];
  /** Closes the browser. Resolves once nothing is left of it, or when it doesn't react. */
  close(): Promise<void>;
}

export interface WindowSetting extends ProxySetting {
  knownFolders(): Promise<KnownFolders>;
  /** Whether the user's access level lets her download files now. */
  mayDownload: () => boolean;
}

/** Opens the window. `closed` is called when it is gone, whoever closed it. */
export async function openWindow(
  executablePath: string,
  setting: WindowSetting,
  closed: () => void,
): Promise<BrowserWindow> {
  const isAllowed = setting.mayDownload;
  const folder = isAllowed() ? (await setting.knownFolders()).downloads : undefined;
  const proxy = await openProxy(setting);
  const { context, downloads, clear } = await launch(executablePath, proxy.url, { folder, isAllowed }).catch(
    (error) => {
      proxy.close();
      throw error;
    },
  );
  const news: string[] = [];
  const tell = (text: string) => void (news.length < MAX_NEWS && news.push(text));
  const steps = new Set<symbol>();
  /** Dialogs from between the persona's steps, when the user may be at work here, such as at a login. */
  const questions = new Set<Dialog>();

  /** The open tabs in the order in which they came to the front. */
  const tabs: Page[] = [];
  const currentTab = async () => tabs.at(-1) ?? context.newPage();

  function watch(page: Page) {
    tabs.push(page);
    page.on('close', () => {
      const wasCurrent = tabs.at(-1) === page;
      tabs.splice(tabs.indexOf(page), 1);
      // The browser itself may show another one.
      if (wasCurrent)
        tabs
          .at(-1)
          ?.bringToFront()
          .catch(() => {});
    });
    page.on('dialog', (dialog) => (steps.size > 0 ? decline(dialog, tell) : questions.add(dialog)));
    page.on('crash', () => {
      tell('刚才的网页崩溃了，它的标签页已经关掉。');
      void drop(page).catch(() => {});
    });
  }
  context.pages().forEach(watch);
  context.on('page', (page) => {
    watch(page);
    const [oldest, ...others] = tabs;
    if (others.length >= MAX_TABS) void oldest!.close().catch(() => {});
  });

  const { isLoading, isLate, stopLoading, failureIn } = watchLoading(context, proxy, currentTab);
  const activity = watchActivity(context);
  const noteUse = closeWhenIdle(context, () => steps.size > 0 || downloads.isLoading());
  const gone = new Promise<void>((done) => {
    context.on('close', () => {
      proxy.close();
      closed();
      void downloads.saved().then(clear).then(done);
    });
  });

  return {
    beginStep() {
      const step = Symbol();
      downloads.beginStep();
      steps.add(step);
      noteUse();
      for (const dialog of questions) decline(dialog, tell);
      questions.clear();
      return () => void steps.delete(step);
    },
    async page() {
      if (await isLate()) {
        news.push('页面要去的新网址等了很久也没有回应，已经不等了。');
        await stopLoading();
      }
      return currentTab();
    },
    otherTabs: () => tabs.slice(0, -1).reverse(),
    async turnTo(tab) {
      await tab.bringToFront();
      tabs.push(...tabs.splice(tabs.indexOf(tab), 1));
    },
    isLoading,
    stopLoading,
    activity,
    downloads,
    async dropStuck(page) {
      const answer = page.evaluate('1').then(
        () => false,
        () => false,
      );
      const isStuck = await within(STUCK_MS, answer, true);
      if (isStuck) await drop(page);
      return isStuck;
    },
    failure: (page, error) => (error || showsError(page) ? failureIn(page.mainFrame(), error) : undefined),
    failureIn,
    async leave(page, last) {
      if (!showsError(page)) return;
      const options = { timeout: STUCK_MS, waitUntil: 'commit' } as const;
      await page.goBack(options).catch(() => {});
      // The way back may lead over a page that leads to the error again.
      if (last && page.url() !== last) await page.goto(last, options).catch(() => {});
      if (showsError(page)) await drop(page);
    },
    hasNews: () => news.length > 0,
    async noteObjection() {
      const frames = (await currentTab()).frames();
      const found = await Promise.all(frames.map((frame) => within(OBJECTION_MS, frame.evaluate(findObjection), null)));
      for (const each of found)
        if (each) tell(`表单没有提交：浏览器在${quoted(each.label)}那一栏提示${quoted(each.reason)}。`);
    },
    news: () => news.splice(0),
    async close() {
      void context.close().catch(() => {});
      await Promise.race([gone, wait(CLOSE_MS)]);
    },
  };
}

async function drop(page: Page) {
  const context = page.context();
  // The window would close with its last tab.
  if (context.pages().length === 1) await context.newPage();
  await page.close();
}

function decline(dialog: Dialog, tell: (text: string) => void) {
  // This dialog asks whether to leave the page, which is what the persona does.
  if (dialog.type() === 'beforeunload') return void dialog.accept().catch(() => {});
  const told =
    dialog.type() === 'alert'
      ? `页面弹出了提示${quoted(dialog.message())}，已经关掉。`
      : `页面弹出了对话框${quoted(dialog.message())}，已经选了「取消」。如果要确定，请用户在窗口里亲自点那一下。`;
  // Dismissing fails where the user has answered already.
  dialog.dismiss().then(
    () => tell(told),
    () => {},
  );
}

/**
 * Closes a window that neither she nor the user has used for a while. The returned function is called with each use of
 * hers.
 */
function closeWhenIdle(context: BrowserContext, isInUse: () => boolean): () => void {
  let lastUse = Date.now();
  let presses = 0;
  const timer = setInterval(async () => {
    const count = await pressesIn(context);
    if (count > presses || isInUse()) lastUse = Date.now();
    presses = count;
    if (Date.now() - lastUse >= IDLE_MS) await context.close().catch(() => {});
  }, USE_CHECK_MS);
  timer.unref();
  context.on('close', () => clearInterval(timer));
  return () => (lastUse = Date.now());
}

/**
 * How often the user has pressed something in the window, where they may be at work, such as at a login. Browsers count
 * what each document has handled.
 */
async function pressesIn(context: BrowserContext): Promise<number> {
  const frames = context.pages().flatMap((page) => page.frames());
  const count = () => (performance.eventCounts.get('keydown') ?? 0) + (performance.eventCounts.get('pointerdown') ?? 0);
  const counts = await Promise.all(frames.map((frame) => within(STUCK_MS, frame.evaluate(count), 0)));
  return counts.reduce((sum, each) => sum + each, 0);
}

/**
 * Finds the field to which the browser has led when it didn't send a form, and its reason. Runs in the page.
 */
function findObjection() {
  let field = document.activeElement as HTMLInputElement | null;
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement as HTMLInputElement;
  if (!field?.form || field.form.noValidate || !field.matches(':user-invalid')) return null;
  const label = field.labels?.[0]?.innerText || field.ariaLabel || field.placeholder || field.name;
  return { label, reason: field.validationMessage };
}
