/*
 * Plays whole conversations against a fake provider and checks, request by request, whether the
 * user's picture is sent along. A message goes from say() through handleUserInput to the model;
 * what a reply asks for runs in carryOut, whose promises gather in `tasks`, and settled() waits
 * until these and the runs have ended. The provider records the requests, and count() turns them
 * into a list of numbers that the tests compare with what they expect. Provider, conversation,
 * tasks and the app's state are shared by the helpers and set up anew before each test, so a test
 * queues its answers first and then speaks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, silence, startFakeProvider, type Answer, type FakeProvider } from '../../test/fake-provider.ts';
import { emptyStore } from '../../test/memory-store.ts';
import { message } from '../../test/messages.ts';
import { speaks } from '../../test/provider-dialects.ts';
import { provideAgent } from '../../test/services.ts';
import { callAI } from '../chat/roleplay/call-ai.ts';
import { agent } from '../chat/services.ts';
import { handleUserInput } from '../chat/turn/answer.ts';
import { stopAiReply } from '../chat/turn/turn.ts';
import { noteToolCall } from '../providers/chat/terms.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { forgetSentPictures, keepSentPicture } from '../state/sent-pictures.ts';
import { freshSettings, type Settings } from '../state/settings/defaults.ts';
import { agentToolOptions } from './asking.ts';
import { OPERATIONS } from './index.ts';
import { interruptForNewMessage } from './interruptions.ts';
import { carryOut } from './loop.ts';
import type { OperationContext, OperationResult } from './operation.ts';
import { OstrelOps } from './ops.ts';
import { runsIn } from './run.ts';

/**
 * Stands for the picture's data in full size. It must differ from the word in THUMBNAIL, since the
 * tests tell by these words which of the two was sent.
 */
const PICTURE = 'WholePicture';
const REQUEST = '把这张照片里的诗抄下来，存到桌面';
const write = vi.fn<(args: object, context: OperationContext) => Promise<OperationResult>>();
/**
 * The arguments are empty, so a save that comes from this call reaches `write` as {}, while one
 * from a tag brings a path and content.
 */
const wants = (text = '') => speaks({ text, toolCalls: [{ name: 'save_file', arguments: '{}' }] });
const done = speaks({ text: '抄好了。' });

let provider: FakeProvider;
let conversation: Conversation;
/** All that the persona does after her replies. */
let tasks: Promise<void>[];

beforeEach(async () => {
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  vi.stubGlobal('location', new URL('file:///index.html'));
  // The real timer must be taken before the stub replaces it, or the stub would call itself
  // without end.
  const wait = setTimeout;
  // Waits of exactly these lengths end at once; any other keeps its time.
  vi.stubGlobal('setTimeout', (act: () => void, ms: number, ...rest: unknown[]) =>
    wait(act, [800, 1000, 2000].includes(ms) ? 0 : ms, ...rest),
  );
  provider = await startFakeProvider();
  emptyStore();
  tasks = [];
  conversation = { id: 'c', messages: [] };
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c', _visionHintShown: true });
  // Needs the provider to be running, since the settings hold its address.
  use({});
  for (const { name } of OstrelOps.list()) OstrelOps.undefine(name);
  for (const operation of OPERATIONS) OstrelOps.define(operation);
  // Comes after the operations are defined, so that the mock takes the place of the real
  // file_write and nothing reaches a disk.
  OstrelOps.setExec('file_write', write);
  // Each result has one more full stop than the last, so it counts as news in Progress. A number
  // wouldn't do, since lastingPart() turns digits into 0. With equal results, the pause would grow
  // to 200 × 14² = 39,200 ms by the 14th repetition, and the long task would take minutes.
  write
    .mockReset()
    .mockImplementation(async () => ({ ok: true, text: `已保存${'。'.repeat(write.mock.calls.length)}` }));
  provideAgent({
    agentToolOptions,
    resetAgentContinueBudget: interruptForNewMessage,
    // Keeps the promise, which the caller doesn't get, so that settled() can wait for the steps.
    carryOut: (...reply) => void tasks.push(carryOut(...reply)),
  });
});

