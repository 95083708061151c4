/*
 * Leads whole conversations through the app in Chromium, with a fake provider that streams the
 * replies. The tests share one provider and one stage, and some build on what earlier ones left:
 * the first enters the key and starts the conversation that the second goes on with. Each queues
 * its answers before it sends a message, then watches the history, the streamed text and the line
 * for screen readers. Where a state in between matters, the stream waits for a promise that the
 * test resolves.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM, allStarted } from './browser.ts';
import { json, startFakeProvider, stream, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { addDeepSeek } from './settings-panel.ts';
import { stage } from './stage.ts';

/**
 * One server-sent event with a piece of text. The blank line ends the event.
 */
const piece = (text: string) => `data: ${JSON.stringify({ choices: [{ delta: { content: text } }] })}\n\n`;
/**
 * Strings become events; numbers and promises go to stream as they are. The closing event marks
 * the reply as finished.
 */
const reply = (...pieces: (string | number | Promise<void>)[]) =>
  stream([...pieces.map((part) => (typeof part === 'string' ? piece(part) : part)), 'data: [DONE]\n\n']);

const history = (page: Page) => page.locator('.message-item .whitespace-pre-wrap').allTextContents();
/**
 * Zero when the history is scrolled to its end. Rounded, since scrollTop can be a fraction.
 */
const distanceToBottom = (page: Page) =>
  page
    .locator('#conversationHistory')
    .evaluate((box) => Math.round(box.scrollHeight - box.clientHeight - box.scrollTop));
/** What a screen reader was told last; it skips what is inert. */
const heard = (page: Page) => page.locator('#turnStatus:not([inert])').textContent();

