/*
 * Checks that a memory page with a thousand diary entries stays quick and steady. Entries are
 * posted to the server under another client's name, before the page opens and again while it is
 * being read. What stands in the lower half of the screen is noted before and after the second
 * post, to show that neither the place nor the focus moves. It is one run on one page, so each
 * step needs those before it.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { emptyMemoryCore, type MemoryCore } from '../common/memory.ts';
import type { MemoryCoreWrite } from '../common/protocol/memory.ts';
import { ROUTES } from '../common/protocol/routes.ts';
import { CHROMIUM, until } from './browser.ts';
import { stage } from './stage.ts';

/**
 * The text is repeated one to seven times, so cards differ in height: day 6 has it seven times,
 * day 7 once. Date.UTC carries days over into later months, so day 32 is 1 February and each entry
 * has its own, later day.
 */
const diary = (at: number) => ({
  date: `第${at}天`,
  content: `第${at}天。${'雾散之前，先把茶喝完。'.repeat((at % 7) + 1)}`,
  essences: [],
  conversationId: 'c',
  conversationTitle: '',
  timestamp: new Date(Date.UTC(2020, 0, at)).toISOString(),
});

/** The first card in the lower half of the screen, and where it stands. Empty while none is built there. */
const inSight = (page: Page) =>
  page.evaluate(() => {
    const place = (card: Element) => card.getBoundingClientRect();
    const card = [...document.querySelectorAll('.card')].find((each) => place(each).top > 400);
    return card ? { text: card.textContent, top: place(card).top } : { text: '', top: 0 };
  });

const count = (page: Page) => page.locator('#memoryCount').textContent();

describe.skipIf(!CHROMIUM)('a memory of years', () => {
  const shared = stage();

  /** As another page would. */
  async function remember(memories: Partial<MemoryCore>) {
    const core = { ...emptyMemoryCore(), ...memories };
    const body = JSON.stringify({ core, dropIds: [], client: 'other' } satisfies MemoryCoreWrite);
    const headers = { 'content-type': 'application/json' };
    await fetch(shared.server.url + ROUTES.memoryCore, { method: 'POST', headers, body });
  }

  test('opens at once, can be read to its end, and stays in place while she remembers more', async () => {
    await shared.server.write({
      ostrel_open_conversations: JSON.stringify([{ id: 'c', title: '长谈', messages: [] }]),
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true, autoMemory: true }),
    });
    await remember({ diary: Array.from({ length: 1000 }, (_, at) => diary(at + 1)) });
    const page = await shared.open({ viewport: { width: 1280, height: 800 } });
    await page.locator('#railMemoryBtn').click();
    await until(async () => (await count(page)) === '1000 / 1000 条记忆');
    await page.locator('#memoryPage .fold-head').focus();
    await page.keyboard.press('Space');
    // All thousand are counted above, but only a small part of them may be built as cards.
    expect(await page.locator('#memoryPage .card').count()).toBeLessThan(100);

    const first = await inSight(page);
    await page.mouse.move(400, 450);
    await page.mouse.wheel(0, 5000);
    let before = first;
    // Waits until scrolling has come to rest: a card other than the first, with the same text and
    // place in two looks running. Each look replaces `before`, which ends up as the card to
    // compare with below.
    await until(async () => {
      const { text, top } = before;
      before = await inSight(page);
      return text !== '' && text !== first.text && text === before.text && top === before.top;
    });
    await page.locator('.card', { hasText: before.text }).focus();
    // Only the new entries are sent, and the count of 1002 shows that they join the stored ones.
    // The oldest day is at the end of the page, so these two come in above the card in view and
    // would push it down if nothing made up for it.
    await remember({ diary: [diary(1001), diary(1002)] });
    await until(async () => (await count(page)) === '1002 / 1002 条记忆');
    const after = await inSight(page);
    expect(after.text).toBe(before.text);
    expect(Math.abs(after.top - before.top)).toBeLessThan(2);
    expect(await page.locator('.card:focus').textContent()).toBe(before.text);

    await page.keyboard.press('End');
    await page.getByText('第1天。').waitFor();
    // The head of the block is still there, to close it.
    await page.locator('#memoryPage .fold-head').click();
    expect(await page.locator('#memoryPage .card').count()).toBe(0);
  });
});
