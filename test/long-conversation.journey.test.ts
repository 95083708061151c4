import type { Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { allStarted, CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

const MESSAGES = 1500;

const messages = Array.from({ length: MESSAGES }, (_, at) => ({
  id: `m${at}`,
  role: at % 2 ? 'ai' : 'user',
  text: at % 2 ? `第${at}夜的回信。**${'雾散之前，先把茶喝完。'.repeat((at % 7) + 1)}**` : `第${at}夜`,
  timestamp: '20:15:00',
}));

const DATA = {
  ostrel_open_conversations: [
    { id: 'long', title: '长谈', messages },
    {
      id: 'short',
      title: '短谈',
      messages: messages.slice(0, 2).map((message) => ({ ...message, id: `s${message.id}` })),
    },
  ],
  ostrel_open_favorites: [
    { id: 'f', type: 'message', conversationId: 'long', messageId: 'm3', text: '第3夜', role: 'ai' },
  ],
  ostrel_open_current_conv: 'short',
  ostrel_open_settings: { announcementAgreed: true },
};

const count = (page: Page) => page.locator('.message-item').count();

async function jumpToKept(page: Page) {
  await page.click('#railNotesBtn');
  await page.locator('.note-card').click();
  await page.getByText('跳转到对话').click();
}

/** What stands in the page one frame after a click, and whether its end is in sight. */
const openLong = (page: Page) =>
  page.evaluate(async () => {
    document.querySelector<HTMLElement>('[data-conv-id="long"]')!.click();
    const { scrollHeight, clientHeight, scrollTop } = document.getElementById('conversationHistory')!;
    const rows = document.querySelectorAll('#conversationHistory .message-item');
    return {
      rows: rows.length,
      last: rows[rows.length - 1]!.id,
      below: Math.round(scrollHeight - clientHeight - scrollTop),
    };
  });

describe.skipIf(!CHROMIUM)('a conversation of years', () => {
  const shared = stage();
  let page: Page;
  beforeEach(async () => {
    const data = Object.fromEntries(Object.entries(DATA).map(([key, value]) => [key, JSON.stringify(value)]));
    await shared.server.write(data);
    page = await shared.open({ viewport: { width: 1280, height: 800 } });
  });

  test('goes on though a model got stuck and wrote nothing but ：, which screen readers get, too', async () => {
    const stuck = { id: 'stuck', role: 'ai', text: '：'.repeat(200_000), timestamp: '20:15:00' };
    const write = (...told: object[]) =>
      shared.server.write({
        ostrel_open_conversations: JSON.stringify([{ id: 'long', title: '长谈', messages: told }]),
      });
    await write(stuck, messages[0]!);
    await page.reload();
    await page.click('[data-conv-id="long"]');
    await page.locator('#msg-m0').getByText('第0夜').click({ timeout: 15_000 });
    await write(stuck, messages[0]!, { ...stuck, id: 'again' });
    await page.locator('#turnStatus').getByText('：：：').waitFor({ state: 'attached' });
    await page.locator('#msg-again').click({ timeout: 15_000, position: { x: 5, y: 5 } });
  });

  test.each([
    ['such a text', '：'],
    ['accents that pile up on a letter', '\u0301'],
    ['signs that nobody sees', '\u200c'],
  ])('a dialog with %s opens, too', async (_, sign) => {
    await page.evaluate((text) => void window.showCustomAlert(text), `长${sign.repeat(200_000)}`);
    await page.getByRole('dialog').getByText('确定').click({ timeout: 15_000 });
  });

  test('opens at its end at once, and what is read stays in place while the earlier messages come', async () => {
    const opened = await openLong(page);
    expect(opened).toMatchObject({ last: `msg-m${MESSAGES - 1}`, below: 0 });
    expect(opened.rows).toBeLessThan(100);

    await page.mouse.move(700, 400);
    await page.mouse.wheel(0, -700);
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

  test('comes whole, and so does the list, though the line broke meanwhile', async () => {
    const others = Array.from({ length: 50 }, (_, at) => ({
      id: `other${at}`,
      title: `第${at}次`,
      messages: [{ ...messages[1], id: `o${at}` }],
    }));
    const talks = [...DATA.ostrel_open_conversations, ...others];
    await shared.server.write({ ostrel_open_conversations: JSON.stringify(talks) });
    await page.reload();
    await allStarted(page);
    await page.route('**/api/store?history=*', (route) => route.abort());
    const lost = page.waitForEvent('requestfailed');
    await openLong(page);
    await page.locator('[data-conv-id="other49"]').scrollIntoViewIfNeeded();
    await lost;
    await page.unrouteAll();
    await expect.poll(() => count(page), { timeout: 15_000 }).toBe(MESSAGES);
    await page.locator('[data-conv-id="other49"]').getByText('第1夜的回信').waitFor({ state: 'attached' });
  });

  test('costs the browser no more when it has grown while the page was open, and what is read stays in place', async () => {
    const grow = async (count: number) => {
      const [long, short] = DATA.ostrel_open_conversations;
      const grown = messages.slice(0, count).map((message) => ({ ...message, id: `s${message.id}` }));
      const conversations = [long, { ...short, messages: grown }];
      await shared.server.write({ ostrel_open_conversations: JSON.stringify(conversations) });
      await page.locator(`#msg-sm${count - 1}`).waitFor({ state: 'attached' });
    };
    const place = () =>
      page.evaluate(() => {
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
    await rising.evaluate((all) => all.forEach((each) => (each.pause(), (each.currentTime = 60))));
    await page.mouse.move(700, 400);
    await page.mouse.wheel(0, -2000);
    await page.waitForTimeout(500);
    await rising.evaluate((all) => all.forEach((each) => each.finish()));
    const { read } = await place();
    for (let count = 320; count <= 500; count += 20) await grow(count);
    await page.waitForTimeout(500);
    expect(Math.abs((await place()).read - read)).toBeLessThan(2);
  });

  test('leads to a kept message before the page has drawn it', async () => {
    // The mark is soon gone.
    const marked = page.locator('#msg-m3.highlight-pulse').waitFor();
    await Promise.all([marked, jumpToKept(page)]);
    const top = () => page.locator('#msg-m3').evaluate((element) => element.getBoundingClientRect().top);
    await expect.poll(() => count(page)).toBe(MESSAGES);
    expect(await top()).toBeGreaterThan(60);
    expect(await top()).toBeLessThan(700);

    // The rows of a conversation that is left go, and don’t come back with the next.
    await page.click('#railChatBtn');
    await page.click('[data-conv-id="short"]');
    await expect.poll(() => count(page)).toBe(2);
  });

  test('of many years brings what is far back only to whoever goes there, or searches the page', async () => {
    const text = '雾散之前，先把茶喝完。'.repeat(20);
    const years = Array.from({ length: 9000 }, (_, at) => ({ ...messages[at % 2]!, id: `y${at}`, text }));
    await shared.server.write({ ostrel_open_conversations: JSON.stringify([{ id: 'long', messages: years }]) });
    const openAnew = async () => {
      await page.reload();
      await allStarted(page);
    };
    await openAnew();
    await openLong(page);
    const settledAbove = async (least: number) => {
      await expect.poll(() => count(page)).toBeGreaterThan(least);
      for (let before = -1, now = 0; before !== now; before = now, now = await count(page))
        await page.waitForTimeout(700);
      return count(page);
    };
    const first = await settledAbove(1999);
    expect(first).toBeLessThan(4000);
    const history = page.locator('#conversationHistory');
    await history.evaluate((scrolled) => (scrolled.scrollTop = 0));
    expect(await settledAbove(first)).toBeLessThan(9000);
    // The key leads to the very first message, unless the user goes elsewhere meanwhile.
    const held = Promise.withResolvers<void>();
    await page.route('**/api/store?*', async (route) => held.promise.then(() => route.continue()));
    await page.mouse.move(700, 400);
    for (const goElsewhere of [() => page.mouse.wheel(0, 400), () => history.press('End')]) {
      await history.press('Home');
      await page.getByText('正在翻到最早的消息…').waitFor();
      await goElsewhere();
      await expect.poll(() => page.locator('#historyStart').textContent()).not.toContain('正在翻到');
    }
    held.resolve();
    await history.press('Home');
    await expect.poll(() => history.evaluate((scrolled) => scrolled.querySelector('.message-item')!.id)).toBe('msg-y0');
    await expect.poll(() => history.evaluate((scrolled) => scrolled.scrollTop)).toBeLessThan(20);
    await expect.poll(() => count(page)).toBe(9000);

    // A search brings everything, too, also when it begins in the very frame that shows the last of what comes unasked.
    await openAnew();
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
    await openLong(page);
    await expect.poll(() => count(page)).toBe(9000);
  });

  test('shows all that is here to whoever comes back from the list while the server is away', async () => {
    page = await shared.open({ viewport: { width: 390, height: 800 } });
    await allStarted(page);
    let answers = 1;
    await page.route('**/api/store?history=*', (route) => (answers-- > 0 ? route.continue() : route.abort()));
    const lost = page.waitForEvent('requestfailed', (request) => request.url().includes('history='));
    await page.click('[data-conv-id="long"]');
    await lost;
    await expect.poll(() => count(page)).toBeGreaterThan(50);
    const here = await count(page);
    await shared.server.kill();
    await page.goBack();
    // The page has noticed, and drawn what is open: nothing.
    await expect.poll(() => count(page), { timeout: 15_000 }).toBe(0);
    await page.click('[data-conv-id="long"]');
    await expect.poll(() => count(page)).toBeGreaterThanOrEqual(here);
    await shared.server.start();
  });

  test('says that the rest waits for the server, and leads to a kept message once that is back', async () => {
    await shared.server.kill();
    await jumpToKept(page);
    const notice = page.locator('#historyStart');
    await notice.getByText('较早的消息都还在，连上后显示').waitFor();
    await shared.server.start();
    await page.locator('#msg-m3.highlight-pulse').waitFor();
    await expect.poll(() => notice.textContent()).toBe('');
  });

  test('leads nobody to a kept message who has gone elsewhere while it was on its way', async () => {
    const line = Promise.withResolvers<void>();
    await page.route('**/api/store?history=*', (route) => line.promise.then(() => route.continue()));
    await jumpToKept(page);
    await page.getByText('正在翻到那条消息…').waitFor();
    await page.click('#railChatBtn');
    await page.click('[data-conv-id="short"]');
    expect((await openLong(page)).below).toBe(0);
    await page.locator('#historyStart').getByText('正在加载较早的消息…').waitFor({ state: 'attached' });
    line.resolve();
    await expect.poll(() => count(page)).toBe(MESSAGES);
    expect(await page.locator('.highlight-pulse').count()).toBe(0);
  });

  test('scrolls up without a jump, whatever the height of what comes into sight', async () => {
    await openLong(page);
    await expect.poll(() => count(page)).toBe(MESSAGES);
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
    const [read, above] = await page.evaluate(() => {
      const rows = [...document.querySelectorAll('.history-chunk .message-item')];
      const edge = document.getElementById('conversationHistory')!.getBoundingClientRect().top;
      const at = rows.findIndex((row) => row.getBoundingClientRect().bottom > edge);
      return [rows[at]!.id, rows[at - 2]!.id];
    });
    const before = await atTop(read!);
    await page.locator(`#${above}`).evaluate((row: HTMLElement) => (row.style.paddingTop = '400px'));
    await page.setViewportSize({ width: 1000, height: 600 });
    await page.waitForTimeout(500);
    expect(Math.abs((await atTop(read!)) - before)).toBeLessThan(12);

    await page.locator('#conversationHistory').focus();
    await page.keyboard.press('Home');
    await expect.poll(() => atTop('msg-m0')).toBeLessThan(20);
    await page.keyboard.press('End');
    await page.waitForTimeout(500);
    expect(await atTop(`msg-m${MESSAGES - 1}`)).toBeLessThan(600);
  });
});