afterEach(async () => {
  agent.provide(null);
  // The tests use the same message ids again, so a picture kept for `u` must not last into the
  // next one.
  forgetSentPictures(() => true);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  await provider.close();
});

/**
 * Starts from fresh settings each time: a second call in a test drops what the one in beforeEach
 * chose. The card's id is what a fallback model names as its providerId.
 */
function use(settings: Partial<Settings>) {
  const card = { id: 'p', name: '', apiFormat: 'openai-compatible', baseUrl: provider.url, model: '' };
  state.settings = { ...freshSettings(), chatProviders: [card], baseUrl: provider.url, model: 'main', ...settings };
}

/** Sends a message, with the picture as the composer leaves it, and waits for all that follows. */
async function say(id: string, text: string, more: Partial<ChatMessage> = {}) {
  const sent = message(id, 'user', { text, ...more });
  // The message itself carries just the thumbnail. The whole picture is kept apart under the
  // message's id, and must be there before handleUserInput looks for it.
  if (sent.imageDataUrl) keepSentPicture(id, { conversationId: 'c', dataUrls: [`data:image/png;base64,${PICTURE}`] });
  conversation.messages.push(sent);
  await handleUserInput(sent);
  await settled();
}

async function settled() {
  // The length is read again after each wait, because a task may lead to a reply that adds
  // another.
  while (tasks.length > 0) await tasks.shift();
  await vi.waitUntil(() => runsIn('c').length === 0);
}

const THUMBNAIL = { imageDataUrl: 'data:image/png;base64,Thumbnail' };
/**
 * Gives one number per request since the list was last emptied: a body that has the word once
 * splits into two parts, which makes 1. Hence at(-1) is the latest request.
 */
const count = (what: string) => provider.requests.map(({ body }) => body.split(what).length - 1);
const pictures = () => count(PICTURE);

test.each([
  ['openai-compatible', 'messages'],
  ['anthropic', 'messages'],
  ['openai-responses', 'input'],
])('while her tools run, the picture stays where the user has said it: %s', async (apiFormat, field) => {
  use({ apiFormat });
  // The first four answers belong to the task: two saves, her closing words, and the same again
  // when she is asked whether she is done. The fifth is for the thanks.
  provider.answer(wants(), wants(), done, done, speaks());
  await say('u', REQUEST, THUMBNAIL);
  // The last request asks whether she is done.
  expect(pictures()).toEqual([1, 1, 1, 1]);
  const [first, ...others] = provider.requests.map(({ json: asked }) => JSON.stringify(asked[field]));
  // Providers can reuse what they have read, up to the time behind the picture.
  const read = first!.slice(0, first!.indexOf(PICTURE) + PICTURE.length);
  for (const other of others) expect(other.startsWith(read)).toBe(true);

  // The task is over by now, so the next message goes out without the picture.
  await say('v', '谢谢');
  expect(pictures().at(-1)).toBe(0);
  expect(count('Thumbnail')).toEqual([0, 0, 0, 0, 0]);
});

/**
 * Asks for the same operation in her words instead of a tool call. The part before the bar becomes
 * the path, the rest the content.
 */
const TAG = speaks({ text: '我来抄。[操作:保存文件 /诗.md|床前明月光]' });
const failing = async () => ({ ok: false, text: '磁盘满了' });

test.each<[string, Partial<Settings>, Answer[], (() => Promise<OperationResult>) | null, number[]]>([
  ['tags lead her on', {}, [TAG, done, done], null, [1, 1, 1]],
  ['she explains a failure', {}, [TAG, speaks({ text: '磁盘满了，没有存成。' })], failing, [1, 1]],
  [
    'the vision model has nothing to say of it',
    { visionEnabled: true, visionModel: 'vl' },
    [json({}), wants(), done],
    null,
    [1, 1, 1, 1],
  ],
  ['a step is asked for again', {}, [wants(), json({}, 503), done, done], null, [1, 1, 1, 1]],
  ['a narrator decides what is done', { thirdPerson: true }, [wants(), done], null, [1, 1, 0, 1]],
])('the picture stays when %s', async (_, settings, answers, outcome, expected) => {
  // The vision address is set for each row, but matters just where a row turns vision on.
  use({ visionBaseUrl: provider.url, ...settings });
  if (outcome) write.mockImplementation(outcome);
  provider.answer(...answers);
  await say('u', REQUEST, THUMBNAIL);
  expect(pictures()).toEqual(expected);
  await say('v', '谢谢');
  // With four requests expected at indices 0 to 3, index 4 is the first one after the task.
  expect(pictures()[expected.length]).toBe(0);
});

