/*
 * Uses the home list by touch on a phone-sized page while its conversations change underneath.
 * Before each test the same four conversations are written and a new page opened, so a test may
 * delete or rename freely. Writing to the server again during a test plays the part of another
 * device. The checks compare the ids of the rows in the order of the document, so they cover both
 * what is listed and where.
 */
import type { Locator, Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

const IDS = ['sea', 'rain', 'hill', 'lamp'];
/**
 * `tap` works only in a context with touch, so these options belong together with the helpers
 * below.
 */
const PHONE = {
  viewport: { width: 360, height: 640 },
  isMobile: true,
  hasTouch: true,
  reducedMotion: 'reduce',
  // A phone always starts with the list, also if the test before has stored an open conversation just now.
  userAgent: 'Mozilla/5.0 (Linux; Android 15; Phone) Mobile',
} as const;

const conversation = (id: string, title = id) => ({ id, title, messages: [{ id: `${id}-1`, role: 'user', text: id }] });
const row = (page: Page, id: string) => page.locator(`#mobileConvList [data-conv-id="${id}"]`);
const left = (page: Page) => page.locator('.mm-conv-row').evaluateAll((rows) => rows.map((one) => one.dataset.convId));
/**
 * The text must match as a whole, so that a question which merely contains the word isn't tapped
 * in place of the button.
 */
const answer = (page: Page, text: string) => page.getByRole('dialog').getByText(text, { exact: true }).tap();

/** Holds a finger on a row until its menu is open. */
async function hold(page: Page, target: Locator) {
  const { x, y, width, height } = (await target.boundingBox())!;
  // `tap` lifts the finger at once, so the touch is sent through the DevTools protocol, which
  // leaves it down until `touchEnd`. The menu has to be open before that, or it would be a short
  // tap that opens the conversation. At the end no finger is left, hence the empty list.
  const session = await page.context().newCDPSession(page);
  const touchPoints = [{ x: Math.round(x + width / 2), y: Math.round(y + height / 2) }];
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
  await page.getByRole('menu').waitFor();
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await session.detach();
}

describe.skipIf(!CHROMIUM)('the list on a phone', () => {
  const shared = stage();
  let page: Page;
  const write = (conversations: object[]) =>
    shared.server.write({
      ostrel_open_conversations: JSON.stringify(conversations),
      ostrel_open_categories: JSON.stringify([{ id: 'trips', name: '旅途' }]),
      ostrel_open_current_conv: '',
    });
  beforeEach(async () => {
    await write(IDS.map((id) => conversation(id)));
    page = await shared.open(PHONE);
  });

  test('keeps an open menu and its row while another device changes conversations', async () => {
    // Keeps the very node, so that the comparison below fails if the row was replaced by one that
    // only looks the same.
    const held = await row(page, 'rain').elementHandle();
    await hold(page, row(page, 'rain'));
    await write([conversation('new'), ...IDS.map((id) => conversation(id, `${id}!`))]);
    // The changed title of another row shows that the update has been drawn, and only then is it
    // worth asking what survived.
    await page.getByText('sea!').waitFor();
    expect(await row(page, 'rain').evaluate((now, before) => now === before, held)).toBe(true);
    await page.getByRole('menu').getByText('重命名').tap();
    // The menu was opened when the title was still `rain`, yet the dialog has to offer the title
    // that came afterwards.
    expect(await page.getByRole('dialog').getByRole('textbox').inputValue()).toBe('rain!');
  });

  test('opens the conversation that was pressed, whatever arrives meanwhile', async () => {
    // Measured before the change. Once `new` stands at the top and the list is redrawn, `sea` lies
    // where `rain` was pressed, so choosing by the place of the release would open the wrong one.
    const { x, y } = (await row(page, 'rain').boundingBox())!;
    await page.mouse.move(x + 90, y + 20);
    await page.mouse.down();
    // A press that moves never becomes a long one, however late the change arrives.
    await page.mouse.move(x + 110, y + 20);
    await write([conversation('new'), ...IDS.map((id) => conversation(id))]);
    await page.getByText(`${IDS.length + 1} 段旅途`).waitFor();
    await page.mouse.up();
    await expect.poll(() => page.textContent('#currentConversationTitle')).toBe('rain');
    await page.tap('#mobileBackBtn');
    await expect.poll(() => left(page)).toEqual(['new', ...IDS]);
  });

  test('shows what a search finds above the keyboard, and still has it after a look at one', async () => {
    await page.tap('#mobileConvSearchBtn');
    // The lower viewport stands for the keyboard that covers the rest of the screen; the found row
    // must end above pixel 340.
    await page.setViewportSize({ width: 360, height: 340 });
    // Capitals, to find `lamp` regardless of case.
    await page.keyboard.type('LA');
    await expect.poll(() => left(page)).toEqual(['lamp']);
    const { y, height } = (await row(page, 'lamp').boundingBox())!;
    expect(y + height).toBeLessThan(340);
    await row(page, 'lamp').tap();
    await expect.poll(() => page.textContent('#currentConversationTitle')).toBe('lamp');
    await page.tap('#mobileBackBtn');
    // Coming back keeps both the words in the field and the shortened list. Only the next tap on
    // the search button ends the search and brings all four rows back.
    expect([await left(page), await page.inputValue('#mobileConvSearch')]).toEqual([['lamp'], 'LA']);
    await page.tap('#mobileConvSearchBtn');
    await expect.poll(() => left(page)).toEqual(IDS);
  });

  test('files and deletes several at once, and loses no selection by a stray tap', async () => {
    const bar = page.getByRole('toolbar', { name: '多选操作' });
    const selectTwo = async () => {
      // The held row is selected by entering the mode, so a single further tap makes two.
      await hold(page, row(page, 'rain'));
      await page.getByRole('menu').getByText('多选').tap();
      await row(page, 'hill').tap();
      await bar.getByText('已选 2 项').waitFor();
    };
    await selectTwo();
    // Each of these taps goes beside the rows. Declining the question must keep the selection: the
    // next round asks about 2 conversations again.
    for (const beside of ['#initialTextInput', '#mobileQuoteCard button', '.mm-sec-head']) {
      await page.locator(beside).first().tap();
      await page.getByText('已选中的 2 个对话不会被操作。').waitFor();
      await answer(page, '取消');
    }
    await page.keyboard.press('Escape');
    await answer(page, '确定');
    await bar.waitFor({ state: 'hidden' });

    await selectTwo();
    await bar.getByText('分类').tap();
    await page.getByRole('dialog').getByText('旅途').tap();
    await bar.waitFor({ state: 'hidden' });
    // The filed rows move behind those without a folder and keep their order among themselves.
    await expect.poll(() => left(page)).toEqual(['sea', 'lamp', 'rain', 'hill']);

    await selectTwo();
    await bar.getByText('删除').tap();
    await page.getByText('确认删除选中的 2 个对话？').waitFor();
    await answer(page, '确定');
    await bar.waitFor({ state: 'hidden' });
    await expect.poll(() => left(page)).toEqual(['sea', 'lamp']);
  });
});
