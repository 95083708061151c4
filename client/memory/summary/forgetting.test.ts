/*
 * Summarises conversations and forgets words against the real shared `state`, with a scripted chat
 * model, and checks what is left in `state.memoryCore` and what the model was asked. `summarise`
 * puts messages into a conversation, scripts the extraction answer and a default tidying answer,
 * then runs the summary; `sent` reads the requests back. Since a wish to forget is weighed against
 * when something was said, the tests depend on a fixed clock that `forgetOn` moves for a moment.
 * `beforeEach` rebuilds the state that the tests change.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore, type MemoryCore } from '../../../common/memory.ts';
import { callChatAPI } from '../../providers/call-chat.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { forget } from '../forgetting.ts';
import { requestMemorySummary } from './index.ts';

// Vitest hoists the mocks above the imports, so the code under test gets them too. The spread
// keeps the module's other exports real.
vi.mock('../../providers/call-chat.ts', async (original) => ({ ...(await original<object>()), callChatAPI: vi.fn() }));
// Both resolve to nothing, so a summary works on the `state.memoryCore` that the test has set.
vi.mock('../core.ts', () => ({ saveMemoryCore: vi.fn(), readMemoryFirst: vi.fn() }));

const model = vi.mocked(callChatAPI);
/**
 * Counts from 0 since the last `mockReset`, which is the one in `summarise`.
 */
const sent = (request: number) => model.mock.calls[request]![0].map(({ content }) => String(content));

/** What the user and she said on a day, in turn. */
const talk = (month: number, day: number, ...texts: string[]): ChatMessage[] =>
  texts.map((text, at) => {
    // Months are given from 1, but `Date` counts them from 0. Messages follow one another by a
    // minute from 20:00, so the third of a day is at 20:02.
    const timestamp = new Date(2026, month - 1, day, 20, at).toISOString();
    return { id: `${month}/${day}:${at}`, role: at % 2 ? 'ai' : 'user', text, timestamp };
  });

const NOW = new Date(2026, 11, 30);
const HIM = '用户的前男友陆明在杭州';

/** Has a conversation summarised by a model that answers like this, then keeps all that is old and new. */
async function summarise(id: string, messages: ChatMessage[], answer: object) {
  // The reset drops earlier calls and queued answers, so `sent(0)` is this summary's first
  // request. The empty core fills the kinds that the answer leaves out.
  model.mockReset().mockResolvedValueOnce(JSON.stringify({ ...emptyMemoryCore(), ...answer }));
  // Answers the requests for which nothing is queued, normally the tidying. The last message is
  // expected to hold two lines of JSON, the old memory and then the new entries; of the new ones
  // only the preferences are joined.
  model.mockImplementation(async (request) => {
    const [old, fresh] = [...String(request.at(-1)!.content).matchAll(/^\{.*\}$/gm)].map(([json]) => JSON.parse(json));
    return JSON.stringify({ ...old, preference: [...old.preference, ...(fresh.preference ?? [])] });
  });
  const known = state.conversations.find((conversation) => conversation.id === id);
  if (known) known.messages.push(...messages);
  else state.conversations.push({ id, title: '陆明的事', botName: '阿澈', messages });
  return requestMemorySummary(id);
}

async function forgetOn(month: number, day: number, ...words: string[]) {
  // At 21:00 the wish comes after that day's `talk`, which starts at 20:00.
  vi.setSystemTime(new Date(2026, month - 1, day, 21));
  await forget(words);
  vi.setSystemTime(NOW);
}

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  // Only `Date` is faked, so timers and promises run as usual.
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
  state.conversations = [];
  state.userProfile = { name: '', avatar: '', impression: '爱逞强；一提到陆明就沉默' };
  const diary: MemoryCore['diary'][number] = {
    date: '2026年12月1日',
    content: '陆明来找她。我们看了海。',
    essences: ['陆明', '海'],
    conversationId: 'earlier',
    conversationTitle: '陆明',
    timestamp: new Date(2026, 11, 1).toISOString(),
  };
  state.memoryCore = { ...emptyMemoryCore(), preference: ['用户养猫', HIM], diary: [diary] };
  // Vitest runs a returned function after the test.
  return () => vi.useRealTimers();
});

