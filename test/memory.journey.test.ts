/*
 * Follows what a user says into the persona's memory and out again, with a fake provider in the
 * place of the model. The tests cover a summary made at the press of a button and used in a later
 * conversation, forgetting after consent, and automatic summaries with two devices at work. Each
 * one sets the provider's answer before it sends a message, then reads the recorded requests to
 * see what the model was told. Provider and server are shared by all three.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ROUTES } from '../common/protocol/routes.ts';
import { CHROMIUM, until } from './browser.ts';
import { remember } from './devices.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

/**
 * Stands for the model's summary. The first test looks for these same texts in the dialog and in
 * the later request.
 */
const notes = {
  diary: [{ date: '2026年8月11日', content: '用户说起他的布偶猫，叫年糕', essences: ['年糕', '布偶猫'] }],
  promise: [],
  preference: ['用户养了一只叫年糕的布偶猫'],
  plan: [],
  motivation: [],
  pivotal_memory: [],
};

describe.skipIf(!CHROMIUM)('what was said becomes a memory', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  test('the user talks, presses the button, reads what she has noted down, and is remembered', async () => {
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
    });
    const page = await shared.open({ viewport: { width: 1280, height: 800 } });
    provider.answer(speaks({ text: '年糕真好听。' }));
    await page.click('#initialTextInput');
    await page.keyboard.insertText('我的布偶猫叫年糕');
    await page.keyboard.press('Enter');
    await page.locator('.message-item').getByText('年糕真好听。').waitFor();

    // Two chunks with a pause between them keep the summary going long enough for the status dot
    // to be seen.
    provider.answer(speaks({ text: JSON.stringify(notes), chunks: 2, pauseMs: 300 }));
    await page.click('#headerMemoryBtn');
    await page.locator('#memoryStatusDot').waitFor();
    const outcome = page.getByRole('dialog', { name: '记忆整理完成' });
    const told = await outcome.getByText('当前对话已整理完毕').textContent();
    // The diary follows the preferences directly, with no heading for the empty kinds between
    // them.
    expect(told).toContain('\n\n【用户偏好】\n1. 用户养了一只叫年糕的布偶猫\n\n【日记】\n');
    expect(await page.locator('#memoryStatusDot').isVisible()).toBe(false);
    expect(provider.requests.at(-1)!.body).toContain('我的布偶猫叫年糕');

    await outcome.getByText('确定').click();
    await outcome.waitFor({ state: 'hidden' });
    // For keys, she is where she was.
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('headerMemoryBtn');

    // Another day, in another conversation, she knows it.
    const later = await shared.open({ viewport: { width: 1280, height: 800 } });
    // A dispatched event reaches the button even where it is not in view, as a real click would
    // not.
    await later.locator('#newConversationBtn').dispatchEvent('click');
    provider.answer(speaks({ text: '当然记得。' }));
    await later.locator('#textInput, #initialTextInput').locator('visible=true').click();
    await later.keyboard.insertText('年糕你还记得吧？');
    await later.keyboard.press('Enter');
    await later.locator('.message-item').getByText('当然记得。').waitFor();
    // Only the memory block counts, as the user's own words are in the request too. Without such a
    // block the match is null and the test fails here.
    const memory = /<reference_memory>(.*)<\/reference_memory>/s.exec(provider.requests.at(-1)!.body)![1];
    expect(memory).toContain(notes.preference[0]);
    expect(memory).toContain(notes.diary[0]!.content);
  });

  test('whom the user wants forgotten, she doesn’t know any more once they have agreed', async () => {
    const { server } = shared;
    await server.write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      }),
    });
    await remember(server, { preference: ['用户爱看海', '用户的前男友是陆明'] });
    const page = await shared.open();
    const toolCalls = [{ name: 'forget_memory', arguments: '{"names":["陆明","前男友"]}' }];
    const known: boolean[] = [];
    provider.answer((request, response) => {
      // The name is looked for in the memory block alone: the user's message also has it, so the
      // whole body would match even after forgetting.
      const [, memory = ''] = /<reference_memory>(.*)<\/reference_memory>/s.exec(request.body) ?? [];
      known.push(memory.includes('陆明'));
      // The first request is answered with the tool call, all later ones with text. `known` thus
      // has true for the request before the consent and false for the one after it.
      return speaks(known.length === 1 ? { toolCalls } : { text: '好，不记得了。' })(request, response);
    });
    await page.locator('#newConversationBtn').dispatchEvent('click');
    await page.locator('#textInput, #initialTextInput').locator('visible=true').click();
    await page.keyboard.insertText('陆明的事，你忘了吧');
    await page.keyboard.press('Enter');
    const question = page.getByRole('dialog', { name: '忘掉 陆明、前男友' });
    // Of the two stored preferences, the question shows just the one that would go.
    expect(await question.locator('.modal-literal').textContent()).toBe('用户的前男友是陆明');
    await question.getByText('允许这次').click();
    await page.locator('.message-item').getByText('好，不记得了。').waitFor();
    expect(known.slice(0, 2)).toEqual([true, false]);
    const { core } = await (await fetch(`${server.url}${ROUTES.memoryCore}`)).json();
    expect(core.preference).toContain('用户爱看海');
    expect(JSON.stringify(core)).not.toMatch(/陆明|前男友/);
  });

  test('who writes by turns on two devices pays for each summary once, also while one is still being made', async () => {
    await shared.server.write({
      ostrel_open_settings: JSON.stringify({
        announcementAgreed: true,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
        autoMemory: true,
        memoryEvery: 3,
      }),
      ostrel_open_conversations: JSON.stringify([
        { id: 'c', title: '年糕', messages: [{ id: 'm', role: 'user', text: '第1句', timestamp: '' }] },
      ]),
      ostrel_open_current_conv: 'c',
    });
    const devices = [await shared.open(), await shared.open()];
    const summaries: string[] = [];
    // Holds a summary back until the test lets it go. The variable gets a new promise after each
    // release, and a summary waits for the one that is there when it arrives.
    let isOver = Promise.withResolvers<void>();
    provider.answer(async (request, response) => {
      const isSummary = request.body.includes('请根据以上对话提取');
      if (isSummary) {
        // Takes the last sentence in the request, one with no other after it: from 第1句, 第2句 and
        // 第3句 it gives 第3句. This tells how far a summary reaches.
        summaries.push(/第\d句(?!.*第\d句)/s.exec(request.body)![0]);
        await isOver.promise;
      }
      const text = isSummary || request.body.includes('需整合的记忆') ? JSON.stringify(notes) : '好。';
      await speaks({ text })(request, response);
    });
    for (const round of [2, 3, 4, 5, 6, 7]) {
      // Even rounds are written on the first device, odd ones on the second.
      const page = devices[round % 2]!;
      await page.locator('#textInput').click();
      await page.keyboard.insertText(`第${round}句`);
      await page.keyboard.press('Enter');
      // The stored 第1句 never had a reply, so round 2 brings reply number 0. Both devices must show
      // it before the other goes on writing.
      for (const each of devices)
        await each
          .locator('.message-item')
          .getByText('好。')
          .nth(round - 2)
          .waitFor();
      // A summary begins a moment after the reply.
      await page.waitForTimeout(1500);
      // It reaches the other device with the next save.
      if (round % 3 === 1) {
        isOver.resolve();
        await until(async () => (await shared.server.stored()).ostrel_open_conversations!.includes('summarisedTo'));
        isOver = Promise.withResolvers();
      }
    }
    // A summary made twice, or by both devices, would add an entry here.
    expect(summaries).toEqual(['第3句', '第6句']);
  });
});
