import type { Browser } from 'playwright-core';
import { median, type Rows } from './measure.ts';

const RUNS = 15;

declare global {
  interface Window {
    /** The time of the first frame in which the page's content is seen. */
    shownAt?: number;
  }
}

/** Notes when the content is first seen. Runs in the page before anything else. */
export function watchShown() {
  const look = () => {
    const isSeen = document.body?.innerText && getComputedStyle(document.body).visibility === 'visible';
    if (isSeen) window.shownAt = performance.now();
    else requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}

/**
 * The time from opening the address to the first frame in which the page's content is seen, against a page with one
 * letter on it.
 */
export async function* measurePageStart(browser: Browser, url: string): Rows {
  const context = await browser.newContext({ baseURL: url });
  await context.addInitScript(watchShown);
  const open = (path: string) => async () => {
    const page = await context.newPage();
    await page.goto(path);
    const shownAt = await page.waitForFunction(() => window.shownAt);
    const time = (await shownAt.jsonValue()) as number;
    await page.close();
    return time;
  };
  const [ours, empty] = [open('/'), open('/empty.html')];
  await ours();
  await empty();
  yield {
    what: 'page opened to page shown',
    unit: 'ms',
    ours: await median(RUNS, ours),
    yardstick: await median(RUNS, empty),
  };
}
