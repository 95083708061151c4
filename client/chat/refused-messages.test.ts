/*
 * Runs whole chat turns, memory summaries and the user impression against two fake providers, and
 * checks what the requests contain after a service has refused something. A test picks the
 * answers, talks through say or answer, and then compares the number of requests and the dialogue
 * in the last one. Conversation, settings and answers are shared module state that beforeEach
 * renews, so the tests must run one after another. A reply counts as positive requests, a failed
 * turn as negative ones.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore } from '../../common/memory.ts';
import { ADDRESSES } from '../../common/services.ts';
import { json, startFakeProvider, stream, type Answer, type FakeProvider } from '../../test/fake-provider.ts';
import { emptyStore } from '../../test/memory-store.ts';
import { message } from '../../test/messages.ts';
import { fetchFrom, type Speech } from '../../test/provider-dialects.ts';
import { answersAs } from '../../test/real-services.ts';
import { deepSeek } from '../../test/refusals.ts';
import { provideAgent, provideMemory } from '../../test/services.ts';
import { agentToolOptions } from '../agent/asking.ts';
import { OPERATIONS } from '../agent/index.ts';
import { carryOut } from '../agent/loop.ts';
import { OstrelOps } from '../agent/ops.ts';
import { agentPromptTexts } from '../agent/prompt-texts.ts';
import { formatRoleplayMemoryForPrompt } from '../memory/prompt/roleplay.ts';
import { requestMemorySummary } from '../memory/summary/index.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { forgetSentPictures, keepSentPicture } from '../state/sent-pictures.ts';
import { freshSettings } from '../state/settings/defaults.ts';
import { requestUserImpression } from './impression.ts';
import { withoutTimeMarks } from './prompt/day-marks.ts';
import { handleUserInput } from './turn/answer.ts';
import { turnEvents } from './turn/turn.ts';

// Vitest hoists this call above the imports, so the modules under test already load with the
// replacement.
vi.mock('../base/pause.ts', () => import('../../test/no-pauses.ts'));

const BAD = '那个词';
const RISK = json(deepSeek('Content Exists Risk').body, 400);
/** Nobody understands this. */
const ODD = json({ error: { message: 'ERR-7' } }, 400);
/**
 * Searches the raw body. JSON leaves these characters unescaped, so the word is found in the
 * system prompt and in tool results as well as in the dialogue.
 */
const isBad = (body: string) => body.includes(BAD);

/** Refuses whatever request has the word, wherever it stands; else answers as a model on the user’s own machine does. */
const strict =
  (speech: Speech = {}, refuses = RISK): Answer =>
  (request, response) =>
    (isBad(request.body) ? refuses : answersAs('ollama', speech))(request, response);

/** Has room for the prompt and some thousand characters. */
const narrow: Answer = (request, response) => {
  // The system prompt doesn't count towards the limit. The 5000 characters are those of the JSON,
  // with its keys and quotes.
  const said = request.json.messages.filter(({ role }: { role: string }) => role !== 'system');
  return JSON.stringify(said).length > 5000
    ? json({ code: 'CONTEXT_TOO_LONG', message: 'The prompt is too long.' }, 400)(request, response)
    : answersAs('ollama')(request, response);
};

let provider: FakeProvider;
let other: FakeProvider;
let conversation: Conversation;
let acting: Promise<void>;
let failure: { code?: string } | undefined;
// Each end of a turn overwrites the failure, so a turn that ends without one clears what an
// earlier turn left. The sign that answer returns depends on this.
turnEvents.add((event) => {
  if (event.type === 'end') failure = event.failure as typeof failure;
});

beforeAll(async () => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  [provider, other] = await Promise.all([startFakeProvider(), startFakeProvider()]);
  for (const operation of OPERATIONS) OstrelOps.define(operation);
  provideMemory({ formatRoleplayMemoryForPrompt });
  provideAgent({
    agentToolOptions,
    promptTexts: agentPromptTexts,
    // The caller gets no promise back, so it is kept in acting. Without waiting for it, answer
    // would count before the tool steps have made their requests.
    carryOut: (...reply) => void (acting = carryOut(...reply)),
  });
});
afterAll(() => Promise.all([provider.close(), other.close()]));

// The settings must be replaced before ask writes the provider's address into them. Request lists
// aren't emptied here, so a test that looks at a whole list first sets its length to 0.
beforeEach(() => {
  emptyStore();
  state.settings = { ...freshSettings(), agentAccess: 'full', apiKey: 'k', model: 'deepseek-flash' };
  state.memoryCore = emptyMemoryCore();
  ask(provider);
  other.answer(answersAs('ollama'));
  provider.answer(strict());
  talk(4);
});