test('what the user has had forgotten isn’t noted until they speak of it again', async () => {
  await forgetOn(12, 28, '前男友', '陆明');
  expect(state.userProfile.impression).toBe('爱逞强');
  // An answer that repeats what was forgotten, even as the wish itself. The diary loses one
  // sentence and keeps the other.
  const careless = {
    diary: [{ date: '2026年12月28日', content: '她让我别提前男友，我答应了。她学会了滑雪。', essences: ['前男友'] }],
    promise: ['阿澈答应不提用户的前男友'],
    preference: ['用户会滑雪', '用户不想再提前男友', '用户不想再提陆明'],
  };
  await summarise('c', talk(12, 28, '我会滑雪了', '真棒', '把前男友忘了吧', '好', '晚安', '晚安'), careless);
  expect(state.memoryCore).toMatchObject({
    promise: [],
    preference: ['用户养猫', '用户会滑雪'],
    diary: [
      { content: '我们看了海。', essences: ['海'], conversationTitle: '' },
      { content: '她学会了滑雪。', essences: [], conversationTitle: '' },
    ],
  });
  // The second request is the tidying, which mustn't pass the words on to the model either.
  expect(sent(1).join() + JSON.stringify(state.memoryCore)).not.toMatch(/陆明|前男友/);

  // Another conversation, from before the wish, is summarised only now.
  await summarise('other', talk(12, 27, '陆明给我发消息了', '别回他'), { preference: ['用户收到陆明的消息'] });
  expect(sent(0)[0]).toContain('用户早就要求忘掉：陆明。');
  expect(state.memoryCore.preference).toEqual(['用户养猫', '用户会滑雪']);

  // Said on the 29th, a day after the wish, so the name may be noted again.
  const again = { preference: ['用户和陆明和好了'] };
  await summarise('other', talk(12, 29, '我和陆明和好了', '真的？'), again);
  expect(sent(0)[0]).not.toContain('用户早就要求忘掉');
  expect(state.memoryCore.preference).toContain('用户和陆明和好了');
});

test('a wish that the user has never confirmed is remembered, and deletes nothing', async () => {
  const wish = '用户不想再提陆明';
  // `forget` is never called here: the wish is merely a noted preference, so the older entry about
  // him has to stay.
  await summarise('c', talk(12, 28, '陆明的事别再提了', '好'), { preference: [wish] });
  expect(state.memoryCore.preference).toEqual(['用户养猫', HIM, wish]);
});

test.each([
  ['joined with the memory', { ...emptyMemoryCore(), preference: ['用户养猫', '用户和陆明滑雪'] }],
  ['noted down as it is', null],
])('what is to be forgotten while a summary is %s doesn’t come back with it', async (_, tidied) => {
  // Not awaited: the helper has reset the model and queued the extraction before it first waits,
  // so the answer queued next serves the second request.
  const summary = summarise('c', talk(12, 28, '陆明会滑雪', '真棒'), { preference: ['用户的朋友陆明会滑雪'] });
  model.mockImplementationOnce(async () => {
    // By now the extracted entries have been filtered once, so they must be filtered again before
    // they are saved.
    await forget(['陆明']);
    return JSON.stringify(tidied);
  });
  expect(await summary).toMatchObject({ ok: true });
  expect(JSON.stringify(state.memoryCore)).not.toContain('陆明');
});

test('what the user has told of themselves stays, without the forgotten', async () => {
  // Each row has a fact and what is left of it; a row without the second goes altogether. Where
  // the fact can't be told without the other person, 某人 takes the place of the name.
  const facts = [
    ['用户叫周小满，28岁，和男友陆明住在杭州', '用户叫周小满，28岁'],
    ['用户对花生过敏，是陆明陪着去医院查出来的', '用户对花生过敏'],
    ['用户和陆明一起开店，对芒果过敏', '用户对芒果过敏'],
    ['用户的前男友陆明在杭州，对花粉过敏'],
    ['用户有哮喘，陆明送过药，他住在楼下', '用户有哮喘'],
    ['用户养猫，是陆明送的', '用户养猫'],
    ['用户和陆明住过上海，现在住在苏州', '用户现在住在苏州'],
    ['用户和陆明都对青霉素过敏', '用户和某人都对青霉素过敏'],
    ['用户认识陆明，是同学'],
    ['用户不想再提陆明'],
    ['陆明在青岛上学，对青霉素过敏'],
  ];
  const plan = [
    { date: '2027年1月5日', content: '去医院看胃病，陆明陪同' },
    { date: '2027年1月6日', content: '陆明来看病，带他去医院' },
  ];
  state.memoryCore = { ...emptyMemoryCore(), preference: facts.map(([fact]) => fact!), plan };
  await forget(['陆明']);
  expect(state.memoryCore.preference).toEqual(facts.flatMap(([, left]) => left ?? []));
  expect(state.memoryCore.plan).toEqual([{ date: '2027年1月5日', content: '去医院看胃病' }]);
  // Forgetting the word that replaced the name doesn't delete that fact.
  await forget(['某人']);
  expect(state.memoryCore.preference).toContain('用户和某人都对青霉素过敏');
});

