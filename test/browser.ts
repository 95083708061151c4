import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core';

/** Set by `npm test`; without it the journeys are skipped. */
export const CHROMIUM = process.env.OSTREL_CHROMIUM;

export function launchBrowser(): Promise<Browser> {
  return chromium.launch({ executablePath: CHROMIUM, args: ['--no-sandbox'] });
}

/** Waits until the page shows itself. */
export const revealed = (page: Page) =>
  page.waitForFunction(() => document.documentElement.dataset.uiBoot === undefined);

/** The product's page in a new tab, as soon as a person sees it and has read the welcome. */
export async function openPage(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  // Sooner than the test's own limit, so that a failure tells what was waited for.
  page.setDefaultTimeout(10_000);
  await page.goto('/');
  await revealed(page);
  const welcome = page.locator('#announcementConfirmBtn');
  if (await welcome.isVisible()) await welcome.click();
  return page;
}

/** Repeats a question until its answer is yes. */
export async function until(question: () => boolean | Promise<boolean>, limitMs = 10_000) {
  const end = Date.now() + limitMs;
  while (!(await question())) {
    if (Date.now() > end) throw new Error(`still not so after ${limitMs} ms: ${question}`);
    await new Promise((wait) => setTimeout(wait, 25));
  }
}
