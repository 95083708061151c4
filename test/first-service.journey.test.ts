/*
 * Plays a user who has no working service yet, from the first notice to the first answer. The
 * tests run in a real browser against a provider that accepts the key "sk", several of them once
 * for each page shape. They type with the bare keyboard where the page should have put the focus
 * itself, so a field that isn't focused makes them fail. The end is an answer in the chat, a
 * successful connection test or the settings stored on the server.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { MODELS, newcomer, openModels, SHAPES, dialog } from './models-stage.ts';
import { speaks } from './provider-dialects.ts';
import { isNarrow } from './settings-panel.ts';

/** Leads from a provider's detail to the overview. */
async function backToOverview(page: Page) {
  // A wide page has the tab beside the detail. On a narrow one the close button leads back first,
  // and the overview is chosen from there.
  if (!isNarrow(page)) return page.click('[data-settings-tab="tab-model"]');
  await page.click('#closeSettings');
  await page.click('[data-model-view="overview"]');
}

async function leaveSettings(page: Page) {
  // On a narrow page one press may only go back a level, so it is pressed until the panel is gone.
  while (await page.isVisible('#settingsPanel')) await page.click('#closeSettings');
}

describe.skipIf(!CHROMIUM).each(SHAPES)('without an API key, on a %s page', (_, viewport) => {
  const { open, server } = newcomer();

  test('every notice of a missing or wrong key leads to its field', async () => {
    const chatProviders = [{ id: 'p', name: 'DeepSeek', baseUrl: 'https://api.deepseek.com/v1', model: MODELS[1] }];
    // Written before the page opens, which then starts with a provider that has a model but no
    // key. The settings are stored as a JSON string, not as an object.
    await server().write({ ostrel_open_settings: JSON.stringify({ announcementAgreed: true, chatProviders }) });
    const page = await open({ viewport, reducedMotion: 'reduce' });
    // True once the focused element is a key field that can be seen. It polls, as the focus may
    // come after the panel has opened.
    const isLed = () =>
      expect
        .poll(() =>
          page.evaluate(() => document.activeElement!.matches('.cpc-key') && document.activeElement!.checkVisibility()),
        )
        .toBe(true);
    const fill = page.getByRole('button', { name: '去填 Key' });
    // Gives 1 when the model pill names something and 0 while it is marked empty.
    const isReady = () => page.locator('#rdModelPill:not(.is-empty)').count();

    await page.click('#initialTextInput');
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    // Before the user can have seen the notice, it takes no key.
    await page.locator('#customModal:not(.hidden, .is-unseen)').waitFor();
    await fill.press('Enter');
    await isLed();
    // The second way to the notice: testing the model without a key. The overview and the
    // provider's row follow as the third and fourth.
    await page.click('.cpc-test-model');
    await fill.click();
    await isLed();
    await backToOverview(page);
    await fill.click();
    await isLed();
    await backToOverview(page);
    await page.click('[data-model-view="providers"]');
    await page.click('.prov-row');
    await isLed();

    expect(await isReady()).toBe(0);
    // Typed without clicking the field, which works only because the notice has put the focus
    // there.
    await page.keyboard.type('wrong');
    await page.click('.cpc-test-model');
    // A refused key leads back to the same field as a missing one.
    await dialog(page, 'Key 无效').getByText('去填 Key').click();
    await isLed();
    // What is typed takes the place of the old key.
    await page.keyboard.type('sk');
    // The message written at the very start is still waiting, and one press sends it.
    await dialog(page, '已更新「DeepSeek」').getByText('重新发送', { exact: true }).click();
    await page.locator('.bubble-ai', { hasText: '你来了。' }).waitFor();
    expect(await isReady()).toBe(1);
  });
});

/**
 * Each shape is run with the notice followed directly; the second shape is run once more with
 * `goesAlone` set, where the user closes the notice.
 */
const WAYS = [...SHAPES.map((shape) => [...shape, false] as const), [...SHAPES[1], true] as const];

describe.skipIf(!CHROMIUM).each(WAYS)('without a service, on a %s page', (_, viewport, goesAlone) => {
  const { open, server } = newcomer();

  test('whoever writes is led to the choice of a service, and sends again with one press', async () => {
    const page = await open({ viewport, reducedMotion: 'reduce' });
    await page.click('#initialTextInput');
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    const add = page.getByRole('button', { name: '去添加' });
    await add.waitFor();
    // Whoever closes the notice and finds the models without help must meet the same button there,
    // so the steps below fit both ways.
    if (goesAlone) {
      await page.getByRole('dialog').getByText('关闭', { exact: true }).click();
      await page.click('#mobileBackBtn');
      await openModels(page);
    }
    await add.click();
    await page.click('[data-ma-preset="anthropic"]');
    // A wrong key at first: the provider knows "sk", not "sk-".
    await page.fill('[data-ma-key]', 'sk-');
    await page.click('[data-ma-submit]');
    await page.getByText('服务商不认这个 Key').first().waitFor();
    // The button is disabled during the check, and a press before it is enabled again would be
    // lost.
    await page.locator('[data-ma-submit]:enabled').waitFor();
    // Typed without touching the field: it must have the focus and its old text selected.
    // Otherwise "sk-" would become "sk-sk" and be refused again.
    await page.keyboard.type('sk');
    await page.click('[data-ma-submit]');
    // The offer to send again has survived the refused key.
    await dialog(page, '已添加「Anthropic」').getByText('重新发送', { exact: true }).click();
    await page.locator('.bubble-ai', { hasText: '你来了。' }).waitFor();
    const names = async () => {
      const { chatProviders } = JSON.parse((await server().stored()).ostrel_open_settings!);
      return chatProviders.map(({ name }: { name: string }) => name);
    };
    // Exactly one provider: the refused attempt must not have left an entry. Polled, as saving may
    // lag behind the dialog.
    await expect.poll(names).toEqual(['Anthropic']);
  });
});

