import type { Browser, BrowserContextOptions, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll } from 'vitest';
import { launchBrowser, openPage } from './browser.ts';
import { serverProcess, type ServerProcess } from './server-process.ts';

/** What the journeys of one `describe` share. */
export interface Stage {
  browser: Browser;
  server: ServerProcess;
  /** The product's page as a person with a fresh browser sees it. */
  open(options?: BrowserContextOptions): Promise<Page>;
}

/** A browser and the real server, there from the first test to the last. `env` is asked when the server starts. */
export function stage(env = (): Record<string, string> => ({})): Stage {
  const shared = {
    open: async (options) => openPage(await shared.browser.newContext({ baseURL: shared.server.url, ...options })),
  } as Stage;
  // A page that stayed open would go on writing into the next test.
  afterEach(async () => {
    for (const context of shared.browser.contexts()) await context.close();
  });
  beforeAll(async () => {
    [shared.browser, shared.server] = await Promise.all([launchBrowser(), serverProcess(env())]);
  });
  afterAll(async () => {
    await shared.browser?.close();
    await shared.server?.end();
  });
  return shared;
}
