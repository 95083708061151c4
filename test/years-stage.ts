/*
 * Sets up a page whose user has one very long conversation and a short one, which is the current
 * one at the start. A test opens the page through `yearsStage`, switches to the long conversation
 * with `openLong`, and learns how much of it was drawn and how far it is from its end.
 */
import type { Page } from 'playwright-core';
import { stage } from './stage.ts';

export const MESSAGES = 1500;

/**
 * Odd positions are replies, whose sentence repeats one to seven times so that heights differ:
 * `m3` has it four times, `m7` once.
 */
export const messages = Array.from({ length: MESSAGES }, (_, at) => ({
  id: `m${at}`,
  role: at % 2 ? 'ai' : 'user',
  text: at % 2 ? `第${at}夜的回信。**${'雾散之前，先把茶喝完。'.repeat((at % 7) + 1)}**` : `第${at}夜`,
  timestamp: '20:15:00',
}));

export const DATA = {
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

export const count = (page: Page) => page.locator('.message-item').count();

/** What stands in the page right after a click, and whether its end is in sight. */
export const openLong = (page: Page) =>
  page.evaluate(async () => {
    // Click and measurement share one synchronous run, so rows added in a later task or frame
    // aren't counted.
    document.querySelector<HTMLElement>('[data-conv-id="long"]')!.click();
    const { scrollHeight, clientHeight, scrollTop } = document.getElementById('conversationHistory')!;
    const rows = document.querySelectorAll('#conversationHistory .message-item');
    return {
      rows: rows.length,
      last: rows[rows.length - 1]!.id,
      below: Math.round(scrollHeight - clientHeight - scrollTop),
    };
  });

/** Opens the page of a user who has talked for years, with other records in place of some. */
export function yearsStage() {
  const shared = stage();
  async function open(others: Record<string, unknown> = {}, width = 1280) {
    // An entry in `others` replaces the whole record of that key, and is passed as a plain value,
    // not as JSON.
    const records = Object.entries({ ...DATA, ...others }).map(([key, value]) => [key, JSON.stringify(value)]);
    await shared.server.write(Object.fromEntries(records));
    return shared.open({ viewport: { width, height: 800 } });
  }
  return { open, shared };
}
