import { beforeEach, expect, test, vi } from 'vitest';
import { emptyMemoryCore, type MemoryCore } from '../../../common/memory.ts';
import { callChatAPI } from '../../providers/call-chat.ts';
import { state } from '../../state/app-state.ts';
import type { ChatMessage } from '../../state/records.ts';
import { requestMemorySummary } from './index.ts';

vi.mock('../../providers/call-chat.ts', async (original) => ({ ...(await original<object>()), callChatAPI: vi.fn() }));
vi.mock('../core.ts', () => ({ saveMemoryCore: vi.fn(), readMemoryFirst: vi.fn() }));

const model = vi.mocked(callChatAPI);
const sent = (request: number) => model.mock.calls[request]![0].map(({ content }) => String(content));

/** What the user and she said on a day, in turn. */
const talk = (month: number, day: number, ...texts: string[]): ChatMessage[] =>
  texts.map((text, at) => {
    const timestamp = new Date(2026, month - 1, day, 20, at).toISOString();
    return { id: `${month}/${day}:${at}`, role: at % 2 ? 'ai' : 'user', text, timestamp };
  });

const WISH = '前男友的事别再提了，当没说过。';
const wish = { wish: WISH, words: ['前男友', '陆明', '用户'] };
const HIM = '用户的前男友陆明在杭州';

/** Has a conversation summarised by a model that answers like this, then keeps all that is old and new. */
async function summarise(id: string, messages: ChatMessage[], answer: object) {
  model.mockReset().mockResolvedValueOnce(JSON.stringify({ ...emptyMemoryCore(), ...answer }));
  model.mockImplementation(async (request) => {
    const [old, fresh] = [...String(request.at(-1)!.content).matchAll(/^\{.*\}$/gm)].map(([json]) => JSON.parse(json));
    return JSON.stringify({ ...old, preference: [...old.preference, ...(fresh.preference ?? [])] });
  });
  const known = state.conversations.find((conversation) => conversation.id === id);
  if (known) known.messages.push(...messages);
  else state.conversations.push({ id, title: '陆明的事', botName: '阿澈', messages });
  return requestMemorySummary(id);
}

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.useFakeTimers({ now: new Date(2026, 11, 30), toFake: ['Date'] });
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
  return () => vi.useRealTimers();
});

test('what the user wants forgotten goes, and neither it nor the wish is noted until they speak of it again', async () => {
  const careless = {
    diary: [{ date: '2026年12月28日', content: '她让我别提前男友，我答应了。她学会了滑雪。', essences: ['前男友'] }],
    promise: ['阿澈答应不提用户的前男友'],
    preference: ['用户会滑雪'],
    forget: [wish],
  };
  const talked = talk(12, 28, '我会滑雪了', '真棒', WISH, '好，不提了', '晚安', '晚安');
  expect(await summarise('c', talked, careless)).toMatchObject({ ok: true, isChanged: true });
  expect(state.memoryCore).toMatchObject({
    promise: [],
    preference: ['用户养猫', '用户会滑雪'],
    diary: [
      { content: '我们看了海。', essences: ['海'], conversationTitle: '' },
      { content: '她学会了滑雪。', essences: [], conversationTitle: '' },
    ],
  });
  expect(state.userProfile.impression).toBe('爱逞强');
  expect(sent(1).join() + JSON.stringify(state.memoryCore)).not.toMatch(/陆明|前男友/);

  // Another conversation, from before the wish, is summarised only now.
  await summarise('other', talk(12, 27, '陆明给我发消息了', '别回他'), { preference: ['用户收到陆明的消息'] });
  expect(sent(0)[0]).toContain('用户早就要求忘掉：陆明。');
  expect(state.memoryCore.preference).toEqual(['用户养猫', '用户会滑雪']);

  const again = { preference: ['用户和陆明和好了'] };
  await summarise('other', talk(12, 29, '我和陆明和好了', '真的？'), again);
  expect(sent(0)[0]).not.toContain('用户早就要求忘掉');
  expect(state.memoryCore.preference).toContain('用户和陆明和好了');
});

test.each([
  ['that the user hasn’t said', { wish: '陆明的事，你忘了吧', words: ['陆明'] }],
  ['that is a question', { wish: '陆明是谁你忘了吧？', words: ['陆明'] }],
  ['that only says what is no longer so', { wish: '我和陆明分手了', words: ['陆明'] }],
  ['for a word that stands everywhere', { wish: '别提了', words: ['用户', '阿澈', '今天', '事情', '猫'] }],
])('nothing is deleted at a wish %s', async (_, named) => {
  await summarise('c', talk(12, 28, '我和陆明分手了，别提了', '嗯', '陆明是谁你忘了吧？'), { forget: [named] });
  expect(state.memoryCore.preference).toEqual(['用户养猫', HIM]);
});

const MOVED = '用户搬到了北京';
const MARCH = talk(3, 1, '我住在上海', '真好', '我养了乌龟', '叫什么？');
const DECEMBER = talk(12, 29, '它长大了', '真快');

test('an old conversation that goes on is read from where the last summary ended, even if that message is gone', async () => {
  const [first] = MARCH;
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
    expect([dialogue[0], fresh]).toEqual([expect.stringContaining(first!.text), 4 - gone]);
  }
});

test('what was said months ago and is noted down only now doesn’t overrule the memory', async () => {
  state.memoryCore.preference = [MOVED, '用户不再喝咖啡'];
  const noted = { preference: ['用户喝咖啡', '用户养了乌龟'] };
  const result = summarise('c', [...MARCH, ...DECEMBER], noted);
  // The new part is asked for on its own.
  model.mockResolvedValueOnce(JSON.stringify({ ...emptyMemoryCore(), preference: ['用户的乌龟长得很快'] }));
  expect(await result).toMatchObject({ ok: true });
  expect([sent(0), sent(1)].map(([system]) => system!.includes('比已有记忆旧'))).toEqual([true, false]);
  expect(sent(0).join()).not.toContain('它长大了');
  expect(state.memoryCore.preference).toEqual(['用户养了乌龟', MOVED, '用户不再喝咖啡', '用户的乌龟长得很快']);
});
