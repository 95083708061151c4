/*
 * Drives the page with real key presses and checks where the focus lands, whether something covers
 * it, and what is read out. Each group takes a server from `stage()`, and tests that need stored
 * settings or conversations write them before they open the page, so that the page starts from
 * them. Keys go to whatever has the focus, so the steps of a test build on each other: one stop
 * more or less in the page sends the later keys elsewhere. Waiting for an element in its `:focus`
 * state is therefore both a check and the pause before the next keys.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { allStarted, CHROMIUM } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

const CONVERSATIONS = ['one', 'two', 'three'].map((id) => ({
  id,
  title: id,
  messages: [{ id: `${id}-1`, role: 'user', text: id }],
}));

/**
 * `keys` names no target, and waits for each key before it presses the next. `hasFocus` waits
 * until the element is visible and focused, and fails by timeout. It appends `:focus` to the end
 * of the selector, so in a list with commas only the last part would get it: pass a single
 * selector.
 */
const keyboardOf = (page: Page) => ({
  async keys(...pressed: string[]) {
    for (const key of pressed) await page.keyboard.press(key);
  },
  hasFocus: (selector: string) => page.locator(`${selector}:focus`).waitFor(),
});

/** Goes round the page with Tab, and names the stops at which something else covers what has the focus. */
async function coveredStops(page: Page): Promise<string[]> {
  // A set, because 24 presses can go round a small layer more than once, and a covered stop should
  // still be named once.
  const covered = new Set<string>();
  for (let stop = 0; stop < 24; stop++) {
    await page.keyboard.press('Tab');
    const name = await page.evaluate(() => {
      const focused = document.activeElement!;
      const { left, top } = focused.getBoundingClientRect();
      // Looks 8 pixels inside the top left corner. An icon within a button counts as the button,
      // thanks to `contains`. Outside the viewport `elementFromPoint` gives null, which nothing
      // contains, so a stop that wasn't scrolled into view is named as well.
      return focused.contains(document.elementFromPoint(left + 8, top + 8)) ? '' : focused.id || focused.outerHTML;
    });
    if (name) covered.add(name);
  }
  return [...covered];
}

/** From now on, notes all that a screen reader reads out by itself. */
const listen = (page: Page) =>
  page.evaluate(() => {
    const heard: string[] = [];
    for (const region of document.querySelectorAll('[role="status"], [role="log"], [aria-live]')) {
      // Takes the whole text of the region at each batch of changes, not only the part that
      // changed. A region that is empty or hidden at that moment adds nothing. Regions are looked
      // up once, so this has to run after the page is there and before the first key that matters.
      const hear = () => region.textContent && region.checkVisibility() && heard.push(region.textContent);
      new MutationObserver(hear).observe(region, { childList: true, characterData: true, subtree: true });
    }
    Object.assign(window, { heard });
  });

