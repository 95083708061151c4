/*
 * Drives the page with touches and checks that taps, double taps, long presses and drags hit what
 * they should on phones, tablets and a touch computer. Each test stores its conversations on the
 * shared server before it opens a page, or uses what is there. `touch` sends raw events through
 * the DevTools protocol where the length of a press matters, while plain taps go through
 * Playwright. Results are read from what the page shows and from which element has the focus.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM, allStarted } from './browser.ts';
import { stage } from './stage.ts';

/** Puts a finger on the page, and lifts it when `held` is over. Also where the browser has a mouse beside the touch screen. */
async function touch(page: Page, x: number, y: number, held?: () => Promise<unknown>) {
  const session = await page.context().newCDPSession(page);
  const down = session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y }] });
  // On a busy machine, waiting for the answer would make a long press of a tap.
  if (held) await down.then(held);
  // For a tap, the end is sent right behind the start, and both answers are awaited together. For
  // a long press, `down` has long been settled here.
  await Promise.all([down, session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })]);
  await session.detach();
}

describe.skipIf(!CHROMIUM)('a finger', () => {
  const shared = stage();

  test.each([
    ['a phone', 390, true],
    ['a small tablet', 820, true],
    ['a tablet', 1180, true],
    ['a computer with a touch screen', 1280, false],
  ])('opens a conversation wherever it hits the row, on %s', async (_, width, isMobile) => {
    // Five rows are for the five places tapped below, and the sixth, `c5`, is for the long press.
    const conversations = Array.from({ length: 6 }, (_, at) => ({
      id: `c${at}`,
      title: `第${at}段`,
      messages: [{ id: `m${at}`, role: 'user', text: '嗯' }],
    }));
    const data = { ostrel_open_conversations: JSON.stringify(conversations) };
    await shared.server.write(data);
    const page = await shared.open({
      viewport: { width, height: 800 },
      isMobile,
      hasTouch: isMobile,
      reducedMotion: 'reduce',
    });
    // Brings the list back into view. Narrow pages have a way back for it, wide ones a button for
    // the sidebar; if the list is already there, nothing is clicked.
    const showList = async () => {
      if (await page.isVisible('#mobileBackBtn')) await page.click('#mobileBackBtn');
      else if (width > 980 && !(await page.isVisible('#folderList'))) await page.click('#showSidebar');
    };
    const placeIn = async (id: string, part: number) => {
      const row = page.locator(`[data-conv-id="${id}"]`);
      // How far down it lies depends on the day's quotation.
      await row.scrollIntoViewIfNeeded();
      // These are the measures of the row and hide the `width` of the page from outside. In a row
      // 300 wide that begins at 10, part 0.94 is at 292.
      const { x, y, width, height } = (await row.boundingBox())!;
      return [Math.round(x + width * part), Math.round(y + height / 2)] as const;
    };

    // The places run from near the left edge to near the right one, and each opens a different
    // row, so a title left over from the last tap can't pass for the new one.
    for (const [at, part] of [0.1, 0.5, 0.65, 0.8, 0.94].entries()) {
      await showList();
      await touch(page, ...(await placeIn(`c${at}`, part)));
      await expect.poll(() => page.textContent('#currentConversationTitle')).toBe(`第${at}段`);
    }
    // The tablet of 1180 and the computer of 1280 end here; 390 and 820 go on.
    if (width > 980) return;
    // There the row's own buttons are behind a longer touch.
    await showList();
    const menu = page.getByRole('menu');
    // The finger stays down until the menu is there, so no press time has to be guessed.
    await touch(page, ...(await placeIn('c5', 0.8)), () => menu.waitFor());
    await menu.getByText('重命名').click();
    // The dialog must offer the title of the row that was pressed, not that of the conversation
    // opened last.
    expect(await page.getByRole('dialog').getByRole('textbox').inputValue()).toBe('第5段');
  });

  test('begins a conversation on a phone with a tap, and stores it with its first message', async () => {
    const sea = { id: 'sea', title: '去看海', messages: [{ id: 'm', role: 'user', text: '嗯' }] };
    await shared.server.write({ ostrel_open_conversations: JSON.stringify([sea]) });
    // So low that the home view scrolls.
    const page = await shared.open({ viewport: { width: 390, height: 300 }, isMobile: true, hasTouch: true });
    const composer = page.locator('.initial-composer-shell');
    const field = page.locator('#textInput');
    const counts = () => page.textContent('#mobileHomeGreeting > :last-child');

    await composer.scrollIntoViewIfNeeded();
    const { x, y } = (await composer.boundingBox())!;
    const session = await page.context().newCDPSession(page);
    // The drag begins on the composer itself. A positive distance scrolls up, so the composer
    // moves down, and the text field must not have opened as after a tap.
    await session.send('Input.synthesizeScrollGesture', { x: x + 150, y: y + 25, yDistance: 80, speed: 400 });
    expect([(await composer.boundingBox())!.y > y, await field.isVisible()]).toEqual([true, false]);

    await composer.tap();
    await page.keyboard.type('雨天');
    // Neither a change from elsewhere nor the way home takes the words away.
    await shared.server.write({ ostrel_open_conversations: '[]' });
    // Words were typed but not sent, so the home view must still count no conversation once the
    // server's list is empty.
    await page.tap('#mobileBackBtn');
    await expect.poll(counts).toBe('0 段旅途 · 0 个分类');
    // Nor does the phone, when it has thrown the page away. The page's own step back would undo a reload under way.
    await page.waitForFunction(() => history.state.ostrelIndex === 0);
    await page.reload();
    await allStarted(page);
    await composer.tap();
    // The list changes from elsewhere again, this time while the composer is open and before more
    // is typed.
    await shared.server.write({ ostrel_open_conversations: JSON.stringify([sea]) });
    await page.keyboard.type('读什么好');
    // The first two characters come from before the reload, the rest from after it. Together they
    // show that the draft was restored and typing went on at its end.
    expect([await field.inputValue(), await page.textContent('#currentConversationTitle')]).toEqual([
      '雨天读什么好',
      '欧丝翠',
    ]);

    await page.tap('#conversationSendBtn');
    await page.locator('.message-item-user', { hasText: '雨天读什么好' }).waitFor();
    await page.getByRole('dialog').getByText('关闭').click();
    await page.tap('#mobileBackBtn');
    // Only sending has made the new conversation count: with `sea`, which was put back, that makes
    // two.
    expect(await counts()).toBe('2 段旅途 · 0 个分类');
  });

  test('that taps twice hits nothing that the first tap has brought under it', async () => {
    const rows = ['sea', 'rain', 'wind', 'fog', 'snow', 'ice', 'sun'].map((id) => ({
      id,
      title: id,
      messages: [{ id: `${id}-1`, role: 'ai', text: id }],
    }));
    await shared.server.write({ ostrel_open_conversations: JSON.stringify(rows) });
    const page = await shared.open({
      viewport: { width: 390, height: 800 },
      isMobile: true,
      hasTouch: true,
      reducedMotion: 'reduce',
    });
    const tapTwice = async (selector: string) => {
      // The place is measured once, before the first tap, so the second one lands on the same spot
      // whatever lies there by then.
      const { x, y, width, height } = (await page.locator(selector).boundingBox())!;
      const tap = () => page.touchscreen.tap(x + width / 2, y + height / 2);
      // At once, however busy the machine is.
      await Promise.all([tap(), tap()]);
    };
    const focused = () => page.evaluate(() => document.activeElement!.id);

    await tapTwice('.initial-composer-shell');
    // The focus must still be in the field after the second tap, which falls on the view that the
    // first has opened.
    expect(await focused()).toBe('textInput');
    await page.tap('#mobileBackBtn');

    // Measured once and used for both long presses, so the row has to stay where it is after it
    // was starred.
    const { x, y } = (await page.locator('#mobileConvList [data-conv-id="sea"]').boundingBox())!;
    await touch(page, x + 90, y + 20, () => page.getByRole('menu').waitFor());
    await tapTwice('[data-conversation-action="star"]');
    // The menu lies over the home view. If the second tap went through to a row, a conversation
    // would open and the home view would be gone.
    expect(await page.isVisible('#initialState')).toBe(true);

    await touch(page, x + 90, y + 20, () => page.getByRole('menu').waitFor());
    await page.tap('[data-conversation-action="delete"]');
    await tapTwice('#customModalConfirmBtn');
    // Waiting for the row to go proves that the deletion was done, before the next check looks for
    // a conversation opened by mistake.
    await page.locator('#mobileConvList [data-conv-id="sea"]').waitFor({ state: 'detached' });
    expect(await page.isVisible('#initialState')).toBe(true);

    await page.tap('[data-mobile-nav="mine"]');
    await tapTwice('.mm-row:has-text("外观与主题")');
    // The panel itself has the focus. A second tap that got through to a control in it could have
    // moved the focus there.
    expect(await focused()).toBe('settingsPanel');
  });

  test('can push nothing of the home view out of sight', async () => {
    const page = await shared.open({ viewport: { width: 390, height: 800 }, isMobile: true, hasTouch: true });
    // What is wider than its place scrolls when a control in it gets the focus, and never back.
    const room = await page
      .locator('#initialState, #mobileQuoteCard')
      .evaluateAll((parts) => parts.map((part) => part.scrollWidth - part.clientWidth));
    // Content 400 wide in a place of 390 would give 10 and fail. Two zeros also prove that both
    // elements were found.
    expect(room).toEqual([0, 0]);
  });

  test('opens the keyboard of a phone only at a field, which stays in sight', async () => {
    const sea = { id: 'sea', title: '雾港两日', messages: [{ id: 'm', role: 'user', text: '嗯' }] };
    await shared.server.write({ ostrel_open_conversations: JSON.stringify([sea]) });
    const page = await shared.open({ viewport: { width: 360, height: 640 }, isMobile: true, hasTouch: true });
    if (await page.isVisible('#mobileBackBtn')) await page.tap('#mobileBackBtn');
    await page.tap('#mobileConvList [data-conv-id="sea"]');
    await page.tap('#mobileMoreBtn');
    await page.getByRole('dialog').getByText('会话人设').tap();
    const field = page.getByLabel('独立世界观');
    await field.waitFor();
    // `:read-write` matches elements that can be edited. None may have the focus yet, since that
    // is what brings up the keyboard of a phone.
    expect(await page.evaluate(() => document.activeElement!.matches(':read-write'))).toBe(false);

    await field.tap();
    // Stands in for the keyboard, which takes 300 of the 640 pixels in height. The top of the
    // field has to end up above 300, within the 340 that are left.
    await page.setViewportSize({ width: 360, height: 340 });
    await expect.poll(async () => (await field.boundingBox())!.y).toBeLessThan(300);
  });
});
