import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

describe.skipIf(!CHROMIUM)('her voice', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  test('a reply is heard, and again by its player', async () => {
    provider.answer(speaks({ text: '你好呀。', key: 'sk' }));
    const settings = {
      chatProviders: [
        {
          id: 'c',
          name: '',
          apiFormat: 'openai-compatible',
          baseUrl: provider.url,
          model: 'm',
          models: ['m'],
          selectedModels: ['m'],
        },
      ],
      defaultChatModelPair: { providerId: 'c', model: 'm' },
      ttsProviders: [
        { id: 't', name: '', apiFormat: 'openai-tts', baseUrl: `${provider.url}/v1`, model: 'tts-1', voice: 'alloy' },
      ],
      defaultTtsProviderId: 't',
      ttsLang: 'chinese',
    };
    await shared.server.write({
      ostrel_open_settings: JSON.stringify(settings),
      didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { c: 'sk', t: 'sk' } }),
    });
    const page = await shared.open();
    await page.locator('#initialTextInput').click();
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    const player = page.locator('.ai-voice-player');
    await page.waitForSelector('.ai-voice-player.is-playing');
    await page.waitForSelector('.ai-voice-player:not(.is-playing)');
    await player.click();
    await page.waitForSelector('.ai-voice-player.is-playing');
    expect(provider.requests.filter(({ path }) => path.endsWith('/speech'))).toHaveLength(1);
  });
});