/** What a page has known of the messages ends with it. */
function loadAnew() {
  // The clone consists of new message objects, so nothing that is remembered by object identity
  // fits them any more.
  conversation = structuredClone(conversation);
  state.conversations = [conversation];
}

const ask = ({ url }: FakeProvider) => void (state.settings.baseUrl = url);

/** A conversation of so many messages, some of them with the word. */
function talk(length: number, ...bad: number[]) {
  // Even numbers are the user's and odd ones the model's: talk(12, 1) makes m0 to m11, and the
  // model's message m1 reads 第1句那个词.
  const messages = Array.from({ length }, (_, at) =>
    message(`m${at}`, at % 2 ? 'ai' : 'user', { text: `第${at}句${bad.includes(at) ? BAD : ''}` }),
  );
  conversation = { id: 'c', messages };
  Object.assign(state, { conversations: [conversation], currentConversationId: 'c' });
}

/** Has a message answered, and returns how many requests that took; a minus says that there was no reply. */
async function answer(said: ChatMessage): Promise<number> {
  // Reset first, so that a turn which never gets to carryOut doesn't wait for an earlier turn's
  // promise.
  acting = Promise.resolve();
  // Both providers are counted, so requests to a fallback model are part of the number.
  const before = provider.requests.length + other.requests.length;
  await handleUserInput(said);
  await acting;
  const requests = provider.requests.length + other.requests.length - before;
  return failure ? -requests : requests;
}

/**
 * The id comes from the length before the push: after talk(4), the first message is u4.
 */
function say(text: string): Promise<number> {
  const said = message(`u${conversation.messages.length}`, 'user', { text });
  conversation.messages.push(said);
  return answer(said);
}

/** What the last request had of the dialogue. */
const sent = ({ requests } = provider): string[] =>
  requests
    .at(-1)!
    .json.messages.filter(({ role }: { role: string }) => role !== 'system')
    .map(({ content }: { content: string }) => withoutTimeMarks(content).trim());

test('a message that the service refuses fails, and soon the next ones go through at once', async () => {
  // The word is in the very message to be answered. Leaving out earlier messages can't help, and
  // all four requests fail.
  expect(await say(BAD)).toBe(-4);
  expect(failure).toMatchObject({ code: 'MODEL_DECLINED', status: 400 });
  // strict refuses only bodies with the word, so 2 means one request that still had it and one
  // without. The 1 shows that the next turn leaves it out from the start.
  expect([await say('早'), await say('在吗')]).toEqual([2, 1]);
  expect(sent()).toEqual(['第0句', '第1句', '第2句', '第3句', '早', '你好。', '在吗']);
  // It is still there, and any other service gets it.
  ask(other);
  // The message is held back from the service that refused it, not deleted. One request is enough
  // here, and the word is in it.
  expect(await say('还在吗')).toBe(1);
  expect(sent(other)).toContain(BAD);
});

test('what was said while the service refused everything is known once it answers again', async () => {
  // ODD refuses any body, whatever it says. Such failures prove nothing against a single message,
  // so none may be left out later on their account.
  provider.answer(ODD);
  for (const text of ['在吗', '喂', '我花生过敏']) await say(text);
  provider.answer(strict());
  await say('做宫保鸡丁吧');
  expect(sent()).toContain('我花生过敏');
});

test('a refusal by chance costs no picture that is still in sight', async () => {
  const picture = 'data:image/png;base64,iVBORw0KGgo=';
  conversation.messages[2]!.imageDataUrl = picture;
  keepSentPicture('m2', { conversationId: 'c', dataUrls: [picture] });
  provider.requests.length = 0;
  // Answers are used in turn, and the last one stays for the requests that follow. Here the first
  // request is refused whatever it contains.
  provider.answer(RISK, strict());
  await say('图里右边是什么');
  // Two requests, both with the picture: the repetition after the refusal must not drop it.
  expect(provider.requests.map(({ body }) => body.includes(picture))).toEqual([true, true]);
  // beforeEach doesn't clear the kept pictures, so this test does it for the ones that follow.
  forgetSentPictures(() => true);
});

test('after a reload, when nothing is known of a refused message, she still answers', async () => {
  await say(BAD);
  loadAnew();
  // The number of requests is left open; what counts is that it isn't negative, which means that a
  // reply came.
  expect(await say('早')).toBeGreaterThan(0);
});

