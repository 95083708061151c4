import type { Page, Request } from 'playwright-core';
import { revealed } from '../test/browser.ts';

/** The silence after which the page counts as at rest: longer than it pauses between two requests. */
const QUIET_MS = 400;

/**
 * Opens the program. The function that it returns waits until the page is at rest: it has everything that it
 * asked for, plug-ins too, and asks for nothing more. After the limit, it waits no longer.
 */
export async function openProgram(page: Page): Promise<(limitMs?: number) => Promise<void>> {
  const open = new Set<Request>();
  let changes = 0;
  const ended = (request: Request) => {
    open.delete(request);
    changes += 1;
  };
  page.on('request', (request) => {
    // The browser never tells that a worker's script has arrived.
    if (!request.url().includes('-worker')) open.add(request);
    changes += 1;
  });
  page.on('requestfinished', ended);
  page.on('requestfailed', ended);
  await page.goto('/');
  await revealed(page);

  return async (limitMs = Infinity) => {
    const end = Date.now() + limitMs;
    let seen = -1;
    while ((seen !== changes || open.size > 0) && Date.now() < end) {
      seen = changes;
      await page.waitForTimeout(QUIET_MS);
      // While the page is busy, it can't ask for anything.
      await page.evaluate(() => new Promise(requestAnimationFrame));
    }
  };
}