describe.skipIf(!CHROMIUM)('a new user', () => {
  const { open, provider } = newcomer();

  test('adds a provider by its address and key, and chats', async () => {
    const page = await open({ viewport: { width: 390, height: 844 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.getByRole('button', { name: '去添加' }).click();
    await page.click('[data-ma-custom]');
    await page.fill('[data-ma-name]', '星轨');
    // Users paste the whole endpoint.
    await page.fill('[data-ma-url]', ` ${provider.url}/v1/chat/completions `);
    await page.fill('[data-ma-key]', 'sk');
    await page.click('[data-ma-model="deepseek-reasoner"]');
    await page.click('[data-ma-submit]');
    // The spaces around the address and the ending /chat/completions are gone, so what remains
    // ends in /v1.
    await expect.poll(() => page.inputValue('.cpc-baseurl')).toBe(`${provider.url}/v1`);

    await page.click('.cpc-test-model');
    await dialog(page, '对话连接正常').getByText('确定').click();
    await leaveSettings(page);
    await page.click('[data-mobile-nav="chat"]');
    await page.click('#initialTextInput');
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    await page.locator('.bubble-ai', { hasText: '你来了。' }).waitFor();
    // The last request is the chat itself. Its path shows that /chat/completions was added to the
    // stored address just once, and its body that the chosen model is used.
    expect(provider.requests.at(-1)).toMatchObject({
      path: '/v1/chat/completions',
      json: { model: 'deepseek-reasoner' },
    });
  });
});

describe.skipIf(!CHROMIUM)('a preset whose service has other models by now', () => {
  const { open, provider } = newcomer();

  async function choosePreset(page: Page, kind: string, preset: string) {
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click(`[data-model-filter="${kind}"]`);
    await page.click(`[data-model-add="${kind}"]`);
    await page.click(`[data-ma-preset="${preset}"]`);
    await page.fill('[data-ma-key]', 'sk');
  }

  test.each(SHAPES)(
    'on a %s page, the user sees which model takes its place, and chats with it',
    async (_, viewport) => {
      const page = await open({ viewport, reducedMotion: 'reduce' });
      // The provider's answers wait for `allow`, so the form can be measured before the list of
      // models is known.
      const { promise: isAllowed, resolve: allow } = Promise.withResolvers<void>();
      const answer = speaks({ key: 'sk', models: ['claude-haiku-5', 'claude-opus-5', 'claude-sonnet-5'] });
      provider.answer(async (request, response) => {
        await isAllowed;
        return answer(request, response);
      });
      await choosePreset(page, 'chat', 'anthropic');
      const place = () => page.locator('[data-ma-submit]').boundingBox();
      const before = await place();
      allow();
      await page.getByText('已改用「claude-sonnet-5」').waitFor();
      // The user may be about to press it.
      expect(await place()).toEqual(before);
      // The lower edge of the button has to be within the window, so it can be reached without
      // scrolling.
      expect(before!.y + before!.height).toBeLessThanOrEqual(viewport.height);
      expect(await page.inputValue('[data-ma-model-input]')).toBe('claude-sonnet-5');
      await page.click('[data-ma-submit]');
      await page.click('.cpc-test-model');
      // The model named in the result is the replacement, not the preset's own.
      await dialog(page, '对话连接正常').getByText('claude-sonnet-5').waitFor();
    },
  );

  test.each([
    ['embedding', 'openai-compatible', ['BAAI/bge-m3'], '嵌入连接正常', 'BAAI/bge-m3'],
    ['rerank', 'rerank', ['jina-ai/jina-reranker-v3'], '重排序连接正常', 'jina-reranker-v3'],
  ])('%s works with the name that the service knows', async (kind, preset, models, success, name) => {
    // The service knows a single model, under a name that differs from the preset's where a
    // replacement is announced.
    provider.answer(speaks({ key: 'sk', models }));
    const page = await open({ viewport: { width: 390, height: 844 }, reducedMotion: 'reduce' });
    await choosePreset(page, kind, preset);
    // Recall works without a look at the list; the reranker is chosen from it.
    if (kind === 'rerank') await page.click('[data-ma-fetch]');
    if (kind === 'rerank') await page.getByText(`已改用「${models[0]}」`).waitFor();
    await page.click('[data-ma-submit]');
    await page.click(`.model-detail[data-kind="${kind}"] [data-model-test]`);
    // The text is matched in part, so "jina-reranker-v3" is also found within
    // "jina-ai/jina-reranker-v3".
    await dialog(page, success).getByText(name).waitFor();
  });
});