test('the same holds where nobody understands why the message was refused', async () => {
  // Only bodies with the word get the odd error here, and the counts must be the same as with the
  // known refusal.
  provider.answer(strict({}, ODD));
  expect(await say(BAD)).toBe(-4);
  expect([await say('早'), await say('在吗')]).toEqual([2, 1]);
});

test.each([
  ['a filter', stream(['data: {"choices":[{"delta":{},"finish_reason":"content_filter"}]}\n\n'])],
  ['a refusal', RISK],
])('%s by chance costs a request and no word', async (_, refuses) => {
  talk(12);
  provider.answer(refuses, strict());
  expect(await say('早')).toBe(2);
  // The 12 messages and the new one make 13, so the second request had left nothing out.
  expect(sent()).toHaveLength(13);
});

// An entry reads "requests: numbers of the missing messages". After a known refusal, the gap of
// eight shrinks to four and then to two. The fourth turn tries message 1 again, which costs a
// refused request, and from then on only that message is missing. After an odd error all twelve
// are missing at first, then six, three and two, so the same point comes one turn later.
test.each([
  ['what is refused', RISK, ['3: 0 1 2 3 4 5 6 7', '1: 0 1 2 3', '1: 0 1', '2: 1', '1: 1']],
  ['what nobody understands', ODD, ['4: 0 1 2 3 4 5 6 7 8 9 10 11', '1: 0 1 2 3 4 5', '1: 0 1 2', '1: 0 1', '2: 1']],
])('what was left out on a refusal comes back with the next messages, but for %s', async (_, refuses, lacking) => {
  // In the cloud, a model reads more than the last few messages.
  vi.stubGlobal('fetch', fetchFrom(provider));
  // The settings name the cloud service while fetch leads to the fake provider, so the code under
  // test chooses its limits as for the real address.
  state.settings.baseUrl = ADDRESSES.deepseek;
  await say('早');
  provider.answer(strict({}, refuses));
  talk(12, 1);
  const missing: string[] = [];
  while (missing.length < 5) {
    const requests = await say('早');
    const known = sent();
    // Compares whole texts. Message 1 has the word after its number and so counts as missing in
    // any case, which fits, as strict accepts no body that contains it.
    const lacks = Array.from({ length: 12 }, (_, at) => at).filter((at) => !known.includes(`第${at}句`));
    missing.push(`${requests}: ${lacks.join(' ')}`);
  }
  expect(missing).toEqual(lacking);
  vi.unstubAllGlobals();
});

test('one word of the memory that is refused doesn’t silence her, and the other memories come back', async () => {
  const words = ['养猫', BAD, '花生', '小舟'];
  // Each word gets an entry of its own, so one can be left out without the others.
  state.memoryCore.preference = words.map((word) => `用户说过${word}`);
  const known: string[] = [];
  while (known.length < 5) {
    const requests = await say('早');
    known.push(`${requests}: ${words.filter((word) => provider.requests.at(-1)!.body.includes(word)).join(' ')}`);
  }
  // The first turn passes only without any of the four. The second already has two back. The third
  // takes two requests, since the refused word is tried once more, and afterwards just that one
  // stays out.
  expect(known).toEqual(['5: ', '1: 花生 小舟', '2: 养猫 花生 小舟', '1: 养猫 花生 小舟', '1: 养猫 花生 小舟']);
});

test.each([
  [
    'breaks down in the middle of its reply',
    stream(['data: {"choices":[{"delta":{"content":"我"}}]}\n\n', 'data: {"error":{"message":"Overloaded"}}\n\n']),
  ],
  ['is behind a firewall', json({ error: { message: 'Just a moment...' } }, 403)],
])('what was said to a service that %s isn’t forgotten', async (_, broken) => {
  provider.answer(broken);
  // Neither a stream that breaks off nor a 403 from a firewall says anything about the message, so
  // the next request must still contain it.
  expect(await say('我失业了')).toBeLessThan(0);
  provider.answer(strict());
  await say('早');
  expect(sent()).toContain('我失业了');
});

test('a refused message that is sent again and passes counts as any other', async () => {
  await say(BAD);
  provider.answer(answersAs('ollama'));
  // The failed turn left no reply, so the last message is the refused one. It goes through answer
  // and not say, which would add a second copy.
  expect(await answer(conversation.messages.at(-1)!)).toBe(1);
  await say('早');
  expect(sent().slice(-3)).toEqual([BAD, '你好。', '早']);
});

