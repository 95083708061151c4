/*
 * Speaks to the app through a fake microphone in Chromium and follows the sound to the provider
 * and back. A tone of known pitch is written to a file that the browser plays as its microphone;
 * the pitch of the uploaded recording shows whether the sound arrived undistorted. One fake
 * provider serves recognition, chat and speech, told apart by path. The first test goes from the
 * microphone to a reply that is heard, the second through three failures with one and the same
 * recording.
 */
import { rmSync } from 'node:fs';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { json, startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';
import { VOICE_FILE, writeVoice } from './voice-file.ts';

/**
 * The pitch of the tone that is written and later looked for in the upload.
 */
const HERTZ = 400;
const HEADER_BYTES = 44;

/** How often the sound of a recording swings in a second. */
function pitch(file: Buffer): number {
  const { buffer, byteOffset, length } = file;
  // A Buffer can lie anywhere in a larger buffer, even at an odd offset, which Int16Array doesn't
  // accept. The slice is a copy that starts at zero.
  const samples = new Int16Array(buffer.slice(byteOffset + HEADER_BYTES, byteOffset + length));
  // A swing passes from below zero to zero or above once, so counting these steps counts the
  // swings. The first sample has none before it and is left out.
  const rises = samples.filter((level, at) => level >= 0 && at > 0 && samples[at - 1]! < 0).length;
  // At 16,000 samples a second, 32,000 samples with 800 rises last two seconds and give 400.
  return rises / (samples.length / 16_000);
}

describe.skipIf(!CHROMIUM)('the microphone', () => {
  // The browser gets this file as its microphone, so it has to be written before a test opens a
  // page.
  beforeAll(() => writeVoice(HERTZ));
  afterAll(() => rmSync(VOICE_FILE));

  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage(
    undefined,
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-audio-capture=${VOICE_FILE}`,
  );

  test('over HTTPS, what it hears is recognised, sent and answered aloud; the draft stays', async () => {
    // The text depends on the path: recognition gets what the user is meant to have said, chat
    // gets the reply.
    provider.answer(
      speaks({ text: ({ path }) => (path === '/generation' ? '今天去海边吗' : '走吧。'), key: 'sk', soundMs: 10_000 }),
    );
    const asr = { id: 'a', name: '', apiFormat: 'aliyun', baseUrl: `${provider.url}/generation`, model: '' };
    const chat = { id: 'c', name: '', apiFormat: 'openai-compatible', baseUrl: provider.url, model: 'm' };
    const settings = {
      chatProviders: [{ ...chat, models: ['m'], selectedModels: ['m'] }],
      defaultChatModelPair: { providerId: 'c', model: 'm' },
      asrProviders: [asr],
      defaultAsrProviderId: 'a',
      ttsProviders: [{ id: 't', apiFormat: 'openai-tts', baseUrl: `${provider.url}/v1` }],
      ttsLang: 'chinese',
    };
    await shared.server.write({
      ostrel_open_settings: JSON.stringify(settings),
      didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { a: 'sk', c: 'sk', t: 'sk' } }),
    });

    const baseURL = `https://127.0.0.1:${shared.server.httpsPort}`;
    const page = await shared.open({ baseURL, ignoreHTTPSErrors: true, permissions: ['microphone'] });
    // Has to run before the click on the microphone, or the start of the recording would go
    // unnoticed.
    await page.evaluate(watchSound);
    await page.locator('#initialTextInput').click();
    await page.keyboard.type('没写完');
    await page.locator('.initial-composer-shell .mic-btn').click();
    const composer = page.locator('.initial-composer-shell');
    const dock = page.locator('#floatingMic');
    await dock.waitFor();
    // The dock has to cover the composer exactly, so nothing jumps when the microphone opens.
    expect(await dock.boundingBox()).toEqual(await composer.boundingBox());
    await page.waitForFunction(() => window.isRecording);
    // Gives the recording about a second of tone to measure.
    await page.waitForTimeout(1000);
    await page.keyboard.press('Enter');
    await page.locator('.message-item-ai', { hasText: '走吧。' }).waitFor();
    expect(await page.locator('.message-item-user').textContent()).toContain('今天去海边吗');
    // The draft was typed into the first composer and must have moved to the one of the
    // conversation.
    expect(await page.locator('#textInput').inputValue()).toBe('没写完');
    await expect.poll(() => page.evaluate(() => document.activeElement!.id)).toBe('textInput');
    await page.waitForFunction(() => window.loudness() > 0.1);

    const [recognition] = provider.requests;
    const [, recording] = recognition!.json.input.messages[0].content[0].audio.split(',');
    // Up to a tenth off is fine: more than 360 and less than 440.
    expect(Math.abs(pitch(Buffer.from(recording, 'base64')) - HERTZ)).toBeLessThan(HERTZ / 10);
  });

  test('what was said outlives a microphone that is taken back, a busy service and a refused key', async () => {
    const asr = { id: 'a', name: '', apiFormat: 'aliyun', baseUrl: `${provider.url}/generation`, model: '' };
    const settings = {
      announcementAgreed: true,
      asrProviders: [asr],
      defaultAsrProviderId: 'a',
      baseUrl: provider.url,
    };
    await shared.server.write({
      ostrel_open_settings: JSON.stringify(settings),
      didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { a: 'old' } }),
    });
    // The provider is shared with the test before, whose recording would otherwise be counted
    // below.
    provider.requests.length = 0;
    const page = await shared.open({ permissions: ['microphone'] });
    await page.locator('.mic-btn:visible').click();
    await page.locator('.mic-dock.is-listening').waitFor();
    await page.waitForTimeout(1000);
    // Takes the microphone away in the middle of the recording.
    await page.context().clearPermissions();
    await page.locator('.mic-dock', { hasText: '麦克风断开了' }).waitFor();

    // The first try meets a busy service. The second is sent with the old key, which this answer
    // doesn't take, and the third with the new one.
    provider.answer(json({ message: 'busy' }, 503), speaks({ key: 'new', text: '明天还去吗' }));
    await page.click('#floatingMicBtn');
    await page.getByRole('button', { name: '再试一次' }).click();
    await page.getByRole('button', { name: '去填 Key' }).click();
    await page.locator('input:focus').fill('new');
    // Out of the key's field and of the settings, and once more out of habit.
    for (let press = 0; press < 4; press += 1) await page.keyboard.press('Escape');
    await page.click('#floatingMicBtn');
    await page.locator('.message-item-user', { hasText: '明天还去吗' }).waitFor();
    const sounds = provider.requests
      .filter(({ path }) => path === '/generation')
      .map(({ json: { input } }) => input.messages[0].content[0].audio);
    // Three tries, but one distinct sound: the recording was kept and sent again unchanged.
    expect([sounds.length, new Set(sounds).size]).toEqual([3, 1]);
  });
});

