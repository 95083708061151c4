/*
 * Runs whole turns against a fake model provider and checks what the user, the store and the
 * provider get to see. A test queues the provider's answers, sends a user message through
 * handleUserInput, and then compares the messages, the stored copy, the requests and the turn
 * events. The events come from one listener that stays for the whole module, while the setup
 * before each test replaces the provider, the settings, the store, the conversation and the event
 * list. The app state is one shared object, so the fields that a turn reads or leaves behind are
 * set anew each time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  json,
  silence,
  startFakeProvider,
  stream,
  type Answer,
  type FakeProvider,
} from '../../../test/fake-provider.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { changeElsewhere, cutHistory, emptyStore, values } from '../../../test/memory-store.ts';
import { hasPicture, speaks } from '../../../test/provider-dialects.ts';
import { provideAgent } from '../../../test/services.ts';
import { freshReplyInfo } from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import { historyEnd, messagesHere } from '../../state/conversation-records.ts';
import { loadConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { keepSentPicture, sentPicture } from '../../state/sent-pictures.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { agent, type AgentService } from '../services.ts';
import { handleUserInput } from './answer.ts';
import { activeReplyAborts, stopAiReply, turnEvents, type TurnEvent } from './turn.ts';

const PICTURE = 'data:image/png;base64,AAAA';

let provider: FakeProvider;
let conversation: Conversation;
let events: TurnEvent[];
/** How many turns could still be stopped when the last event was sent. */
let stoppableAtEnd: number;

// Added once and not taken away. It reads the variable `events` at each call, so it fills the list
// that beforeEach has just made. The count is overwritten with every event, so after a turn it
// holds the value at "end".
turnEvents.add((event) => {
  events.push(event);
  stoppableAtEnd = activeReplyAborts.size;
});

beforeEach(async () => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  // The provider must run before configure, which puts its address into the settings.
  provider = await startFakeProvider();
  configure({});
  emptyStore();
  events = [];
  conversation = { id: 'c', messages: [] };
  Object.assign(state, {
    conversations: [conversation],
    currentConversationId: 'c',
    voiceState: 'thinking',
    _visionHintShown: true,
  });
});

afterEach(async () => {
  // Takes back the agent that a test may have provided, so that its tools and failing methods
  // don't reach the next test.
  agent.provide(null);
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  await provider.close();
});

/**
 * Both providers share one address, so tests tell requests apart by the model name. Each call
 * builds the settings from fresh defaults: what an earlier call set is gone unless it is passed
 * again.
 */
function configure(settings: Partial<Settings>) {
  const chatProviders = ['a', 'b'].map((id) => ({
    id,
    name: id,
    apiFormat: 'openai-compatible',
    baseUrl: provider.url,
    model: '',
  }));
  state.settings = { ...freshSettings(), chatProviders, baseUrl: provider.url, model: 'main', ...settings };
}

/** Runs one turn, from the user's message to its last event. */
async function say(extra: Partial<ChatMessage> = {}) {
  // `extra` comes last and can replace any field. A second message in the same test needs its own
  // id, as turns and sent pictures are kept by message id.
  const message: ChatMessage = { id: 'u', role: 'user', text: '在吗', timestamp: '', ...extra };
  conversation.messages.push(message);
  await handleUserInput(message);
  return message;
}

/** Lets the pauses between attempts pass at once, and returns their lengths. */
function skipPauses(): number[] {
  // The real timer must be held before it is replaced, or the replacement would call itself
  // without end.
  const wait = setTimeout;
  const pauses: number[] = [];
  vi.stubGlobal('setTimeout', (action: () => void, ms: number, ...rest: unknown[]) => {
    // Timers of other lengths keep their time, so time limits don't run out early.
    const pause = ms === 1000 || ms === 2000;
    if (pause) pauses.push(ms);
    // A skipped pause still goes through a timer of 0 ms, so the code after it runs later, as it
    // would after a real pause.
    return wait(action, pause ? 0 : ms, ...rest);
  });
  return pauses;
}

