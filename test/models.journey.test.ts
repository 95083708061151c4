/*
 * Plays through the models page in Chromium, from adding a service to testing, switching and
 * deleting it, mostly against a fake provider whose answers a test can replace or hold back. The
 * first suite stores its own large settings instead and looks at the layout in two screen sizes.
 * The others use newcomer, which resets the provider's answer before each test; a test that needs
 * another answer sets it before the step that sends the request. Many steps wait for a text or a
 * dialog, since the page answers only after a request.
 */
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { json } from './fake-provider.ts';
import { MODELS, newcomer, openModels, SHAPES, dialog } from './models-stage.ts';
import { speaks } from './provider-dialects.ts';
import { isNarrow } from './settings-panel.ts';
import { stage } from './stage.ts';

describe.skipIf(!CHROMIUM).each(SHAPES)('with many providers and models, on a %s page', (_, viewport) => {
  const shared = stage();

  test('the form, its end and the chosen row stay in reach', async () => {
    // Enough models and providers that neither the form nor the list of rows fits on a screen if
    // it is drawn in full.
    const models = Array.from({ length: 300 }, (_, at) => `model-${at}`);
    const chatProviders = Array.from({ length: 15 }, (_, at) => {
      const baseUrl = 'http://127.0.0.1:9/v1';
      return {
        id: `p${at}`,
        name: `服务${at}`,
        apiFormat: 'openai-compatible',
        baseUrl,
        models,
        selectedModels: ['a'],
      };
    });
    // Stored before the page opens, so that it starts with these providers.
    await shared.server.write({ ostrel_open_settings: JSON.stringify({ chatProviders }) });
    const page = await shared.open({ viewport, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    const row = page.locator('#chatProviderList .prov-row').last();
    await row.scrollIntoViewIfNeeded();
    // Taken after scrolling and before the click, as the place to which the narrow page must
    // return at the end.
    const place = await row.boundingBox();
    await row.click();
    // The fifteen providers count from 0, so the last row is 服务14.
    await page.locator('#modelProviderHead', { hasText: '服务14' }).waitFor();
    // Tells whether the middle of an element can be hit: the topmost element there must be the
    // element itself or lie within it. Outside the viewport elementFromPoint gives null, and
    // contains(null) is false, so something scrolled away counts as out of sight.
    const inSight = (selector: string) =>
      page.locator(selector).evaluate((element) => {
        const { left, top, width, height } = element.getBoundingClientRect();
        return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
      });
    expect(await inSight('#modelProviderHead')).toBe(true);
    const end = (await page.locator('.cpc-delete').boundingBox())!;
    // The delete button ends the form. It must start less than two screens down, at 1600 pixels on
    // the wide page and 1688 on the narrow one, however many models there are.
    expect(end.y).toBeLessThan(2 * viewport.height);
    // The wide page shows the list beside the form, so the chosen row must be visible and the test
    // ends here. The narrow page goes on, as its list has to come back first.
    if (!isNarrow(page)) return expect(await inSight('.prov-row.is-active')).toBe(true);
    // With a provider open on a narrow page, this button leads back to the list, which must not
    // have lost its scroll position.
    await page.click('#closeSettings');
    expect(await row.boundingBox()).toEqual(place);
  });
});

describe.skipIf(!CHROMIUM)('with a wrong model name', () => {
  const { open, provider, server } = newcomer();

  test('a model takes the place of one that its service has refused, also in the conversation', async () => {
    provider.answer((request, response) => {
      // Requests without a JSON body, such as the one for the list of models, pass as known. A
      // chat request for deepsek gets the 404, one for deepseek-reasoner an answer.
      const isKnown = !request.json || MODELS.includes(request.json.model);
      const answer = isKnown ? speaks({ models: MODELS, text: '你来了。' }) : json({ error: 'model not found' }, 404);
      return answer(request, response);
    });
    const entry = { id: 'p', name: '星轨', apiFormat: 'openai-compatible', baseUrl: `${provider.url}/v1` };
    // The conversation holds its own pair of provider and model, so a change in the provider's
    // selection alone would leave it with the refused name.
    const modelPair = { providerId: 'p', model: 'deepsek' };
    await server().write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ ...entry, selectedModels: ['deepsek'] }],
      }),
      ostrel_open_conversations: JSON.stringify([{ id: 'c', title: '海边', messages: [], modelPair }]),
    });
    const page = await open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await page.locator('.conversation-item', { hasText: '海边' }).click();
    await page.click('#textInput');
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    // The refusal must have arrived before the settings are opened, as it is what makes the page
    // offer a replacement later.
    await dialog(page, '模型名不可用').getByText('关闭').click();
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click('.cpc-fetch');
    // Enabling a model after the refusal brings up a dialog that offers to send the message again.
    await page.click('.cpc-enable-model[data-cpc-model="deepseek-reasoner"]');
    // An exact match, so that a longer sentence with the same words is not clicked.
    await page.getByRole('dialog').getByText('重新发送', { exact: true }).click();
    await page.locator('.bubble-ai', { hasText: '你来了。' }).waitFor();
    // The last request is the one sent again, and it must carry the new name.
    expect(provider.requests.at(-1)!.json.model).toBe('deepseek-reasoner');
  });
});

