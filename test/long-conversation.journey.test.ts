/*
 * Drives Chromium through very long conversations and checks that the page still answers and that
 * the row being read stays where it is. Conversations grow by a write to the server while the page
 * is open, and the page has to take them up by itself. Positions are measured inside the page and
 * compared with a tolerance of some pixels.
 */
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { count, DATA, MESSAGES, messages, openLong, yearsStage } from './years-stage.ts';

/** Chromium would take many seconds to break it into lines as usual. */
const STUCK = '：'.repeat(600_000);

describe.skipIf(!CHROMIUM)('a conversation of years', () => {
  const { open, shared } = yearsStage();

  test('goes on though a model got stuck and wrote nothing but ：, which screen readers get, too', async () => {
    const stuck = { id: 'stuck', role: 'ai', text: STUCK, timestamp: '20:15:00' };
    const talks = (...told: object[]) => [{ id: 'long', title: '长谈', messages: told }];
    const page = await open({ ostrel_open_conversations: talks(stuck, messages[0]!) });
    await page.click('[data-conv-id="long"]');
    // A click needs a laid out page that answers. If the long text blocks the browser, it fails
    // after 15 seconds.
    await page.locator('#msg-m0').getByText('第0夜').click({ timeout: 15_000 });
    const goneOn = talks(stuck, messages[0]!, { ...stuck, id: 'again' });
    await shared.server.write({ ostrel_open_conversations: JSON.stringify(goneOn) });
    // Waits for the text to be attached rather than visible, as a text for screen readers need not
    // be in sight.
    await page.locator('#turnStatus').getByText('：：：').waitFor({ state: 'attached' });
    // A click goes to the middle of an element by default, which can be far out of sight in a row
    // this long. The position aims at its upper left corner.
    await page.locator('#msg-again').click({ timeout: 15_000, position: { x: 5, y: 5 } });
  });

  // The second text is one letter with 200,000 combining accents, which offers no place to break a
  // line.
  test.each([
    ['such a text', STUCK],
    ['accents that pile up on a letter', `e${'\u0301'.repeat(200_000)}`],
  ])('a dialog with %s opens, too', async (_, words) => {
    const page = await open();
    // The timer lets evaluate return before the dialog is built. The time that the browser needs
    // for the text then counts against the limit of the click.
    await page.evaluate((text) => void setTimeout(window.showCustomAlert, 0, text), words);
    await page.getByRole('dialog').getByText('确定').click({ timeout: 15_000 });
  });

  test('opens at its end at once, and what is read stays in place while the earlier messages come', async () => {
    const page = await open();
    const opened = await openLong(page);
    expect(opened).toMatchObject({ last: `msg-m${MESSAGES - 1}`, below: 0 });
    // Far fewer rows than messages at first: the earlier ones are added afterwards.
    expect(opened.rows).toBeLessThan(100);

    await page.mouse.move(700, 400);
    await page.mouse.wheel(0, -700);
    // The function runs in the page and cannot see variables of the test, so the number of
    // messages is handed over. It waits ten frames for the wheel to take effect, then follows the
    // row in the middle until all messages are there. It returns the largest shift of any frame,
    // so a jump that is put right later counts, too.
    const moved = await page.evaluate(async (all) => {
      const frame = () => new Promise(requestAnimationFrame);
      for (let i = 0; i < 10; i++) await frame();
      const history = document.getElementById('conversationHistory')!;
      const row = document.elementFromPoint(700, 400)!.closest('.message-item')!;
      const start = row.getBoundingClientRect().top;
      let furthest = 0;
      while (history.querySelectorAll('.message-item').length < all) {
        await frame();
        furthest = Math.max(furthest, Math.abs(row.getBoundingClientRect().top - start));
      }
      return furthest;
    }, MESSAGES);
    expect(moved).toBeLessThan(2);

    // The browser's own search and a selection reach across all of it.
    const found = await page.evaluate(
      (last) => {
        // It begins where the user writes, below all messages, and goes on from the top.
        const isFound = (window as unknown as { find(...how: unknown[]): boolean }).find(
          '第1夜的回信',
          false,
          false,
          true,
        );
        getSelection()!.selectAllChildren(document.getElementById('conversationHistory')!);
        const text = getSelection()!.toString();
        return [isFound, text.includes('第0夜'), text.includes(last)];
      },
      `第${MESSAGES - 1}夜`,
    );
    expect(found).toEqual([true, true, true]);
    expect(await page.locator('.message-slot-actions').count()).toBe(MESSAGES);
  });

  test('costs the browser no more when it has grown while the page was open, and what is read stays in place', async () => {
    const page = await open();
    // Writes the first messages under new ids, as the long conversation has the same ones:
    // grow(20) waits for #msg-sm19. Waiting each time makes the page take up every step instead of
    // one big change.
    const grow = async (count: number) => {
      const [long, short] = DATA.ostrel_open_conversations;
      const grown = messages.slice(0, count).map((message) => ({ ...message, id: `s${message.id}` }));
      const conversations = [long, { ...short, messages: grown }];
      await shared.server.write({ ostrel_open_conversations: JSON.stringify(conversations) });
      await page.locator(`#msg-sm${count - 1}`).waitFor({ state: 'attached' });
    };
    const place = () =>
      page.evaluate(() => {
        // Rows that the browser skips because of content-visibility: auto do not count as laid
        // out. The row sm281 is the 282nd message, near the end of the first 300; its position is
        // 0 while it does not exist.
        const { scrollHeight, clientHeight, scrollTop } = document.getElementById('conversationHistory')!;
        const rows = [...document.querySelectorAll('.message-item')];
        return {
          below: Math.round(scrollHeight - clientHeight - scrollTop),
          laidOut: rows.filter((row) => row.checkVisibility({ contentVisibilityAuto: true })).length,
          read: Math.round(document.getElementById('msg-sm281')?.getBoundingClientRect().top ?? 0),
        };
      });
    await page.evaluate(() => document.querySelector<HTMLElement>('[data-conv-id="short"]')!.click());
    for (let count = 20; count <= 300; count += 20) await grow(count);
    await expect.poll(async () => (await place()).laidOut).toBeLessThanOrEqual(120);
    expect((await place()).below).toBe(0);

    // Who scrolls while the newest messages still rise to their places reads on in place, too.
    const rising = await page.evaluateHandle(() =>
      [...document.querySelectorAll('.message-item')].flatMap((row) => row.getAnimations()),
    );
    // Stopped at 60 milliseconds, the rows are surely still on their way when the wheel turns,
    // however fast the machine is.
    await rising.evaluate((all) => all.forEach((each) => (each.pause(), (each.currentTime = 60))));
    await page.mouse.move(700, 400);
    await page.mouse.wheel(0, -2000);
    await page.waitForTimeout(500);
    await rising.evaluate((all) => all.forEach((each) => each.finish()));
    // Measured after the animations are finished, since a row that is still rising reports a
    // position that is not its final one.
    const { read } = await place();
    for (let count = 320; count <= 500; count += 20) await grow(count);
    await page.waitForTimeout(500);
    expect(Math.abs((await place()).read - read)).toBeLessThan(2);
  });

  test('scrolls up without a jump, whatever the height of what comes into sight', async () => {
    const page = await open();
    await openLong(page);
    // All messages must be there first, so that a jump can only come from scrolling.
    await expect.poll(() => count(page)).toBe(MESSAGES);
    // Not awaited here: it watches 240 frames in the page while the wheel is turned below. In each
    // one it takes the row in the middle, waits a frame and notes the row if it has gone up by
    // more than a pixel.
    const jumps = page.evaluate(async () => {
      const found: string[] = [];
      const rowAt = () => document.elementFromPoint(700, 400)?.closest('.message-item') ?? null;
      for (let frames = 0; frames < 240; frames++) {
        const row = rowAt();
        const top = row?.getBoundingClientRect().top ?? 0;
        await new Promise(requestAnimationFrame);
        // Whoever scrolls up sees every row go down.
        if (row && row.getBoundingClientRect().top < top - 1) found.push(row.id);
      }
      return found;
    });
    await page.mouse.move(700, 400);
    for (let i = 0; i < 120; i++) {
      await page.mouse.wheel(0, -300);
      await page.waitForTimeout(16);
    }
    expect(await jumps).toEqual([]);
  });

  test('keeps the place of whoever reads, and leads to both ends by key', async () => {
    const page = await open();
    await openLong(page);
    await expect.poll(() => count(page)).toBe(MESSAGES);
    const atTop = (id: string) =>
      page.locator(`#${id}`).evaluate((row) => {
        const history = document.getElementById('conversationHistory')!;
        return Math.round(row.getBoundingClientRect().top - history.getBoundingClientRect().top);
      });
    // A wider window has no longer lines.
    await page.setViewportSize({ width: 1500, height: 800 });
    await page.waitForTimeout(500);
    await page.mouse.move(700, 400);
    await page.mouse.wheel(0, -3000);
    await page.waitForTimeout(500);
    // The row read is the first whose lower edge is below the top of the history, so it may be
    // partly in sight. The one two rows earlier is wholly above and can grow unseen.
    const [read, above] = await page.evaluate(() => {
      const rows = [...document.querySelectorAll('.history-chunk .message-item')];
      const edge = document.getElementById('conversationHistory')!.getBoundingClientRect().top;
      const at = rows.findIndex((row) => row.getBoundingClientRect().bottom > edge);
      return [rows[at]!.id, rows[at - 2]!.id];
    });
    const before = await atTop(read!);
    // Two changes at once move what lies above: 400 pixels more in a row out of sight, and a
    // narrower window that breaks lines anew.
    await page.locator(`#${above}`).evaluate((row: HTMLElement) => (row.style.paddingTop = '400px'));
    await page.setViewportSize({ width: 1000, height: 600 });
    await page.waitForTimeout(500);
    expect(Math.abs((await atTop(read!)) - before)).toBeLessThan(12);

    // Home and End scroll the element that has the focus.
    await page.locator('#conversationHistory').focus();
    await page.keyboard.press('Home');
    await expect.poll(() => atTop('msg-m0')).toBeLessThan(20);
    await page.keyboard.press('End');
    await page.waitForTimeout(500);
    // The window is 600 pixels high, so the last message has to begin within it.
    expect(await atTop(`msg-m${MESSAGES - 1}`)).toBeLessThan(600);
  });
});