test('a model that calls tools may only quote a tag from the picture, and can still do what the user wants', async () => {
  noteToolCall({ baseUrl: provider.url, model: 'main' });
  provider.answer(TAG, wants(), done);
  await say('u', REQUEST, THUMBNAIL);
  // The tag in the first answer has saved nothing: with the picture in sight, it may be a
  // quotation. The one save comes from the tool call after it.
  expect(write.mock.calls.map(([args]) => args)).toEqual([{}]);
  provider.answer(TAG, done);
  await say('v', '再存一份');
  // The mock's calls add up over both messages. This time no picture is in sight, so the same tag
  // is carried out.
  expect(write.mock.calls.map(([args]) => args)).toEqual([{}, { path: '/诗.md', content: '床前明月光' }]);
});

test('a long task doesn’t push its picture out of the dialogue', async () => {
  // Fifteen replies with words of their own make the dialogue long. With the closing words and the
  // question whether she is done, that makes 17 requests.
  const steps = Array.from({ length: 15 }, (_, at) => wants(`第 ${at} 句抄好了。`));
  provider.answer(...steps, done);
  await say('u', REQUEST, THUMBNAIL);
  expect(pictures()).toEqual(Array.from({ length: 17 }, () => 1));
});

test('a fallback model that takes no pictures goes on without, and is asked with one only once', async () => {
  use({ fallbackChatModels: [{ providerId: 'p', model: 'blind' }] });
  const blind = speaks({ text: '抄好了。', refuses: ['image_url'] });
  // The answers are used up in order, whichever model asks. The third refuses the picture, so the
  // fourth, a save, goes to the same model asked again without it. Then the main model fails once
  // more, and the last answer meets the fallback, which now gets no picture from the start.
  provider.answer(wants(), json({}, 503), blind, wants(), json({}, 503), blind);
  await say('u', REQUEST, THUMBNAIL);
  const asked = provider.requests.map(({ json: { model } }, at) => [model, pictures()[at]]);
  expect(asked.slice(0, 6)).toEqual([
    ['main', 1],
    ['main', 1],
    ['blind', 1],
    ['blind', 0],
    ['main', 1],
    ['blind', 0],
  ]);
  // The model that goes without is told that the picture is no longer before its eyes.
  expect(provider.requests[3]!.body).toContain('已经不在眼前');
  expect(conversation.messages.at(-1)!.text).toBe('抄好了。');
});

test('a model that refuses the user’s new picture isn’t asked without it', async () => {
  provider.answer(speaks({ refuses: ['image_url'] }));
  await say('u', REQUEST, THUMBNAIL);
  // One request and no second try, and the user's message is still the only one: she doesn't
  // answer as if she had seen the picture.
  expect([pictures(), conversation.messages.length]).toEqual([[1], 1]);
});

test('a task that the user interrupts keeps its picture, also for the reply that takes it up again', async () => {
  // Holds the first save open, so that the second message surely arrives in the middle of a step.
  const saved = Promise.withResolvers<OperationResult>();
  write.mockReturnValueOnce(saved.promise);
  provider.answer(wants(), speaks({ text: '还在抄。' }), wants(), done);
  const first = say('u', REQUEST, THUMBNAIL);
  await vi.waitUntil(() => write.mock.calls.length === 1);
  const second = say('v', '好了吗？');
  await vi.waitUntil(() => conversation.messages.some(({ text }) => text === '还在抄。'));
  saved.resolve({ ok: true, text: '已保存' });
  await Promise.all([first, second]);
  // The reply that takes the task up again may start after both messages are dealt with, so its
  // last words are awaited before settled() can be relied on.
  await vi.waitUntil(() => conversation.messages.at(-1)!.text === '抄好了。');
  await settled();
  // How many requests there are may depend on timing, so each is compared with 1, and the next
  // line makes sure that there were enough of them.
  expect(pictures()).toEqual(provider.requests.map(() => 1));
  expect(provider.requests.length).toBeGreaterThan(3);
  await say('w', '谢谢');
  expect(pictures().at(-1)).toBe(0);
});