describe.skipIf(!CHROMIUM)('whoever uses the keyboard alone', () => {
  let provider: FakeProvider;
  // `void` drops the value of the assignment, because Vitest treats a function returned from this
  // hook as its teardown.
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();
  const { open } = shared;

  test.each([
    ['wide', 1280, 900],
    ['narrow', 640, 900],
    ['zoomed', 320, 256],
  ])('sees where the focus is, on a %s page and in each layer above it', async (shape, width, height) => {
    // Both 640 and 320 pixels count as narrow, and there the profile and the settings open from
    // other buttons than on the wide page.
    const isNarrow = shape !== 'wide';
    const page = await open({ viewport: { width, height }, reducedMotion: 'reduce' });
    // The same check runs again after each layer opens, with the earlier ones still beneath it. A
    // stop of the page below that Tab could still reach would show up as covered.
    expect(await coveredStops(page)).toEqual([]);

    await page.click(isNarrow ? '#mobileHomeAvatar' : '#railProfileBtn');
    expect(await coveredStops(page)).toEqual([]);
    // An empty text file is no picture, so the page refuses it and puts a dialog above the
    // profile: one more layer to go round.
    await page.setInputFiles('#profileAvatarInput', {
      name: 'note.txt',
      mimeType: 'text/plain',
      buffer: Buffer.from(''),
    });
    await page.getByRole('dialog', { name: '头像更换失败' }).waitFor();
    expect(await coveredStops(page)).toEqual([]);
    await page.getByText('确定').click();
    // The profile has to close first, since a click waits until nothing lies over its target.
    await page.keyboard.press('Escape');

    await page.click(isNarrow ? '[data-mobile-nav="mine"]' : '#headerSettingsBtn');
    expect(await coveredStops(page)).toEqual([]);
  });

  test('comes to the field by two keys, and hears the reply once and whole', async () => {
    // The reply comes in eight pieces, so its text changes on the way, and a region that spoke at
    // each change would be heard several times.
    provider.answer(speaks({ text: '先读**最薄**的那本。', chunks: 8, pauseMs: 30 }));
    const data = {
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
    };
    await shared.server.write(data);
    const page = await open();
    await listen(page);
    for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
    await page.keyboard.type('雨天读什么');
    await page.keyboard.press('Enter');
    await page.locator('.message-item-ai').waitFor();
    // The exact list proves both halves: a partial text or a repetition would add an entry, and
    // Markdown asterisks would change the last one.
    expect(await page.evaluate(() => (window as any).heard)).toEqual(['正在输入…', '先读最薄的那本。']);

    // A menu gives the focus back, whether it was used or left.
    for (const key of ['Shift+Tab', 'Enter', 'Tab', 'Escape']) await page.keyboard.press(key);
    expect(await page.evaluate(() => document.activeElement!.id)).toBe('composerMoreBtn');
  });

  test('goes on from there when what they pressed goes away', async () => {
    // Nine chunks with 300 ms between them keep the reply running for over two seconds, long
    // enough to press the stop button while it is there.
    provider.answer(speaks({ chunks: 9, pauseMs: 300 }));
    const settings = { announcementAgreed: true, chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }] };
    const data = {
      ostrel_open_settings: JSON.stringify(settings),
      ostrel_open_conversations: JSON.stringify(CONVERSATIONS),
    };
    await shared.server.write(data);
    const page = await open();
    const press = (selector: string) => page.press(selector, 'Enter');
    // The list fades in, and takes no focus before.
    await page.locator('[data-conv-id="two"]').waitFor();
    // `page.press` focuses the element before the key goes down, so the focus really is on a
    // button that is about to vanish with its row.
    await press('[data-conv-id="two"] [data-action="delete"]');
    await press('#customModalConfirmBtn');
    // With `two` gone, the focus belongs on the same button of the next row, not back at the start
    // of the page.
    await page.locator('[data-conv-id="three"] [data-action="delete"]:focus').waitFor();

    await press('[data-conv-id="three"]');
    await page.keyboard.type('慢慢说');
    await page.keyboard.press('Enter');
    // The class makes this wait until the button has turned into the stop button. Pressing it ends
    // that state, and the focus must move on to the text field.
    await press('#conversationSendBtn.is-stopping');
    await page.getByText('重新发送').waitFor();
    expect(await page.evaluate(() => document.activeElement!.id)).toBe('textInput');
  });
});

