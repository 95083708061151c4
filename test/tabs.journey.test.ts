/*
 * Checks that a change made in one browser tab reaches the others, with many tabs, after a server
 * restart, and where shared workers are missing or fail. Tabs of one test are pages of a single
 * browser context, so they share storage and workers as real tabs do. One tab writes through
 * `window.Store`, and the others are polled until they read the same value.
 */
import type { Page } from 'playwright-core';
import { describe, test } from 'vitest';
import { CHROMIUM, allStarted, until } from './browser.ts';
import { stage } from './stage.ts';

describe.skipIf(!CHROMIUM)('the tabs of one browser', () => {
  const on = stage();

  // `prepare` runs in each page before the page's own scripts. It is sent to the browser as text,
  // so it can't use variables from around it.
  async function open(count: number, prepare = () => {}): Promise<Page[]> {
    const context = await on.browser.newContext({ baseURL: on.server.url });
    await context.addInitScript(prepare);
    const tabs = await Promise.all(Array.from({ length: count }, () => context.newPage()));
    await Promise.all(tabs.map(async (tab) => (await tab.goto('/'), allStarted(tab))));
    return tabs;
  }

  /** Writes a value in one tab and waits until all have it. */
  async function tellAll(tabs: Page[], value: string) {
    await tabs[0]?.evaluate((text) => window.Store.setItem('ostrel_plugin_news', text), value);
    const hasHeard = (tab: Page) => tab.evaluate((text) => window.Store.getItem('ostrel_plugin_news') === text, value);
    // Chromium doesn't tell every tab that a worker could not start. Such a tab finds out after 35 seconds of silence.
    await Promise.all(tabs.map((tab) => until(() => hasHeard(tab), 45_000)));
  }

  test('may be more than the browser has connections: each hears of changes, also after a restart of the server', async () => {
    // Chromium allows six connections to one host over HTTP/1.1, so nine tabs can't each hold one
    // open.
    const tabs = await open(9);
    await tellAll(tabs, 'before');
    await on.server.kill();
    await on.server.start();
    await tellAll(tabs, 'after');
  });

  test('may be many also without shared workers: a hidden one hears what it has missed when it is shown', async () => {
    const context = await on.browser.newContext({ baseURL: on.server.url });
    await context.addInitScript(() => {
      Reflect.deleteProperty(window, 'SharedWorker');
      // The browser drawn by no screen takes each tab for a shown one.
      let isShown = true;
      // The getter reads `isShown` anew each time, so `show` has to change the variable before it
      // sends the event.
      Object.defineProperty(document, 'visibilityState', { get: () => (isShown ? 'visible' : 'hidden') });
      Object.assign(window, {
        show(shown: boolean) {
          isShown = shown;
          document.dispatchEvent(new Event('visibilitychange'));
        },
      });
    });
    const show = (tab: Page, isShown: boolean) => tab.evaluate((shown) => (window as any).show(shown), isShown);
    const tabs: Page[] = [];
    for (let count = 0; count < 7; count += 1) {
      // The previous tab is hidden before the next opens, so only the newest counts as shown.
      if (tabs[0]) await show(tabs.at(-1)!, false);
      const tab = await context.newPage();
      await tab.goto('/');
      await allStarted(tab);
      tabs.push(tab);
    }
    const [first, last] = [tabs[0]!, tabs.at(-1)!];
    // This waits for the writing tab alone. The first is hidden and may miss the value until it is
    // shown below.
    await tellAll([last], 'meanwhile');
    await show(last, false);
    await show(first, true);
    await until(() => first.evaluate(() => window.Store.getItem('ostrel_plugin_news') === 'meanwhile'));
    // Now the roles are swapped: the hidden tab writes, and the shown one has to hear it without
    // another change of visibility.
    await tellAll([last], 'from a hidden one');
    await until(() => first.evaluate(() => window.Store.getItem('ostrel_plugin_news') === 'from a hidden one'));
  });

  test.each([
    ['has no shared workers', () => Reflect.deleteProperty(window, 'SharedWorker')],
    [
      'can’t start one',
      () =>
        Object.assign(window, {
          SharedWorker: class extends SharedWorker {
            /**
             * Whatever address the page asks for is ignored, and a script that isn't there is
             * loaded instead. The class still extends the browser's own SharedWorker, because it
             * is evaluated before the assignment replaces that.
             */
            constructor() {
              super('/gone.js');
            }
          },
        }),
    ],
  ])('hear of changes where the browser %s', async (reason, prepare) => {
    // The reason serves as the value too, so each case waits for a text of its own.
    await tellAll(await open(2, prepare), reason);
  });
});
