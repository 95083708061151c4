/*
 * Drives the page in Chromium to check that text survives what interrupts its writing: an error
 * dialog, an undo, a change of persona, a refused save. Before each test, records with one open
 * conversation go to the server of the shared stage. A test that needs other records writes them
 * before it calls `open`. Without Chromium, the whole suite is skipped.
 */
import type { CDPSession, Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

/** Writes the sound of a word with an input method. The word is there once `commit` is called. */
async function compose(page: Page, sound: string) {
  const browser: CDPSession = await page.context().newCDPSession(page);
  // Each round replaces the unfinished word with one letter more, caret at its end: "d", "de", up
  // to "deng'ta" after seven rounds. The composition is still open when the loop ends.
  for (let end = 1; end <= sound.length; end += 1)
    await browser.send('Input.imeSetComposition', {
      text: sound.slice(0, end),
      selectionStart: end,
      selectionEnd: end,
    });
  return { commit: (text: string) => browser.send('Input.insertText', { text }) };
}

describe.skipIf(!CHROMIUM)('whoever writes', () => {
  const shared = stage();
  const { open } = shared;
  beforeEach(() =>
    shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([
        { id: 'sea', title: 'sea', messages: [{ id: 'm', role: 'ai', text: '在。' }] },
      ]),
      ostrel_open_current_conv: 'sea',
    }),
  );

  test('ends a Chinese word before an error takes the focus', async () => {
    const page = await open();
    await page.click('#textInput');
    const word = await compose(page, "deng'ta");
    // `void` drops the result, so `evaluate` can't wait on a promise that might settle only when
    // the dialog closes.
    await page.evaluate(() => void window.showCustomAlert('没有回答', '出错了'));
    // A dialog's absence can't be awaited. Checked at once, it would pass even if the dialog came
    // a moment later.
    await page.waitForTimeout(200);
    expect(await page.isVisible('#customModal')).toBe(false);
    await word.commit('灯塔');
    await page.getByRole('dialog', { name: '出错了' }).waitFor();
    expect(await page.inputValue('#textInput')).toBe('灯塔');
  });

  test('takes back more than one letter by Ctrl+Z', async () => {
    const page = await open();
    await page.click('#textInput');
    const written = 'how high are the waves';
    // Whatever is drawn meanwhile, such as news of the server, keeps Chromium from taking back all of it.
    const takenBack = async () => {
      // Each poll starts from an empty field, so a failed attempt leaves nothing behind for the
      // next.
      await page.fill('#textInput', '');
      await page.keyboard.type(written);
      await page.keyboard.press('Control+z');
      // Of 22 letters, an undo that leaves "how high are the" took back 6. One that removes a
      // single letter gives 1 and is tried again.
      return written.length - (await page.inputValue('#textInput')).length;
    };
    await expect.poll(takenBack).toBeGreaterThan(1);
  });

  test('writes for one persona alone, though another is chosen while the text has the focus', async () => {
    const empty = { title: '', worldSetting: '', characterPrompt: '', greeting: '' };
    const cards = ['甲', '乙'].map((name) => ({ id: name, name, ...empty }));
    await shared.server.write({ ostrel_open_character_cards: JSON.stringify(cards) });
    const page = await open();
    await page.click('#headerSettingsBtn');
    await page.click('[data-settings-tab="tab-character"]');
    await page.click('#ccCharacterPrompt');
    await page.keyboard.type('of the first');
    // Setting the value by script leaves the focus in the prompt and fires no events, so both are
    // dispatched by hand.
    await page.evaluate(() => {
      const select = document.querySelector<HTMLSelectElement>('#ccPresetSelect')!;
      select.value = '乙';
      for (const type of ['input', 'change']) select.dispatchEvent(new Event(type, { bubbles: true }));
    });
    expect(await page.inputValue('#ccCharacterPrompt')).toBe('');
    await page.click('#closeSettings');
    const prompts = async () =>
      JSON.parse((await shared.server.stored()).ostrel_open_character_cards!).map((card: any) => card.characterPrompt);
    await expect.poll(prompts).toEqual(['of the first', '']);
    // A late save could still put the text into the second card, so the stored prompts are read
    // once more after a pause.
    await page.waitForTimeout(500);
    expect(await prompts()).toEqual(['of the first', '']);
  });

  test('keeps the whole of a text that is too long for the settings of a conversation, and reads why it isn’t saved', async () => {
    const page = await open();
    await page.click('#rdModelPill');
    await page.click('#conversationWorldInput');
    await page.keyboard.insertText('雾'.repeat(500));
    await page.click('#conversationPromptSaveBtn');
    await page.getByText('两项内容合计不能超过 400 字。').waitFor();
    expect(await page.inputValue('#conversationWorldInput')).toHaveLength(500);
    // Exactly 400 characters must be accepted: the limit itself is allowed.
    await page.fill('#conversationWorldInput', '雾'.repeat(400));
    await page.click('#conversationPromptSaveBtn');
    await page.getByRole('dialog', { name: '保存成功' }).waitFor();
  });
});
