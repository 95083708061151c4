import type { Browser } from 'playwright-core';
import { median, type Row } from './measure.ts';

const RUNS = 15;

/** From opening the address to the first frame in which the page's content is seen, against a page with one letter on it. */
export async function measurePageStart(browser: Browser, url: string): Promise<Row> {
  const context = await browser.newContext({ baseURL: url });
  await context.addInitScript(() => {
    const look = () => {
      const seen = document.body?.innerText && getComputedStyle(document.body).visibility === 'visible';
      if (seen) Object.assign(window, { seenAt: performance.now() });
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  const open = (path: string) => async () => {
    const page = await context.newPage();
    await page.goto(path);
    const seenAt = await page.waitForFunction(() => (window as { seenAt?: number }).seenAt);
    const time = (await seenAt.jsonValue()) as number;
    await page.close();
    return time;
  };
  const [ours, empty] = [open('/'), open('/empty.html')];
  await ours();
  await empty();
  return {
    what: 'page opened to page shown',
    unit: 'ms',
    ours: await median(RUNS, ours),
    yardstick: await median(RUNS, empty),
  };
}
