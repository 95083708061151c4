/*
 * Drives a page in Chromium against a fake provider, and checks both what the page sees and what
 * the provider receives. The stage gets an address map that leads `deepseek` to the fake, so the
 * page can ask for the public address while the request lands here. The first test queues two
 * answers and tells the requests apart by their order; the second reads the server's log for what
 * the page reported.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { LogTailReply } from '../common/protocol/log.ts';
import { CHROMIUM, until } from './browser.ts';
import { startFakeProvider, stream, type FakeProvider } from './fake-provider.ts';
import { stage } from './stage.ts';

/**
 * The blank line at the end closes the event; without it, the reader of the stream would wait for
 * more.
 */
const piece = (text: string) => `data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`;

describe.skipIf(!CHROMIUM)('a request to a provider, from the page through the relay', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  // Passed as a function, since `provider` is only assigned in `beforeAll`, after this line has
  // run.
  const shared = stage(() => ({ OSTREL_ADDRESSES: JSON.stringify({ deepseek: provider.url }) }));

  test('streams past the time-out’s length, and a stop reaches the provider', async () => {
    const page = await shared.open();
    // Six letters with a pause of 1000 ms each take about 6 s, longer than the `timeoutMs` of 5000
    // below. So the time-out mustn't count the whole stream.
    provider.answer(
      stream([...[...'从前有座灯塔'].flatMap((letter) => [piece(letter), 1000]), 'data: [DONE]\n\n']),
      stream([piece('停')], 'silence'),
    );

    const told = await page.evaluate(async () => {
      const start = performance.now();
      const onDelta = () => {};
      const target = { apiFormat: '', baseUrl: 'https://api.deepseek.com/v1', model: 'm', apiKey: 'sk-very-secret' };
      const text = await window.ChatProviders.callOpenAICompatibleChat([], { timeoutMs: 5000, onDelta }, target);
      return { text, tookMs: performance.now() - start };
    });
    expect(told.text).toBe('从前有座灯塔');
    expect(told.tookMs).toBeGreaterThan(5000);
    expect(provider.requests[0]).toMatchObject({
      path: '/v1/chat/completions',
      headers: { authorization: 'Bearer sk-very-secret' },
    });

    const stopped = await page.evaluate(async () => {
      const stop = new AbortController();
      // Stops at the first delta, when the answer is already under way.
      const onDelta = () => stop.abort();
      const target = { apiFormat: '', baseUrl: 'https://api.deepseek.com/v1', model: 'm', apiKey: 'sk' };
      return window.ChatProviders.callOpenAICompatibleChat([], { signal: stop.signal, onDelta }, target).catch(
        (error) => error.name,
      );
    });
    expect(stopped).toBe('AbortError');
    // The provider notices the broken connection a little later than the page, hence the wait. The
    // count after it shows that a stop isn't followed by another try.
    await until(() => provider.requests[1]?.abandoned === true);
    expect(provider.requests).toHaveLength(2);
  });

  test('the page’s errors stand in the server’s log, without keys', async () => {
    const page = await shared.open();
    await page.evaluate(() => {
      console.error('[Chat] 请求失败', { apiKey: 'sk-very-secret', model: 'deepseek-chat' });
      // Thrown from a timer, the error stays uncaught in the page; thrown directly, it would
      // reject `evaluate` instead.
      setTimeout(() => {
        throw new Error('页面出错了');
      });
    });
    await page.close({ runBeforeUnload: true });
    const log = async () =>
      ((await (await fetch(`${shared.server.url}/api/logs/tail?level=ERROR`)).json()) as LogTailReply).entries;
    // Closing doesn't wait for the log, so this polls until both errors have arrived.
    await until(async () => (await log()).length >= 2);
    const lines = (await log()).map(({ tag, message }) => `${tag}: ${message}`).join('\n');
    expect(lines).toMatch(/^Page: 未捕获异常: .*页面出错了/m);
    expect(lines).toMatch(/^Chat: 请求失败 .*deepseek-chat/m);
    expect(lines).not.toContain('very-secret');
  });
});
