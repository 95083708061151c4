/*
 * Drives `callAI` from end to end against a fake provider, and checks both what it returns and
 * which requests it sent. Each test sets the answers with `provider.answer`; a new call replaces
 * the earlier ones, and the last answer serves all further requests. Settings, conversations,
 * notices and recorded requests are shared by the module, so they are reset before each test. The
 * cases lead from the choice of the model through pictures, sampling and output limits to the two
 * stages of a third-person reply.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { json, silence, startFakeProvider, type Answer, type FakeProvider } from '../../../test/fake-provider.ts';
import { A_STRANGER, HERSELF, ollama } from '../../../test/ollama.ts';
import { hasPicture, speaks } from '../../../test/provider-dialects.ts';
import { provideMemory } from '../../../test/services.ts';
import { activeChatSettings, chatProviderToSettings } from '../../providers/models/pairs.ts';
import { freshReplyInfo } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { chatNotice, memory } from '../services.ts';
import type { RoleplayCallOptions } from './ask-model.ts';
import { callAI } from './call-ai.ts';
import { refusesPictures } from './image-verdict.ts';

/**
 * With this alone, `vl` is asked for a description before `main` is. With `SCREEN`, `main` gets
 * the picture at once, so `vl` must not turn up among the models.
 */
const PICTURE = { imageDataUrls: ['data:image/png;base64,AAAA'] };
const SCREEN = { ...PICTURE, directImage: true };

/** The titles of the notices so far. */
const notices: string[] = [];
chatNotice.add(({ title }) => notices.push(title));

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

let tests = 0;