// In the first row the third request passes with messages 8 to 11. Message 9 is one of these, so
// the second row needs a fourth, which has nothing but the new words.
test.each([
  ['before the last words', 2, 3, ['第8句', '第9句', '第10句', '第11句', '早']],
  ['among the last words', 9, 4, ['早']],
])('what another model has said is refused %s', async (_, at, requests, read) => {
  talk(12, at);
  expect(await say('早')).toBe(requests);
  expect(sent()).toEqual(read);
});

test('of a refused result she learns that the step is done, and she reads the others', async () => {
  const pages: Record<string, string> = { a: '一篇游记', b: `一篇关于${BAD}的文章` };
  // The model calls the tool read_file, but the operation behind it is registered as file_read.
  OstrelOps.setExec('file_read', async ({ path }) => ({ ok: true, text: pages[String(path)]!, foreign: true }));
  const read = (path: string) => strict({ toolCalls: [{ name: 'read_file', arguments: JSON.stringify({ path }) }] });
  // The first answer to the second result is a refusal.
  provider.answer(read('a'), read('b'), strict(), strict({ text: '第二篇看不了。' }));
  // After her words, she is asked once whether she is done.
  expect(await say('读一下 a 和 b')).toBe(7);
  expect(conversation.messages.at(-1)!.text).toBe('第二篇看不了。');
  const results = () => provider.requests.at(-1)!.json.messages.filter(({ role }: { role: string }) => role === 'tool');
  // The first result keeps its text. In place of the second stands a note which tells her not to
  // repeat the step just to see it.
  expect(results()).toEqual([
    expect.objectContaining({ content: expect.stringContaining('游记') }),
    expect.objectContaining({ content: expect.stringContaining('不要为了看到它再做一次') }),
  ]);
  // A single request shows that the refused text isn't tried again in the next turn, while both
  // results keep their places.
  expect(await say('那就算了')).toBe(1);
  expect(results()).toHaveLength(2);
});

test('a fallback model that takes what the service refuses also takes the steps that follow', async () => {
  const chatProviders = [provider, other].map(({ url }) => ({
    id: url,
    name: url,
    apiFormat: 'openai-compatible',
    baseUrl: url,
    model: '',
  }));
  const [defaultChatModel, fallback] = chatProviders.map(({ id }) => ({ providerId: id, model: 'deepseek-flash' }));
  Object.assign(state.settings, { chatProviders, defaultChatModel, fallbackChatModels: [fallback] });
  OstrelOps.setExec('file_read', async () => ({ ok: true, text: '一篇游记' }));
  // The counts below are taken from the whole lists, so requests of earlier tests have to go.
  other.requests.length = provider.requests.length = 0;
  other.answer(
    answersAs('ollama', { toolCalls: [{ name: 'read_file', arguments: '{"path":"a"}' }] }),
    answersAs('ollama'),
  );
  // The first service is asked four times, as for a refused message without a fallback. The steps
  // after that go straight to the other one.
  await say(`读一下${BAD}`);
  // The step, her words, and the question whether she is done.
  expect([provider, other].map(({ requests }) => requests.length)).toEqual([4, 3]);
});

test('a text that is too long for the model doesn’t keep the next message from it', async () => {
  provider.answer(narrow);
  // 9000 characters in one message exceed the limit of narrow by themselves, so no shortening of
  // the dialogue helps.
  expect(await say('长'.repeat(9000))).toBeLessThan(0);
  expect([await say('早'), await say('在吗')]).toEqual([2, 1]);
  expect(sent()).toEqual(['第0句', '第1句', '第2句', '第3句', '早', '你好。', '在吗']);
});

test('a model on the user’s own machine reads only the last messages', async () => {
  talk(40);
  await say('早');
  // The last 12 of the 40 messages, and the new one.
  expect(sent()).toHaveLength(13);
});

test('a service without room for a long dialogue gets a short one from then on', async () => {
  vi.stubGlobal('fetch', fetchFrom(provider));
  state.settings.baseUrl = ADDRESSES.siliconflow;
  provider.answer(narrow);
  talk(60);
  // Sixty messages with 200 more characters each come to over 12000, far beyond the 5000 of
  // narrow. Twelve of them have about 2400 and fit.
  for (const message of conversation.messages) message.text += '长'.repeat(200);
  expect(await say('早')).toBeGreaterThan(1);
  // One request each: the limit found in the first turn is remembered and not run into again.
  expect([await say('在吗'), await say('吃了吗'), sent().length]).toEqual([1, 1, 13]);
  vi.unstubAllGlobals();
});

