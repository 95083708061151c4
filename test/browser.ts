import { chromium, type Browser, type BrowserContext, type Frame, type Page } from 'playwright-core';

/** Set by `npm test`; without it the journeys are skipped. */
export const CHROMIUM = process.env.OSTREL_CHROMIUM;

/**
 * Chromium's toolbar consists of pages, too, and loading them takes a fifth of the tests' computing time.
 * Chromium goes by the last list it gets, so this one also has all that Playwright switches off.
 */
const SWITCHED_OFF = [
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'TcpPortRandomizationWin',
  'ThirdPartyStoragePartitioning',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
  'WebUIReloadButton',
];

export function launchBrowser(...args: string[]): Promise<Browser> {
  return chromium.launch({
    executablePath: CHROMIUM,
    args: ['--no-sandbox', `--disable-features=${SWITCHED_OFF}`, ...args],
  });
}

/** Waits until the page is visible. */
export const revealed = (page: Page | Frame) =>
  page.waitForFunction(() => document.documentElement.dataset.uiBoot === undefined);

/** Whether everything has started. Runs in the page. */
export const isWhole = () => {
  const { uiBoot, uiWaits } = document.documentElement.dataset;
  // On a busy machine, the page shows itself before it is ready. Later it cancels the presses that it keeps.
  if (uiBoot !== undefined || uiWaits !== undefined) return false;
  const button = document.createElement('button');
  button.className = 'mic-btn';
  document.body.append(button);
  const isHeard = button.dispatchEvent(new MouseEvent('click', { cancelable: true }));
  button.remove();
  return isHeard;
};

/** Waits until everything has started. A user's presses may come before that, but not what a test calls in the page. */
export const allStarted = (page: Page | Frame) => page.waitForFunction(isWhole);

/** Waits until the user can begin, and closes the welcome notice. */
export async function welcomed(page: Page | Frame) {
  await allStarted(page);
  const welcome = page.locator('#announcementConfirmBtn');
  if (await welcome.isVisible()) await welcome.click();
}

/** Opens the page in a new tab, until the user can begin. `prepare` gets it before it loads. */
export async function openPage(context: BrowserContext, prepare?: (page: Page) => Promise<unknown>): Promise<Page> {
  const page = await context.newPage();
  await prepare?.(page);
  // Shorter than the test's timeout, so that a failure names the element.
  page.setDefaultTimeout(30_000);
  await page.goto('/');
  await welcomed(page);
  return page;
}

/** Ends a page in Chromium without any of its last events, as a phone ends apps. */
export async function crash(page: Page) {
  const session = await page.context().newCDPSession(page);
  void session.send('Page.crash').catch(() => {});
  await page.waitForEvent('crash');
}

/** Polls until the condition is true. */
export async function until(condition: () => boolean | Promise<boolean>, limitMs = 30_000) {
  const end = Date.now() + limitMs;
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(`not true after ${limitMs} ms: ${condition}`);
    await new Promise((wait) => setTimeout(wait, 25));
  }
}

/**
 * Calls `hear` with each save that the server has confirmed to the page from now on. On the network, those of the phone app
 * can't be read.
 */
export async function whenSaved(page: Page, hear: (save: string) => void) {
  await page.exposeFunction('noteSave', hear);
  await page.evaluate(() => {
    const { fetch } = window;
    window.fetch = async (input, request) => {
      const reply = await fetch(input, request);
      const save = reply.ok && String(input).endsWith('/api/store') && request?.body;
      if (save) void (window as any).noteSave(await new Response(save).text());
      return reply;
    };
  });
}
