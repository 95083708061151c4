/*
 * Checks that unsent text and pictures stay with their conversation through page changes, new
 * tabs, failed requests and server restarts, and vanish once they are sent or deleted. Drafts live
 * in the browser's storage and conversations on the server, so the tests part the two by closing
 * pages, holding back saves or cutting off the store. A fake provider plays the model, and its
 * answers are set before the message that asks for them. Each test gets a new browser profile and
 * newly written data, while server and provider are shared.
 */
import type { BrowserContext, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, openPage, allStarted } from './browser.ts';
import { json, startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/**
 * The title equals the id, so a row can be recognised by either.
 */
const conversation = (id: string) => ({ id, title: id, messages: [{ id: `${id}-1`, role: 'user', text: id }] });

/**
 * Given to the file input from memory, so no file on disk is needed.
 */
const PICTURE = {
  name: 'sea.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAIAAAACUFjqAAAAEklEQVR4nGP4z8CABzGMSjNgCRYAt8pjnQuW8k0AAAAASUVORK5CYII=',
    'base64',
  ),
};

/**
 * A conversation and the home view have a field each. Filtering by visibility picks the one in
 * use, so the same locator works in both.
 */
const composer = (page: Page) => page.locator('#textInput, #initialTextInput').locator('visible=true');
const picture = (page: Page) => page.locator('#composerImagePreview img').locator('visible=true');
const button = (page: Page) => page.locator('#conversationSendBtn:not(.is-hidden)');
/**
 * The rows can't be clicked while the sidebar is collapsed, so it is opened first. Several tests
 * type right after this call and so rely on the opened conversation having the focus in its field.
 */
async function go(page: Page, id: string) {
  if (await page.locator('.rd-sidebar-collapsed').count()) await page.click('#showSidebar');
  await page.click(`#folderList [data-conv-id="${id}"]`);
}

async function askAboutPicture(page: Page, question: string) {
  await go(page, 'sea');
  await page.setInputFiles('#composerImageInput', PICTURE);
  // Enter would send the question without its picture if the preview weren't there yet.
  await picture(page).waitFor();
  await page.click('#textInput');
  await page.keyboard.type(question);
  await page.keyboard.press('Enter');
}

/** Keeps what the page saves from the server, until the returned function is called. */
async function holdSaves(page: Page) {
  const released = Promise.withResolvers<void>();
  // Must be in place before the page does what is to be held back. It concerns this one page;
  // other tabs save as usual.
  await page.route(/\/api\/store/, async (route) => {
    // Only writing waits. Reading goes through at once, so the page still gets its data.
    if (route.request().method() === 'POST') await released.promise;
    await route.continue();
  });
  return released.resolve;
}

