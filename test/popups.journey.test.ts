/*
 * Drives the page in Chromium to check how popups and confirm questions react to mouse, touch and
 * keyboard; without Chromium both groups are skipped. The popup tests open the composer's tools or
 * a settings tab and look for whatever matches :popover-open. The question tests stop the page's
 * clock, ask through a function placed on window, and read the answer from there, so a press can
 * be set at an exact moment before or after the question appears.
 */
import type { CDPSession, Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

async function openSettings(page: Page, tab: string) {
  await page.click('#headerSettingsBtn');
  await page.click(`[data-settings-tab="tab-${tab}"]`);
}

describe.skipIf(!CHROMIUM)('a popup', () => {
  const shared = stage();

  /** What opens it, and what lies below and has its own use for Escape. */
  test.each([
    ['the tools of the composer', async () => {}, '#initialComposerMoreBtn', '#initialTextInput'],
    ['the list of a select', (page: Page) => openSettings(page, 'character'), '#ccPresetSelect', '#settingsPanel'],
    [
      'the choice of a model',
      (page: Page) => openSettings(page, 'model'),
      '[data-mo-picker="chat"] .mo-picker-btn',
      '#settingsPanel',
    ],
  ])('opens and closes by the same press, and closes by Escape, Tab and a press elsewhere: %s', async (...row) => {
    // The first entry of a row only fills the test's title.
    const [, prepare, anchor, below] = row;
    const page = await shared.open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await prepare(page);
    const popup = page.locator(':popover-open');
    const isFocusIn = () => popup.evaluate((element) => element.contains(document.activeElement));

    await page.click(anchor);
    expect(await isFocusIn()).toBe(true);
    await page.click(anchor);
    expect(await popup.count()).toBe(0);

    await page.click(anchor);
    // A press away from the anchor, to show that the popup closes without its own button.
    await page.mouse.click(640, 12);
    expect(await popup.count()).toBe(0);

    await page.click(anchor);
    await page.keyboard.press('Escape');
    // Escape may close only the topmost layer: the popup is gone, while what lies below, such as
    // the settings panel, is still visible.
    expect([await popup.count(), await page.isVisible(below)]).toEqual([0, true]);
    expect(await page.locator(anchor).evaluate((element) => element === document.activeElement)).toBe(true);

    await page.click(anchor);
    // The number of stops differs between popups, so Tab is pressed until the popup has closed,
    // four times at most.
    for (let stops = 0; stops < 4 && (await popup.count()) > 0; stops += 1) await page.keyboard.press('Tab');
    expect(await popup.count()).toBe(0);
  });

  test('stays within the window, above its button where there is no room below', async () => {
    const page = await shared.open({ viewport: { width: 1000, height: 420 }, reducedMotion: 'reduce' });
    await openSettings(page, 'model');
    for (const kind of ['chat', 'rerank']) {
      const button = page.locator(`[data-mo-picker="${kind}"] .mo-picker-btn`);
      await button.click();
      const [above, popup] = await Promise.all([button.boundingBox(), page.locator(':popover-open').boundingBox()]);
      expect(popup!.y).toBeGreaterThanOrEqual(0);
      expect(popup!.y + popup!.height).toBeLessThanOrEqual(420);
      // The popup must not cover its button. With a button from 300 to 330, it has to end at 300
      // or higher, or begin at 330 or lower.
      expect(popup!.y + popup!.height <= above!.y || popup!.y >= above!.y + above!.height).toBe(true);
      // Closes this popup, so that :popover-open matches just one element in the next round.
      await page.keyboard.press('Escape');
    }
  });
});

describe.skipIf(!CHROMIUM)('a question', () => {
  const shared = stage();
  const CONFIRM = '#customModalConfirmBtn';

  /** Opens the page with time standing still, and a way to have it ask something. */
  async function open() {
    const page = await shared.open({ viewport: { width: 1280, height: 800 }, hasTouch: true, reducedMotion: 'reduce' });
    await page.clock.install();
    // From here on the page's time moves only by runFor. The clock can only be paused at a time
    // still ahead, hence the minute added.
    await page.clock.pauseAt(Date.now() + 60_000);
    await page.evaluate(() => {
      // The void keeps the promise from being returned; otherwise evaluate would wait for an
      // answer that no one has given yet.
      const ask = () =>
        void window.showCustomConfirm('删除「旅途」？').then((answer) => Object.assign(window, { answer }));
      Object.assign(window, { ask });
    });
    return page;
  }
  // Undefined as long as the question is open, so an unanswered question differs from one answered
  // with false.
  const answer = (page: Page) => page.evaluate(() => (window as { answer?: unknown }).answer);

  async function middleOf(page: Page) {
    const { x, y, width, height } = (await page.locator(CONFIRM).boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  }
  // Sent over the DevTools protocol because a tap would put start and end together, and the test
  // has to let time pass between them. An end carries an empty list of points.
  const finger = (session: CDPSession, type: 'touchStart' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });

  /** How a press begins, and how it ends. */
  test.each<[string, (page: Page, session: CDPSession) => Promise<() => Promise<unknown>>]>([
    [
      'mouse',
      async (page) => {
        const { x, y } = await middleOf(page);
        await page.mouse.move(x, y);
        await page.mouse.down();
        return () => page.mouse.up();
      },
    ],
    [
      'finger',
      async (page, session) => {
        await finger(session, 'touchStart', [await middleOf(page)]);
        return () => finger(session, 'touchEnd', []);
      },
    ],
    [
      'key',
      async (page) => {
        await page.focus(CONFIRM);
        await page.keyboard.down('Enter');
        // A second down without an up reaches the page as a repeat of the held key, and Enter on a
        // button clicks at each repeat. That click comes late though the press began early.
        return async () => {
          // It repeats itself.
          await page.keyboard.down('Enter');
          await page.keyboard.up('Enter');
        };
      },
    ],
  ])('that comes by itself takes no press that began before it could be seen: %s', async (_, press) => {
    const page = await open();
    const session = await page.context().newCDPSession(page);
    await page.evaluate(() => (window as any).ask());
    await page.clock.runFor(100);
    await page.locator(CONFIRM).waitFor();
    // Timeline in the page's milliseconds: the hurried press begins and ends at 100, the early one
    // begins at 100 and ends at 700. Neither may answer, so the start of a press decides, not its
    // end.
    const hurried = await press(page, session);
    await hurried();
    const early = await press(page, session);
    await page.clock.runFor(600);
    await early();
    await page.clock.runFor(100);
    expect(await answer(page)).toBeUndefined();

    // Begins at 800, when the question has long been visible, and therefore counts.
    const meant = await press(page, session);
    await meant();
    await page.clock.runFor(100);
    expect(await answer(page)).toBe(true);
  });

  test('that the user has asked for takes the next press', async () => {
    const page = await open();
    // Asks from within a real click, so the question follows from something the user did, unlike
    // one called by evaluate.
    await page.evaluate(() => document.getElementById('showSidebar')!.addEventListener('click', (window as any).ask));
    await page.click('#showSidebar');
    await page.clock.runFor(20);
    const { x, y } = await middleOf(page);
    // Only 20 ms after the question was asked: here the waiting time of the other test must not
    // apply.
    await page.mouse.click(x, y);
    await page.clock.runFor(20);
    expect(await answer(page)).toBe(true);
  });
});
