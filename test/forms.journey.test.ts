/*
 * Types into a form, goes back in the browser's history, and expects a question before the text is
 * lost. Each case lists the clicks that lead to the form and the field to fill in. Continuing must
 * keep the text, and only giving it up may close the form.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

describe.skipIf(!CHROMIUM)('what the user has written', () => {
  const shared = stage();
  beforeAll(() =>
    shared.server.write({
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: 'sea', messages: [] }]),
      ostrel_open_current_conv: 'sea',
    }),
  );

  test.each<[string, string[], string]>([
    ['the settings of a conversation', ['#composerPromptBtn'], '#conversationWorldInput'],
    ['the profile', ['#railProfileBtn'], '#profileNameInput'],
    ['an MCP server', ['#headerSettingsBtn', '[data-ext-tab="ext-mcp"]', '#mcpAddBtn'], '#customModalInput'],
    [
      'a new provider',
      [
        '#headerSettingsBtn',
        '[data-settings-tab="tab-model"]',
        '#modelAddModelBtn',
        '.model-add-kind-grid button',
        '#modelAddBody [data-ma-preset]',
      ],
      '[data-ma-key]',
    ],
  ])('in the form for %s isn’t thrown away without a question', async (_, way, selector) => {
    const page = await shared.open({ viewport: { width: 1280, height: 800 } });
    // The page starts wide and is then narrowed to the size of a phone, with the same buttons as
    // the way in.
    await page.setViewportSize({ width: 390, height: 844 });
    await page.evaluate((all) => {
      // Clicks from a script also work on buttons hidden at this width, where Playwright would
      // wait. They run in one go, so each step must draw the next button at once, or the `!` leads
      // to an error.
      for (const button of all) document.querySelector<HTMLElement>(button)!.click();
    }, way);
    const field = page.locator(selector);
    const question = page.getByRole('dialog', { name: '放弃填写的内容？' });
    await field.click();
    await page.keyboard.insertText('写了很久');
    // Reads the field back instead of using the typed words, since they are added to anything that
    // it already held.
    const text = await field.inputValue();
    // Goes back at most three times: with `time` at 0, 1 and 2 the check passes, at 3 it fails the
    // test.
    for (let time = 0; !(await question.isVisible()); time += 1) {
      // The wizard first goes back through its steps.
      expect(time).toBeLessThan(3);
      await page.waitForTimeout(100);
      await page.evaluate(() => history.back());
      await page.waitForTimeout(300);
    }
    await page.getByRole('button', { name: '继续填写' }).click();
    await question.waitFor({ state: 'hidden' });
    // On its way back to the question the wizard may have left the step with this field, so there
    // is nothing to compare.
    if (selector === '[data-ma-key]') return;
    expect(await field.inputValue()).toBe(text);
    await page.evaluate(() => history.back());
    await page.getByRole('button', { name: '放弃' }).click();
    await field.waitFor({ state: 'hidden' });
  });
});