beforeEach(() => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  for (const method of ['info', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  notices.length = 0;
  provider.requests.length = 0;
  // What one test teaches the page about an address doesn't reach the next one.
  const baseUrl = `${provider.url}/${++tests}`;
  const card = { id: 'card', name: '', apiFormat: 'anthropic', baseUrl, model: '' };
  const vision = { visionEnabled: true, visionBaseUrl: baseUrl, visionModel: 'vl' };
  // Each role has a model name of its own, `main` or `vl`, so that `models()` shows who was asked
  // and in what order.
  state.settings = { ...freshSettings(), chatProviders: [card], baseUrl, model: 'main', ...vision };
  const message = { id: 'u', role: 'user' as const, text: '看', timestamp: '' };
  Object.assign(state, {
    conversations: [{ id: 'c', messages: [message] }],
    currentConversationId: 'c',
    _visionHintShown: false,
  });
});
afterEach(() => void vi.restoreAllMocks());

const models = () => provider.requests.map((request) => request.json.model);
const lastRequest = () => provider.requests.at(-1)!;

// The three calls go down the order of precedence: the conversation's pair, then a target that the
// caller passes and that beats the pair, then a conversation without a pair, which falls back to
// the settings.
test('the conversation’s own model is used, unless the caller names another', async () => {
  provider.answer(speaks());
  state.conversations[0]!.modelPair = { providerId: 'card', model: 'own' };
  await callAI('看');
  await callAI('看', {}, chatProviderToSettings(state.settings.chatProviders[0]!, 'named'));
  await callAI('看', { conversation: { id: 'other', messages: [] } });
  expect(models()).toEqual(['own', 'named', 'main']);
});

test('the user reads once that a model of their own has read only the end of the prompt', async () => {
  provider.answer(ollama(2048));
  // Both calls are answered by a model that has lost the start of the prompt, but only the first
  // may raise the notice.
  expect([await callAI('看'), await callAI('看')]).toEqual([A_STRANGER, A_STRANGER]);
  expect(notices).toEqual(['上下文长度太小']);
  // With room for the whole prompt the persona is herself again, and the count of notices stays at
  // one.
  provider.answer(ollama(16_384));
  state.settings.model = 'another';
  expect(await callAI('看')).toBe(HERSELF);
  expect(notices).toHaveLength(1);
});

test('a vision model describes the picture to the persona’s model', async () => {
  provider.answer(speaks({ text: ' 一只猫。 ' }), speaks());
  await callAI('看', PICTURE);
  expect(models()).toEqual(['vl', 'main']);
  expect(hasPicture(lastRequest())).toBe(false);
  // The first message is the system prompt. Of the two others, the first is the stored message
  // from `beforeEach`, and the second is the new text with the description added in brackets.
  const [, ...dialogue] = lastRequest().json.messages;
  expect(dialogue).toEqual(
    ['看', expect.stringMatching(/^看\n（.*一只猫。/)].map((content) => ({ role: 'user', content })),
  );
});

test.each([
  ['the vision model has nothing to say', {}, []],
  ['there is no vision model', { visionModel: '' }, ['图片模式提示']],
])('the persona’s model gets the picture when %s', async (_, settings, titles) => {
  Object.assign(state.settings, settings);
  provider.answer(json({}), speaks());
  // Without a vision model the first request already goes to `main`, so the empty answer meant for
  // `vl` has to be replaced.
  if (titles.length) provider.answer(speaks());
  await callAI('看', PICTURE);
  expect(hasPicture(lastRequest())).toBe(true);
  expect(lastRequest().json.model).toBe('main');
  // A second picture must not bring the hint again: `titles` still holds it just once.
  if (titles.length) await callAI('看', PICTURE);
  expect(notices).toEqual(titles);
});

test.each([
  ['This model is not a multimodal model', '视觉模型配置错误', /当前模型名：vl$/],
  ['messages[1]: unknown variant `image_url`, expected `text`', '视觉模型配置错误', /当前模型名：vl$/],
  [
    'Free tier is exhausted',
    '服务商额度不足',
    /^服务商提示：Free tier is exhausted\n\n.*\n.*\n· 或关闭"仅使用免费档"（/,
  ],
  ['忙', '图片转述失败', /^图片转述失败：忙\n\n/],
])('when the description fails, the persona’s model is not asked: %s', async (message, title, advice) => {
  // The status is 400 in each case, so the title and the advice can depend only on the words of
  // the message. Words that fit no known cause get the general title.
  provider.answer(json({ message }, 400));
  const failure = {
    code: 'VISION_FAILED',
    message: `图片转述失败：${message}`,
    alert: { title, message: expect.stringMatching(advice) },
  };
  await expect(callAI('看', PICTURE)).rejects.toMatchObject(failure);
  expect(models()).not.toContain('main');
});

test('when the vision model declines, the user reads what it says, and nothing about their account', async () => {
  // The word “credit” is bait: in an error message it could pass for a billing problem, but here
  // it belongs to what the model said.
  provider.answer(speaks({ declines: 'I can’t give credit to that.' }));
  const message = expect.stringMatching(/“I can’t give credit to that.”\n\n请换一张图片/);
  await expect(callAI('看', PICTURE)).rejects.toMatchObject({ alert: { title: '图片转述失败', message } });
  expect(models()).toEqual(['vl']);
});

test('a model that refuses a screenshot is asked without it, and that is remembered', async () => {
  provider.answer(speaks({ refuses: ['image_url'] }));
  expect(await callAI('看', SCREEN)).toBe('你好。');
  expect(provider.requests.map(hasPicture)).toEqual([true, false]);
  const usual = activeChatSettings();
  // It differs from `usual` in the model alone, which shows that a refusal is noted for one model
  // and not for its whole address.
  const other = { ...usual, model: 'other' };
  const refuse = () => [usual, other].map(refusesPictures);
  expect(refuse()).toEqual([true, false]);

  provider.answer(speaks());
  // The success of one model says nothing about another, so the note on `usual` has to outlast
  // this call.
  await callAI('看', SCREEN, other);
  expect(refuse()).toEqual([true, false]);
  // Now `usual` itself gets through, which lifts its note. A refusal is thus no final verdict.
  await callAI('看', SCREEN);
  expect(refuse()).toEqual([false, false]);
  expect(notices).toEqual(['主模型不支持图片']);
});

test('a model that refuses the user’s picture isn’t shown it again with the next message', async () => {
  state.settings.visionModel = '';
  provider.answer(speaks({ refuses: ['image_url'] }));
  // A picture that the user sent isn't dropped in silence, as a screenshot is: the call fails. The
  // refusal is noted all the same, and `askWithPictures` reads that note before it shows earlier
  // pictures.
  await expect(callAI('看', PICTURE)).rejects.toThrow();
  expect(refusesPictures(activeChatSettings())).toBe(true);
  // Another model may have been loaded at the same address.
  provider.answer(speaks());
  await callAI('看', PICTURE);
  expect([hasPicture(lastRequest()), refusesPictures(activeChatSettings())]).toEqual([true, false]);
});

test.each([
  ['DeepSeek', 'messages[1]: unknown variant `image_url`, expected `text` at line 1 column 1024'],
  ['Groq', 'messages[1].content must be a string'],
  ['SiliconFlow', 'The model is not a VLM (Vision Language Model). Please use text-only prompts.'],
  ['Zhipu', "messages.content.type 参数非法，取值范围 ['text']"],
  ['OpenRouter', 'No endpoints found that support image input'],
])('%s refuses a screenshot in its own words', async (_, message) => {
  // All these refusals share the status 400 and differ only in their words. One that isn't
  // recognized would reject the call, and the second request would be missing.
  provider.answer(json({ error: { message } }, 400), speaks());
  expect(await callAI('看', SCREEN)).toBe('你好。');
  expect(provider.requests.map(hasPicture)).toEqual([true, false]);
});

test('a model that declines to describe a screenshot can still see pictures', async () => {
  // Declining is an answer about the content, not a refusal of the format. Hence there is no
  // second request without the picture, and no notice that the model can't see.
  provider.answer(speaks({ declines: '我无法描述这张图片。' }));
  await expect(callAI('看', SCREEN)).rejects.toMatchObject({ code: 'MODEL_DECLINED' });
  expect([models(), notices]).toEqual([['main'], []]);
});

test('a reply of mere marks, after which the model declined, is not asked for again', async () => {
  // Marks without words would count as an empty reply, which `askModel` requests again with a
  // higher limit. The decline has to take precedence, or the same question would go out twice.
  provider.answer(speaks({ text: '[表情:微笑][表情:微笑]', declines: 'No.' }));
  await expect(callAI('看')).rejects.toMatchObject({
    code: 'MODEL_DECLINED',
    message: expect.stringContaining('“No.”'),
  });
  expect(models()).toEqual(['main']);
});

test('a narrator that refuses a screenshot is asked without it, too', async () => {
  state.settings.thirdPerson = true;
  provider.answer(speaks({ refuses: ['image_url'] }));
  expect(await callAI('看', SCREEN)).toBe('你好。');
  // The three requests are the narrator with the picture, the narrator without it, and the
  // retelling, which doesn't try the picture again.
  expect(provider.requests.map(hasPicture)).toEqual([true, false, false]);
});

test('only failed requests with a picture get the image hint', async () => {
  // The complaint isn't about pictures, so the hint depends only on whether the request had one.
  // The same answer serves both calls.
  provider.answer(json({ message: 'bad field' }, 400));
  await expect(callAI('看', SCREEN)).rejects.toMatchObject({ imageHint: true });
  await expect(callAI('看')).rejects.toMatchObject({ imageHint: false });
});

test('sampling is left to the provider unless the user chose it', async () => {
  // A temperature of 3 must count as not chosen, while 0 is a real choice for `top_p`:
  // `chatSamplingOpts` drops only the empty string, and a check for falsy values would lose the
  // zero.
  Object.assign(state.settings, { optTemperature: 3, optTopP: 0 });
  provider.answer(speaks());
  await callAI('看');
  expect(lastRequest().json).toMatchObject({ top_p: 0 });
  expect(lastRequest().json).not.toHaveProperty('temperature');
});

const limits = () => provider.requests.map((request) => request.json.max_tokens);

// The last column holds the limit of each request. The usual 900, or 1400 with a script, rises to
// 4096; where the first request already has 4096, as with thinking, the second gets 16,384. A
// limit set by the caller is final, so 2000 stands alone. A narration that fails twice never
// reaches the second stage.
test.each<[Partial<Settings>, RoleplayCallOptions, number[]]>([
  [{}, {}, [900, 4096]],
  [{}, { includeVoiceJp: true }, [1400, 4096]],
  [{}, { maxTokens: 2000 }, [2000]],
  [{ thinkingMode: true }, { includeVoiceJp: true }, [4096, 16_384]],
  [{ apiFormat: 'anthropic' }, {}, [4096, 16_384]],
  [{ thirdPerson: true }, {}, [900, 4096]],
])(
  'a reply with nothing but reasoning is retried once with a higher limit: %j, %j',
  async (settings, options, asked) => {
    // What the page learns about a model doesn't reach the next case.
    Object.assign(state.settings, { ...settings, model: JSON.stringify([settings, options]) });
    // The second request gets the same empty answer, so the error reaches the caller after exactly
    // one retry.
    provider.answer(speaks({ text: '', reasoning: '想' }));
    await expect(callAI('看', options)).rejects.toMatchObject({ code: 'EMPTY_MODEL_OUTPUT' });
    expect(limits()).toEqual(asked);
  },
);

/**
 * At 5000 tokens it exceeds both 900 and 4096, and the fake provider then sends half of the text:
 * of these five characters, “茶在”. That is far too little to keep, so a retry follows.
 */
const half = speaks({ text: '茶在桌上。', tokens: 5000 });
test.each<[string, Answer, string, string]>([
  ['is whole', speaks({ text: '茶在炉上。' }), '茶在炉上。', 'stop'],
  ['reaches the limit as well', speaks({ text: '茶在炉子上。', tokens: 5000 }), '茶在炉', 'length'],
  ['brings even less', speaks({ text: '茶。', tokens: 5000 }), '茶在', 'length'],
  ['is nothing but reasoning', speaks({ text: '', reasoning: '想' }), '茶在', 'length'],
  ['is refused', json({ message: 'Too many tokens' }, 400), '茶在', 'length'],
  ['is declined', speaks({ declines: '' }), '茶在', 'length'],
])('a reply that reached the limit is retried once: the second %s', async (_, second, text, finishReason) => {
  const replyInfo = freshReplyInfo();
  const onNotice = vi.fn();
  provider.answer(half, second);
  expect(await callAI('看', { replyInfo, onNotice })).toBe(text);
  // The info has to belong to the text that is returned. When the first reply wins, `askModel`
  // copies its info back, so the reason is `length` again even if the second request ended
  // otherwise.
  expect(replyInfo.finishReason).toBe(finishReason);
  expect(limits().slice(0, 2)).toEqual([900, 4096]);
  expect(onNotice).toHaveBeenCalledOnce();
});

const story = '她沿着河走。'.repeat(300);
/**
 * Half of these 116 characters is 58, which lies within the script, as that begins after the 15th.
 * What precedes the open tag is complete, so the reason becomes `stop` and no retry is needed.
 */
const script = `茶在桌上。<voice_jp>${'お茶はテーブルの上。'.repeat(9)}</voice_jp>`;
test.each<[string, string, Partial<Settings>, string, string, number[]]>([
  ['a long story stays as far as it goes', story, {}, story.slice(0, story.length / 2), 'length', [900]],
  [
    'a narration, which nobody reads, is asked for again',
    story,
    { thirdPerson: true },
    story,
    'stop',
    [900, 4096, 900],
  ],
  ['a Japanese script is left out, and the words are whole', script, {}, '茶在桌上。', 'stop', [1400]],
])('where the limit cuts it, %s', async (_, text, settings, said, finishReason, asked) => {
  Object.assign(state.settings, settings);
  // In the narration's case `cut` answers the first request and `whole` the two others: the
  // narration at 4096, and then its retelling at the usual 900.
  const [cut, whole] = [speaks({ text, tokens: 5000 }), speaks({ text })];
  provider.answer(cut, whole);
  const replyInfo = freshReplyInfo();
  expect(await callAI('看', { replyInfo, includeVoiceJp: text === script })).toBe(said);
  expect([replyInfo.finishReason, limits()]).toEqual([finishReason, asked]);
});

test('after a stop in the second stage, the narration is not returned', async () => {
  state.settings.thirdPerson = true;
  provider.answer(speaks(), silence);
  const turn = new AbortController();
  const reply = callAI('看', { signal: turn.signal });
  // The second request shows that the narration is complete and its retelling under way. Aborting
  // any earlier would test the first stage instead.
  await vi.waitUntil(() => provider.requests.length === 2);
  turn.abort();
  await expect(reply).rejects.toMatchObject({ name: 'AbortError' });
});

test('both stages know who the persona is and who the user, and only the second is asked for a script', async () => {
  state.settings.thirdPerson = true;
  state.userProfile.name = '小林';
  state.characterCards = [{ ...state.characterCard, id: 'maid', name: '阿梨' }];
  state.conversations[0]!.cardId = 'maid';
  provider.answer(speaks());
  await callAI('我站起来，走到窗边', { includeVoiceJp: true });
  state.userProfile.name = '';
  // With no name in the profile, the prompts have to take the remembered one.
  provideMemory({ rememberedUserName: () => '林舟' });
  await callAI('我坐下');
  // The service is shared by the module; without this, later tests would go on with the remembered
  // name.
  memory.provide(null);
  // Each call sends two requests, narrator first, so the first call fills the two names and the
  // second one `later`. Their “我” differs: for the narrator it is the user, in the retelling the
  // persona.
  const [narrator, persona, ...later] = provider.requests.map(({ json }) => json.messages[0].content);
  expect(narrator).toMatch(/主角是阿梨[^]*“我”是小林，不是阿梨/);
  expect(persona).toMatch(/“我”是阿梨。小林/);
  expect([narrator, persona].map((text) => text.includes('<voice_jp>'))).toEqual([false, true]);
  expect(later).toEqual([expect.stringContaining('“我”是林舟'), expect.stringContaining('林舟就是读这段故事的人')]);
});

test.each(['〔以下说于2026年8月8日星期六〕\n早。', '早。\n〔此刻是2026年8月8日星期六 09:00〕'])(
  'a mark of the dialogue that the model copies is no part of its reply: %s',
  async (text) => {
    provider.answer(speaks({ text }));
    // Only the mark itself has to go; the line break that parted it from the words may stay, hence
    // the `trim`.
    expect((await callAI('早')).trim()).toBe('早。');
  },
);

// The words come from the retelling and the tags from the narration, put after the words on a line
// of their own. A tag that the retelling rewords, drops or repeats thus changes nothing: “明天14点”
// gives way to “明天 14:00”. If the retelling has no words, the narration stands in for it.
test.each([
  [
    'an echo in other words',
    '她应了。[任务:明天 14:00 开会][表情:微笑]',
    '我应了。[任务：明天14点 提醒我开会][表情:开心]',
    '我应了。\n[表情:微笑] [任务:明天 14:00 开会]',
  ],
  [
    'two files, one of them dropped',
    '她写好了。[操作:保存文件 a|1][操作:保存文件 b|1]',
    '我写。[操作:保存文件 a|1]',
    '我写。\n[操作:保存文件 a|1] [操作:保存文件 b|1]',
  ],
  ['a scene', '<scene>书房</scene>\n她坐下。', '<scene>书房</scene>\n我坐下。', '我坐下。\n<scene>书房</scene>'],
  ['a tag without an end', '她写。[操作:保存文件 a|[1] 春', '我写好了。', '我写好了。\n[操作:保存文件 a|[1'],
  ['a retelling without words', '她笑了。[操作:列出文件]', '[操作：列出文件 ]', '她笑了。[操作:列出文件]'],
])('the narration alone decides what is done: %s', async (_, narration, retelling, reply) => {
  state.settings.thirdPerson = true;
  // The order of the answers is that of the stages: narration, then retelling.
  provider.answer(speaks({ text: narration }), speaks({ text: retelling }));
  expect(await callAI('看')).toBe(reply);
});

test('a call that a gateway sends twice is one call', async () => {
  const replyInfo = freshReplyInfo();
  const call = (id: string, path: string) => ({ id, name: 'read_file', arguments: JSON.stringify({ path }) });
  // Only the second call repeats both id and arguments, and only it is dropped. The same id with
  // another path, or the same path under another id, is a call of its own.
  provider.answer(speaks({ toolCalls: [call('1', 'a'), call('1', 'a'), call('1', 'b'), call('2', 'a')] }));
  await callAI('看', { replyInfo });
  expect(replyInfo.toolCalls.map(({ id, args }) => [id, args.path])).toEqual([
    ['1', 'a'],
    ['1', 'b'],
    ['2', 'a'],
  ]);
});