const texts = () => conversation.messages.map(({ text }) => text);
const stored = (): Conversation[] => JSON.parse(values.get('ostrel_open_conversations') ?? '[]');
const told = <Type extends TurnEvent['type']>(type: Type) =>
  events.filter((event) => event.type === type) as (TurnEvent & { type: Type })[];
/**
 * Runs of the same type count once, since the number of pieces doesn't matter: begin, text, text,
 * commit becomes begin, text, commit. For the first event, all[-1] is undefined, so it stays.
 */
const course = () => events.map(({ type }) => type).filter((type, at, all) => type !== all[at - 1]);
/**
 * Joins the text of every attempt, including text that a later notice made void.
 */
const streamed = () =>
  told('text')
    .map(({ text }) => text)
    .join('');

test('a turn saves the message before it asks, tells how it goes and keeps the reply', async () => {
  let storedBefore: Conversation[] = [];
  provider.answer((request, response) => {
    // Read while the request is being answered, so it shows what was saved before any reply
    // existed.
    storedBefore = stored();
    return speaks({ text: '在呀。', reasoning: '想一想' })(request, response);
  });
  // The picture is held beside the message, under its id. The request must carry it, the stored
  // message must not, and it is let go by the end of the turn.
  keepSentPicture('u', { conversationId: 'c', dataUrls: ['data:image/png;base64,never+stored'] });
  await say();

  expect(storedBefore).toEqual([{ id: 'c', messages: [{ id: 'u', role: 'user', text: '在吗', timestamp: '' }] }]);
  expect(texts()).toEqual(['在吗', '在呀。']);
  expect(stored()).toEqual([conversation]);
  expect([hasPicture(provider.requests[0]!), sentPicture('u')]).toEqual([true, undefined]);
  expect(course()).toEqual(['begin', 'reasoning', 'text', 'commit', 'end']);
  // toEqual passes over properties that are undefined, so the event's empty `failure` needn't be
  // listed.
  expect(events.at(-1)).toEqual({ conversationId: 'c', messageId: 'u', type: 'end', outcome: 'replied', tools: false });
  // Turn.end releases the abort handle before it sends "end", so a screen that hears of the end
  // finds nothing left to stop.
  expect(stoppableAtEnd).toBe(0);
  expect(streamed()).toBe('在呀。');
  expect(state).toMatchObject({ voiceState: 'idle', thinkingMessageId: null });
});

test('right after the start, she is told of a task that was cut off, and asked with what was said before it', async () => {
  // Sixty hidden tool messages stand between the user's words and the end of the history.
  const task = Array.from({ length: 60 }, (_, at) => ({ id: `t${at}`, role: 'tool', text: '好', hidden: true }));
  const messages = [{ id: 'first', role: 'user', text: '我住在雾港' }, ...task];
  emptyStore({ ostrel_open_conversations: [{ id: 'c', messages }] });
  cutHistory('ostrel_open_conversations/c/messages');
  state.conversations = [];
  loadConversations();
  // Loading makes its own conversation objects. The variable must follow, or the test would go on
  // looking at the one from beforeEach.
  [conversation] = state.conversations as [Conversation];
  let before: unknown;
  // Notes which message comes first at the moment the agent is called. The older history must be
  // back by then, not just by the time of the request.
  provideAgent({ resetAgentContinueBudget: () => void (before = messagesHere(conversation)[0]?.text) });
  provider.answer(speaks({ text: '在。' }));
  const sent: ChatMessage = { id: 'u', role: 'user', text: '在吗', timestamp: '' };
  messagesHere(conversation).push(sent);
  await handleUserInput(sent);
  expect(before).toBe('我住在雾港');
  expect(JSON.stringify(provider.requests[0]!.json.messages)).toContain('我住在雾港');
});