declare global {
  interface Window {
    /** The microphone is open. The first time, that takes a second. */
    isRecording: boolean;
    /** Of what leaves the page now, from 0 to 1. */
    loudness(): number;
  }
}

/** Runs in the page before there is any sound. */
function watchSound() {
  const { start } = MediaRecorder.prototype;
  MediaRecorder.prototype.start = function () {
    // The event comes when the recorder has really begun, which can be later than the call.
    this.addEventListener('start', () => (window.isRecording = true));
    start.call(this);
  };

  const { connect } = AudioNode.prototype;
  // Until something is connected to the output, there is nothing to hear.
  window.loudness = () => 0;
  // A function with its own this, which is the node that is being connected.
  const connectAndHear = function (this: AudioNode, target: AudioNode) {
    // Connections between other nodes are left as they are. One to the output also gets an
    // analyser beside it, which listens without changing the sound.
    if (target instanceof AudioDestinationNode) {
      const ear = new AnalyserNode(this.context);
      const levels = new Float32Array(ear.fftSize);
      Reflect.apply(connect, this, [ear]);
      // Each call fills the same array with the latest samples and gives the highest. If several
      // nodes reach the output, the one connected last is heard.
      window.loudness = () => (ear.getFloatTimeDomainData(levels), Math.max(...levels));
    }
    // Returns what connect returns, the target, so that chained calls go on working.
    return Reflect.apply(connect, this, [target]);
  };
  Object.assign(AudioNode.prototype, { connect: connectAndHear });
}