describe.skipIf(!CHROMIUM)('a conversation', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  // The variables come from a function because provider is set in beforeAll, after this line has
  // run.
  const { open } = stage(() => ({ OSTREL_ADDRESSES: JSON.stringify({ deepseek: provider.url }) }));

  test('from the greeting over a failure to the next day', async () => {
    const page = await open();
    await page.getByRole('heading', { name: '今天想从哪里说起' }).waitFor();
    await addDeepSeek(page, 'sk-secret');

    // An input method takes its own Enter.
    await page.click('#initialTextInput');
    await page.keyboard.type('去雾港看星星');
    await page.dispatchEvent('#initialTextInput', 'keydown', { key: 'Enter', isComposing: true });
    expect(await page.inputValue('#initialTextInput')).toBe('去雾港看星星');

    // Each promise holds a stream at one point, so the page can be looked at there without racing
    // the reply: before the first word, before the spoken part, and before the reply that follows
    // the failures.
    const [thought, spoken, thoughtAgain] = [0, 1, 2].map(() => Promise.withResolvers<void>());
    provider.answer(
      reply(
        thought!.promise,
        '周末',
        '是残月。',
        '[表情:微',
        '笑]',
        spoken!.promise,
        '<voice_jp>こんにちは</voice_jp>',
      ),
    );
    await page.keyboard.press('Enter');
    // Read once, without polling: the message has to be there as soon as Enter is pressed.
    expect(await history(page)).toEqual(['去雾港看星星']);
    await page.getByText('欧丝翠正在想...').waitFor();
    thought!.resolve();
    // The tag for the expression came in two pieces, and neither may show in the text.
    await expect.poll(() => page.locator('#streaming-reply-text').textContent()).toBe('周末是残月。');
    spoken!.resolve();
    await expect.poll(() => history(page)).toHaveLength(2);
    expect(await page.locator('#streaming-reply-preview').count()).toBe(0);

    const refusal = json({ error: { message: 'Incorrect API key provided' } }, 401);
    provider.answer(refusal);
    // Typed without a click, so the field must have kept the focus. The text is markup that has to
    // appear as plain text.
    await page.keyboard.type('<img src=x onerror=alert(1)>');
    await page.keyboard.press('Enter');
    // Two rounds. The first closes the dialog of the first failure and resends into another 401;
    // the second closes that one and resends into a real reply. The next answer has to be set
    // before the click that asks for it.
    for (const next of [refusal, reply(thoughtAgain!.promise, '赶得上。')]) {
      await page.getByRole('dialog', { name: 'Key 无效' }).getByText('关闭').click();
      await page.locator('#thinking-bubble').waitFor({ state: 'detached' });
      expect(await heard(page)).toBe('');
      provider.answer(next);
      await page.getByText('重新发送').click();
    }
    await page.getByText('欧丝翠正在想...').waitFor();
    thoughtAgain!.resolve();
    // Two messages and two replies: the failed tries add nothing.
    await expect.poll(() => history(page)).toHaveLength(4);

    const told = await history(page);
    expect(told.slice(2)).toEqual(['<img src=x onerror=alert(1)>', '赶得上。']);
    await page.reload();
    await allStarted(page);
    expect(await history(page)).toEqual(told);
  });

  // The same conversation goes on.
  test('grows at its end, unless somebody reads further up or stops it', async () => {
    // Low enough that eighty lines don't fit, otherwise there would be nothing to scroll.
    const page = await open({ viewport: { width: 390, height: 500 } });
    await page.click('#textInput');
    // This stream has no closing event, so the reply is still under way when it is stopped below.
    provider.answer(stream([piece('一行字。\n'.repeat(40)), 400, piece('还有一行。\n'.repeat(40))], 'silence'));
    await page.keyboard.type('慢慢说');
    // The second tap falls on the button that stops the reply.
    await page.dblclick('#conversationSendBtn');
    await expect.poll(() => page.locator('#streaming-reply-text').textContent()).toContain('还有一行');
    expect(await distanceToBottom(page)).toBe(0);

    await page.mouse.move(200, 250);
    await page.mouse.wheel(0, -60);
    await expect.poll(() => distanceToBottom(page)).toBeGreaterThan(50);
    // The lines have 5 and 6 characters with their breaks, which makes 200 + 240, less the last
    // break: 439. Once all that is there, the text has grown below the reader, and the next line
    // checks that the view stayed.
    await expect.poll(() => page.locator('#streaming-reply-text').textContent()).toHaveLength(40 * 5 + 40 * 6 - 1);
    expect(await distanceToBottom(page)).toBeGreaterThan(50);

    await page.click('#conversationSendBtn');
    // Whoever stops her may want to speak at once.
    await page.click('.conversation-composer .mic-btn');
    await page.getByRole('dialog', { name: '语音识别不可用' }).getByText('关闭').click();
    await page.locator('.resend-line').getByText('已停止回复').waitFor();
    // The last entry is the user's own message, so the stopped reply left none.
    expect([await heard(page), (await history(page)).at(-1)]).toEqual(['已停止回复', '慢慢说']);
  });

  test('takes pasted lines, and tells who can’t see it how it goes, also behind a dialog', async () => {
    const page = await open({ viewport: { width: 1280, height: 800 } });
    const height = () => page.locator('#textInput').evaluate((field) => field.clientHeight);
    await page.click('#textInput');
    const line = await height();
    await page.keyboard.insertText('第一行\n第二行');
    await page.keyboard.press('Shift+Enter');
    // Now there are 23 lines: two pasted, one from Shift+Enter and twenty more. The field stops
    // growing at eight.
    await page.keyboard.insertText('\n'.repeat(20));
    expect(await height()).toBe(8 * line);

    const thought = Promise.withResolvers<void>();
    provider.answer(reply(thought.promise, '**好**。'));
    await page.keyboard.press('Enter');
    // Sending empties the field back to one line and drops the line breaks at the end of the
    // message.
    expect([await height(), (await history(page)).at(-1), await heard(page)]).toEqual([
      line,
      '第一行\n第二行',
      '正在输入…',
    ]);
    // evaluate waits for a promise that its function returns; void leaves it nothing to wait for.
    await page.evaluate(() => void window.showCustomAlert('还在吗？'));
    await page.getByRole('dialog').waitFor();
    thought.resolve();
    await expect.poll(() => heard(page)).toBe('好。');
  });

  test('shows what is written, also in browsers whose style sheets can’t grow a field', async () => {
    const page = await open();
    // An init script takes effect when a page loads next, hence the reload. It makes the app
    // believe that the style sheet can't do it.
    await page.addInitScript(() => void (CSS.supports = () => false));
    await page.reload();
    // The browser itself still can, so that is switched off too. It comes after the reload, which
    // would remove the tag.
    await page.addStyleTag({ content: 'textarea { field-sizing: fixed !important }' });
    await allStarted(page);
    const height = () => page.locator('#textInput').evaluate((field) => field.clientHeight);
    const line = await height();
    // Without this, a field of no height would pass the comparisons below, as twice zero is zero.
    expect(line).toBeGreaterThan(20);
    await page.click('#textInput');
    await page.keyboard.insertText('第一行');
    expect(await height()).toBe(line);
    await page.keyboard.insertText('\n第二行');
    expect(await height()).toBe(2 * line);
  });

  test('goes on in the oldest browsers that the README names, too', async () => {
    const page = await open();
    // The compiler knows what the language lacks there, but not what the browser does.
    await page.addInitScript(() => {
      // Taken away before the page's own scripts run, so that they meet a browser without these
      // methods.
      Reflect.deleteProperty(URL, 'parse');
      for (const { prototype } of [Blob, Request, Response]) Reflect.deleteProperty(prototype, 'bytes');
    });
    await page.reload();
    await allStarted(page);
    provider.answer(speaks({ text: '我还在。' }));
    await page.click('#textInput');
    await page.keyboard.type('还在吗');
    await page.keyboard.press('Enter');
    await expect.poll(async () => (await history(page)).at(-1)).toBe('我还在。');
  });

  test('begins a reply anew that broke off, and says so when it stays cut off', async () => {
    const page = await open();
    const half = { text: '灯还亮着，茶也还热着。', tokens: 1_000_000 };
    // Two answers, as the app asks again by itself after the first one breaks off.
    provider.answer(speaks(half), speaks({ ...half, pauseMs: 2000 }));
    await page.click('#textInput');
    await page.keyboard.type('我回来了');
    await page.keyboard.press('Enter');
    await page.locator('#thinking-bubble').getByText('回复没有说完，正在重新生成…').waitFor();
    const note = page.locator('.message-item').last().getByText('这条回复没有说完。');
    await note.waitFor();
    // Of the sentence, the part up to the comma is kept. A screen reader hears it together with
    // the note.
    expect([(await history(page)).at(-1), await heard(page)]).toEqual([
      '灯还亮着，',
      expect.stringMatching(/^灯还亮着，\n这条回复没有说完。/),
    ]);
    // The locator searches anew after the reload, so the note must have been stored with the
    // conversation.
    await page.reload();
    await note.waitFor();
  });
});