test.each([
  ['of a task', REQUEST, '存成什么格式？', 1],
  ['in mere talk', '好看吗？', '好看。是你拍的吗？', 0],
])('after a question of hers, the picture stays for the answer where she needs it: %s', async (...row) => {
  const [, text, question, expected] = row;
  provider.answer(speaks({ text: question }), done);
  await say('u', text, THUMBNAIL);
  await say('v', '嗯，纯文本');
  // Index 1 is the reply to the user's answer, as her question is followed by no request of its
  // own.
  expect(pictures()[1]).toBe(expected);
  await say('w', '谢谢');
  expect(pictures().at(-1)).toBe(0);
});

test('the phone’s screen is shown beside the user’s picture, and once', async () => {
  write.mockImplementationOnce(async (_, { run }) => {
    run.attachPicture('data:image/png;base64,Screen');
    return { ok: true, text: '已截图' };
  });
  provider.answer(wants(), wants(), done);
  await say('u', REQUEST, THUMBNAIL);
  expect([pictures(), count('Screen')]).toEqual([
    [1, 1, 1, 1],
    [0, 1, 0, 0],
  ]);
  // The screen comes in the last message of the request after the step, as the last part but one.
  expect(provider.requests[1]!.json.messages.at(-1).content.at(-2).image_url.url).toMatch(/Screen$/);
});

const unreadable = json({ error: { message: 'Could not process image' } }, 400);

test.each(['openai-compatible', 'anthropic', 'openai-responses'])(
  'a picture to which no reply has come is seen with the next message, unless the service refuses it: %s',
  async (apiFormat) => {
    use({ apiFormat });
    // Missing credit says nothing against the picture, so it goes along with the next message.
    provider.answer(json({ error: { message: 'Out of credit' } }, 402), speaks());
    await say('u', REQUEST, THUMBNAIL);
    await say('v', '看到了吗？');
    expect(pictures()).toEqual([1, 1]);

    // Fails as long as the picture is in the request. The last message can therefore get its reply
    // only if the refused picture is left out.
    provider.answer((...received) => (received[0].body.includes(PICTURE) ? unreadable : speaks())(...received));
    await say('w', '再看看这张', THUMBNAIL);
    expect(conversation.messages.at(-1)!.id).toBe('w');
    await say('x', '怎么了？');
    expect(conversation.messages.at(-1)).toMatchObject({ role: 'ai', text: '你好。' });
  },
);