describe.skipIf(!CHROMIUM)('the models page', () => {
  const { open, provider } = newcomer();

  test('on a phone, the button that leads back keeps the pasted key', async () => {
    const page = await open({ viewport: { width: 390, height: 844 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click('[data-model-add="chat"]');
    await page.click('[data-ma-custom]');
    await page.fill('[data-ma-key]', 'sk');
    // In the form for a new service this button leads one step back instead of closing the
    // settings; the second click on the custom entry opens the form anew.
    await page.click('#closeSettings');
    await page.click('[data-ma-custom]');
    expect(await page.inputValue('[data-ma-key]')).toBe('sk');
  });

  test('a missing version is found or named, and Enter after the key saves on a low screen, too', async () => {
    const answer = speaks({ key: 'sk', models: MODELS });
    provider.answer((request, response) => {
      // A service that knows no other format than OpenAI's goes by no other header.
      delete request.headers['x-api-key'];
      // Paths outside /v1/ get a 404, so an address without the version reaches the service but
      // finds nothing there.
      const isThere = request.path.startsWith('/v1/');
      return (isThere ? answer : json({ error: { message: 'Not Found' } }, 404))(request, response);
    });
    const page = await open({ viewport: { width: 1280, height: 560 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click('[data-model-add="chat"]');
    await page.click('[data-ma-custom]');
    // Checked before anything is filled in: the lower edge of the submit button must lie within
    // the 560 pixels of the screen.
    const { y, height } = (await page.locator('[data-ma-submit]').boundingBox())!;
    expect(y + height).toBeLessThan(560);
    await page.fill('[data-ma-name]', '星轨');
    await page.fill('[data-ma-model-input]', 'deepseek-chat');
    await page.fill('[data-ma-url]', provider.url);
    await page.fill('[data-ma-key]', 'wrong');
    // The first Enter with a refused key only brings a warning that asks for another try; the
    // second saves the service in spite of it.
    await page.press('[data-ma-key]', 'Enter');
    await page.getByText('再点一次').waitFor();
    await page.press('[data-ma-key]', 'Enter');
    await page.getByText('已添加「星轨」（地址连通但 Key 被拒').waitFor();
    // The version was found although the key is wrong: the address was entered without /v1 and is
    // saved with it.
    expect(await page.inputValue('.cpc-baseurl')).toBe(`${provider.url}/v1`);
    // Takes the version away again, now in the saved service, where the test of the connection
    // names the right address in its dialog instead.
    await page.fill('.cpc-baseurl', provider.url);
    // A key as one pastes it, with label and quotation marks. The test at the end can succeed only
    // if just sk is sent, as the provider refuses other keys.
    await page.fill('.cpc-key', 'API Key：“sk”');
    await page.click('.cpc-test-model');
    await dialog(page, '请求失败').getByText(`请改成：${provider.url}/v1`).waitFor();
    await dialog(page, '请求失败').getByText('去填接口地址').click();
    // The dialog's button puts the focus into the address field. End moves the caret behind the
    // address, so typing completes it rather than replacing it.
    await page.keyboard.press('End');
    await page.keyboard.type('/v1');
    await page.click('.cpc-test-model');
    await dialog(page, '对话连接正常').waitFor();
  });

  test('above a phone’s keyboard, the field in use stays in sight when a note moves it', async () => {
    // The provider offers this single model, and the note that the page has changed to it is what
    // moves the field.
    provider.answer(speaks({ key: 'sk', models: ['claude-sonnet-5'] }));
    const page = await open({ viewport: { width: 390, height: 430 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click('[data-model-add="chat"]');
    await page.click('[data-ma-preset="anthropic"]');
    await page.focus('[data-ma-url]');
    // Tab goes from the address to the key, so the browser scrolls as it does for a user, without
    // Playwright's own scrolling.
    await page.keyboard.press('Tab');
    await page.keyboard.type('sk');
    await page.getByText('已改用').waitFor();
    const { x, y, width, height } = (await page.locator('[data-ma-key]').boundingBox())!;
    // Probes a point two pixels above the field's lower edge, the part that something fixed at the
    // bottom would cover first. Outside the viewport the result is undefined, which fails the
    // check as well.
    const isInSight = await page.evaluate(
      ([left, bottom]) => document.elementFromPoint(left!, bottom!)?.matches('[data-ma-key]'),
      [x + width / 2, y + height - 2],
    );
    expect(isInSight).toBe(true);
  });

  /** Each kind with one of its services, and the title or text of a successful test. */
  test.each([
    ['asr', 'mimo', '✅'],
    ['tts', 'openai-tts', '语音连接正常'],
    ['embedding', 'openai-compatible', '嵌入连接正常'],
    ['rerank', 'rerank', '重排序连接正常'],
  ])('%s: added, tried, put into use and deleted', async (kind, service, success) => {
    const page = await open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await openModels(page);
    // Reads the overview's picker anew at each call, as its value changes during the test.
    const picked = () => page.locator(`[data-mo-picker="${kind}"] .mo-picker-value`).textContent();
    for (const name of ['甲', '乙']) {
      await page.click('[data-model-view="providers"]');
      await page.click(`[data-model-filter="${kind}"]`);
      await page.click(`[data-model-add="${kind}"]`);
      await page.click(`[data-ma-preset="${service}"]`);
      await page.fill('[data-ma-name]', name);
      await page.fill('[data-ma-url]', `${provider.url}/v1`);
      await page.fill('[data-ma-key]', 'sk');
      // 甲 becomes the default on being added and 乙 does not, so the overview must show 甲 until 乙
      // is picked there.
      if (name === '乙') await page.uncheck('[data-ma-default]');
      await page.click('[data-ma-submit]');
      await page.getByText(`已添加「${name}」`).waitFor();
    }
    await page.click(`.model-detail[data-kind="${kind}"] [data-model-test]`);
    await page.getByText(success).first().waitFor();
    // Speech recognition reports its success with a mark in the page; the other kinds open a
    // dialog that must be closed before going on.
    if (success !== '✅') await dialog(page, success).getByText('确定').click();

    await page.click('[data-model-view="overview"]');
    expect(await picked()).toContain('甲');
    await page.click(`[data-mo-picker="${kind}"] .mo-picker-btn`);
    await page.locator(`[data-mo-picker="${kind}"]`).getByRole('option', { name: '乙' }).click();
    expect(await picked()).toContain('乙');

    await page.click('[data-model-view="providers"]');
    // Deletes both services. With left at 2, one row remains and is clicked to open it; with left
    // at 1, the list must become empty and there is nothing more to click.
    for (let left = 2; left > 0; left -= 1) {
      await page.click('#modelDangerZone button');
      await dialog(page, '确认').getByText('确定').click();
      await expect.poll(() => page.locator(`#${kind}ProviderList .prov-row`).count()).toBe(left - 1);
      if (left > 1) await page.click(`#${kind}ProviderList .prov-row`);
    }
  });

  test('ten thousand models don’t hold up the page', async () => {
    // The names have an owner in front, which the search further down leaves out.
    const models = Array.from({ length: 10_000 }, (_, at) => `owner/model-${at}`);
    provider.answer(speaks({ models }));
    const page = await open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click('[data-model-add="chat"]');
    await page.click('[data-ma-preset="anthropic"]');
    await page.fill('[data-ma-key]', 'sk');
    await page.getByText('已改用').waitFor();
    await page.click('[data-ma-submit]');

    const add = page.locator('.cpc-available-list .cpc-enable-model');
    await add.first().waitFor();
    // Kept to find the first new button later: if 100 were drawn, they have the indexes 0 to 99,
    // and nth(100) is the first one added.
    const drawn = await add.count();
    expect(drawn).toBeLessThan(500);
    // Reaching the last drawn button by focus must draw more, as scrolling with a mouse is no help
    // to someone at the keyboard.
    await add.last().focus();
    await expect.poll(() => add.count()).toBeGreaterThan(drawn);
    // Tab leads on to a model that wasn't there before.
    await page.keyboard.press('Tab');
    expect(await page.evaluate(() => (document.activeElement as HTMLElement).dataset.cpcModel)).toBe(
      await add.nth(drawn).getAttribute('data-cpc-model'),
    );

    // This model is the last of the list and was not among those drawn, so the field must search
    // all names, and match a part of them.
    await page.fill('.cpc-manual-model', 'model-9999');
    await page.click('.cpc-available-list .cpc-enable-model');
    await page.locator('.cpc-configured-row', { hasText: 'model-9999' }).waitFor();
  });

  test.each([
    ['chat', 'anthropic', '.cpc-fetch', '.cpc-baseurl', '.cpc-configured-name'],
    [
      'embedding',
      'openai-compatible',
      '#embeddingFetchModelsBtn',
      '#settingEmbeddingBaseUrl',
      '#settingEmbeddingModel',
    ],
  ])('the list of a service that was left meanwhile changes no model: %s', async (kind, preset, fetch, url, model) => {
    // No list can be had while the service is added, so the model shown before the late answer
    // doesn't come from this provider's list.
    provider.answer(json({}, 500));
    const page = await open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    await page.click(`[data-model-filter="${kind}"]`);
    await page.click(`[data-model-add="${kind}"]`);
    await page.click(`[data-ma-preset="${preset}"]`);
    await page.fill('[data-ma-url]', `${provider.url}/v1`);
    await page.click('[data-ma-submit]');
    await page.getByText('已添加').waitFor();
    // One kind shows its model in an input, the other in plain text, which has no value and so
    // falls back to its text.
    const chosen = () =>
      page.locator(model).evaluate((shown) => (shown as HTMLInputElement).value ?? shown.textContent);
    const before = await chosen();
    // Holds the provider's answer back until allow is called, so that the address surely changes
    // while the request is under way.
    const { promise: isAllowed, resolve: allow } = Promise.withResolvers<void>();
    provider.answer(async (request, response) => {
      await isAllowed;
      return speaks({ models: ['other-embed', 'other'] })(request, response);
    });
    await page.click(fetch);
    await page.fill(url, 'https://elsewhere.test/v1');
    // Leaving the field makes the page take over the new address, which must happen before the old
    // answer arrives.
    await page.locator(url).blur();
    allow();
    // Waits until the request is over. Without this the comparison could run before the late list
    // had a chance to change anything.
    await page.locator(`${fetch}:not([data-busy])`).waitFor();
    expect(await chosen()).toBe(before);
  });

  test('edits and a late list of models are saved in the provider to which they belong', async () => {
    const page = await open({ viewport: { width: 1280, height: 800 }, reducedMotion: 'reduce' });
    await openModels(page);
    await page.click('[data-model-view="providers"]');
    for (const name of ['甲', '乙']) {
      await page.click('[data-model-filter="embedding"]');
      await page.click('[data-model-add="embedding"]');
      await page.click('[data-ma-preset]');
      await page.fill('[data-ma-name]', name);
      await page.fill('[data-ma-url]', provider.url);
      await page.click('[data-ma-submit]');
      await page.getByText(`已添加「${name}」`).waitFor();
    }
    // Finds a row by the name it shows now, so the first provider is 甲 at first and 丙 after its
    // change of name.
    const row = (name: string) => page.locator('#embeddingProviderList .prov-row', { hasText: name });
    // 乙, added last, is open here. Its model is emptied so that the late list has a gap to fill.
    await page.fill('#settingEmbeddingModel', '');
    const { promise: isAllowed, resolve: allow } = Promise.withResolvers<void>();
    provider.answer(async (request, response) => {
      await isAllowed;
      return speaks({ models: ['late-embed'] })(request, response);
    });
    await page.click('#embeddingFetchModelsBtn');
    await row('甲').click();
    // The name is changed and the provider left at once, so the edit must be saved in 甲 and not in
    // 乙, which is opened next.
    await page.fill('#settingEmbeddingProviderName', '丙');
    await row('乙').click();
    expect(await page.inputValue('#settingEmbeddingProviderName')).toBe('乙');
    allow();
    await dialog(page, '获取模型').getByText('确定').click();
    // The list was asked for by 乙, which is open again, so its empty model is filled.
    expect(await page.inputValue('#settingEmbeddingModel')).toBe('late-embed');
    await row('丙').click();
    // The renamed provider was open while the request was under way, and must keep its own model.
    expect(await page.inputValue('#settingEmbeddingModel')).toBe('bge-m3');
  });
});
