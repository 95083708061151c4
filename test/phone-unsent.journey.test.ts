import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { phoneStage } from './phone-stage.ts';

const conversation = (id: string) => ({ id, title: id, messages: [{ id: `${id}-1`, role: 'user', text: id }] });

const composer = (page: Page) => page.locator('#textInput, #initialTextInput').locator('visible=true');

describe.skipIf(!CHROMIUM)('in the phone app', () => {
  const stage = phoneStage();

  test('half a sentence is still where it was written when the app has been ended', async () => {
    let app = await stage.openApp();
    const records = JSON.stringify(['sea', 'hill'].map(conversation));
    await app.evaluate((text) => window.Store.setItem('ostrel_open_conversations', text), records);
    await stage.phone.cached();
    await stage.endApp();
    app = await stage.openApp();
    await app.tap('[data-conv-id="sea"]');
    await app.tap('#textInput');
    await app.keyboard.insertText('浪有多高');
    await app.tap('#mobileBackBtn');
    await app.tap('.initial-composer-shell');
    await app.keyboard.insertText('新的话题');
    await stage.endApp();

    app = await stage.openApp();
    expect(await composer(app).inputValue()).toBe('新的话题');
    await app.tap('[data-conv-id="hill"]');
    expect(await composer(app).inputValue()).toBe('');
    await app.tap('#mobileBackBtn');
    await app.tap('[data-conv-id="sea"]');
    expect(await composer(app).inputValue()).toBe('浪有多高');
    // No keyboard covers what a finger has opened.
    expect(await app.evaluate(() => document.activeElement!.id)).not.toBe('textInput');
  });
});
