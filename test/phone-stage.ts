import type { Browser, BrowserContext, Frame, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import { openPage, welcomed } from './browser.ts';
import { type FakeProvider, startFakeProvider } from './fake-provider.ts';
import { type PhoneProcess, phoneProcess } from './phone-process.ts';
import { sharedBrowser } from './stage.ts';

/** The phone's stand-in, a browser and an AI provider, shared by the tests of one `describe`. */
interface PhoneStage {
  phone: PhoneProcess;
  provider: FakeProvider;
  /** Opens the app's page without a phone around it. `prepare`: as in `openPage`. */
  openApp(prepare?: (page: Page) => Promise<void>): Promise<Page>;
  /** Opens the simulated phone, and the app in it. */
  openPhone(): Promise<{ page: Page; app: Frame }>;
  /** Ends the app and its server at once, as a phone does without asking. What it has stored stays for the next start. */
  endApp(): Promise<void>;
}

/** Starts all of it before the first test. Each test has a new browser profile, and the files of the one before. */
export function phoneStage(): PhoneStage {
  let browser: Browser;
  let profile: BrowserContext;
  const shared = {
    openApp: (prepare) => openPage(profile, prepare),
    async openPhone() {
      const page = await profile.newPage();
      await page.setViewportSize({ width: 1280, height: 900 });
      await page.goto('/phone/');
      const frame = await page.waitForSelector('iframe[src="/"]');
      const app = (await frame.contentFrame())!;
      await welcomed(app);
      return { page, app };
    },
    async endApp() {
      await Promise.all([
        shared.phone.call('Simulation', 'killServer'),
        ...profile.pages().map((page) => page.close()),
      ]);
    },
  } as PhoneStage;

  beforeAll(async () => {
    [browser, shared.phone, shared.provider] = await Promise.all([
      sharedBrowser(),
      phoneProcess(),
      startFakeProvider(),
    ]);
  });
  beforeEach(async () => {
    profile = await browser.newContext({
      baseURL: shared.phone.url,
      viewport: { width: 390, height: 844 },
      hasTouch: true,
    });
  });
  afterEach(async () => {
    await shared.endApp();
    await profile.close();
  });
  afterAll(async () => {
    await shared.phone?.end();
    await shared.provider?.close();
  });
  return shared;
}
