/*
 * Plays the persona's voice in a browser against a fake provider, from the press on a player to
 * the sound, the failure or the interruption. `open` writes settings, keys and a conversation to
 * the server's store before it loads the page, so each test starts from its own state. Tests queue
 * answers at the provider and then watch the classes of the player and the list of requests.
 * `VOICES` supplies what differs between the services, and the last test runs once for each of
 * them.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM, until } from './browser.ts';
import { json, silence, startFakeProvider, stream, type Answer, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/** The page's own limit, after that of the server. */
const LONGEST_WAIT_MS = 131_000;
/**
 * The service never answers, so the page has to give up by itself; the test gets there by moving
 * the clock on.
 */
const SILENCE: [Answer[], string] = [[silence], '请求超时，请稍后重试'];
const KEY_REFUSED = 'Key 无效或已失效，请在设置中更换。服务商返回：';

interface Voice {
  apiFormat: string;
  speaker?: string;
  /** What the service answers when it fails, and what the user then reads. */
  failures: Record<string, [answers: Answer[], read: string]>;
}

/**
 * The keys of `failures` become message ids and so parts of selectors such as
 * `#voice-player-file-gone`. They have to be valid there and differ from the test's other ids,
 * such as 'other' and 'silence'. 'file-gone' has two answers because DashScope's sound is fetched
 * by a second request.
 */
const VOICES: readonly Voice[] = [
  {
    apiFormat: 'mimo',
    failures: {
      refused: [
        [json({ error: { message: 'Invalid API Key', type: 'invalid_key' } }, 401)],
        `${KEY_REFUSED}Invalid API Key`,
      ],
    },
  },
  {
    apiFormat: 'openai-tts',
    failures: {
      refused: [
        [json({ error: { message: 'Incorrect API key provided' } }, 401)],
        '通用 OpenAI TTS 失败（HTTP 401）：Incorrect API key provided',
      ],
      'web-page': [[stream(['<!doctype html>'], 'end', 'text/html')], '通用 OpenAI TTS 失败（HTTP 200）'],
    },
  },
  {
    apiFormat: 'minimax',
    speaker: 'mine',
    failures: {
      'refused-with-200': [
        [json({ base_resp: { status_code: 1004, status_msg: 'login fail' } })],
        `${KEY_REFUSED}login fail`,
      ],
      'unpaid-with-200': [
        [json({ base_resp: { status_code: 1008, status_msg: 'insufficient balance' } })],
        '服务额度或余额不足，请检查服务商账号。服务商返回：insufficient balance',
      ],
    },
  },
  {
    apiFormat: 'dashscope',
    failures: {
      refused: [
        [json({ code: 'InvalidApiKey', message: 'Invalid API-key provided.' }, 401)],
        `${KEY_REFUSED}Invalid API-key provided.`,
      ],
      'file-gone': [[speaks(), json({}, 403)], '音频文件下载失败（HTTP 403）'],
    },
  },
];

