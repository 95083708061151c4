/*
 * Uses the conversation screen as a person would, in a real browser, with a fake provider in the
 * model's place. Before each test the same records are written to the server and a page is opened
 * on them, so every test starts from two known conversations and the start screen. Within a test
 * the steps build on each other and their order counts. An answer is handed to the provider before
 * the message that asks for it is sent, and what the screen does in its own time is polled rather
 * than read once.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { ROOT } from '../scripts/project.mjs';
import { CHROMIUM, allStarted } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/**
 * A message as it is stored. Its id returns in the page behind `msg-`, so that `a0` is found at
 * `#msg-a0`.
 */
const said = (id: string, role: string, text: string) => ({ id, role, text, timestamp: '20:15:00' });

/**
 * The records that the tests count on. `sea` has 61 messages, enough to put its first ones far off
 * the screen, and each of its replies holds one bold text and one formula. `rain` names a category
 * that doesn't exist, which puts it under 未分类. No conversation has the id `none`, so none is open
 * at first.
 */
const PERSON = {
  ostrel_open_conversations: [
    {
      id: 'sea',
      title: '雾港两日',
      categoryId: 'trips',
      messages: [
        said('u1', 'user', '去看星星'),
        ...Array.from({ length: 60 }, (_, at) => said(`a${at}`, 'ai', `**第${at}夜**\n\n亮面 $k=${at}$`)),
      ],
    },
    {
      id: 'rain',
      title: '雨天读什么',
      categoryId: 'gone',
      messages: [said('u2', 'user', '读什么'), said('r2', 'ai', '<scene>书房</scene>\n先读最薄的那本。')],
    },
  ],
  ostrel_open_categories: [
    { id: 'trips', name: '旅途', order: 0 },
    { id: 'work', name: '工作台', order: 1 },
  ],
  ostrel_open_favorites: [],
  ostrel_open_current_conv: 'none',
};

/**
 * Folders and conversations come in one list, in the order of the page, so a conversation's place
 * tells which folder it is in.
 */
const titles = (page: Page) => page.locator('#folderList :is(.folder-name, .conv-title > .truncate)').allTextContents();
const title = (page: Page) => page.locator('#currentConversationTitle').textContent();