describe.skipIf(!CHROMIUM)('whoever zooms in and uses the keyboard', () => {
  // With a server of its own: the pages of other journeys still write while they close.
  const shared = stage();

  test('comes back from every layer, and through the lists by arrows', async () => {
    const data = {
      ostrel_open_settings: '{}',
      ostrel_open_conversations: JSON.stringify(CONVERSATIONS),
      ostrel_open_categories: JSON.stringify([{ id: 'trips', name: '旅途' }]),
      ostrel_open_current_conv: 'three',
    };
    await shared.server.write(data);
    // Opens the context by hand, because the settings are empty here and the announcement, not yet
    // agreed to, is the first layer to come back from.
    const page = await (
      await shared.browser.newContext({ baseURL: shared.server.url, viewport: { width: 1000, height: 400 } })
    ).newPage();
    const { keys, hasFocus } = keyboardOf(page);

    await page.goto('/');
    await allStarted(page);
    await hasFocus('#announcementOverlay:not(.is-unseen) [role="dialog"]');
    await keys('Tab', 'Enter');
    for (const [opener, wayBack] of [
      ['railSettingsBtn', 'closeSettings'],
      ['railNotesBtn', 'exitNotesBtn'],
      ['railCategoriesBtn', 'achCloseBtn'],
    ]) {
      // Each opener is focused by `press` itself, so the layer has a known place to return the
      // focus to when it closes.
      await page.press(`#${opener}`, 'Enter');
      await page.press(`#${wayBack}`, 'Enter');
      await hasFocus(`#${opener}`);
    }

    await page.press('#showSidebar', 'Enter');
    // What still fades in takes no focus.
    await page.locator('#openCategoriesBtn').waitFor();
    await page.press('#openCategoriesBtn', 'Enter');
    // The number of Tabs follows the order of the controls in the dialog. Space ticks `two`, as
    // the rows below show: it is the only conversation that ends up in 旅途.
    await keys('Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'ArrowDown', 'ArrowDown', 'Space', 'Shift+Tab', 'Shift+Tab');
    await hasFocus('#catMoveSelect');
    await page.selectOption('#catMoveSelect', 'trips');
    await hasFocus('.cat-checkbox[data-conv-id="two"]');
    // Looking through the folders files nothing.
    await keys('Space', 'Shift+Tab', 'Shift+Tab', 'ArrowDown', 'ArrowDown');
    // The Space after the move ticks `two` once more. The count is 1 and not 2, so the move had
    // cleared the earlier tick.
    expect(await page.textContent('#catSelectedCount')).toBe('已选 1 个');
    // First the open list goes, then the dialog.
    await keys('Escape', 'Escape');
    await hasFocus('#openCategoriesBtn');

    // The whole list is one stop, at the open conversation.
    const rows = page.getByRole('treegrid', { name: '对话' }).getByRole('row');
    // The headings of the groups are rows too, so the arrows stop at them, and their labels count
    // the conversations: two without a folder, one in 旅途.
    expect(await rows.evaluateAll((all) => all.map((row) => row.ariaLabel))).toEqual([
      '未分类，2 个对话',
      'one',
      'three',
      '旅途，1 个对话',
      'two',
    ]);
    await page.focus('#sidebarSearchInput');
    await keys('Tab');
    await hasFocus('[data-conv-id="three"]');
    // A row gets its buttons a moment after it has come into sight.
    await page.locator('[data-conv-id="three"] [title="置顶"]').waitFor({ state: 'attached' });
    await keys('ArrowRight', 'ArrowRight', 'Enter');
    // It has moved to the top, and the keys with it.
    await hasFocus('[data-conv-id="three"] [title="取消置顶"]');
    // Pinning has moved `three` to the top, so the last row is `two`, which Enter opens.
    await keys('End', 'Enter');
    await hasFocus('#textInput');
    expect(await page.textContent('#currentConversationTitle')).toBe('two');
    // The key has opened the conversation, and writes nothing there.
    expect(await page.inputValue('#textInput')).toBe('');
  });
});

describe.skipIf(!CHROMIUM)('whoever uses the keyboard on a narrow page', () => {
  const shared = stage();

  test('goes through the home list by arrows, and has its menus by a key', async () => {
    const data = {
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify(CONVERSATIONS),
      ostrel_open_categories: '[]',
      ostrel_open_current_conv: '',
    };
    await shared.server.write(data);
    const page = await shared.open({ viewport: { width: 640, height: 400 } });
    const { keys, hasFocus } = keyboardOf(page);

    await page.press('#mobileConvSearchBtn', 'Enter');
    await hasFocus('#mobileConvSearch');
    // The letter is in `two` and `three` but not in `one`, so the disappearance of `one` shows
    // that the search has run.
    await keys('t');
    await page.locator('[data-conv-id="one"]').waitFor({ state: 'detached' });
    // The first Escape empties the field, the next one closes it.
    await keys('Escape', 'Tab');
    await hasFocus('[data-conv-id="two"]');
    await keys('End', 'ContextMenu');
    await page.getByRole('menu', { name: 'three' }).waitFor();
    // The entries are chosen by their position in the menu, here and below. A new entry above them
    // shifts what Enter picks.
    await keys('ArrowDown', 'Enter');
    // It has moved to the top, and the focus with it.
    await hasFocus('.mm-sec:first-child [data-conv-id="three"]');

    await keys('ContextMenu', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter');
    await page.press('#mmConvSelBar [title="退出多选"]', 'Enter');
    // The button that had the focus goes away with the bar, so the focus returns to the row from
    // which the selection began.
    await hasFocus('[data-conv-id="three"]');
    await keys('Enter');
    await hasFocus('#textInput');
    await page.press('#mobileBackBtn', 'Enter');
    await hasFocus('[data-conv-id="three"]');
  });
});