// The columns are the forgotten word, what the user says weeks later, the fact noted from it, and
// whether that stays. Asking about the name or repeating the wish doesn't lift it. 陆明明 merely
// contains the name, and 不提前 merely looks like 不提.
test.each([
  ['妈妈', '我妈对青霉素过敏', '用户的妈妈对青霉素过敏', true],
  ['面试', '明天去见编辑', '用户明天去面试', true],
  ['陆明', '你还记得陆明是谁吗？', '用户问起过陆明', false],
  ['陆明', '谢谢你再也不提陆明', '用户不想提陆明', false],
  ['陆明', '我说了把陆明忘干净', '用户想忘掉陆明', false],
  ['陆明', '别忘了陆明明天来', '陆明明天来看用户', true],
  ['陆明', '陆明和别人谈恋爱了', '陆明有了新恋人', true],
  ['陆明', '陆明决定不提前还房贷了', '陆明还在还房贷', true],
])('after a wish to forget %s, "%s" is noted: %#', async (word, text, fact, isNoted) => {
  state.memoryCore = { ...emptyMemoryCore(), preference: ['用户养猫'] };
  await forgetOn(12, 1, word);
  await summarise('c', talk(12, 28, text, '嗯'), { preference: [fact] });
  expect(state.memoryCore.preference.includes(fact)).toBe(isNoted);
});

const MOVED = '用户搬到了北京';
const MARCH = talk(3, 1, '我住在上海', '真好', '我养了乌龟', '叫什么？');
const DECEMBER = talk(12, 29, '它长大了', '真快');

test('an old conversation that goes on is read from where the last summary ended, even if that message is gone', async () => {
  const [first] = MARCH;
  // The id carries the time in base 36, which still tells where the summary ended once the message
  // itself is gone.
  const idOf = (time: number) => `id_${time.toString(36)}_abc`;
  const messages = [...MARCH, ...DECEMBER].map((message) => ({
    ...message,
    id: idOf(Date.parse(message.timestamp)),
  }));
  for (const gone of [0, 1]) {
    state.conversations = [{ id: 'c', messages: messages.toSpliced(2, gone), summarisedTo: messages[2]!.id }];
    await summarise('c', [], { preference: ['用户的乌龟长大了'] });
    const [system, ...dialogue] = sent(0);
    const fresh = dialogue.findIndex((text) => text.includes('它长大了'));
    const [, mark] = /“(〔.+?〕)”前面的话早就记下了/.exec(system!)!;
    expect(dialogue[fresh]).toContain(`${mark}\n`);
    // The earlier messages are still sent as context. The first new one is at index 4, or at 3
    // when one message has been removed.
    expect([dialogue[0], fresh]).toEqual([expect.stringContaining(first!.text), 4 - gone]);
  }
});

test('what was said months ago and is noted down only now doesn’t overrule the memory', async () => {
  state.memoryCore.preference = [MOVED, '用户不再喝咖啡'];
  const noted = { preference: ['用户喝咖啡', '用户养了乌龟'] };
  // Left pending so that the next line can queue the second extraction. The old part isn't tidied,
  // so that answer goes to the December part.
  const result = summarise('c', [...MARCH, ...DECEMBER], noted);
  // The new part is asked for on its own.
  model.mockResolvedValueOnce(JSON.stringify({ ...emptyMemoryCore(), preference: ['用户的乌龟长得很快'] }));
  expect(await result).toMatchObject({ ok: true });
  expect([sent(0), sent(1)].map(([system]) => system!.includes('比已有记忆旧'))).toEqual([true, false]);
  expect(sent(0).join()).not.toContain('它长大了');
  // The March fact goes in front of the newer entries, and the coffee is dropped because the
  // memory denies it.
  expect(state.memoryCore.preference).toEqual(['用户养了乌龟', MOVED, '用户不再喝咖啡', '用户的乌龟长得很快']);
});

test('a device whose clock was a year ahead doesn’t make all other conversations old', async () => {
  // Almost a year after `NOW`; taken at its word, it would make the December talk look outdated.
  state.memoryCore.diary[0]!.toldUntil = Date.parse('2027-12-20');
  await summarise('c', DECEMBER, { preference: ['用户的乌龟长大了'] });
  expect(sent(0)[0]).not.toContain('比已有记忆旧');
});

test('what was read before a summary failed isn’t read again', async () => {
  const failed = summarise('c', [...MARCH, ...DECEMBER], { preference: ['用户养了乌龟'] });
  // Replaces the default answer but not the queued one: the March part is still noted, and the
  // request for December fails.
  model.mockRejectedValue(new Error('offline'));
  await expect(failed).rejects.toThrow('offline');
  // Adds no messages, so what is read as new shows how far the failed run had got.
  await summarise('c', [], { preference: ['用户的乌龟长大了'] });
  const [system, ...dialogue] = sent(0);
  expect(system).not.toContain('比已有记忆旧');
  expect(dialogue.find((text) => text.includes('〔从这里起'))).toContain('它长大了');
});
