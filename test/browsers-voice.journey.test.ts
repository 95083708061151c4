/*
 * Lets the page record speech and play replies aloud, with the fake provider giving both the
 * recognised words and the sound. Playing is judged by the player's `is-playing` class, and the
 * tests wait for it to appear before they wait for it to go, since a player that has not begun
 * lacks it too.
 */
import { expect, test } from 'vitest';
import { inEachBrowser, shows } from './browsers-stage.ts';
import { stream } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { voice } from './voice-file.ts';

/** Empty frames of 24 ms, as an MP3 file with 24 kHz and 32 kbit/s has them. */
const SILENT_FRAME = Buffer.alloc(96);
SILENT_FRAME.set([0xff, 0xf3, 0x44, 0xc4]);
const SILENCE_MS = 2400;
/**
 * 2400 / 24 gives 100 frames of 96 bytes, so one file has 9600 bytes.
 */
const SILENT_MP3 = Buffer.concat(Array(SILENCE_MS / 24).fill(SILENT_FRAME));

inEachBrowser((stage) => {
  const { open } = stage;

  test('hears the user, and is heard', async () => {
    const page = await open();
    // The recorder has to be replaced before the microphone button is pressed.
    if (stage.name === 'WebKit') await page.evaluate(replaceRecorder, voice(400));
    const text = ({ path }: { path: string }) => (path === '/generation' ? '今天去海边吗' : '走吧。');
    stage.provider.answer(speaks({ text, soundMs: 5000 }));
    await page.click('.initial-composer-shell .mic-btn');
    await page.until(() => document.querySelector('.mic-dock.is-listening') !== null);
    await page.evaluate(() => new Promise((heard) => setTimeout(heard, 1000)));
    await page.key('Enter');
    await shows(page, '.message-item-user', '今天去海边吗');
    await page.until(() => document.querySelector('.ai-voice-player.is-playing') !== null);
    await page.until(() => document.querySelector('.ai-voice-player:not(.is-playing)') !== null);
  });

  test('plays a long reply, which has come in two MP3 files, to its end', async () => {
    const reply = { id: 'r', role: 'ai', text: '雾散之前，先把茶喝完。'.repeat(250), timestamp: '' };
    await stage.server.write({
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '', messages: [reply] }]),
    });
    const page = await open();
    // Emptied in place, so that only the requests for this reply are counted below.
    stage.provider.requests.length = 0;
    stage.provider.answer(stream([SILENT_MP3], 'end', 'audio/mpeg'));
    await page.click('[data-conv-id="sea"]');
    await page.click('.ai-voice-player');
    await page.until(() => document.querySelector('.ai-voice-player.is-playing') !== null);
    // One file lasts 2400 ms and both last 4800; the bound of 1.2 × 2400 = 2880 ms lies between,
    // so a player that stops after the first file fails.
    const start = Date.now();
    await page.until(() => document.querySelector('.ai-voice-player:not(.is-playing)') !== null);
    // A busy machine may notice the beginning late.
    expect(Date.now() - start).toBeGreaterThan(1.2 * SILENCE_MS);
    expect(stage.provider.requests.filter(({ path }) => path === '/v1/audio/speech')).toHaveLength(2);
  });
});

/** WebKit's port to Linux records nothing without further packages, and with them not always. Its microphone is its own. */
function replaceRecorder(sound: string) {
  const recording = Uint8Array.from(atob(sound), (byte) => byte.charCodeAt(0));
  const recorder = class extends EventTarget {
    state = 'inactive';
    start() {
      this.state = 'recording';
      this.dispatchEvent(new Event('start'));
    }
    stop() {
      this.state = 'inactive';
      // The data goes out before `stop`, as with a real `MediaRecorder`, so a listener for `stop`
      // already has the recording.
      this.dispatchEvent(new BlobEvent('dataavailable', { data: new Blob([recording]) }));
      this.dispatchEvent(new Event('stop'));
    }
  };
  Object.assign(window, { MediaRecorder: recorder });
}
