/*
 * Taps through the page on a small touch screen and checks the bar at the bottom and the row of
 * segments that joins memories, favourites and achievements. The server's data is written once,
 * while each test gets a page of its own. The tests compare which parts are visible; the first
 * also listens to the browser's transition and animation events to learn from where a thumb glides
 * and from which side a page comes in.
 */
import type { Page } from 'playwright-core';
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

const SMALL = { width: 360, height: 640 };
/**
 * The same width with 300 pixels less height, as when a keyboard has opened.
 */
const BESIDE_KEYBOARD = { width: 360, height: 340 };

const note = (at: number) => ({ id: `n${at}`, type: 'message', text: `看星星的第${at}夜`, role: 'ai' });

describe.skipIf(!CHROMIUM)('the bars of a phone', () => {
  const shared = stage();
  beforeAll(() =>
    shared.server.write({
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '雾港两日', messages: [] }]),
      ostrel_open_favorites: JSON.stringify(Array.from({ length: 9 }, (_, at) => note(at))),
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
    }),
  );

  let page: Page;
  beforeEach(async () => void (page = await shared.open({ viewport: SMALL, hasTouch: true, isMobile: true })));

  const tab = (name: string) => page.tap(`[data-mobile-nav="${name}"]`);
  // While the achievements lie over another page, both rows of segments can count as visible. The
  // last in the document is the one to tap.
  const segment = (name: string) => page.locator(`[data-hub="${name}"]:visible`).last().tap();
  const shown = () => page.locator(':is(#initialState, #memoryPage, #notesPage, #achievementsOverlay):visible');
  const shownIds = () => shown().evaluateAll((parts) => parts.map(({ id }) => id));

  test('the memories, the favourites and the achievements are one tap apart', async () => {
    // From which segment a thumb glides, and which way the pages come in
    await page.evaluate(() => {
      const seen = { from: '', pages: [] as string[] };
      // Kept on the page's global object, so that later calls of evaluate can read what the
      // listeners have noted.
      Object.assign(globalThis, { seen });
      document.addEventListener('transitionrun', ({ target, propertyName }) => {
        const thumb = target as HTMLElement;
        if (!thumb.matches('.mobile-hub-seg > .mm-seg-thumb') || propertyName !== 'transform') return;
        // An element can have other animations too, and those without a transitionProperty are
        // passed over.
        const glide = thumb
          .getAnimations()
          .find((animation) => 'transitionProperty' in animation && animation.transitionProperty === 'transform');
        const [start] = (glide!.effect as KeyframeEffect).getKeyframes();
        // The first keyframe holds the place where the glide starts, and m41 is its horizontal
        // shift in pixels.
        const { m41 } = new DOMMatrix(start!.transform as string);
        const buttons = [...thumb.parentElement!.querySelectorAll('button')];
        // The start is named after the button whose left edge is less than 2 pixels away. If none
        // is, the pixels are noted, so that a failing comparison shows where the glide began.
        seen.from = buttons.find(({ offsetLeft }) => Math.abs(offsetLeft - m41) < 2)?.textContent ?? `${m41} px`;
      });
      document.addEventListener('animationstart', ({ animationName }) => {
        if (animationName.startsWith('mm-in')) seen.pages.push(animationName);
      });
    });
    const seen = () => page.evaluate(() => (globalThis as unknown as { seen: unknown }).seen);

    await tab('memories');
    await expect.poll(shownIds).toEqual(['memoryPage']);
    // The first thumb is there at once.
    await page.locator('#memoryPage > .mobile-hub-seg.has-thumb').waitFor();
    // Neither a glide nor a page animation may have run on the first visit.
    expect(await seen()).toEqual({ from: '', pages: [] });
    await segment('notes');
    await expect.poll(shownIds).toEqual(['notesPage']);
    await expect.poll(seen).toEqual({ from: '记忆', pages: ['mm-in-right'] });
    await segment('ach');
    // The page below stays visible under the achievements, so the list holds more than this one.
    await expect.poll(shownIds).toContain('achievementsOverlay');
    await expect.poll(seen).toEqual({ from: '语笺', pages: ['mm-in-right', 'mm-in-right'] });
    // A press on the segment of the achievements leads back to what lies below them.
    // Half a second sooner, it would be the second tap of a double tap.
    await page.waitForTimeout(500);
    await segment('ach');
    await expect.poll(shownIds).toEqual(['notesPage']);
    await segment('memory');
    await expect.poll(shownIds).toEqual(['memoryPage']);
    // Only the directions are compared here, the last one being to the left, as the memories come
    // before the favourites.
    await expect.poll(seen).toMatchObject({ pages: ['mm-in-right', 'mm-in-right', 'mm-in-left'] });

    await tab('mine');
    await expect.poll(() => page.isVisible('#mobileMine')).toBe(true);
    // A second tap on the same entry closes what the first has opened.
    await tab('mine');
    await expect.poll(() => page.isVisible('#mobileMine')).toBe(false);
    await tab('chat');
    await expect.poll(shownIds).toEqual(['initialState']);
  });

  test('a dialog lies above the bar, down to its last button', async () => {
    await tab('memories');
    await page.tap('#memoryTierSettingsBtn');
    // Playwright taps only once the button itself would receive the tap, so this fails if the bar
    // covers it.
    await page.tap('#memoryTierSaveBtn');
    await expect.poll(() => page.isVisible('#memoryTierOverlay')).toBe(false);
    await tab('chat');
  });

  test('beside a keyboard the bar leaves its place to what one looks for', async () => {
    await tab('memories');
    await segment('notes');
    await page.tap('#notesSearch');
    await page.setViewportSize(BESIDE_KEYBOARD);
    const bar = page.locator('#mobileNav');
    await expect.poll(() => bar.isVisible()).toBe(false);
    // The tap takes the focus from the field, and hits the favourite all the same.
    await page.touchscreen.tap(BESIDE_KEYBOARD.width / 2, BESIDE_KEYBOARD.height - 20);
    await expect.poll(() => page.isVisible('#notesOverlay')).toBe(true);
    await page.setViewportSize(SMALL);
    await page.tap('#detailClose');
    // With the full height back and the favourite closed, the bar must return.
    await expect.poll(() => bar.isVisible()).toBe(true);
  });
});