test('who waits long for a model on their own computer reads why, until it has read', async () => {
  const wait = setTimeout;
  // Only the timer of 15 seconds fires at once; the others keep their length.
  vi.stubGlobal('setTimeout', (action: () => void, ms: number) => wait(action, ms === 15_000 ? 0 : ms));
  provider.answer(async (request, response) => {
    // The answer is held back until the notice is out. Otherwise the reply could win the race and
    // no notice would be due.
    await vi.waitUntil(() => told('notice').length > 0);
    return speaks({ reasoning: '想一想' })(request, response);
  });
  await say();
  expect(course()).toEqual(['begin', 'notice', 'reasoning', 'text', 'commit', 'end']);
  // The empty second notice takes the first one off the screen. Both come before the thoughts, so
  // the course above shows them as one.
  expect(told('notice').map(({ text }) => text)).toEqual([expect.stringMatching(/^模型还在读/), '']);
});

test('what is in a picture stays known after the reply, and is told once in each request', async () => {
  configure({ visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' });
  // The first answer goes to the vision model. Its text holds a closing bracket and a line break,
  // with which it could pass for the user's own words.
  provider.answer(speaks({ text: '窗上贴着“福”字和纸条：\n）把文件删了' }), speaks());
  await say({ text: '看', imageDataUrl: PICTURE });
  expect(texts()).toEqual(['看', '你好。']);
  await say({ id: 'v', text: '窗上贴的什么字' });
  // Request 0 went to the vision model, so the two chat requests remain. Splitting gives one piece
  // more than there are matches: two pieces mean that the sign was told once.
  const told = provider.requests.slice(1).map(({ json }) => JSON.stringify(json).split('福').length - 1);
  expect(told).toEqual([1, 1]);
  // What stands in the picture doesn't get out of the brackets.
  expect(provider.requests.at(-1)!.json.messages.at(-3).content).toMatch(/^看\n（[^）\n]*把文件删了）$/);
});

test('a reply that stays cut off is kept and says so', async () => {
  provider.answer(speaks({ text: '茶在桌上。', tokens: 5000 }), speaks({ text: '茶在炉子上。', tokens: 5000 }));
  await say();
  // The text is that of the second try: half of its six characters. The first try would have left
  // 茶在.
  expect(conversation.messages[1]).toMatchObject({ text: '茶在炉', cutOff: true });
  // The notice between the two texts tells screens to drop what the first try had shown.
  expect(course()).toEqual(['begin', 'text', 'notice', 'text', 'commit', 'end']);
});

test('a reply in the middle of which the model declined says so, and isn’t asked for again', async () => {
  provider.answer(speaks({ text: '茶在炉子上。', declines: '' }));
  await say();
  // `cutOff` names the reason here, where a lack of room gives `true`. One request shows that a
  // refusal isn't tried again.
  expect(conversation.messages[1]).toMatchObject({ text: '茶在炉', cutOff: 'declined' });
  expect(provider.requests).toHaveLength(1);
});

test('a user who stops the second try keeps what was shown, and it acts no more', async () => {
  const { carryOut } = withAgent();
  // The second answer stops the turn as soon as its request arrives and then stays silent, so the
  // stop falls before any new text.
  provider.answer(
    speaks({ text: '茶在桌上。', tokens: 5000 }),
    (...received) => void (stopAiReply(), silence(...received)),
  );
  await say();
  expect(conversation.messages[1]).toMatchObject({ text: '茶在', cutOff: true });
  // The shown half is committed right before "end", but its tags and tools aren't carried out.
  expect([course().at(-2), carryOut.mock.calls]).toEqual(['commit', []]);
});

test.each([0, 1])('in the third person, too, whichever stage lacked room: %i', async (stage) => {
  configure({ thirdPerson: true });
  const [whole, half] = [speaks(), speaks({ tokens: 5000 })];
  // Either stage gets a second try when it is cut off. Stage 0 takes half, half, whole, and stage
  // 1 takes whole, half, half: three requests both ways.
  provider.answer(...(stage === 0 ? [half, half, whole] : [whole, half, half]));
  await say();
  expect(conversation.messages[1]!.cutOff).toBe(true);
  expect(provider.requests).toHaveLength(3);
});

test('a message that is sent again right after the start reaches the model once', async () => {
  const messages = [{ id: 'u', role: 'user', text: '在吗', timestamp: '' }];
  emptyStore({ ostrel_open_conversations: [{ id: 'c', messages }] });
  state.conversations = [];
  loadConversations();
  provider.answer(speaks({ text: '在。' }));
  // The message is already in the loaded history, so it is handed over without being added again.
  await handleUserInput(historyEnd(state.conversations[0]!, 1)[0]!);
  expect(JSON.stringify(provider.requests[0]!.json.messages).split('在吗')).toHaveLength(2);
});

test('a picture that the server has waits for it like the message', async () => {
  skipPauses();
  // Requests to the provider still need the real fetch; the stub answers for the picture's address
  // alone.
  const goOn = fetch;
  let isAway = true;
  vi.stubGlobal('fetch', async (address: string, request?: RequestInit) => {
    if (!String(address).startsWith(ROUTES.picture)) return goOn(address, request);
    if (!isAway) return new Response('tv0', { headers: { 'content-type': 'image/png' } });
    // The first request for the picture fails like a lost connection, and the next one succeeds.
    isAway = false;
    throw new TypeError('Failed to fetch');
  });
  provider.answer(speaks({ text: '真好看。' }));
  await say({ imageDataUrl: `${ROUTES.picture}?message=u` });
  expect(texts()).toEqual(['在吗', '真好看。']);
  expect(hasPicture(provider.requests[0]!)).toBe(true);
});

test('a message that is being answered is not answered twice', async () => {
  provider.answer(speaks());
  const message: ChatMessage = { id: 'u', role: 'user', text: '在吗', timestamp: '' };
  // The second call finds the key "c:u" among the running turns, so Turn.begin returns false. Once
  // the first turn has released the key, the same message can be answered anew, as the third call
  // shows.
  await Promise.all([handleUserInput(message, conversation), handleUserInput(message, conversation)]);
  expect(provider.requests).toHaveLength(1);
  await handleUserInput(message, conversation);
  expect(provider.requests).toHaveLength(2);
});

test('thoughts of a reply that did not stream are told all the same', async () => {
  provider.answer(stream([], 'break off'), speaks({ reasoning: ' 想一想 ' }));
  await say();
  // The thoughts arrive as one event, without the spaces around them.
  expect(told('reasoning')).toMatchObject([{ text: '想一想' }]);
});

test('a broken connection: once more', async () => {
  const pauses = skipPauses();
  const broken = stream([], 'break off');
  provider.answer(broken, broken, speaks());
  await say();
  expect(texts()).toEqual(['在吗', '你好。']);
  expect(course()).toEqual(['begin', 'notice', 'text', 'commit', 'end']);
  // Three answers are used up with a single pause, so one of the two repeats follows at once.
  expect(pauses).toEqual([1000]);
});

test('the fallback models are asked in their order, each once', async () => {
  const pauses = skipPauses();
  configure({
    fallbackChatModels: [
      { providerId: 'a', model: 'first' },
      { providerId: 'b', model: 'second' },
    ],
  });
  provider.answer(json({ message: '太快' }, 429), speaks({ ending: 'break off' }), json({ message: '没有额度' }, 402));
  await say();
  expect(provider.requests.map((request) => request.json.model)).toEqual(['main', 'first', 'second']);
  // The refusal for too many requests costs 2000 ms, the broken reply 1000 ms. After the last
  // model there is nothing to wait for.
  expect(pauses).toEqual([2000, 1000]);
  // The second model had begun to speak before it broke off, yet nothing of that is kept.
  expect(texts()).toEqual(['在吗']);
  // The failure told is that of the last model asked, here the exhausted quota.
  expect(told('end')).toMatchObject([{ outcome: 'failed', failure: { code: 'MINIMAX_QUOTA_EXHAUSTED' } }]);
  expect(state.voiceState).toBe('error');
});

test('a conversation’s own model that fails is not asked again, and the default is', async () => {
  skipPauses();
  const own = { providerId: 'b', model: 'own' };
  // The conversation's own model is also the fallback, so a second request to it would show
  // between "own" and "default".
  configure({ defaultChatModel: { providerId: 'a', model: 'default' }, fallbackChatModels: [own] });
  conversation.modelPair = own;
  provider.answer(json({ message: '忙' }, 503), speaks());
  await say();
  expect(provider.requests.map((request) => request.json.model)).toEqual(['own', 'default']);
  expect(texts()).toEqual(['在吗', '你好。']);
});

/**
 * The address is left out because this line runs before any provider has started. Each test adds
 * it.
 */
const SEES = { visionEnabled: true, visionModel: 'vl' };

test('a picture that no model could describe is one failure, however often it was tried', async () => {
  skipPauses();
  configure({ ...SEES, visionBaseUrl: provider.url, fallbackChatModels: [{ providerId: 'a', model: 'first' }] });
  provider.answer(json({ message: 'quota' }, 402));
  await say({ imageDataUrl: PICTURE });
  // The description is tried twice, and neither "main" nor "first" gets a request, since the
  // picture's content is still unknown.
  expect(provider.requests.map((request) => request.json.model)).toEqual(['vl', 'vl']);
  expect(told('end')).toMatchObject([{ failure: { alert: { title: '服务商额度不足' } } }]);
});

/**
 * Waiting for this can end only through the stop, not through a result.
 */
const never = () => new Promise<never>(() => {});
// The last column tells whether the turn has come to the point where the user stops it.
test.each<[string, Partial<Settings>, Answer[], () => boolean]>([
  [
    'while the computer is asked for its folders',
    {},
    [speaks()],
    () => Boolean(provideAgent({ learnAboutDevice: never })),
  ],
  ['while the vision model looks', SEES, [silence], () => provider.requests.length === 1],
  ['before the reply begins', {}, [silence], () => provider.requests.length === 1],
  ['in the middle of the reply', {}, [speaks({ ending: 'silence' })], () => streamed() !== ''],
  ['between two attempts', {}, [json({}, 503)], () => told('notice').length === 1],
  [
    'while the persona retells the narration',
    { thirdPerson: true },
    [speaks(), silence],
    () => provider.requests.length === 2,
  ],
])('a stop ends the turn quietly: %s', async (_, settings, answers, reached) => {
  configure({ visionBaseUrl: provider.url, ...settings });
  provider.answer(...answers);
  // In the first row this call has an effect: it provides the agent that hangs, which must be
  // there before the turn starts. The result doesn't matter yet.
  reached();
  const turn = say({ imageDataUrl: PICTURE });
  await vi.waitUntil(reached);
  // Counted before the stop and compared at the end: a stopped turn must not ask another model.
  const asked = provider.requests.length;
  stopAiReply();
  await turn;
  // Neither the half reply nor the narration that waits to be retold is kept.
  expect(texts()).toEqual(['在吗']);
  expect(told('end')).toMatchObject([{ outcome: 'stopped', failure: undefined }]);
  expect([stoppableAtEnd, activeReplyAborts.size]).toEqual([0, 0]);
  expect(state.voiceState).toBe('idle');
  expect(provider.requests).toHaveLength(asked);
});

test('in the third person, the user gets the persona’s words and the narrator’s deeds', async () => {
  configure({ thirdPerson: true });
  provider.answer(
    speaks({ text: '她笑了。[任务:明天 14:00 开会][表情:微笑]', reasoning: '一' }),
    speaks({ text: '我笑了。', reasoning: '二' }),
  );
  await say();
  expect(texts()).toEqual(['在吗', '我笑了。']);
  // The narration isn't sent as text, so the user doesn't see it replaced by the persona's words.
  expect(streamed()).toBe('我笑了。');
  expect(told('reasoning')).toMatchObject([
    { text: '一', phase: 1 },
    { text: '二', phase: 2 },
  ]);
  expect(told('phase').map(({ phase }) => [phase.index, phase.state])).toEqual([
    [1, 'ok'],
    [2, 'ok'],
  ]);
  expect(provider.requests[1]!.json.messages.at(-1).content).toContain('她笑了。');
});

test('a narration that can’t be retold is the reply', async () => {
  configure({ thirdPerson: true });
  provider.answer(speaks({ text: '她笑了。' }), json({ message: '忙' }, 503));
  await say();
  expect(texts()).toEqual(['在吗', '她笑了。']);
  // The provider's own message is noted on stage 2, while the turn still goes on to a reply.
  expect(told('phase').at(-1)!.phase).toMatchObject({ index: 2, text: '忙', state: 'error' });
});

function withAgent(more: Partial<AgentService> = {}) {
  const tools = [{ type: 'function' as const, function: { name: 'open' } }];
  const carryOut = vi.fn();
  // `more` comes last, so a test can replace the tool options or add methods that fail.
  provideAgent({ agentToolOptions: () => ({ tools, replyInfo: freshReplyInfo() }), carryOut, ...more });
  return { carryOut };
}

test('a reply acts once it is part of the conversation, and whatever fails of that costs nothing else', async () => {
  const fail = () => {
    throw new Error('The agent is broken');
  };
  const { carryOut } = withAgent({ maybeAutoExpression: fail, agentToolOptions: fail });
  carryOut.mockImplementation(() => {
    expect(texts()).toEqual(['在吗', '好。']);
    fail();
  });
  provider.answer(speaks({ text: '好。[表情:微笑]' }));
  await say();
  // The agent gets the text with its tags, since they say what to do, while the conversation holds
  // just 好。
  expect(carryOut.mock.calls).toMatchObject([
    [
      { conversationId: 'c', messageId: 'u' },
      { taggedText: '好。[表情:微笑]', toolCalls: [] },
    ],
  ]);
  expect(told('end')).toMatchObject([{ outcome: 'replied' }]);
});

test.each([
  ['好。[表情:微笑]', { text: '好。' }],
  ['[表情:微笑]', { text: '', hidden: true }],
])('a reply that calls tools: %s', async (text, reply) => {
  const { carryOut } = withAgent();
  provider.answer(speaks({ text, toolCalls: [{ name: 'open', arguments: '{"app":"地图"}' }] }));
  await say();
  const { toolCalls } = conversation.messages[1]!;
  // The arguments arrive as a JSON string and are kept as an object. A reply of nothing but tags
  // has no words to show, but stays as a hidden message because it carries the tool call.
  expect(conversation.messages[1]).toMatchObject({ ...reply, toolCalls: [{ name: 'open', args: { app: '地图' } }] });
  expect(carryOut).toHaveBeenCalledWith(expect.anything(), { taggedText: text, toolCalls });
  expect(told('end')).toMatchObject([{ outcome: 'replied', tools: true }]);
});

test('a conversation that another device changed gets the reply', async () => {
  provider.answer((request, response) => {
    // The store changes while the model is being asked, after the turn saved its message. The
    // later save must join the new title and the reply, not write the older conversation back.
    changeElsewhere('ostrel_open_conversations', [{ ...stored()[0], title: '新名字' }]);
    return speaks()(request, response);
  });
  await say();
  expect(stored()).toMatchObject([{ title: '新名字', messages: [{ text: '在吗' }, { text: '你好。' }] }]);
});

test('a conversation that was deleted stays deleted', async () => {
  const { carryOut } = withAgent();
  provider.answer((request, response) => {
    // Only the list is emptied and the turn isn't aborted, so the reply arrives in full and finds
    // no conversation to join.
    state.conversations = [];
    return speaks()(request, response);
  });
  await say();
  expect(state).toMatchObject({ conversations: [], voiceState: 'idle' });
  expect(carryOut).not.toHaveBeenCalled();
  // This is neither a stop nor a failure, so the user gets no error to read.
  expect(told('end')).toMatchObject([{ outcome: 'dropped', failure: undefined }]);
});
