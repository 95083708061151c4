/*
 * Checks what a page looks like before, and without, its scripts, styles and plug-ins. A first
 * page stores a theme on the shared server, then a later page in the same browser context is
 * loaded with some requests held or aborted, and its computed styles are read. Holding works by
 * promises or stored callbacks that the test releases itself, so the early state lasts as long as
 * it is needed. The last test turns from loading to the theme switch.
 */
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, openPage, revealed, until } from './browser.ts';
import { stage } from './stage.ts';

describe.skipIf(!CHROMIUM)('the first frame', () => {
  const shared = stage();
  let context: BrowserContext;
  // A new context has its own storage, cache and routes, so no theme and no aborted request
  // carries over in the browser. The server is the same for all tests.
  beforeEach(async () => {
    context = await shared.browser.newContext({ baseURL: shared.server.url });
  });
  afterEach(() => context.close());

  // Runs in the page and returns plain values that can be compared whole. `bootLayer` is true
  // while at least one of three traces remains: the data attribute, the background element or the
  // inline text colour.
  const look = (page: Page) =>
    page.evaluate(() => {
      const { dataset, style } = document.documentElement;
      return {
        hidden: !document.body.checkVisibility(),
        background: getComputedStyle(document.documentElement).backgroundColor,
        theme: dataset.theme,
        template: dataset.themeTemplate,
        colorScheme: style.colorScheme,
        bootLayer: Boolean(
          dataset.ostrelBoot || document.getElementById('ostrelBootBg') || style.getPropertyValue('--rd-text'),
        ),
      };
    });

  test('has the last theme before anything has loaded, and shows no unstyled page', async () => {
    const first = await openPage(context);
    await first.evaluate(() => {
      window.OstrelTheme.set('olive');
      window.OstrelTheme.setDarkMode('dark');
      window.Store._flush();
    });
    // The later page may only be opened when the server has the theme, since the flush doesn't
    // show here when it is done.
    await until(async () => (await shared.server.stored()).ostrel_theme === 'dark');

    const assets: (() => void)[] = [];
    // Each asset request is parked as a function that lets it go on. Until these are called, the
    // page has neither scripts nor styles.
    await context.route('**/assets/**', (route) => void assets.push(() => void route.continue()));
    const page = await context.newPage();
    // The user's data are already on their way then.
    const data = page.waitForRequest('**/api/store?parts=0&pictures=apart');
    // After three seconds without its scripts, the page would be shown. A busy machine may take longer to look at it.
    await page.clock.install();
    // The page's clock now stands still, so its three-second timer can't run out however slow the
    // machine is.
    await page.clock.pauseAt(Date.now() + 1000);
    // Waits only for the response to begin; the load event can't come while the assets are held.
    await page.goto('/', { waitUntil: 'commit' });
    // The document may still be without a body here, and `look` reads it.
    await until(() => page.evaluate(() => document.body !== null));
    const olive = { background: 'rgb(26, 23, 18)', theme: 'dark', template: 'olive', colorScheme: 'dark' };
    // The right colours are set already, but the body is hidden and the boot layer is in place.
    expect(await look(page)).toEqual({ ...olive, hidden: true, bootLayer: true });

    // At least two assets must be waiting before the loop below releases them.
    await until(() => assets.length >= 2);
    await data;
    // Time has to run again before the page starts, or anything it does by timer would hang.
    await page.clock.resume();
    for (const load of assets) load();
    await revealed(page);
    // The theme is unchanged, while the boot layer has gone completely.
    expect(await look(page)).toEqual({ ...olive, hidden: false, bootLayer: false });
  });

  test('has the theme of a plug-in that has yet to load, for as long as it is installed', async () => {
    const manifest = { id: 'rose', dir: 'rose', name: 'rose', entry: 'index.js', defaultEnabled: true };
    const lists = { styles: [], scripts: [], after: [], capabilities: ['theme'] };
    let plugins: object[] = [{ ...manifest, ...lists }];
    const code = `OstrelMods.register('rose', (host) => host.theme({ id: 'rose', vars: { '--dived-canvas': 'rgb(255, 0, 90)' } }))`;
    let sendCode = Promise.resolve();
    // Requests ending in .json get the list of plug-ins, others the code. Both variables are read
    // at each request, so reassigning `plugins` or `sendCode` changes what the next page gets.
    await context.route('**/mods/**', async (route) => {
      if (route.request().url().endsWith('.json')) return route.fulfill({ json: { plugins } });
      await sendCode;
      return route.fulfill({ contentType: 'text/javascript', body: code });
    });
    // Handed to `evaluate` and run in the page, so it may use nothing from the test around it.
    const background = () => getComputedStyle(document.documentElement).getPropertyValue('--dived-canvas').trim();
    const first = await openPage(context);
    await until(() => first.evaluate(() => window.OstrelTheme.templates().some(({ id }) => id === 'rose')));
    await first.evaluate(() => {
      window.OstrelTheme.setDarkMode('light');
      window.OstrelTheme.set('rose');
      window.Store._flush();
    });
    await until(async () => (await shared.server.stored()).ostrel_theme_template === 'rose');
    await until(() => first.evaluate(() => document.documentElement.dataset.themeTemplate === 'rose'));

    // Pages opened from now on wait for the plug-in's code until `loaded` is resolved.
    const loaded = Promise.withResolvers<void>();
    sendCode = loaded.promise;
    const page = await openPage(context);
    // The plug-in's colour is there although its code hasn't arrived.
    expect(await page.evaluate(background)).toBe('rgb(255, 0, 90)');
    loaded.resolve();
    await until(() => page.evaluate(() => window.OstrelMods.list()[0]?.state === 'ready'));
    expect(await page.evaluate(background)).toBe('rgb(255, 0, 90)');

    // With an empty list the plug-in counts as removed, though its theme is still the one chosen.
    // The next page must drop the colour.
    plugins = [];
    const later = await openPage(context);
    await until(async () => (await later.evaluate(background)) !== 'rgb(255, 0, 90)');
  });

  test('is shown after three seconds even if the scripts fail to load', async () => {
    await context.route('**/assets/*.js', (route) => route.abort());
    const page = await context.newPage();
    const start = Date.now();
    await page.goto('/');
    await revealed(page);
    // Slightly less than three seconds, to leave room for timers and clocks that don't agree
    // exactly.
    expect(Date.now() - start).toBeGreaterThan(2900);
  });

  test('falls back to a plain style when the style sheet fails to load', async () => {
    await context.route('**/assets/*.css', (route) => route.abort());
    const page = await openPage(context);
    expect(await page.locator('body.fallback-ready').count()).toBe(1);
    expect(await page.locator('#headerInstallBtn').isVisible()).toBe(false);
    expect(await page.locator('#greetingText').isVisible()).toBe(true);
  });

  test('the theme switch: the last of quick clicks wins, and only "system" follows the system', async () => {
    const page = await openPage(context);
    const dark = () => page.evaluate(() => window.OstrelTheme.isDark());
    await page.click('[data-mode=dark]');
    await until(dark);
    // All three clicks happen in one go inside the page, with no round trip between them, so the
    // switches overlap.
    await page.evaluate(() => {
      for (const mode of ['light', 'dark', 'light'])
        document.querySelector<HTMLElement>(`[data-mode=${mode}]`)!.click();
    });
    // Only when the switching has ended is it certain that the dark click in the middle doesn't
    // win late.
    await until(() => page.evaluate(() => !document.documentElement.classList.contains('rd-theme-switching')));
    expect(await dark()).toBe(false);

    // Light was chosen by hand, so a dark system must not change it.
    await page.emulateMedia({ colorScheme: 'dark' });
    expect(await dark()).toBe(false);
    await page.click('[data-mode=system]');
    await until(dark);
    await page.emulateMedia({ colorScheme: 'light' });
    await until(async () => !(await dark()));
  });
});