test('a model that declines is asked once, and what was said stays', async () => {
  provider.answer(answersAs('ollama', { declines: 'No.' }));
  // The model's own "no" is final for this turn and isn't repeated, unlike the service's refusal,
  // which takes four requests.
  expect(await say('讲个故事')).toBe(-1);
  provider.answer(strict());
  await say('早');
  expect(sent()).toContain('讲个故事');
});

test('a service that fails in the middle of its answer has refused nothing', async () => {
  // The error is the first thing in the stream, before a single word of a reply.
  provider.answer(stream(['data: {"error":{"message":"Overloaded"}}\n\n']));
  expect(await say('讲个故事')).toBeLessThan(0);
  provider.answer(strict());
  await say('早');
  expect(sent()).toContain('讲个故事');
});

/** What the summaries have read so far, by the numbers of the messages. */
function readBySummaries(): number[] {
  // Summary requests are recognized by a heading in their prompt. Refused ones don't count as
  // read, and a message that appears in several parts is counted once, at its first place.
  const accepted = provider.requests.filter(({ body }) => !isBad(body) && body.includes('# 字段规范'));
  const read = accepted.flatMap(({ body }) => [...body.matchAll(/第(\d+)句/g)].map(([, at]) => Number(at)));
  return [...new Set(read)];
}

test.each([
  ['in known words', RISK],
  ['in words that nobody understands', ODD],
])('a summary lacks only the round in which something is refused %s', async (_, refuses) => {
  // Message 33 is the model's and answers message 32, so these two are the round that may be
  // missing.
  talk(80, 33);
  for (const said of conversation.messages) said.text += '长'.repeat(200);
  provider.requests.length = 0;
  provider.answer(strict({ text: '{"preference": ["用户养猫"], "diary": [{"content": "我们聊了猫"}]}' }, refuses));
  expect(await requestMemorySummary('c')).toMatchObject({ ok: true, noted: { preference: ['用户养猫'] } });
  const all = Array.from({ length: 80 }, (_, at) => at);
  // The order is compared too: the parts must be read from the oldest message to the newest.
  expect(readBySummaries()).toEqual(all.filter((at) => at !== 32 && at !== 33));
  // What is refused costs nothing. The last part is understood by what came before it.
  const accepted = provider.requests.filter(({ body }) => !isBad(body));
  expect([accepted.length, accepted.at(-1)!.body.includes('第0句')]).toEqual([6, true]);
});

test('a summary goes without a message that the service has refused again and again', async () => {
  // The word is refused five times here: four times in its own turn and once in the next.
  for (const text of [BAD, '早', '在吗']) await say(text);
  provider.requests.length = 0;
  provider.answer(strict({ text: '{"preference": ["用户养猫"]}' }));
  expect(await requestMemorySummary('c')).toMatchObject({ ok: true });
  // The summary still tries the message once, then goes on without it.
  expect(provider.requests.map(({ body }) => isBad(body))).toEqual([true, false]);
});

test('a summary that is refused by chance lacks nothing, and costs nothing more', async () => {
  talk(30);
  provider.requests.length = 0;
  provider.answer(RISK, strict({ text: '{"preference": ["用户养猫"]}' }));
  expect(await requestMemorySummary('c')).toMatchObject({ ok: true });
  // The refused request and one that passes: the text isn't split into smaller parts after a
  // single refusal.
  expect(provider.requests).toHaveLength(2);
});

test.each([
  ['something new', ['用户养猫']],
  ['nothing', []],
])('one word of the memory that is refused doesn’t keep a summary from noting down %s', async (_, preference) => {
  talk(30);
  state.memoryCore.promise = [BAD];
  provider.answer(strict({ text: JSON.stringify({ preference, diary: [] }) }));
  expect(await requestMemorySummary('c')).toMatchObject({ ok: true, noted: { preference } });
  // The accepted request can't have contained the refused promise, yet the promise must still be
  // in the memory afterwards.
  expect(state.memoryCore).toMatchObject({ promise: [BAD], preference });
});

test('the impression of the user comes from what the service accepts', async () => {
  talk(40, 3);
  provider.requests.length = 0;
  expect(await requestUserImpression()).toEqual({ ok: true });
  // strict answers only a body without message 3, so the impression was formed without it, at the
  // third request.
  expect(provider.requests).toHaveLength(3);
});
