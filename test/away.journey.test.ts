/*
 * Puts a proxy that can fall silent between a narrow page and its server, with a fake AI provider
 * to answer, and checks what the page tells its user meanwhile. `openPhone` builds this chain anew
 * for each test and completes one exchange, so that the conversation is under way. The tests then
 * silence and wake the way at chosen moments. The number of requests at the provider tells whether
 * a reply was picked up again or asked for anew.
 */
import { describe, test, type TestContext } from 'vitest';
import { CHROMIUM, openPage } from './browser.ts';
import { startFakeProvider, stream } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { serverProcess } from './server-process.ts';
import { silentProxy } from './silent-proxy.ts';
import { sharedBrowser } from './stage.ts';

/** The page says so by then: a message has waited long enough. */
const SOON_MS = 14_000;
/** On a busy machine, it may be late. */
const soon = { timeout: 1.5 * SOON_MS };

/**
 * One event of a streamed chat completion. The blank line at its end is what closes an event, so
 * without it the page's words would wait for the next piece.
 */
const piece = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;

/** A phone that has talked with the persona over a way of its own. */
async function openPhone(onTestFinished: TestContext['onTestFinished']) {
  const [browser, server, provider] = await Promise.all([sharedBrowser(), serverProcess(), startFakeProvider()]);
  await server.write({
    ostrel_open_settings: JSON.stringify({
      announcementAgreed: true,
      chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
    }),
    ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: 'sea', messages: [] }]),
    ostrel_open_current_conv: '',
  });
  const way = await silentProxy(server.url);
  // This name leads to this computer, and the page takes it for another one's.
  const baseURL = way.url.replace('127.0.0.1', 'phone.localhost');
  const profile = await browser.newContext({ baseURL, viewport: { width: 390, height: 844 } });
  // Registered before the page opens, so that a failure while it loads still ends the browser
  // context, the proxy and both servers.
  onTestFinished(async () => {
    await profile.close();
    way.close();
    await Promise.all([server.end(), provider.close()]);
  });
  const page = await openPage(profile);
  const send = async (text: string) => {
    // The start screen and a conversation have different fields. Taking the visible one lets
    // `send` work in both.
    await page.locator('#initialTextInput, #textInput').locator('visible=true').click();
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };
  provider.answer(speaks({ text: '早。' }));
  await send('早');
  await page.locator('.message-item-ai').waitFor();
  // Empties the list in place, so that the counts in the tests leave out the greeting above.
  provider.requests.length = 0;
  return { server, provider, way, page, send, notice: () => page.locator('#thinking-bubble').textContent() };
}

// They mostly wait, so they do it side by side.
describe.skipIf(!CHROMIUM).concurrent('a phone whose packets vanish', () => {
  test('says soon that the computer can’t be reached, and the message goes out by itself once it can', async ({
    expect,
    onTestFinished,
  }) => {
    const { server, provider, way, page, send, notice } = await openPhone(onTestFinished);
    // The way falls silent before the message is sent, so the page has to keep the message and
    // send it later without another press.
    way.fallSilent();
    provider.answer(speaks({ text: '回来啦。' }));
    await send('到家了吗');
    await page.locator('#thinking-bubble', { hasText: '连不上电脑' }).waitFor(soon);
    expect(await notice()).toContain('自动发出去');
    expect(await page.locator('#serverGone').textContent()).toContain('连不上电脑');

    way.wakeUp('lost');
    await page.locator('.message-item-ai', { hasText: '回来啦。' }).waitFor();
    // Exactly one request: sending again after the outage must not put the same message to the
    // model twice.
    expect(provider.requests).toHaveLength(1);
    await expect.poll(async () => (await server.stored()).ostrel_open_conversations).toContain('回来啦。');
  });

  test('gives up neither a slow model nor a server that is busy for a while', async ({ expect, onTestFinished }) => {
    const { provider, way, page, send, notice } = await openPhone(onTestFinished);
    // Two gates in the stream: nothing is written until `thought` resolves, and the second half
    // waits for `written`.
    const [thought, written] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    provider.answer(stream([thought.promise, piece('潮水退了，'), written.promise, piece('灯还亮着。')]));
    await send('海边怎么样');
    // Waits as long as it takes the page to report an unreachable computer. The model has said
    // nothing by then, yet the notice must still speak of thinking or reading.
    await page.waitForTimeout(SOON_MS);
    expect(await notice()).toMatch(/正在想|模型还在读/);

    thought.resolve();
    const words = page.locator('#streaming-reply-text', { hasText: '潮水退了，' });
    await words.waitFor();
    way.fallSilent();
    await page.locator('#serverGone', { hasText: '连不上电脑' }).waitFor(soon);
    // The half that has arrived stays on the page while the outage is reported.
    expect(await words.count()).toBe(1);

    way.wakeUp();
    written.resolve();
    await page.locator('.message-item-ai', { hasText: '潮水退了，灯还亮着。' }).waitFor();
    await page.locator('#serverGone', { hasText: '连不上电脑' }).waitFor({ state: 'detached' });
    // Still one request, so the rest came from the same reply and not from a second attempt.
    expect(provider.requests).toHaveLength(1);
  });

  test('asks once more for a reply that was lost halfway, and shows nothing of the first', async ({
    expect,
    onTestFinished,
  }) => {
    const { provider, way, page, send } = await openPhone(onTestFinished);
    const written = Promise.withResolvers<void>();
    // The gate holds the second reply after its first piece, so that the page can be examined
    // before the reply is complete.
    const again = stream([piece('灯塔'), written.promise, piece('亮了。')]);
    provider.answer(stream([piece('潮水退了，')], 'silence'), again);
    await send('海边怎么样');
    const words = page.locator('#streaming-reply-text');
    await words.getByText('潮水退了，').waitFor();
    way.fallSilent();
    await page.locator('#serverGone', { hasText: '连不上电脑' }).waitFor(soon);
    way.wakeUp('broken');
    await words.getByText('灯塔').waitFor();
    // Compares the whole text, since a mere search for the new words would also pass with "潮水退了，"
    // left in front of them.
    expect(await words.textContent()).toBe('灯塔');
    written.resolve();
    await page.locator('.message-item-ai', { hasText: '灯塔亮了。' }).waitFor();
    expect(provider.requests).toHaveLength(2);
  });
});
