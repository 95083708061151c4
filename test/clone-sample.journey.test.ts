/*
 * Runs the app in Chromium against a fake provider to see which voice sample goes out with a
 * request for speech. Stored settings and one message from the AI are written first; playing that
 * message makes the page send a request, whose audio is then decoded and measured. Two pages then
 * show that a sample chosen in one is also named in the other.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { message } from './messages.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

describe.skipIf(!CHROMIUM)('a cloned voice', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  test('speaks like the built-in sample until the user chooses another', async () => {
    provider.answer(speaks());
    // The id joins three places: this provider, defaultTtsProviderId and the key in
    // chatProviderKeys.
    const voice = { id: 't', name: '', apiFormat: 'mimo', baseUrl: provider.url, model: 'mimo-v2.5-tts-voiceclone' };
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({ ttsProviders: [voice], defaultTtsProviderId: 't', ttsLang: 'chinese' }),
      didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { t: 'sk' } }),
      ostrel_open_conversations: JSON.stringify([
        { id: 'a', title: '甲', messages: [message('m', 'ai', { text: '你好' })] },
      ]),
    });
    const page = await shared.open();
    await page.locator('.conversation-item', { hasText: '甲' }).click();
    await page.locator('.ai-voice-player').click();
    await until(() => provider.requests.length > 0);
    const [, encoded] = provider.requests[0]!.json.audio.voice.split('data:audio/wav;base64,');
    const sample = Buffer.from(encoded, 'base64');
    // The samples follow a header of 44 bytes. They are copied first, because a Buffer can be a
    // view into a larger buffer, and Int16Array would read that from its start.
    const isHeard = new Int16Array(Uint8Array.from(sample.subarray(44)).buffer).some((level) => level > 10_000);
    // In a WAV header, byte 22 holds the number of channels and byte 24 the sample rate.
    expect([sample.readUInt16LE(22), sample.readUInt32LE(24)]).toEqual([1, 24_000]);
    // 24,000 samples of two bytes make 48,000 bytes a second. With 0 digits, the length may be off
    // by less than half a second.
    expect(sample.length / 48_000).toBeCloseTo(7.5, 0);
    expect(isHeard).toBe(true);

    // Opened before the choice, so that its status has to change without a reload.
    const other = await shared.open();
    const status = other.locator('#mimoTtsCloneSampleStatus');
    await expect.poll(() => status.textContent()).toBe('已选择：欧丝翠·日语参考（内置）');
    // The header and 48,000 bytes, which is one second of the sample.
    await page.locator('#settingMimoTtsCloneSample').setInputFiles({
      name: '我的声音.wav',
      mimeType: 'audio/wav',
      buffer: sample.subarray(0, 48_044),
    });
    await expect.poll(() => status.textContent()).toBe('已选择：我的声音.wav');
  });
});