describe.skipIf(!CHROMIUM)('what the user has written and not sent', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();
  let profile: BrowserContext;
  const open = () => openPage(profile);

  // Puts the default answer, the settings and three conversations back, so no test depends on what
  // an earlier one left there. The new context starts with empty storage, and with it without any
  // drafts.
  beforeEach(async () => {
    provider.answer(speaks({ text: '好。' }));
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
      ostrel_open_conversations: JSON.stringify(['sea', 'hill', 'town'].map(conversation)),
      ostrel_open_current_conv: 'sea',
    });
    profile = await shared.browser.newContext({ baseURL: shared.server.url, viewport: { width: 1280, height: 800 } });
  });

  test('stays with its conversation, also in a new page, until it is sent', async () => {
    let page = await open();
    await go(page, 'sea');
    await page.keyboard.type('浪有多高');
    await page.setInputFiles('#composerImageInput', PICTURE);
    // It is still being read.
    await go(page, 'hill');
    // The draft of `sea` must not show up here, though the switch came right after the picture was
    // chosen.
    expect(await composer(page).inputValue()).toBe('');
    await page.keyboard.type('山上冷吗');
    // The picture is finished while `hill` is open. It has to be stored, yet must not appear in
    // the composer of `hill`.
    await page.waitForFunction(() => localStorage.getItem('ostrel_unsent_pictures') !== null);
    expect(await picture(page).count()).toBe(0);
    await page.close();

    // The page is new but the profile is the same, so what it shows can only come from the
    // browser's storage or the server.
    page = await open();
    await go(page, 'hill');
    expect([await composer(page).inputValue(), await picture(page).count()]).toEqual(['山上冷吗', 0]);
    await go(page, 'sea');
    expect([await composer(page).inputValue(), await picture(page).count()]).toEqual(['浪有多高', 1]);
    await page.keyboard.press('Enter');
    await page.locator('.message-item-user', { hasText: '浪有多高' }).locator('img').waitFor();
    await page.locator('.message-item-ai').waitFor();
    // The model can't see pictures, says a notice.
    await page.click('#customModalCancelBtn');

    await page.hover('#folderList [data-conv-id="hill"]');
    await page.click('#folderList [data-conv-id="hill"] [data-action="delete"]');
    await page.click('#customModalConfirmBtn');
    // One draft has been sent and the other deleted with its conversation. Neither way may leave a
    // key behind.
    await page.waitForFunction(() => Object.keys(localStorage).every((key) => !/unsent|sending/.test(key)));
    await page.close();
    page = await open();
    await go(page, 'sea');
    expect([await composer(page).inputValue(), await picture(page).count()]).toEqual(['', 0]);
  });

  test('is sent again with the whole picture, also by the next page, and then leaves the browser', async () => {
    // Emptied in place, because the array belongs to the provider, which goes on filling it.
    provider.requests.length = 0;
    // The refusal makes the first attempt fail, so that the button for sending again appears.
    provider.answer(json({ error: { message: 'Out of credit' } }, 402));
    let page = await open();
    await askAboutPicture(page, '浪有多高');
    await page.getByRole('button', { name: '重新发送' }).waitFor();
    await page.close();

    provider.answer(speaks({ text: '两米。' }));
    page = await open();
    await go(page, 'sea');
    await page.getByRole('button', { name: '重新发送' }).click();
    await page.locator('.message-item-ai', { hasText: '两米。' }).waitFor();
    // Cuts the picture out of each request, up to the closing quote. A request without one makes
    // the match null and the test fail. The first comes from the failed attempt, the others from
    // sending again.
    const [first, ...others] = provider.requests.map(({ body }) => /data:image[^"]+/.exec(body)![0]);
    expect(others.length).toBeGreaterThan(0);
    // As sets, any number of later requests may come, but all must carry exactly the first
    // picture.
    expect(new Set(others)).toEqual(new Set([first]));
    // The copy kept for sending again has to go once an answer has arrived.
    await page.waitForFunction(() => localStorage.getItem('ostrel_sent_pictures') === null);
  });

  test('has its picture described again when the server has ended meanwhile', async () => {
    const vision = { visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' };
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true, baseUrl: provider.url, model: 'm', ...vision }),
    });
    const restart = async () => {
      await shared.server.kill();
      await shared.server.start();
    };
    // The answers are used in order. The first request for a description gets no reply, only a
    // server that is killed and started again; the second gets the description, the third the
    // answer in the chat.
    provider.answer(restart, speaks({ text: '一座灯塔' }), speaks({ text: '灯塔真高。' }));
    const page = await open();
    await askAboutPicture(page, '这是什么');
    await page.locator('.message-item-ai', { hasText: '灯塔真高。' }).waitFor();
  });

  test('takes a picture from the clipboard, but no text as its picture', async () => {
    await profile.grantPermissions(['clipboard-read', 'clipboard-write']);
    const page = await open();
    await go(page, 'sea');
    const paste = async (texts: Record<string, string>) => {
      // This function runs in the page and can't see `texts` from outside, so they are handed over
      // as its argument.
      await page.evaluate(async (others) => {
        const canvas = new OffscreenCanvas(10, 10);
        canvas.getContext('2d');
        const drawn = await canvas.convertToBlob();
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': drawn, ...others })]);
      }, texts);
      await page.keyboard.press('Control+v');
    };
    // The clipboard now has both a picture and a text, as after copying cells of a table. The text
    // must win, and no picture may be attached.
    await paste({ 'text/plain': '表格里的字' });
    await expect.poll(() => composer(page).inputValue()).toBe('表格里的字');
    expect(await picture(page).count()).toBe(0);
    await paste({});
    await picture(page).waitFor();
    // Who then takes the picture away writes on.
    await page.locator('[aria-label="移除图片"]').locator('visible=true').click();
    // Typed without clicking the field first, so removing the picture must have given the focus
    // back to it.
    await page.keyboard.type('。');
    expect([await composer(page).inputValue(), await picture(page).count()]).toEqual(['表格里的字。', 0]);
  });

  test('outlasts a page that the server gives no data', async () => {
    let page = await open();
    await go(page, 'hill');
    await page.keyboard.type('山上冷吗');
    await page.close();

    // Reading and writing of the store both fail from here on, for each page of this profile.
    await profile.route(/\/api\/store/, (route) => route.abort());
    page = await profile.newPage();
    // The second one has what the first has left.
    for (let time = 0; time < 2; time += 1) {
      await page.goto('/');
      await allStarted(page);
      // Clicked from within the page, which skips Playwright's checks of whether the button is
      // visible and can be reached.
      await page.evaluate(() => document.getElementById('newConversationBtn')!.click());
      await page.waitForTimeout(1500);
    }
    await page.close();
    // Lifted before the last page opens, so that this one gets its conversations again.
    await profile.unroute(/\/api\/store/);

    page = await open();
    await go(page, 'hill');
    // The pages without data didn't know the conversation `hill`. They must not have taken its
    // draft for a leftover and removed it.
    expect(await composer(page).inputValue()).toBe('山上冷吗');
  });

  test('goes from the home view into the conversation that begins there', async () => {
    // Without any conversation the page begins in the home view, which has a field of its own.
    await shared.server.write({ ostrel_open_conversations: '[]', ostrel_open_current_conv: '' });
    const page = await open();
    await page.click('#initialTextInput');
    await page.keyboard.type('先想一想');
    await page.click('#newConversationBtn');
    await page.keyboard.type(' 再说');
    // The new conversation has taken over the words, and typing goes on at their end without a
    // click.
    expect(await composer(page).inputValue()).toBe('先想一想 再说');
    await page.click('#newConversationBtn');
    expect(await composer(page).inputValue()).toBe('');
    expect(await page.locator('#folderList [data-conv-id]').count()).toBe(2);
    // The newer, empty conversation is at the top, so the one with the words is the second row.
    await page.locator('#folderList [data-conv-id]').nth(1).click();
    expect(await composer(page).inputValue()).toBe('先想一想 再说');
  });

  test('is the same in all tabs', async () => {
    const [one, other] = [await open(), await open()];
    for (const page of [one, other]) await go(page, 'sea');
    await one.keyboard.type('一半');
    await expect.poll(() => composer(other).inputValue()).toBe('一半');
    // The other tab got the first half without typing it. Its caret has to stand behind those
    // words, or the two halves would come out in the wrong order.
    await other.keyboard.type('，另一半');
    await expect.poll(() => composer(one).inputValue()).toBe('一半，另一半');
    await other.keyboard.press('Enter');
    // Sending in one tab must empty the field in the other as well, so that nobody sends the same
    // words twice.
    await expect.poll(() => composer(one).inputValue()).toBe('');
    await one.locator('.message-item-user', { hasText: '一半，另一半' }).waitFor();
  });

  test('stays when another tab opens before the server has heard of the new conversation', async () => {
    const page = await open();
    const release = await holdSaves(page);
    await go(page, 'sea');
    await page.click('#newConversationBtn');
    await page.keyboard.type('先写着');
    // The second tab finds a draft in the browser's storage for a conversation that the server
    // can't name yet, because the save is still held back.
    const other = await open();
    // Leaves the second tab time in which it could wrongly clear that draft, before the save gets
    // through.
    await other.waitForTimeout(500);
    release();
    expect(await composer(page).inputValue()).toBe('先写着');
    await go(other, 'sea');
    await other.locator('#folderList [data-conv-id]', { hasText: '新对话' }).click();
    expect(await composer(other).inputValue()).toBe('先写着');
  });

  test('is there for whoever goes on writing when the window has become narrow', async () => {
    const page = await open();
    if (await page.locator('.rd-sidebar-collapsed').count()) await page.click('#showSidebar');
    // This is the fourth conversation beside the three written at the start. If the narrow view
    // began one more for the same words, the count at the end would be five.
    await page.click('#newConversationBtn');
    await page.keyboard.type('雨天读什么');
    await page.setViewportSize({ width: 390, height: 844 });
    await page.click('.initial-composer-shell');
    expect(await page.inputValue('#textInput')).toBe('雨天读什么');
    await page.keyboard.press('Enter');
    await page.locator('.message-item-user', { hasText: '雨天读什么' }).waitFor();
    await page.click('#mobileBackBtn');
    // The conversation that was begun on the wide page has taken the words.
    expect(await page.locator('#mobileConvList [data-conv-id]').count()).toBe(4);
  });

  test('isn’t what one tab is still sending while another opens', async () => {
    const page = await open();
    // The message stays unsaved while the second tab opens, so that tab sees only the traces in
    // the browser's storage and must not offer them as a draft.
    const release = await holdSaves(page);
    await go(page, 'sea');
    await page.keyboard.type('浪有多高');
    await page.keyboard.press('Enter');
    const other = await open();
    await other.waitForTimeout(2500);
    release();
    await other.locator('.message-item-user', { hasText: '浪有多高' }).waitFor();
    // Neither tab may have put the words back into its field, or they could be sent a second time.
    for (const tab of [page, other]) expect(await composer(tab).inputValue()).toBe('');
    await page.waitForFunction(() => Object.keys(localStorage).every((key) => !/unsent|sending/.test(key)));
  });

  test('can be sent while a reply runs in another conversation', async () => {
    const page = await open();
    await go(page, 'sea');
    const thought = Promise.withResolvers<void>();
    // Holds back each reply until `thought` is resolved. Both conversations ask while it is
    // pending, so two replies are under way at once.
    provider.answer(async (request, response) => {
      await thought.promise;
      await speaks({ text: '慢慢说来。' })(request, response);
    });
    await page.keyboard.type('讲个长故事');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: '停止生成' }).waitFor();
    await go(page, 'town');
    // With an empty field the button stands for stopping, even though the running reply belongs to
    // another conversation. The first words typed turn it into the one for sending.
    expect(await button(page).getAttribute('title')).toBe('停止生成');
    await page.keyboard.type('城里呢');
    expect(await button(page).getAttribute('title')).toBe('发送');
    await button(page).click();
    await page.locator('.message-item-user', { hasText: '城里呢' }).waitFor();
    expect(await button(page).getAttribute('title')).toBe('停止生成');
    // Lets both replies go. Each has to arrive in its own conversation, which is why `town` and
    // then `sea` are looked at.
    thought.resolve();
    await page.locator('.message-item-ai', { hasText: '慢慢说来。' }).waitFor();
    await go(page, 'sea');
    await page.locator('.message-item-ai', { hasText: '慢慢说来。' }).waitFor();
  });
});
