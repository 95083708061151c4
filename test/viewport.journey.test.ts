/*
 * Checks that the app fits the part of the screen that can be seen: above a keyboard, under zoom,
 * beside a cut-out and with fields large enough for iOS. Chromium stands in for the phone, so what
 * iOS would report is forced by showOf, by DevTools commands or by rewritten styles. The places of
 * elements are then measured in the page and compared with the part that remains visible.
 */
import type { Page } from 'playwright-core';
import { beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

const LANDSCAPE = { width: 844, height: 390 };
const CUT_OUT = 47;

/** What iOS tells of the visible part, which its keyboard makes smaller without changing the page. */
const showOf = (page: Page, height: number, offsetTop: number) =>
  page.evaluate(
    ([height, offsetTop]) => {
      // On visualViewport these are getters of its prototype, so own properties hide them. They
      // must stay configurable, because showOf runs several times on one page and defining a fixed
      // property anew with another value throws.
      for (const [name, value] of Object.entries({ height, offsetTop }))
        Object.defineProperty(visualViewport, name, { value, configurable: true });
      // Defining the values fires no event, so the page is told by hand, after both are in place.
      for (const type of ['resize', 'scroll']) visualViewport!.dispatchEvent(new Event(type));
    },
    [height, offsetTop],
  );

describe.skipIf(!CHROMIUM)('the visible part of the page', () => {
  const shared = stage();
  beforeAll(() =>
    shared.server.write({
      // Its button would lie where the first tap goes.
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([
        { id: 'sea', title: '雾港两日', messages: [{ id: 'm', role: 'ai', text: '起雾了' }] },
      ]),
    }),
  );
  const open = (viewport: { width: number; height: number }) =>
    shared.open({ viewport, isMobile: true, hasTouch: true, reducedMotion: 'reduce' });
  /** In the page as a whole. `boundingBox` would tell the place in the visible part. */
  const boxOf = (page: Page, selector: string) =>
    page.locator(selector).evaluate((element) => {
      // Picks two plain numbers, since toEqual compares whole objects.
      const { top, bottom } = element.getBoundingClientRect();
      return { top, bottom };
    });

  test.each([
    ['a phone', { width: 390, height: 664 }, 364],
    ['a phone in landscape', { width: 844, height: 340 }, 136],
    ['a tablet', { width: 1180, height: 750 }, 350],
  ])('holds the field while the keyboard of %s lies over the page', async (_, viewport, visible) => {
    const page = await open(viewport);
    // The visible part is taken to have slid to the page's lower end. For the phone, 664 - 364 =
    // 300 is covered, so the field has to lie between 300 and 664.
    const covered = viewport.height - visible;
    // A wide page begins where the last one was.
    await page.locator('[data-conv-id="sea"]:visible, #textInput:visible').first().waitFor();
    if (!(await page.isVisible('#textInput'))) await page.locator('[data-conv-id="sea"]:visible').first().tap();
    await page.tap('#textInput');
    await showOf(page, visible, covered);
    await expect.poll(async () => (await boxOf(page, '#textInput')).bottom).toBeLessThanOrEqual(viewport.height);
    expect((await boxOf(page, '#textInput')).top).toBeGreaterThan(covered);

    // The keyboard has gone, and iOS still tells of it.
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    // These leftovers describe a part from 24 to 628 on the phone. With no field focused, the
    // shell must ignore them and fill 0 to 664.
    await showOf(page, viewport.height - 60, 24);
    await expect.poll(() => boxOf(page, '.app-shell')).toEqual({ top: 0, bottom: viewport.height });
    // Ends the tablet's run at 1180. The landscape phone, 844 wide, goes on to the dialog.
    if (viewport.width > 980) return;

    await page.tap('#mobileMoreBtn');
    await page.getByRole('dialog').getByText('会话人设').tap();
    await page.getByLabel('独立世界观').tap();
    await showOf(page, visible, covered);
    const field = await boxOf(page, '#conversationWorldInput');
    expect(field.top).toBeGreaterThan(covered);
    expect(field.bottom).toBeLessThanOrEqual(viewport.height);
  });

  test('can be moved over all of a page that is zoomed in', async () => {
    const page = await open(LANDSCAPE);
    const session = await page.context().newCDPSession(page);
    await session.send('Input.synthesizePinchGesture', { x: 400, y: 380, scaleFactor: 2, relativeSpeed: 3000 });
    // Doubling the scale around y 380 leaves a visible part 390 / 2 = 195 high that begins near
    // 380 - 380 / 2 = 190, well past 150.
    expect(await page.evaluate(() => visualViewport!.offsetTop)).toBeGreaterThan(150);
    // Zoom also shrinks the visible part, but unlike a keyboard it must not shrink the shell.
    expect(await boxOf(page, '.app-shell')).toEqual({ top: 0, bottom: LANDSCAPE.height });
  });

  test('has nothing to read or to press behind the cut-out of a phone in landscape', async () => {
    const page = await open(LANDSCAPE);
    // The steps below begin at the navigation, so an open conversation is left first.
    if (await page.isVisible('#mobileBackBtn')) await page.tap('#mobileBackBtn');
    const session = await page.context().newCDPSession(page);
    await session.send('Emulation.setSafeAreaInsetsOverride', {
      insets: { left: CUT_OUT, right: CUT_OUT, bottom: 21 },
    });
    const hidden = () =>
      page.evaluate((cutOut) => {
        // With 47 on both sides of 844, a part has to lie between 47 and 797. Widths up to 2 are
        // passed over, as such slivers show nothing to read.
        const isHidden = (element: Element) => {
          const { left, right, width } = element.getBoundingClientRect();
          return width > 2 && (left < cutOut || right > innerWidth - cutOut);
        };
        const parts = document.querySelectorAll('button, input, textarea, select, h2, p, strong, small');
        // Without these options, checkVisibility would still count parts that are transparent or
        // have hidden visibility.
        const seen = [...parts].filter((part) =>
          part.checkVisibility({ opacityProperty: true, visibilityProperty: true }),
        );
        // seen keeps a blank screen from passing, as it would have no hidden parts either.
        return { seen: seen.length > 0, hidden: seen.filter(isHidden).map((part) => part.id || part.outerHTML) };
      }, CUT_OUT);
    // The order matters: a tap brings up the screen on which the next target lies.
    const steps = [
      '[data-mobile-nav="chat"]',
      '[data-mobile-nav="memories"]',
      '[data-mobile-nav="mine"]',
      '.mm-row',
      '#closeSettings',
      '[data-mobile-nav="chat"]',
      '#mobileConvList [data-conv-id="sea"]',
      '#composerMoreBtn',
      '#composerPromptBtn',
      '#conversationPromptCancelBtn',
      '#mobileMoreBtn',
    ];
    for (const step of steps) {
      await page.locator(step).first().tap();
      // The step stands on both sides so that a failure names it.
      expect([step, await hidden()]).toEqual([step, { seen: true, hidden: [] }]);
    }
  });

  test('is not zoomed by iOS, which does so for fields with letters below 16 px', async () => {
    const page = await shared.open({ viewport: { width: 390, height: 844 } });
    await page.route('**/*.css', async (route) => {
      const response = await route.fetch();
      const onIos = (await response.text()).replaceAll(/@supports\s*\(-webkit-touch-callout:\s*none\)/g, '@media all');
      await route.fulfill({ response, body: onIos });
    });
    // The styles came in before the route was set, so they are fetched again through it.
    await page.reload();
    const small = await page
      .locator('input, textarea, select')
      .evaluateAll((fields) => fields.filter((field) => parseFloat(getComputedStyle(field).fontSize) < 16));
    expect(small).toEqual([]);
  });
});
