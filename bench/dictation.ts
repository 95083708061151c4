/*
 * Lets the page record a minute of sound and turn it into a message, and reports the longest block
 * of both halves. The settings, the keys and an empty history are posted to the server at `url`
 * before a browser is launched, so the page finds them when it starts. Both figures come from one
 * counter in the page that is cleared as it is read, so the order of the readings decides what
 * they cover.
 */
import { launchBrowser } from '../test/browser.ts';
import type { FakeProvider } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { LONG_TASK_MS, type Row, type Rows } from './measure.ts';
import { openProgram } from './rest.ts';
import { watchBlocks } from './watch-blocks.ts';

/** The longest recording. */
const MINUTE_MS = 60_000;

/** How long the page stands still while the user speaks for a minute, and while that becomes a message. */
export async function* measureDictation(url: string, provider: FakeProvider): Rows {
  provider.answer(speaks({ text: '说来话长。' }));
  const settings = {
    announcementAgreed: true,
    chatProviders: [{ id: 'c', baseUrl: provider.url, model: 'm' }],
    asrProviders: [{ id: 'a', apiFormat: 'mimo', baseUrl: provider.url }],
    defaultAsrProviderId: 'a',
  };
  const data = {
    ostrel_open_settings: JSON.stringify(settings),
    didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { c: 'sk', a: 'sk' } }),
    ostrel_open_conversations: '[]',
  };
  const headers = { 'content-type': 'application/json' };
  await fetch(`${url}/api/store`, { method: 'POST', headers, body: JSON.stringify({ data }) });

  // The measurement needs a browser of its own because these switches work at launch: Chromium
  // then plays a made-up signal as the microphone and grants access without asking.
  const browser = await launchBrowser('--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream');
  const page = await browser.newPage({ baseURL: url });
  await page.addInitScript(watchBlocks);
  const rest = await openProgram(page);
  await rest();
  const longestBlock = () =>
    page.evaluate(() => {
      const { blocked } = window.watch;
      window.watch.blocked = 0;
      return blocked;
    });

  // Drops what was counted while the page loaded, so `recorded` starts at the click on the
  // microphone.
  await longestBlock();
  await page.locator('.mic-btn:visible').click();
  await page.waitForTimeout(MINUTE_MS);
  const recorded = await longestBlock();
  await page.locator('#floatingMicBtn').click();
  await page.locator('#conversationHistory .bubble-user').waitFor();
  const sent = await longestBlock();
  await browser.close();
  const row = (what: string, ours: number): Row => ({ what, unit: 'ms', ours, yardstick: LONG_TASK_MS });
  yield* [
    row('a minute of speech: longest block while it is recorded', recorded),
    row('a minute of speech: longest block until it is a message', sent),
  ];
}
