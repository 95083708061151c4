/*
 * Holds one long conversation with a fake provider and compares all that was read out with an
 * exact list at the end. Each step waits until its reply is shown before the next begins, so the
 * order of the list is the order of the steps. In between, a message arrives from outside, and a
 * reply ends while another conversation is open; the first must be heard, the second not.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { json, startFakeProvider, type Answer, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { listen } from './screen-reader.ts';
import { stage } from './stage.ts';

/** How the page says that something is going on. */
const PROGRESS = ['正在输入…', 'AI 正在操作'];

/** A reply that also takes a step. */
const acts = (text: string) => speaks({ text, toolCalls: [{ name: 'list_files', arguments: '{}' }] });

describe.skipIf(!CHROMIUM)('who can’t see the page', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  test('hears all that is new in the open conversation, each once and in its order', async () => {
    const conversations = ['here', 'there'].map((id) => ({
      id,
      title: id,
      messages: [{ id: `${id}-1`, role: 'ai', text: '我在。', timestamp: '' }],
    }));
    await shared.server.write({
      ostrel_open_conversations: JSON.stringify(conversations),
      ostrel_open_current_conv: 'here',
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        agentAccess: 'full',
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
    });
    const page = await shared.open({ viewport: { width: 1280, height: 800 } });
    // Listening starts after the page has opened, and the greeting that was stored before isn't in
    // the expected list.
    const heard = await listen(page);
    const shows = async (text: string) => {
      await page.locator('.message-item').last().getByText(text).waitFor();
      // She is asked once more whether there is anything left to do.
      await page.locator('#agentRunBar').waitFor({ state: 'hidden' });
    };
    // The answers are set before the question is sent, one for each request that it leads to: a
    // reply with a step is followed by another request.
    const ask = async (words: string, ...answers: Answer[]) => {
      provider.answer(...answers);
      await page.click('#textInput');
      await page.keyboard.insertText(words);
      await page.keyboard.press('Enter');
    };

    await ask('你好', speaks({ text: '**好**。' }));
    await shows('好。');
    await ask('看看有什么', acts('我看看。'), speaks({ text: '看过了。' }));
    await shows('看过了。');
    // Two of these steps come without a text and must add nothing to what is heard, so only 第一步。
    // and 做完了。 are expected.
    await ask('再看两次', acts(''), acts('第一步。'), acts(''), speaks({ text: '做完了。' }));
    await shows('做完了。');
    // The step succeeds and the request after it is refused, so both the text before it and the
    // failure have to be heard.
    await ask('还有呢', acts('我再看看。'), json({ error: { message: 'no' } }, 401));
    await shows('续跑失败');

    // Another page reminds the user, whose settings cover the conversation here.
    await page.click('#headerSettingsBtn');
    // Adds to what the store holds now. Writing the array from the beginning of the test would
    // drop all the messages that have come since.
    const stored = JSON.parse((await shared.server.stored()).ostrel_open_conversations!) as typeof conversations;
    stored.find(({ id }) => id === 'here')!.messages.push({ id: 't_1', role: 'ai', text: '该喝水啦。', timestamp: '' });
    await shared.server.write({ ostrel_open_conversations: JSON.stringify(stored) });
    // Waits for the text in the document while the settings are still open, so that it surely
    // arrives when they cover it.
    await expect.poll(() => page.locator('.message-item').last().textContent()).toContain('该喝水啦。');
    await page.click('#closeSettings');

    const answered = Promise.withResolvers<void>();
    // Holds the reply back until the other conversation is open. Released sooner, it could be read
    // out here.
    await ask('在吗', async (request, response) => {
      await answered.promise;
      await speaks({ text: '这里没人听。' })(request, response);
    });
    await page.click('#showSidebar');
    await page.click('[data-conv-id="there"]');
    answered.resolve();
    // The stored text shows that the reply was finished before the user returns. Seeing it then in
    // the conversation isn't news, and it is missing from the list below.
    await expect.poll(async () => (await shared.server.stored()).ostrel_open_conversations).toContain('这里没人听。');
    await page.click('[data-conv-id="here"]');
    await shows('这里没人听。');
    await ask('晚安', speaks({ text: '晚安。' }));
    await shows('晚安。');

    // Progress is left out, as it may be said any number of times. For the rest, a repetition or a
    // wrong order fails the comparison.
    expect((await heard()).filter((words) => !PROGRESS.includes(words))).toEqual([
      '好。',
      '我看看。',
      '看过了。',
      '第一步。',
      '做完了。',
      '我再看看。',
      expect.stringContaining('续跑失败'),
      '该喝水啦。',
      '晚安。',
    ]);
  });
});