test('a question that follows in a message of its own is about the picture, too', async () => {
  const DESCRIBED = '静夜思全文';
  use({ visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' });
  // Holds back the description until the second message is being answered; otherwise the two would
  // simply follow each other.
  const looked = Promise.withResolvers<void>();
  provider.answer(async (...received) => {
    await looked.promise;
    return speaks({ text: DESCRIBED })(...received);
  }, speaks());
  const first = say('u', '', THUMBNAIL);
  await vi.waitUntil(() => provider.requests.length === 1);
  const second = say('v', '这是谁写的？');
  await vi.waitUntil(() => state.thinkingMessageId === 'v');
  looked.resolve();
  await Promise.all([first, second]);
  // The picture goes to the vision model alone. The later requests have its description instead,
  // including the one for the question without a picture.
  expect([pictures(), count(DESCRIBED)]).toEqual([
    [1, 0, 0],
    [0, 1, 1],
  ]);
});

test.each(['failed', 'stopped'])(
  'after a %s reply, the picture is there for another try, and paid for once',
  async (how) => {
    use({ visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' });
    // 200 × 4 characters, and the signature at the very end: whoever finds the signature has the
    // whole description, and whoever finds just the verses has a shortened one.
    const described = `${'一页诗。'.repeat(200)}署名李白`;
    provider.answer(speaks({ text: described }), how === 'failed' ? json({}, 503) : silence);
    const sent = say('u', REQUEST, THUMBNAIL);
    if (how === 'stopped') {
      // The first request was for the description, so the second is her reply, which never comes
      // and can be stopped.
      await vi.waitUntil(() => provider.requests.length === 2);
      stopAiReply();
    }
    await sent;
    provider.answer(wants(), done);
    // Another try passes the same message again. say() would add a second one and keep its picture
    // anew.
    await handleUserInput(conversation.messages[0]!);
    await settled();
    const asked = provider.requests.map(({ json: { model } }) => model);
    expect(asked.filter((model) => model === 'vl')).toHaveLength(1);
    // Each step has all of the description. Later, the persona remembers how it begins.
    expect(count('署名李白')).toEqual(asked.map((model) => (model === 'vl' ? 0 : 1)));
    await say('v', '谢谢');
    // The signature is gone but over a hundred of the verses are left, so the description was cut
    // and not dropped.
    expect([count('署名李白').at(-1), count('一页诗').at(-1)! > 100]).toEqual([0, true]);
  },
);

test('a task that breaks off, and of which a notice says so, goes on with its picture', async () => {
  provider.answer(wants(), json({ error: { message: 'Out of credit' } }, 402));
  await say('u', REQUEST, THUMBNAIL);
  expect(conversation.messages.at(-1)!.text).toContain('跟我说一声「继续」');
  // Empties the list itself, so that the counts begin with the message that resumes the task.
  provider.requests.length = 0;
  provider.answer(done);
  await say('v', '继续');
  await say('w', '谢谢');
  expect(pictures()).toEqual([1, 0]);
});

test('another try goes by what the user has chosen since', async () => {
  use({ visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' });
  provider.answer(speaks({ text: '一堵墙' }), json({ error: { message: 'Out of credit' } }, 402));
  await say('u', REQUEST, THUMBNAIL);
  const again = async () => {
    provider.requests.length = 0;
    await handleUserInput(conversation.messages[0]!);
    return provider.requests.map(({ json: { model } }, at) => [model, pictures()[at]]);
  };
  // Changed in place, since use() would reset the other settings. A description by the former
  // model no longer counts, so the new one is asked.
  state.settings.visionModel = 'vl-max';
  provider.answer(speaks({ text: '静夜思' }), json({ error: { message: 'Out of credit' } }, 402));
  expect(await again()).toEqual([
    ['vl-max', 1],
    ['main', 0],
  ]);
  state.settings.visionEnabled = false;
  provider.answer(wants(), done);
  await again();
  // again() returns once the message is handled, which may be before the steps of the reply are
  // done.
  await settled();
  // With vision off, the main model gets the picture itself, and the earlier description must not
  // stand beside it.
  expect([pictures(), count('静夜思')]).toEqual([
    [1, 1, 1],
    [0, 0, 0],
  ]);
});

test('a reminder that comes meanwhile is written without it', async () => {
  provider.answer(json({ error: { message: 'Out of credit' } }, 402), speaks());
  await say('u', REQUEST, THUMBNAIL);
  // The picture still waits for a reply here, but a request that isn't about the message must
  // neither show it nor cost as much.
  await callAI('提醒我喝水', { conversation, request: '喝水' });
  expect(pictures()).toEqual([1, 0]);
});

test('a picture of a plug-in’s message stays as well', async () => {
  // Here the message itself holds the whole picture and nothing is kept apart, so say() isn't
  // used.
  const sent = message('u', 'user', { text: REQUEST, imageDataUrl: `data:image/png;base64,${PICTURE}` });
  conversation.messages.push(sent);
  provider.answer(wants(), done);
  await handleUserInput(sent);
  await settled();
  expect(pictures()).toEqual([1, 1, 1]);
});