/** Whether the right edge of a picture looks unlike the ground beside it. Runs in the page. */
async function contrastAtEdge(picture: string): Promise<boolean> {
  // The picture arrives as base64 because arguments reach the page in serialized form. The
  // function itself is sent as source text, so it can use nothing else from this module.
  const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${picture}`)).blob());
  const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
  canvas.drawImage(image, 0, 0);
  // Takes one pixel 2 from the right edge and one 20 from it, both in row 5. In a picture 400 wide
  // these are at x = 398 and x = 380.
  const [edge, ground] = [2, 20].map((inset) => canvas.getImageData(image.width - inset, 5, 1, 1).data);
  // Compares red, green, blue and alpha one by one. A difference of up to 4 counts as the same:
  // 250 beside 246 is no contrast, 250 beside 245 is.
  return edge!.some((shade, at) => Math.abs(shade - ground![at]!) > 4);
}

describe.skipIf(!CHROMIUM)('the conversation screen', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage(() => ({ OSTREL_ADDRESSES: JSON.stringify({ deepseek: provider.url }) }));

  let page: Page;
  beforeEach(async () => {
    // The settings are put together here and not in `PERSON`, since the provider's address is
    // known only after it has started.
    const records = {
      ...PERSON,
      ostrel_open_settings: {
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      },
    };
    // Each value becomes a JSON text of its own, even one that is a string already: `none` is
    // stored with quotes around it.
    const data = Object.fromEntries(Object.entries(records).map(([key, value]) => [key, JSON.stringify(value)]));
    await shared.server.write(data);
    page = await shared.open({ viewport: { width: 1280, height: 800 } });
  });

  test('conversations are found, filed, renamed and deleted', async () => {
    // The folder for stray conversations comes first, and a folder without conversations is listed
    // too.
    expect(await titles(page)).toEqual(['未分类', '雨天读什么', '旅途', '雾港两日', '工作台']);
    // The scene in front of the reply is left out of the preview.
    expect(await page.locator('[data-conv-id="rain"] .conv-preview').textContent()).toBe('先读最薄的那本。');
    await page.fill('#sidebarSearchInput', '雨');
    // A search also hides the folders in which nothing was found.
    expect(await titles(page)).toEqual(['未分类', '雨天读什么']);
    await page.press('#sidebarSearchInput', 'Escape');
    expect([await page.isVisible('#sidebarSearchClear'), (await titles(page)).length]).toEqual([false, 5]);

    await page.dragAndDrop('[data-conv-id="rain"]', '[data-folder-id="work"]');
    // With its last conversation gone, 未分类 disappears from the list.
    await expect.poll(() => titles(page)).toEqual(['旅途', '雾港两日', '工作台', '雨天读什么']);
    await page.hover('[data-conv-id="rain"]');
    await page.click('[data-conv-id="rain"] [data-action="rename"]');
    // The blanks around the name are to be dropped and the tags kept as plain characters:
    // `textContent` would give 雨 alone if they had become an element.
    await page.getByRole('dialog').getByRole('textbox').fill('  <b>雨</b>  ');
    await page.keyboard.press('Enter');
    await expect.poll(() => titles(page)).toContain('<b>雨</b>');

    // Deleting the conversation behind an open page leaves that page alone.
    await page.click('[data-conv-id="rain"]');
    await page.click('#railNotesBtn');
    await page.click('#showSidebar');
    await page.hover('[data-conv-id="rain"]');
    await page.click('[data-conv-id="rain"] [data-action="delete"]');
    await page.getByRole('dialog').getByText('确定').click();
    await expect.poll(() => titles(page)).toEqual(['旅途', '雾港两日', '工作台']);
    expect([await title(page), await page.isVisible('#notesPage'), await page.isVisible('#initialState')]).toEqual([
      '语笺',
      true,
      false,
    ]);
    // The conversation that was open before the notes is deleted by now, so leaving them leads to
    // the start screen.
    await page.click('#exitNotesBtn');
    expect([await title(page), await page.isVisible('#initialState')]).toEqual(['欧丝翠', true]);
  });

  test('a second press hits what the first one did', async () => {
    await page.click('#openCategoriesBtn');
    const box = page.locator('.cat-checkbox').first();
    // A trial click presses nothing, but waits until the box is visible and has stopped moving.
    // Without it, the position measured next could be out of date.
    await box.click({ trial: true });
    const { x, y } = (await box.boundingBox())!;
    // The mouse clicks at a fixed point, whereas a locator would look for the box anew each time.
    // If the list moved after a press, the next one would miss, and the count wouldn't go 1, 0, 1.
    for (const count of [1, 0, 1]) {
      await page.mouse.click(x + 5, y + 5);
      expect(await page.textContent('#catSelectedCount')).toBe(`已选 ${count} 个`);
      expect(await page.isEnabled('#catDeleteSelectedBtn')).toBe(count > 0);
    }
  });

  test('the quote of the day is shown whole or not at all', async () => {
    // The shortest quotes fit on both pages. This day's is among the longest.
    await page.clock.setFixedTime('2031-01-06T12:00');
    // The page has to start again to choose its quote by the new date.
    await page.reload();
    await allStarted(page);
    // By default `checkVisibility` takes an element with `visibility: hidden` for visible; the
    // option makes it count as hidden.
    const isWhole = () =>
      page.locator('#quoteText').evaluate((text) => text.checkVisibility({ visibilityProperty: true }));
    await expect.poll(isWhole).toBe(true);
    await page.setViewportSize({ width: 1000, height: 800 });
    await expect.poll(isWhole).toBe(false);
  });

  test('what is kept leads back to where it was said, however far up', async () => {
    await page.click('[data-conv-id="sea"]');
    const first = page.locator('#msg-a0');
    // Off the screen a message is there with its words, and gets its form when it comes into sight.
    expect(await first.locator('.whitespace-pre-wrap').textContent()).toContain('**第0夜**');
    await first.scrollIntoViewIfNeeded();
    // The message has one `strong` and one `math`, so waiting for the second match means waiting
    // for both.
    await first.locator('strong, math').nth(1).waitFor();
    await first.hover();
    await first.getByText('收藏').click();
    expect(await page.locator('#notesBadge').textContent()).toBe('1');

    await page.click('#railNotesBtn');
    await page.locator('.note-card').click();
    // The mark is soon gone.
    const marked = page.locator('#msg-a0.highlight-pulse').waitFor();
    await Promise.all([marked, page.getByText('跳转到对话').click()]);
    // A row that was scrolled past the top would have a negative value here; this one must begin
    // in sight.
    await expect.poll(() => first.evaluate((row) => row.getBoundingClientRect().top)).toBeGreaterThan(60);
    expect(await title(page)).toBe('雾港两日');

    await page.click('#railNotesBtn');
    await page.hover('.note-card');
    await page.click('.note-remove-btn');
    await page.getByRole('dialog').getByText('确定').click();
    await page.getByText('还没有收藏').waitFor();
    await page.click('#exitNotesBtn');
    // Removing the card among the notes has to reset the button at the message as well.
    expect(await first.getByRole('button').first().textContent()).toBe('收藏');
  });

  test('a reply comes into its own conversation, whatever the person looks at', async () => {
    // A promise runs its function at once, so `finish` is the real one before anything can call
    // it.
    let finish = () => {};
    const finished = new Promise<void>((resolve) => (finish = resolve));
    const piece = (text: string) => `data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`;
    provider.answer(async (_, response) => {
      // Sends half of the reply and then holds the response open, so that the test can move
      // between conversations while the reply is still coming.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(piece('慢慢'));
      await finished;
      response.end(`${piece('说。')}data: [DONE]\n\n`);
    });
    await page.click('[data-conv-id="rain"]');
    await page.click('#textInput');
    await page.keyboard.type('讲个故事');
    await page.keyboard.press('Enter');
    await page.locator('#streaming-reply-text').waitFor();
    await page.click('#railChatBtn');
    await page.click('[data-conv-id="sea"]');
    // The unfinished reply belongs to `rain` and must leave no trace in `sea`.
    expect(await page.locator('#streaming-reply-preview, #thinking-bubble').count()).toBe(0);
    await page.click('#railChatBtn');
    await page.click('[data-conv-id="rain"]');
    await page.locator('#streaming-reply-text').getByText('慢慢').waitFor();
    finish();
    // Two stored messages, the question and one finished reply make 4. A reply that was added
    // twice would make 5.
    await expect.poll(() => page.locator('.message-item').count()).toBe(4);
    expect(await page.locator('.message-item').last().locator('.whitespace-pre-wrap').textContent()).toBe('慢慢说。');
  });

  test('what is set for a conversation on two devices at once holds for it, all of it', async () => {
    const tablet = await shared.open({ viewport: { width: 1280, height: 800 } });
    const fill = async (on: Page, field: string, text: string) => {
      await on.click('[data-conv-id="sea"]');
      await on.click('#rdModelPill');
      await on.fill(field, text);
    };
    // Both panels are filled in before either is saved. The page therefore saves from a view that
    // is older than the tablet's change.
    await fill(page, '#conversationBotNameInput', '灯塔');
    await fill(tablet, '#conversationWorldInput', '雾港总在下雪');
    await tablet.click('#conversationPromptSaveBtn');
    const stored = async () => JSON.parse((await shared.server.stored()).ostrel_open_conversations!)[0];
    await expect.poll(stored).toMatchObject({ worldSetting: '雾港总在下雪' });
    await page.click('#conversationPromptSaveBtn');
    // The later save must add the name and still keep the world setting that the tablet stored in
    // the meantime.
    await expect.poll(stored).toMatchObject({ worldSetting: '雾港总在下雪', botName: '灯塔' });
  });

  test('a picture goes to the model in full and stays in the conversation small', async () => {
    // Only the part after the comma is base64; what stands before it names the type.
    const picture = await page.evaluate(() => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 1600, height: 800 });
      return canvas.toDataURL('image/png').split(',')[1]!;
    });
    // A file that is no picture is turned down with a dialog, which has to be closed before the
    // real picture is chosen.
    await page.setInputFiles('#composerImageInput', {
      name: 'note.txt',
      mimeType: 'text/plain',
      buffer: Buffer.from(''),
    });
    await page.getByRole('dialog', { name: '无法添加图片' }).getByText('确定').click();
    await page.setInputFiles('#composerImageInput', {
      name: '海.png',
      mimeType: 'image/png',
      buffer: Buffer.from(picture, 'base64'),
    });
    provider.answer(speaks({ text: '真黑。' }));
    await page.click('#initialSendBtn');
    await expect.poll(() => page.locator('.message-item').count()).toBe(2);

    // `naturalWidth` is the width of the image data itself, however large the page draws it.
    const widths = () => page.locator('.message-image').evaluate((image: HTMLImageElement) => image.naturalWidth);
    // Of 1600 pixels in width the conversation keeps 360. Without any words to name it by, it gets
    // a general title.
    expect([await widths(), await title(page)]).toEqual([360, '图片对话']);
    expect(JSON.stringify(provider.requests.at(-1)!.json)).toContain('data:image/jpeg;base64,');
    expect(await page.locator('#composerImagePreview img').count()).toBe(0);
    // After a reload the picture can't come from the page's memory, so the small one must have
    // been stored.
    await page.reload();
    await allStarted(page);
    await expect.poll(widths).toBe(360);
  });

  test('a picture file can be dropped on the conversation, and pasted as a Mac copies it', async () => {
    await page.click('[data-conv-id="sea"]');
    const picture = page.locator('#composerImagePreview img');
    await page.evaluate(async () => {
      const canvas = new OffscreenCanvas(8, 8);
      canvas.getContext('2d')!.fillRect(0, 0, 8, 8);
      const file = new File([await canvas.convertToBlob()], '海.png', { type: 'image/png' });
      const clipboardData = new DataTransfer();
      clipboardData.items.add(file);
      // The clipboard holds the file and also its name as text; the paste must still be taken as a
      // picture.
      clipboardData.setData('text/plain', file.name);
      document.getElementById('textInput')!.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
    });
    await picture.waitFor();
    await page.click('#composerImagePreview .composer-image-remove');

    // Files dragged in from outside the browser can't be imitated with the page's mouse, so the
    // events go through Chromium's own protocol, in the order of a real drag.
    const browser = await page.context().newCDPSession(page);
    const files = ['icon-192.png', 'icon-512.png'].map((name) => join(ROOT, 'client/public/icons', name));
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await browser.send('Input.dispatchDragEvent', { type, x: 700, y: 300, data });
    await picture.and(page.getByAltText('icon-192.png')).waitFor();
    await page.getByText('这次只添加了第一张').waitFor();
    // Chromium opens a dropped file by itself if the page doesn't take the drop, which could show
    // as a second page.
    expect(page.context().pages()).toHaveLength(1);
  });

  test('a photo that browsers can’t open comes with advice', async () => {
    // Without a MIME type, only the name and the first bytes tell what kind of file this is.
    const photo = { name: 'IMG_0001.HEIC', mimeType: '', buffer: Buffer.from('ftypheic') };
    await page.setInputFiles('#composerImageInput', photo);
    await page.getByText('请先把它另存为 JPG').waitFor();
  });

  test('a long picture goes to the model in parts, and no line of it is cut in two', async () => {
    // At 87 pixels a line, the picture is 20,010 pixels high. The stripes fill 48 of the 87, which
    // leaves 39 white rows between two lines where a cut does no harm.
    const LINES = 230;
    const drawn = await page.evaluate((lines) => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 1080, height: lines * 87 });
      const context = canvas.getContext('2d')!;
      context.fillStyle = 'white';
      context.fillRect(0, 0, canvas.width, canvas.height);
      context.fillStyle = 'black';
      // Lines of text, with stripes for letters
      for (let line = 0; line < lines; line++)
        for (let x = 40; x < 600; x += 48) context.fillRect(x, line * 87 + 20, 24, 48);
      return canvas.toDataURL('image/png').split(',')[1]!;
    }, LINES);
    const file = { name: '长图.png', mimeType: 'image/png', buffer: Buffer.from(drawn, 'base64') };
    await page.setInputFiles('#composerImageInput', file);
    provider.answer(speaks({ text: '好长。' }));
    await page.click('#initialSendBtn');
    await expect.poll(() => page.locator('.message-item').count()).toBe(2);

    const { content } = provider.requests.at(-1)!.json.messages.at(-1);
    const urls: string[] = content.flatMap(({ image_url }: any) => image_url?.url ?? []);
    // The limit is for all ten data URLs together, counted in characters as they are sent.
    expect([urls.length, urls.join('').length <= 900_000]).toEqual([10, true]);
    const parts = await page.evaluate(
      (all) =>
        Promise.all(
          all.map(async (url) => {
            const image = await createImageBitmap(await (await fetch(url)).blob());
            const context = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
            context.drawImage(image, 0, 0);
            const { data } = context.getImageData(0, 0, image.width, image.height);
            // Each pixel has four values, of which the first is red. One is enough in a picture of
            // black and white, and the limit of 99 leaves room for greys that come from scaling.
            const isDark = (row: number) => {
              for (let x = 0; x < image.width; x++) if (data[4 * (row * image.width + x)]! < 99) return true;
              return false;
            };
            const rows = Array.from({ length: image.height }, (_, row) => isDark(row));
            // A line begins at a dark row that has no dark row above it. The first row of a part
            // has none above, so the rest of a line that was cut counts as another line.
            return { width: image.width, lines: rows.filter((dark, row) => dark && !rows[row - 1]).length };
          }),
        ),
      urls,
    );
    expect(Math.min(...parts.map(({ width }) => width))).toBeGreaterThan(600);
    // A line cut in two would make the sum 231, and a lost one 229.
    expect(parts.reduce((sum, { lines }) => sum + lines, 0)).toBe(LINES);
  });

  test('questions wait for each other, and show what is asked for as it is', async () => {
    // Not awaited here: the promise settles only when all five questions have an answer, and the
    // steps below give those answers.
    const answers = page.evaluate(async () => {
      const withdrawn = new AbortController();
      const asked = [
        window.showCustomConfirm('第一个 **问题**'),
        window.showCustomModal({ message: '执行？', literal: 'rm **/*\u202e', signal: withdrawn.signal }),
        window.showCustomModal({ message: 'x', literal: 7 as unknown as string }), // can't be built
        window.showCustomModal({
          input: true,
          editor: true,
          defaultValue: '{\n}',
          presets: [{ label: '空', value: '[]' }],
        }),
        window.showCustomPrompt('名字？', '旧名'),
      ];
      // The controller can't leave the page, so a function on `window` lets the test withdraw the
      // second question.
      Object.assign(window, { withdraw: () => withdrawn.abort() });
      return Promise.all(asked);
    });
    const dialog = page.getByRole('dialog');
    expect(await dialog.locator('#customModalMessage > strong').textContent()).toBe('问题');
    // The question has only just appeared, so Escape must not answer it. Otherwise the first
    // result would be false and not true.
    await page.keyboard.press('Escape');
    await dialog.getByText('确定').click();
    // The stars stay as they are, and the invisible character that turns the direction of text is
    // spelled out.
    await dialog.getByText('rm **/*\\u{202e}').waitFor();
    // The withdrawn question gives false. So does the third, which can't be built, and the fourth
    // follows without a press.
    await page.evaluate(() => (window as unknown as { withdraw(): void }).withdraw());
    await dialog.getByText('空').click();
    await page.keyboard.type('\n1');
    // The gutter numbers the lines: 1 and 2, read as one text. The preset has replaced the default
    // value, and the typed text has added the second line.
    expect(await page.locator('#customModalGutter').textContent()).toBe('12');
    // Enter alone makes a new line in the editor, so it takes Control to confirm.
    await page.keyboard.press('Control+Enter');
    await page.locator('#customModalPlainInput:focus').waitFor();
    // Typing replaces the old name, as the expected answer holds nothing of it.
    await page.keyboard.type('新名');
    // Before the user can have seen a question that comes by itself, no key answers it.
    await page.locator('#customModal:not(.is-unseen)').waitFor();
    await page.keyboard.press('Enter');
    expect(await answers).toEqual([true, false, false, '[]\n1', '新名']);
  });

  test('a table that fits has no shadow at its edge, whatever the theme', async () => {
    await page.locator('[data-conv-id="sea"]').click();
    await page.locator('#textInput').fill('几点看什么');
    provider.answer(speaks({ text: '| 时间 | 事情 |\n|---|---|\n| 6:00 | 看日出 |' }));
    await page.keyboard.press('Enter');
    const table = page.locator('.rmd-table-wrap');
    await table.waitFor();
    for (const theme of ['majo', 'olive', 'mist', 'glass']) {
      await page.evaluate((themeTemplate) => {
        Object.assign(document.documentElement.dataset, { theme: 'dark', themeTemplate });
      }, theme);
      // Transitions are brought to their end for the picture, so no colour is caught halfway
      // between two themes.
      const picture = await table.screenshot({ animations: 'disabled' });
      // The theme stands beside the result so that a failure tells which one it was.
      expect([theme, await page.evaluate(contrastAtEdge, picture.toString('base64'))]).toEqual([theme, false]);
    }
  });

  test('a plug-in’s template is an offer, and never becomes the choice by itself', async () => {
    const shown = () =>
      page.evaluate(() => [
        window.OstrelTheme.current(),
        getComputedStyle(document.documentElement).getPropertyValue('--rd-text'),
      ]);
    // Registers the template as a plug-in would. The page forgets it on every reload, so the test
    // has to offer it again each time.
    const offer = () =>
      page.evaluate(() =>
        window.OstrelTheme.registerTemplate({ id: 'lamp', name: '晴灯', vars: { '--dived-canvas': '#123456' } }),
      );
    // The second offer has an id that is taken already, and is turned down.
    expect([await offer(), await offer()]).toEqual([true, false]);
    await page.evaluate(() => window.OstrelTheme.useTemplate('lamp'));
    // What the plug-in leaves out keeps the default colour.
    expect(await shown()).toEqual(['lamp', '#241f18']);
    await page.reload();
    await allStarted(page);
    await offer();
    // The template was put on by a call and not chosen in the settings, so after a reload the
    // default stays, even with the offer made again.
    expect((await shown())[0]).toBe('majo');

    await page.click('#railSettingsBtn');
    await page.getByText('主题、气泡与背景').click();
    // This time the choice is made in the settings, and it has to outlast the reload.
    await page.getByText('晴灯').click();
    await page.reload();
    await allStarted(page);
    // Until all plug-ins have loaded, the page keeps the colours of the last visit.
    await expect.poll(async () => (await shown())[0]).toBe('majo');
    await offer();
    // The choice was only waiting for its template, and holds again as soon as that is offered.
    expect((await shown())[0]).toBe('lamp');
    await page.evaluate(() => window.OstrelTheme.unregisterTemplate('lamp'));
    // When the chosen template is withdrawn, the stored choice goes back to the default too.
    await expect.poll(async () => (await shared.server.stored()).ostrel_theme_template).toBe('majo');
  });
});
