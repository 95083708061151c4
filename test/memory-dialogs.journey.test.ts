/*
 * Tries two things that open from the memory page: the scale that divides the model's context into
 * three shares, and the list for filtering by conversation. Both tests begin with openMemoryPage,
 * which stores 300 conversations and a context of a million tokens before it opens the page, with
 * touch or without. The drags of the first test build on each other, as each starts where the last
 * one left the handles.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

const DRAG_STEPS = 5;

describe.skipIf(!CHROMIUM)('what opens from the memory page', () => {
  const shared = stage();

  async function openMemoryPage(hasTouch: boolean): Promise<Page> {
    const conversations = Array.from({ length: 300 }, (_, at) => ({ id: `c${at}`, title: `第${at}段`, messages: [] }));
    await shared.server.write({
      ostrel_open_conversations: JSON.stringify(conversations),
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true, autoMemory: true }),
      ostrel_memory_tiers: JSON.stringify({ model_context_tokens: 1_000_000, last_conv_id: 'c250' }),
    });
    const viewport = hasTouch ? { width: 390, height: 844 } : { width: 1280, height: 800 };
    const page = await shared.open({ viewport, hasTouch, reducedMotion: 'reduce' });
    await page.click(hasTouch ? '[data-mobile-nav="memories"]' : '#railMemoryBtn');
    return page;
  }

  test.each([
    ['a finger', true],
    ['the mouse', false],
  ])('handles that lie on each other can both be taken with %s', async (_, hasTouch) => {
    const page = await openMemoryPage(hasTouch);
    await page.click('#memoryTierSettingsBtn');
    const { x, y, width } = (await page.locator('.tier-scale').boundingBox())!;
    const finger = await page.context().newCDPSession(page);
    // At the end of a touch no finger is left, so the protocol wants an empty list of points.
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', at?: number) =>
      finger.send('Input.dispatchTouchEvent', { type, touchPoints: at === undefined ? [] : [{ x: at, y: y + 5 }] });

    /** Between shares of the scale, held `beside` the middle of the handle. */
    async function drag(from: number, to: number, beside = 0) {
      // From 0.2 to 0.4 on a scale 1000 px wide, the press is at 200 and the moves go to 240, 280,
      // 320, 360 and 400, each shifted by `beside`.
      const at = (step: number) => x + width * (from + ((to - from) * step) / DRAG_STEPS) + beside;
      const steps = Array.from({ length: DRAG_STEPS }, (__, step) => at(step + 1));
      if (hasTouch) {
        await touch('touchStart', at(0));
        for (const step of steps) await touch('touchMove', step);
        await touch('touchEnd');
      } else {
        await page.mouse.move(at(0), y + 5);
        await page.mouse.down();
        for (const step of steps) await page.mouse.move(step, y + 5);
        await page.mouse.up();
      }
      return page.locator('.tier-legend strong').allTextContents();
    }

    // A press beside the middle doesn't move the handle.
    expect(await drag(0.2, 0.2, 8)).toEqual(['20万', '25万', '55万']);
    // The handles begin at 20% and 45%. The second, pulled to the far left, stops 100 tokens after
    // the first, so the two now lie on each other at 20%.
    expect(await drag(0.45, 0)).toEqual(['20万', '100', '80万']);
    // A press to the right of both takes the second handle: the first share stays at 200,000 and
    // the middle one grows.
    expect(await drag(0.2, 0.4, 10)).toEqual(['20万', '20万', '60万']);
    expect(await drag(0.4, 0)).toEqual(['20万', '100', '80万']);
    // A press to the left takes the first handle, which pushes the second ahead of it and keeps
    // 100 tokens between them.
    expect(await drag(0.2, 0.5, -10)).toEqual(['50万', '100', '50万']);

    // A drag is kept without a press of the button.
    await page.click('#memoryTierClose');
    await page.click('#memoryTierSettingsBtn');
    expect(await page.locator('.tier-legend strong').allTextContents()).toEqual(['50万', '100', '50万']);
  });

  test('the list of many conversations begins at the current one, for eyes and keys', async () => {
    const page = await openMemoryPage(false);
    await page.click('[data-conv-filter]');
    const current = page.locator('.conversation-move-option.is-current');
    const [list, row] = await Promise.all([page.locator('#conversationMoveList').boundingBox(), current.boundingBox()]);
    // The current row is the 251st of 300, so it lies wholly inside the list only if that was
    // scrolled.
    expect(row!.y).toBeGreaterThan(list!.y);
    expect(row!.y + row!.height).toBeLessThan(list!.y + list!.height);
    // The arrow goes one on from the current conversation, c250, hence 第251段. From the top of the
    // list it would end elsewhere.
    for (const key of ['Tab', 'Tab', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
    expect(await page.locator('[data-conv-filter]').getAttribute('title')).toBe('只看：第251段');
  });
});