describe.skipIf(!CHROMIUM)('her voice', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  beforeEach(() => void (provider.requests.length = 0));
  // A function, because `provider` has no value until the hook above has started it.
  const shared = stage(() => ({
    OSTREL_ADDRESSES: JSON.stringify({ mimo: provider.url, minimax: provider.url, dashscope: provider.url }),
  }));

  /** The persona speaks by this service and answers by another. */
  async function open(apiFormat: string, voice = '', messages: string[] = [], more = {}): Promise<Page> {
    // This format gets its address from the settings; the others reach the fake provider through
    // `OSTREL_ADDRESSES`.
    const baseUrl = apiFormat === 'openai-tts' ? `${provider.url}/v1` : '';
    const settings = {
      announcementAgreed: true,
      chatProviders: [{ id: 'c', baseUrl: provider.url, model: 'm' }],
      ttsProviders: [{ id: 't', apiFormat, baseUrl, voice }],
      ttsLang: 'chinese',
      ...more,
    };
    // Each string serves as the id and as the beginning of the spoken text.
    const spoken = messages.map((id) => ({ id, role: 'ai', text: `${id}，你好呀。`, timestamp: '20:15:00' }));
    await shared.server.write({
      ostrel_open_settings: JSON.stringify(settings),
      didevurude_open_api_secrets: JSON.stringify({ chatProviderKeys: { c: 'sk', t: 'sk' } }),
      ostrel_open_conversations: JSON.stringify([{ id: 'talk', title: '', messages: spoken }]),
      ostrel_open_current_conv: 'talk',
    });
    return shared.open();
  }

  test('a reply is heard, and again by its player', async () => {
    provider.answer(speaks({ text: '你好呀。', key: 'sk', soundMs: 3000 }));
    const page = await open('openai-tts');
    await page.locator('#initialTextInput').click();
    await page.keyboard.type('在吗');
    await page.keyboard.press('Enter');
    const player = page.locator('.ai-voice-player');
    await page.waitForSelector('.ai-voice-player.is-playing');
    await page.waitForSelector('.ai-voice-player:not(.is-playing)');
    // Who speaks to the computer presses a button by what they see on it.
    await page.getByRole('button', { name: /^播放欧丝翠的语音 0:\d\d$/ }).waitFor();
    await player.click();
    await page.waitForSelector('.ai-voice-player.is-playing');
    // The second hearing plays what is already there: one request for two plays.
    expect(provider.requests.filter(({ path }) => path.endsWith('/speech'))).toHaveLength(1);
  });

  test('a reply that is too long for the service is one voice, with one player', async () => {
    provider.answer(speaks({ soundMs: 700 }));
    const page = await open('dashscope', '', ['雾散之前，先把茶喝完。'.repeat(80)]);
    for (const _ of ['from the service', 'again']) {
      const playedMs = await page.locator('.ai-voice-player').evaluate((player: HTMLElement) => {
        const played = Promise.withResolvers<number>();
        let start = 0;
        new MutationObserver(() => {
          // `||=` keeps the time of the first start. The first change to a state without
          // `is-playing` ends the measurement, so a player that stopped between pieces would yield
          // about 700 ms and fail.
          if (player.matches('.is-playing')) start ||= performance.now();
          else if (start) played.resolve(performance.now() - start);
        }).observe(player, { attributeFilter: ['class'] });
        // Clicked in the same call that sets up the observer, so the start cannot slip by before
        // anyone watches.
        player.click();
        return played.promise;
      });
      // Three pieces of 700 ms each
      expect(playedMs).toBeGreaterThan(1400);
    }
    // Counts requests with a JSON body, which leaves out the downloads. Three after two rounds
    // means that the second asked for nothing new.
    expect(provider.requests.filter(({ json: body }) => body)).toHaveLength(3);
  });

  test('who hears no Japanese is led to the language of her voice', async () => {
    provider.answer(speaks({ text: '你好呀。' }));
    const page = await open('dashscope', '', ['a'], { ttsLang: 'japanese' });
    await page.locator('.ai-voice-player').click();
    await page.getByRole('button', { name: '去换朗读语言' }).click();
    await page.locator('[name="ttsLang"][value="japanese"]:focus').waitFor();
    await page.keyboard.press('ArrowUp');
    await page.getByRole('radio', { name: '中文语音', checked: true }).waitFor();
  });

  test('why a voice has failed is in sight, but takes nobody away from what they read', async () => {
    const messages = Array.from({ length: 30 }, (_, at) => `m${at}`);
    const page = await open('openai-tts', '', messages);
    const player = page.locator('#voice-player-m29');
    const reason = page.locator('#voice-player-m29 + .ai-voice-error');
    const history = page.locator('#conversationHistory');
    const scroll = (by: number) => history.evaluate((element, px) => element.scrollBy(0, px), by);
    await player.waitFor();
    await scroll(-50);
    const refusal = json({ error: { message: 'Incorrect API key provided' } }, 401);
    provider.answer(refusal);
    await player.click();
    await reason.getByText('Incorrect').waitFor();
    const edge = (await page.locator('#inputBar').boundingBox())!.y;
    // At least the top 10 pixels of the reason have to lie above the input bar. Polled, since
    // scrolling may take a moment.
    await expect.poll(async () => (await reason.boundingBox())!.y + 10).toBeLessThan(edge);

    let refuse = () => {};
    // Holds the refusal back until `refuse` is called, so that the user can scroll away while the
    // voice is still loading.
    provider.answer(async (request, response) => {
      await new Promise<void>((late) => (refuse = late));
      await refusal(request, response);
    });
    await player.click();
    await page.waitForSelector('#voice-player-m29.is-loading');
    await scroll(-1200);
    const place = page.locator('#msg-m15');
    const before = (await place.boundingBox())!.y;
    refuse();
    await page.waitForSelector('#voice-player-m29.is-error', { state: 'attached' });
    // With 0 digits, the message may move by less than half a pixel.
    expect((await place.boundingBox())!.y).toBeCloseTo(before, 0);
  });

  test.each(VOICES)(
    '$apiFormat: whatever has become of a voice, the next press speaks',
    async ({ apiFormat, speaker, failures }) => {
      // The points at which a voice can be interrupted. DashScope has one more, as its download
      // can hang after the first request was answered.
      const waits = { request: [silence], ...(apiFormat === 'dashscope' && { download: [speaks(), silence] }) };
      const stops = { ...waits, playing: [speaks({ soundMs: 5000 })] };
      const messages = ['other', 'success', ...Object.keys(failures), 'silence', ...Object.keys(stops)];
      const page = await open(apiFormat, speaker, messages);
      const is = (id: string, status: string) => page.waitForSelector(`#voice-player-${id}${status}`);
      // Sends the event straight to the element, so Playwright neither scrolls to it nor waits
      // until it can be clicked.
      const press = (id: string) => page.locator(`#voice-player-${id}`).dispatchEvent('click');
      // The wait is listed first, so it is under way when the press happens.
      const speaksAfterPress = (id: string) => Promise.all([is(id, '.is-playing:not(.is-error)'), press(id)]);
      // Long enough to be seen on a busy machine. The next press ends it.
      const voice = speaks({ soundMs: 10_000 });

      provider.answer(voice);
      for (const id of ['success', 'other', 'success']) await speaksAfterPress(id);

      await page.clock.install();
      for (const [id, [answers, read]] of Object.entries({ ...failures, silence: SILENCE })) {
        const sent = provider.requests.length;
        provider.answer(...answers, voice);
        await press(id);
        // Waits until the failing answers are used up: with 4 requests so far and two answers for
        // 'file-gone', until there are 6. In the case of silence, the clock may move on only once
        // the request is out, or its time limit would not be running yet.
        await until(() => provider.requests.length === sent + answers.length);
        if (id === 'silence') await page.clock.fastForward(LONGEST_WAIT_MS);
        await is(id, '.is-error');
        // A button may follow.
        const [reason] = (await page.locator(`#voice-player-${id} + .ai-voice-error`).innerText()).split('\n');
        expect(reason).toBe(`语音生成失败：${read}`);
        await speaksAfterPress(id);
      }

      for (const [id, answers] of Object.entries(stops)) {
        const sent = provider.requests.length;
        provider.answer(...answers, voice);
        await press(id);
        if (id === 'playing') await is(id, '.is-playing');
        else await until(() => provider.requests.length === sent + answers.length);
        // Starting another voice is what interrupts this one. It then has to look untouched, since
        // being interrupted is no error.
        await speaksAfterPress('other');
        await is(id, ':not(.is-loading, .is-playing, .is-error)');
        // The last request made for the stopped voice: with 10 before and two answers, number 11
        // counted from 0, the silent download. It has to be dropped and not left hanging. A voice
        // that was already playing is left out here.
        if (id !== 'playing') await until(() => provider.requests[sent + answers.length - 1]!.abandoned);
        await speaksAfterPress(id);
      }
    },
  );
});
