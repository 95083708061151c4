import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { launchBrowser, openPage } from './browser.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';

/** A browser and the real server, shared by the tests of one `describe`. */
export interface Stage {
  browser: Browser;
  server: ServerProcess;
  /** Opens the page with an empty browser profile. `prepare` gets it before it loads. */
  open(options?: BrowserContextOptions, prepare?: (page: Page) => Promise<unknown>): Promise<Page>;
}

const browsers = new Map<string, Promise<Browser>>();

/** One browser for all tests of a file that start it in the same way: that takes as long as loading a page. */
export function sharedBrowser(...args: string[]): Promise<Browser> {
  const key = args.join(' ');
  const browser = browsers.get(key) ?? launchBrowser(...args);
  browsers.set(key, browser);
  return browser;
}

afterAll(async () => {
  for (const browser of browsers.values()) await (await browser).close();
});

/** Starts both before the first test and stops them after the last. `env` is called when the server starts. */
export function stage(env = (): Record<string, string> => ({}), ...browserArgs: string[]): Stage {
  const shared = {
    open: async (options, prepare) =>
      openPage(await shared.browser.newContext({ baseURL: shared.server.url, ...options }), prepare),
  } as Stage;
  // An open page would go on writing to the server during the next test.
  afterEach(async () => {
    for (const context of shared.browser.contexts()) await context.close();
  });
  beforeAll(async () => {
    [shared.browser, shared.server] = await Promise.all([sharedBrowser(...browserArgs), serverProcess(env())]);
  });
  afterAll(() => shared.server?.end());
  return shared;
}
