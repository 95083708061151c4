/*
 * Measures how long a click on the app's voice player takes until sound comes out, next to the
 * same click on a bare player in an otherwise empty page. The store is filled over HTTP first, so
 * the app opens on a conversation with a single message. Both pages carry the patched `start` of
 * `watchSounds`, and `press` times a click until that patch resolves `nextSound`. One press on
 * each page goes uncounted, then the timed presses alternate, and `middle` of each series ends up
 * in the one row.
 */
import type { Browser, Page } from 'playwright-core';
import { allStarted } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { middle, type Rows } from './measure.ts';

const RUNS = 7;
const SOUND_MS = 2000;
/** Longer than the second without a voice after which the audio hardware rests. */
const REST_MS = 1500;

declare global {
  interface Window {
    /** Resolves when the first samples of the next sound have been played. */
    nextSound(): Promise<void>;
  }
}

/**
 * The time from the press on a player until its voice sounds, against the same file on an empty page. The voice is kept
 * from the time before.
 */
export async function* measureVoice(browser: Browser, url: string, provider: FakeProvider): Rows {
  provider.answer(speaks({ soundMs: SOUND_MS }));
  const tts = { id: 't', apiFormat: 'openai-tts', baseUrl: `${provider.url}/v1` };
  const messages = [{ id: 'a', role: 'ai', text: '欢迎回来。', timestamp: '20:15:00' }];
  const data = {
    ostrel_open_settings: JSON.stringify({ announcementAgreed: true, ttsProviders: [tts], ttsLang: 'chinese' }),
    didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { t: 'sk' } }),
    ostrel_open_conversations: JSON.stringify([{ id: 'c', title: '', messages }]),
    ostrel_open_current_conv: 'c',
  };
  const headers = { 'content-type': 'application/json' };
  await fetch(`${url}/api/store`, { method: 'POST', headers, body: JSON.stringify({ data }) });

  const context = await browser.newContext({ baseURL: url });
  // Set on the context before a page exists, so both pages get the patch and both times end by the
  // same rule.
  await context.addInitScript(watchSounds);
  const [page, empty] = [await context.newPage(), await context.newPage()];
  await page.goto('/');
  await allStarted(page);
  await empty.goto('/empty.html');
  // Waits until the file is loaded, so the plain times hold the decoding but no download.
  await empty.evaluate(preparePlainPlayer, `${provider.url}/v1/audio/speech`);

  const times: Record<'ours' | 'plain', number[]> = { ours: [], plain: [] };
  await press(page);
  await press(empty);
  for (let run = 0; run < RUNS; run++) {
    // A press resolves when its sound begins, not when it ends. The 2000 ms of sound and 1500 ms
    // of rest, 3500 ms in all, let both players fall silent before the next round.
    await page.waitForTimeout(SOUND_MS + REST_MS);
    times.ours.push(await press(page));
    times.plain.push(await press(empty));
  }
  await context.close();
  yield {
    what: 'press to sound, of a voice that is kept',
    unit: 'ms',
    ours: middle(times.ours),
    yardstick: middle(times.plain),
  };
}

/** Notes when sounds are played. Runs in the page before anything else. */
function watchSounds() {
  const { start } = AudioBufferSourceNode.prototype;
  // Holds the resolver of the latest `nextSound` call only. Sounds that nobody waits for call a
  // resolver that has no more effect.
  let heard = () => {};
  window.nextSound = () => new Promise((resolve) => (heard = resolve));
  AudioBufferSourceNode.prototype.start = function () {
    start.call(this);
    const { context } = this;
    const begun = context.currentTime;
    // The channel posts to itself to look at the clock again in a new task, without the minimum
    // delay of nested timers. `currentTime` stands still while the context is suspended, so waking
    // the hardware is part of the measured time.
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => (context.currentTime > begun ? heard() : port2.postMessage(null));
    port2.postMessage(null);
  };
}

async function preparePlainPlayer(file: string) {
  const sound = await (await fetch(file, { method: 'POST', body: '{}' })).arrayBuffer();
  const context = new AudioContext();
  const button = document.body.appendChild(document.createElement('button'));
  button.className = 'ai-voice-player';
  button.addEventListener('click', async () => {
    void context.resume();
    // `decodeAudioData` detaches the buffer it is given, so each click decodes a copy. Without
    // `slice` the second click would have nothing to decode.
    const source = new AudioBufferSourceNode(context, { buffer: await context.decodeAudioData(sound.slice(0)) });
    source.connect(context.destination);
    source.addEventListener('ended', () => void context.suspend());
    source.start();
  });
}

const press = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const start = performance.now();
    // Asked for before the click, or a sound that starts at once could be missed.
    const sound = window.nextSound();
    document.querySelector<HTMLElement>('.ai-voice-player')!.click();
    await sound;
    return performance.now() - start;
  });
