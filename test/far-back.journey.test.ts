/*
 * Drives a real browser through a conversation too long to arrive at once, and checks how its
 * older messages come in. The tests steer the line between page and server: they abort or hold the
 * history requests with routes, or kill the shared server and start it again. Progress is read
 * from the number of messages the page counts, polled because the rows arrive in steps. Some tests
 * also jump to a kept message or leave it midway, so that loading and moving about overlap.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { allStarted, CHROMIUM } from './browser.ts';
import { count, DATA, MESSAGES, messages, openLong, yearsStage } from './years-stage.ts';

/**
 * Goes from the notes rail over the only note card to its message. It returns after the last
 * click, not after the jump, so each caller waits for its own sign of arrival.
 */
async function jumpToKept(page: Page) {
  await page.click('#railNotesBtn');
  await page.locator('.note-card').click();
  await page.getByText('跳转到对话').click();
}

describe.skipIf(!CHROMIUM)('the far past of a conversation', () => {
  const { open, shared } = yearsStage();

  test('comes whole, and so does the list, though the line broke meanwhile', async () => {
    // Fifty short conversations make the list long as well. Each copies the same message under an
    // id of its own, so other49 lies far down the list.
    const others = Array.from({ length: 50 }, (_, at) => ({
      id: `other${at}`,
      title: `第${at}次`,
      messages: [{ ...messages[1], id: `o${at}` }],
    }));
    const talks = [...DATA.ostrel_open_conversations, ...others];
    const page = await open({ ostrel_open_conversations: talks });
    // Set after the page has opened, so only the history requests made from here on fail.
    await page.route('**/api/store?history=*', (route) => route.abort());
    // The wait begins before the conversation is opened; a request that failed earlier would be
    // missed.
    const lost = page.waitForEvent('requestfailed');
    await openLong(page);
    await page.locator('[data-conv-id="other49"]').scrollIntoViewIfNeeded();
    await lost;
    // From here the line works again, and nothing is clicked any more: the page has to ask again
    // by itself, which is why the poll gets 15 seconds.
    await page.unrouteAll();
    await expect.poll(() => count(page), { timeout: 15_000 }).toBe(MESSAGES);
    await page.locator('[data-conv-id="other49"]').getByText('第1夜的回信').waitFor({ state: 'attached' });
  });

  test('leads to a kept message before the page has drawn it', async () => {
    const page = await open();
    // The mark is soon gone.
    const marked = page.locator('#msg-m3.highlight-pulse').waitFor();
    // Waiting for the mark starts together with the jump, since a wait begun afterwards could find
    // the pulse already over.
    await Promise.all([marked, jumpToKept(page)]);
    const top = () => page.locator('#msg-m3').evaluate((element) => element.getBoundingClientRect().top);
    await expect.poll(() => count(page)).toBe(MESSAGES);
    // The message must lie within the visible part, between 60 and 700 pixels from the top, also
    // after the rows above it have been added.
    expect(await top()).toBeGreaterThan(60);
    expect(await top()).toBeLessThan(700);

    // The rows of a conversation that is left go, and don’t come back with the next.
    await page.click('#railChatBtn');
    await page.click('[data-conv-id="short"]');
    await expect.poll(() => count(page)).toBe(2);
  });

  test('of many years brings what is far back only to whoever goes there, or searches the page', async () => {
    const text = '雾散之前，先把茶喝完。'.repeat(20);
    // The two kinds of message alternate, y0 like the first, y1 like the second, up to y8999. Each
    // holds 220 characters, 11 repeated 20 times.
    const years = Array.from({ length: 9000 }, (_, at) => ({ ...messages[at % 2]!, id: `y${at}`, text }));
    const page = await open({ ostrel_open_conversations: [{ id: 'long', messages: years }] });
    await openLong(page);
    // Waits until more than `least` messages are there, then until two counts 700 ms apart agree.
    // With a steady 2000, `now` goes 0, 2000, 2000, so the loop ends after two pauses. A pause in
    // loading longer than 700 ms would pass for the end.
    const settledAbove = async (least: number) => {
      await expect.poll(() => count(page)).toBeGreaterThan(least);
      for (let before = -1, now = 0; before !== now; before = now, now = await count(page))
        await page.waitForTimeout(700);
      return count(page);
    };
    // Without any scrolling, between 2000 and 3999 of the 9000 messages come.
    const first = await settledAbove(1999);
    expect(first).toBeLessThan(4000);
    const history = page.locator('#conversationHistory');
    // Scrolling to the top brings more, yet still not everything.
    await history.evaluate((scrolled) => (scrolled.scrollTop = 0));
    expect(await settledAbove(first)).toBeLessThan(9000);
    // The key leads to the very first message, unless the user goes elsewhere meanwhile.
    const held = Promise.withResolvers<void>();
    // Holds each store request that has a query until `held` is resolved. The search for the first
    // message therefore can't finish before the user goes elsewhere. Once resolved, the promise
    // lets later requests through at once.
    await page.route('**/api/store?*', async (route) => held.promise.then(() => route.continue()));
    // The wheel acts on whatever is under the mouse, so the pointer has to be over the
    // conversation.
    await page.mouse.move(700, 400);
    // Turning the wheel and pressing End must each call off the way to the first message, and the
    // notice has to go with it.
    for (const goElsewhere of [() => page.mouse.wheel(0, 400), () => history.press('End')]) {
      await history.press('Home');
      await page.getByText('正在翻到最早的消息…').waitFor();
      await goElsewhere();
      await expect.poll(() => page.locator('#historyStart').textContent()).not.toContain('正在翻到');
    }
    held.resolve();
    // This time nobody interferes: the first message is in the page, the view is at the top and
    // all 9000 are loaded.
    await history.press('Home');
    await expect.poll(() => history.evaluate((scrolled) => scrolled.querySelector('.message-item')!.id)).toBe('msg-y0');
    await expect.poll(() => history.evaluate((scrolled) => scrolled.scrollTop)).toBeLessThan(20);
    await expect.poll(() => count(page)).toBe(9000);

    // A search brings everything, too, also when it begins in the very frame that shows the last of what comes unasked.
    await page.reload();
    await allStarted(page);
    // Runs inside the page, so `first` has to be handed over as an argument. The observer adds up
    // the row counts that the chunks carry in `--rows` and sends Ctrl+F once they reach what came
    // unasked before. Observers run before the browser paints, hence the same frame. Disconnecting
    // first keeps the shortcut from being sent twice.
    await page.evaluate((unasked) => {
      const history = document.getElementById('conversationHistory')!;
      const watcher = new MutationObserver(() => {
        const chunks = [...history.querySelectorAll<HTMLElement>('.history-chunk')];
        const rows = chunks.reduce((sum, { style }) => sum + Number(style.getPropertyValue('--rows')), 0);
        if (rows < unasked) return;
        watcher.disconnect();
        dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true }));
      });
      watcher.observe(history, { childList: true, subtree: true });
    }, first);
    // Opened only after the observer is in place, or it could miss the chunks.
    await openLong(page);
    await expect.poll(() => count(page)).toBe(9000);
  });

  test('shows all that is here to whoever comes back from the list while the server is away', async () => {
    const page = await open({}, 390);
    let answers = 1;
    // Lets one request through and aborts the rest: `answers` is 1 at the first check and 0 at the
    // second. The page is thus left with only a part of the conversation.
    await page.route('**/api/store?history=*', (route) => (answers-- > 0 ? route.continue() : route.abort()));
    const lost = page.waitForEvent('requestfailed', (request) => request.url().includes('history='));
    await page.click('[data-conv-id="long"]');
    await lost;
    await expect.poll(() => count(page)).toBeGreaterThan(50);
    // The messages that made it here are the least that must show again later without a server.
    const here = await count(page);
    await shared.server.kill();
    await page.goBack();
    // The page has noticed, and drawn what is open: nothing.
    await expect.poll(() => count(page), { timeout: 15_000 }).toBe(0);
    await page.click('[data-conv-id="long"]');
    await expect.poll(() => count(page)).toBeGreaterThanOrEqual(here);
    // The server is shared with the tests that follow, so it has to run again.
    await shared.server.start();
  });

  test('says that the rest waits for the server, and leads to a kept message once that is back', async () => {
    const page = await open();
    // The server goes before the jump, so the kept message can't be fetched yet.
    await shared.server.kill();
    await jumpToKept(page);
    const notice = page.locator('#historyStart');
    await notice.getByText('较早的消息都还在，连上后显示').waitFor();
    await shared.server.start();
    // The jump is not asked for again: the page has to remember it and finish it once the server
    // answers.
    await page.locator('#msg-m3.highlight-pulse').waitFor();
    await expect.poll(() => notice.textContent()).toBe('');
  });

  test('leads nobody to a kept message who has gone elsewhere while it was on its way', async () => {
    const page = await open();
    const line = Promise.withResolvers<void>();
    // Holds the history back, so the user can leave while the message is still on its way.
    await page.route('**/api/store?history=*', (route) => line.promise.then(() => route.continue()));
    await jumpToKept(page);
    await page.getByText('正在翻到那条消息…').waitFor();
    await page.click('#railChatBtn');
    await page.click('[data-conv-id="short"]');
    // Back in the long conversation, but by the list and not by the note. The old request is still
    // held at this point.
    expect((await openLong(page)).below).toBe(0);
    await page.locator('#historyStart').getByText('正在加载较早的消息…').waitFor({ state: 'attached' });
    line.resolve();
    await expect.poll(() => count(page)).toBe(MESSAGES);
    // Looked at only after all messages have arrived, as a forgotten jump could not have marked
    // its target earlier.
    expect(await page.locator('.highlight-pulse').count()).toBe(0);
  });
});
