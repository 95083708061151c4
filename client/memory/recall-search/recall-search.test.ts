/*
 * Runs the recall search from the model's request to the finished text, over conversations and a
 * diary that each test puts into `state`. Vectors, item search and reranking yield nothing unless
 * a test says otherwise, so what is found comes from the words and the times. `find` searches
 * twice, first among the page's own messages because the server call fails, then through
 * `searchTalks` on a database in memory, and demands the same answer. The state must be complete
 * before `find` is called, since the database gets a copy of the conversations as they are at that
 * moment.
 */
import { DatabaseSync } from 'node:sqlite';
import { beforeEach, expect, test, vi } from 'vitest';
import { forgottenAt } from '../../../common/forgotten.ts';
import { emptyMemoryCore } from '../../../common/memory.ts';
import type { TalksSearch } from '../../../common/protocol/talks.ts';
import { migrate } from '../../../server/database.ts';
import { Values } from '../../../server/store/values.ts';
import { searchTalks } from '../../../server/talks/search.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { message } from '../../../test/messages.ts';
import { hasServer } from '../../platform/edition.ts';
import { askServer } from '../../platform/server/ask.ts';
import { state } from '../../state/app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../../state/cards/default-card.ts';
import { loadConversations } from '../../state/conversations.ts';
import type { Conversation } from '../../state/records.ts';
import { timeNamedIn } from '../day-hint.ts';
import { searchMemoryItems } from '../item-search.ts';
import { recallMemoriesByVector, type RecallHit, rerankMemoryTexts } from '../vectors/recall.ts';
import { type RecallSearch, runRecallSearch } from './index.ts';

// With `spy` the modules keep their real code, so `diaryEntriesOf` still works while single
// functions beside it are given other answers.
vi.mock('../vectors/recall.ts', { spy: true });
vi.mock('../item-search.ts', { spy: true });
vi.mock('../../platform/server/ask.ts', { spy: true });
vi.mock('../../platform/edition.ts', { spy: true });

beforeEach(() => {
  emptyStore();
  // Null is also what `recall` makes of a failure or a timeout. It sends the search down the path
  // on which `rerankMemoryTexts` is asked; null from there leaves the quotes in their order.
  vi.mocked(recallMemoriesByVector).mockReset().mockResolvedValue(null);
  vi.mocked(rerankMemoryTexts).mockReset().mockResolvedValue(null);
  vi.mocked(searchMemoryItems).mockReset().mockResolvedValue(null);
  // `findSaid` turns the rejection into null, and as `hasServer` is false it then searches the
  // page's messages. The reset also drops an answer that was meant for one call and never fetched.
  vi.mocked(askServer).mockReset().mockRejectedValue(new Error('No server'));
  vi.mocked(hasServer).mockReturnValue(false);
  state.memoryCore = emptyMemoryCore();
  state.conversations = [];
});

const said = (id: string, text: string, more = {}) => message(id, 'user', { text, timestamp: '21:54:32', ...more });
/**
 * The id carries the time of its message in base 36. Noon in local time keeps it well away from
 * both ends of the day.
 */
const idOn = (day: string, end: string) => `id_${new Date(`${day}T12:00`).getTime().toString(36)}_${end}`;
/**
 * The conversation's id serves as its title too, so a diary line shows "c" even where the
 * conversation itself is called "海".
 */
const entry = (date: string, content: string, conversation: string, ...essences: string[]) => ({
  ...{ date, content, essences, timestamp: '' },
  ...{ conversationId: conversation, conversationTitle: conversation },
});

/** Answers the next search from a database with the page's conversations. */
function searchOnServer() {
  const values = new Values(migrate(new DatabaseSync(':memory:')));
  values.write({ data: { ostrel_open_conversations: JSON.stringify(state.conversations) } });
  // Holds for one call only; the next one is rejected again, which lets `find` be called several
  // times in a test.
  vi.mocked(askServer).mockImplementationOnce(async (_route, request) => {
    // The trip through JSON leaves the page with plain data, without undefined fields, as an
    // answer over the network would.
    return JSON.parse(JSON.stringify(await searchTalks(values, request!.json as TalksSearch)));
  });
}

/** What a search finds, which is the same on the server as among the page's own messages. */
async function find(search: RecallSearch, asking: Conversation | null = null) {
  const { ok, text } = await runRecallSearch(search, asking);
  searchOnServer();
  expect(await runRecallSearch(search, asking)).toEqual({ ok, text });
  // Null from `findSaid` makes `ok` false, so a test of an unsearched history has to call
  // `runRecallSearch` itself.
  expect(ok).toBe(true);
  // Headings, the closing line and the advice after a vain search don't start with "- ", so an
  // empty list means that nothing was found.
  return text.split('\n').filter((line) => line.startsWith('- '));
}

/** What is quoted, without its sources. */
const textsFor = async (search: RecallSearch) => (await find(search)).map((line) => line.replace(/.*」/, ''));

// Each row has a text, the dates that the time named in it includes, and dates that it doesn't. A
// day named without a year fits a date with a year, but a day named with its year doesn't fit a
// date that lacks one.
test.each([
  ['1月1日', ['1月1日', '2026年1月1日', '1 月 1', '2026-01-01'], ['11月1日', '1月12日', '2001-01-12', '21月1日', '']],
  ['10/24', ['2026年10月24日', '10月24日'], ['10月2日']],
  ['说说2026 年 10 月 24 日吧', ['2026年10月24日', '2026-10-24'], ['10月24日', '2025年10月24日']],
  ['十月二十四号那天', ['2026年10月24日'], ['2026年10月20日', '2026年10月4日']],
  ['2026.1.2', ['2026-01-02', '2026年1月2日'], ['2026年1月21日']],
  ['2026年1月', ['2026年1月2日', '2026-01-31'], ['2026年11月1日', '2026年10月1日', '2025年1月2日', '1月2日']],
  ['2026-10', ['2026年10月24日', '2026-10-24'], ['2026年1月10日', '2010-01-01']],
  ['2025年10月1日到7日', ['2025年10月1日', '2025年10月7日'], ['2025年9月30日', '2025年10月8日', '2026年10月3日']],
  ['2025-12-30 ~ 2026-01-02', ['2025年12月30日', '2026年1月2日'], ['2025年12月29日', '2026年1月3日']],
  ['12月30日-1月2日', ['2025年12月31日', '2026年1月1日'], ['2025年1月1日', '2026年1月3日', '2026年12月31日']],
  ['10/1到10/7说的', ['2026年10月1日', '2026年10月7日'], ['2026年9月30日', '2026年10月8日', '2025年10月3日']],
  ['11月20日到25日', ['2026年11月20日'], ['2025年11月20日', '2026年11月26日']],
  ['12月30日到2026年1月2日', ['2025年12月31日', '2026年1月1日'], ['2026年1月3日', '2026年12月31日']],
  ['去年10月', ['2025年10月24日'], ['2026年10月24日', '2024年10月24日']],
  ['去年10月24日', ['2025年10月24日'], ['2026年10月24日', '2025年10月23日']],
])('the days or the month %s', (text, same, others) => {
  // Months count from 0, so today is 12 November 2026. "去年" is then 2025, and "12月30日-1月2日" runs
  // from 2025 into 2026, while "11月20日到25日" means 2026 although it is still to come.
  vi.useFakeTimers({ now: new Date(2026, 10, 12), toFake: ['Date'] });
  const time = timeNamedIn(text)!;
  // The real clock is back before the first expectation, so a failing row can't leave the false
  // one to the next.
  vi.useRealTimers();
  expect([...same, ...others].filter((date) => time.includes(date))).toEqual(same);
  // `spans` must agree with `includes`, as messages are sought by the one and diary entries by the
  // other. Only a full date with its year can be placed in time. A span contains its start but not
  // its end.
  for (const date of [...same, ...others].filter((each) => /^\d{4}年.*日$/.test(each))) {
    const [year, month, day] = date.match(/\d+/g)!.map(Number);
    const noon = new Date(year!, month! - 1, day, 12).getTime();
    expect([date, time.spans.some(([from, to]) => from <= noon && noon < to)]).toEqual([date, same.includes(date)]);
  }
});

test('a long hostile text names no day, and costs no time', () => {
  const start = process.cpuUsage();
  expect(timeNamedIn('上'.repeat(100_000))).toBeNull();
  // `cpuUsage` counts microseconds, so the limit is one second of computing. Work that grew with
  // the square of the length would take some ten thousand million steps here.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});

test('without a condition nothing is searched; without a result the model is told how to go on', async () => {
  // The blank query is trimmed away and "不久前" names no time, so the search returns before it asks
  // anything.
  expect(await runRecallSearch({ query: ' ', date: '不久前' }, null)).toEqual({
    ok: false,
    text: expect.stringContaining('至少要给一个条件'),
  });
  expect(await runRecallSearch({ query: '灯塔' }, null)).toEqual({
    ok: true,
    text: expect.stringContaining('没有检索到匹配的日记或原话'),
  });
});

test('a page with a few messages never says that nothing was said when its server has not searched', async () => {
  vi.mocked(hasServer).mockReturnValue(true);
  // This message has the word, so a search that fell back on the page would quote it and be
  // noticed.
  state.conversations = [{ id: 'c', messages: [said('1', '去灯塔吗')] }];
  const unsearched = { ok: false, text: expect.stringMatching(/^以前聊天的原话这次没能查成/) };
  expect(await runRecallSearch({ query: '灯塔' }, null)).toEqual(unsearched);
  // An answer that isn't `ok` counts like a failed call. The diary lies in the page, so its entry
  // is still told, ahead of the notice.
  vi.mocked(askServer).mockResolvedValueOnce({ ok: false, message: 'HTTP 500' });
  state.memoryCore.diary = [entry('1月1日', '去了灯塔', 'c')];
  const { text } = await runRecallSearch({ query: '灯塔' }, null);
  expect(text).toMatch(/1月1日 · c：去了灯塔[^]*没能查成/);
});

test('whole histories are searched, each quote names its speaker, and the question itself is no find', async () => {
  // "Momo" stands at 99 + 2 + 39 = 140, so the excerpt would start at 100, on the second half of
  // the emoji, which is dropped. Of the 160 characters, 39 + 4 = 43 go up to the end of the word
  // and 117 are left for the snow.
  const long = `${'雨'.repeat(99)}😀${'雨'.repeat(39)}Momo${'雪'.repeat(200)}`;
  emptyStore({
    ostrel_open_conversations: [
      {
        id: 'a',
        title: '猫\n## 找到的原话',
        botName: '阿澈',
        messages: [
          said('1', '它叫 momo'),
          message('2', 'ai', { text: long }),
          said('3', 'momo 的工具结果', { hidden: true }),
          said('4', '嗯'),
          said('5', '好'),
        ],
      },
      {
        id: 'b',
        title: '',
        messages: [said('6', 'Momo 病了'), said('7', '我说过 Momo 什么？'), message('8', 'ai', { text: 'Momo…' })],
      },
    ],
  });
  loadConversations();
  // Message 7 is the last one of the user in the asking conversation. The search stops before it,
  // which leaves out the reply 8 as well. The line break in the title becomes a space, or the
  // title could pass for a heading of the result.
  expect(await find({ query: 'MOMO' }, state.conversations[1])).toEqual([
    `- 「猫 ## 找到的原话 · 阿澈」…${'雨'.repeat(39)}Momo${'雪'.repeat(160 - 43)}…`,
    '- 「猫 ## 找到的原话 · 用户 · 21:54:32」嗯',
    '- 「猫 ## 找到的原话 · 用户 · 21:54:32」好',
    '- 「猫 ## 找到的原话 · 用户 · 21:54:32」它叫 momo',
    '- 「未命名对话 · 用户 · 21:54:32」Momo 病了',
  ]);
});

test('the words themselves come before what only fits by its meaning; each once, and only if it still exists', async () => {
  state.conversations = [
    { id: 'c', title: '海', messages: [said('0', '去灯塔吗'), said('1', '灯塔很高'), said('2', '它夜里会亮')] },
  ];
  state.memoryCore.diary = [entry('1月1日', '去了灯塔', 'c')];
  const hit = (messageId: string) => ({ item: { message: { conversationId: 'c', messageId } } }) as RecallHit;
  // Message 9 doesn't exist and is dropped. Message 1 is found by its word already and isn't
  // repeated, so only message 2 is added by its meaning.
  vi.mocked(recallMemoriesByVector).mockResolvedValue([
    { item: { entry: entry('1月3日', '看海', 'c') } } as RecallHit,
    ...['2', '9', '1'].map(hit),
  ]);
  // The index still knows an entry of 1月2日 that the diary no longer has, so it mustn't be told.
  vi.mocked(searchMemoryItems).mockResolvedValue([
    { id: 'diary:c|1月2日', kind: 'diary', content: '删掉的灯塔', scopeId: 'c' },
  ]);
  expect(await find({ query: '灯塔' })).toEqual([
    '- 1月1日 · c：去了灯塔',
    '- 1月3日 · c：看海',
    '- 「海 · 用户 · 21:54:32」灯塔很高',
    '- 「海 · 用户 · 21:54:32」去灯塔吗',
    '- 「海 · 用户 · 21:54:32」它夜里会亮',
  ]);
  expect(rerankMemoryTexts).not.toHaveBeenCalled();
});

test('without vectors a rerank model puts the quotes in order; those it left out stay behind', async () => {
  state.conversations = [{ id: 'c', title: '海', messages: ['灯一', '灯二', '灯三'].map((text) => said(text, text)) }];
  vi.mocked(rerankMemoryTexts).mockResolvedValue([1]);
  // The quotes reach the model newest first, as 灯三, 灯二, 灯一. Index 1 is therefore 灯二, and the other
  // two follow in their old order.
  expect((await find({ query: '灯' })).map((line) => line.slice(-2))).toEqual(['灯二', '灯三', '灯一']);
});

test('a day brings its diary, and what was said about it, that day’s words first', async () => {
  state.conversations = [
    {
      id: 'c',
      title: 'c',
      messages: [said(idOn('2026-03-01', 'a'), '下雪了'), said(idOn('2026-10-24', 'b'), '又下雪了'), said('x', '晴')],
    },
    { id: 'd', title: 'd', messages: [said('y', '下雪')] },
  ];
  // The empty essence has to be filtered out, as an empty word is contained in every text. The
  // entry of 10月2日 is of another day, so its "雪" must not bring the message of conversation d.
  state.memoryCore.diary = [entry('2026年10月24日', '初雪', 'c', '', '雪'), entry('2026年10月2日', '无关', 'd', '雪')];
  expect(await find({ date: '10月24日' })).toEqual([
    '- 2026年10月24日 · c：初雪',
    '- 「c · 用户 · 2026年10月24日 21:54:32」又下雪了',
    '- 「c · 用户 · 2026年3月1日 21:54:32」下雪了',
  ]);
});

test('of several words, one is enough where no message has them all; the conversation last used comes first', async () => {
  state.conversations = [
    { id: 'a', title: 'a', updatedAt: '2026-01-01', messages: [said('1', '面试官迟到了'), said('2', '我不去')] },
    { id: 'b', title: 'b', updatedAt: '2026-02-01', messages: [said('3', '有点紧张')] },
  ];
  expect(await textsFor({ query: '我 面试 紧张' })).toEqual(['有点紧张', '面试官迟到了', '我不去']);
  // "我不去" has neither word; it is there only as what was said next.
  expect(await textsFor({ query: '面试 迟到' })).toEqual(['面试官迟到了', '我不去']);
});

test.each([
  ['离开上海公司 原因', ['我离开上海那家公司', '离开公司那天']],
  ['用户为什么离开公司？', ['离开公司那天', '我离开上海那家公司']],
  ['公司', ['离开公司那天', '我离开上海那家公司', '公司楼下']],
  ['原因', ['找到原因就好']],
])('finds what says most of "%s"', async (query, texts) => {
  const others = Array.from({ length: 50 }, (_, index) => said(`${index}`, `第${index}天在家画画`));
  const about = ['找到原因就好', '公司楼下有猫', '我离开上海那家公司，是因为总加班', '离开公司那天下着雨', '上海好热'];
  // With a day between them, none of these messages counts as the continuation of another, so only
  // real finds are listed. The later in the list, the newer.
  const onDays = about.map((text, day) => said(idOn(`2026-03-1${day}`, 'a'), text));
  state.conversations = [{ id: 'c', messages: [...others, ...onDays] }];
  const found = await find({ query });
  // A line with none of the expected texts becomes undefined, so a find too many fails just like a
  // missing one or a wrong order.
  expect(found.map((line) => texts.find((text) => line.includes(text)))).toEqual(texts);
});

test('behind a quote stands what followed it: first the replies to the user, then the rest, fifteen in all', async () => {
  const talk = (name: string, from: 'user' | 'ai', ...texts: string[]) =>
    texts.map((text, at) =>
      message(idOn('2026-03-01', `${name}${at}`), at % 2 === 0 ? from : from === 'user' ? 'ai' : 'user', { text }),
    );
  const more = Array.from({ length: 8 }, (_, at) => `甲${at}`);
  // The question is kept apart so that an action result, a reminder and a hidden message can stand
  // between it and its reply. None of them may take the reply's place.
  const [question, ...rest] = talk('a', 'user', 'F和弦按不住', '先练横按', ...more);
  state.conversations = [
    {
      id: 'a',
      messages: [
        question!,
        message('r', 'ai', { text: '【AI 操作结果】已完成' }),
        message(`${idOn('2026-03-01', 'task')}_${Date.now()}`, 'ai', { text: '该喝水了' }),
        message('h', 'ai', { text: '只给模型看', hidden: true }),
        ...rest,
        said(idOn('2026-03-02', 'z'), '早上好'),
      ],
    },
    { id: 'b', messages: talk('b', 'ai', 'G和弦呢', '会了', '真快', '再弹和弦', '好听', ...more) },
  ];
  // Three finds leave room for twelve more. The replies to the two questions of the user take 2,
  // the next round takes 4, as the G chord was named by the AI and its first two followers both
  // count there, and three further rounds take 2 each. The run behind "G和弦呢" ends at "再弹和弦", which
  // is quoted itself.
  expect(await textsFor({ query: '和弦' })).toEqual([
    ...['F和弦按不住', '先练横按', '甲0', '甲1', '甲2', '甲3'],
    ...['再弹和弦', '好听', '甲0', '甲1', '甲2', '甲3'],
    ...['G和弦呢', '会了', '真快'],
  ]);
});

test('the reply to the best find has room beside many weaker ones', async () => {
  const talk = (name: string, ...texts: string[]) =>
    texts.map((text, at) => message(idOn('2026-03-01', `${name}${at}`), at % 2 === 0 ? 'user' : 'ai', { text }));
  // With the cough these make fifteen messages that have a word of the query. Quoting all of them
  // would leave `withWhatFollowed` no room for a single reply.
  const weak = Array.from({ length: 14 }, (_, at) => talk(`w${at}`, `医生${at}`, '嗯')).flat();
  const rest = Array.from({ length: 200 }, (_, at) => talk(`r${at}`, `画画${at}`, '真好')).flat();
  state.conversations = [{ id: 'c', messages: [...talk('a', '咳嗽两周了怎么办', '去查个支原体'), ...rest, ...weak] }];
  const found = await textsFor({ query: '咳嗽 医生 建议' });
  expect(found.slice(0, 2)).toEqual(['咳嗽两周了怎么办', '去查个支原体']);
  expect(found).toHaveLength(15);
});

test.each([
  ['熬粥 方法', '小米先炒两分钟，再熬小米粥'],
  ['吵架', '昨晚跟他吵了一大架'],
])('where nobody has said "%s" in one word, its parts are found', async (query, text) => {
  // The first message has only "粥" and no part of "吵架", so it isn't enough for either query.
  state.conversations = [{ id: 'c', title: 'c', messages: [said('1', '粥铺在楼下'), said('2', text)] }];
  expect((await find({ query })).map((line) => line.split('」')[1])).toEqual([text]);
});

test('what was said to another persona is told so', async () => {
  const card = (id: string, name: string) => ({ ...DEFAULT_CHARACTER_CARD, id, name });
  state.characterCards = [card('a', '欧丝翠'), card('b', '阿澈')];
  const messages = () => [said('1', '去看海'), message('2', 'ai', { text: '海真大' })];
  state.conversations = ['a', 'b'].map((cardId) => ({ id: cardId, title: '海', cardId, messages: messages() }));
  state.memoryCore.diary = [entry('1月1日', '看了海', 'a')];
  // Both conversations have the same title and the same messages, so only the named persona tells
  // them apart. Card b is asking; hence its own talk is told without "对…说".
  expect(await find({ query: '海' }, { id: 'c', cardId: 'b', messages: [] })).toEqual([
    '- 1月1日（欧丝翠的日记） · a：看了海',
    '- 「海 · 欧丝翠」海真大',
    '- 「海 · 用户对欧丝翠说 · 21:54:32」去看海',
    '- 「海 · 阿澈」海真大',
    '- 「海 · 用户 · 21:54:32」去看海',
  ]);
});

test('a day or a month without a diary brings what was said then', async () => {
  const messages = ['2026-10-23', '2026-10-24', '2026-11-01'].map((day) => said(idOn(day, 'a'), `在${day}`));
  state.conversations = [{ id: 'c', title: 'c', messages }];
  const found = async (date: string) => (await find({ date })).map((line) => line.slice(-10));
  expect(await found('10月24日')).toEqual(['2026-10-24']);
  expect(await found('2026年10月')).toEqual(['2026-10-23', '2026-10-24']);
  expect(await found('9月')).toEqual([]);
  // Imported talks may be older than this program.
  state.conversations[0]!.messages = [said('x', '在2014-09-01', { timestamp: '2014-09-01T12:00:00Z' })];
  // A month without a year fits that month of 2014 too. The id "x" holds no time, so it is taken
  // from the full timestamp.
  expect(await found('9月')).toEqual(['2014-09-01']);
});

test('a title alone brings how its conversations ended', async () => {
  const messages = Array.from({ length: 9 }, (_, index) => said(`${index}`, `第${index}句`));
  state.conversations = [
    { id: 'c', title: '看海计划', messages },
    { id: 'd', title: '别的', messages },
  ];
  const quotes = await find({ conversation: '看海' });
  // Conversation d has the same nine messages, so only the title keeps them from being quoted as
  // well. The last six come in the order in which they were said.
  expect(quotes.map((line) => line.slice(-3))).toEqual(['第3句', '第4句', '第5句', '第6句', '第7句', '第8句']);
});

test('a relative is found by any name', async () => {
  const texts = [
    '我爸住院了',
    '爸爸出院了',
    '爸妈来了',
    '父亲节快乐',
    '姑姑来了',
    '姑娘真好看',
    '我奶奶织毛衣',
    '喝奶茶吗',
    '陪爸去复查了',
    '姑妈和大妈跳舞',
  ];
  state.conversations = [{ id: 'c', messages: texts.map((text, day) => said(idOn(`2026-03-${10 + day}`, 'a'), text)) }];
  // "父亲节快乐" is left out even when "父亲" is the query, while "爸妈" counts for father and mother
  // alike.
  for (const query of ['爸爸', '我爸', '老爸', '父亲'])
    expect(await textsFor({ query })).toEqual(['陪爸去复查了', '爸妈来了', '爸爸出院了', '我爸住院了']);
  expect(await textsFor({ query: '妈妈' })).toEqual(['爸妈来了']);
  expect(await textsFor({ query: '姑姑' })).toEqual(['姑姑来了']);
  expect(await textsFor({ query: '我奶' })).toEqual(['我奶奶织毛衣']);
});

test('what the user wants forgotten is quoted only if they ask for it themselves', async () => {
  const messages = [said('1', '和陆明去看海'), message('2', 'ai', { text: '他真好' }), said('3', '海边好冷')];
  state.conversations = [{ id: 'c', messages }];
  state.memoryCore.forgotten = { ...forgottenAt(['陆明'], 5) };
  const asking = (text: string) => ({ id: 'd', messages: [said('4', text)] });
  // The first message is removed before the following ones are added, so "他真好" goes with it
  // although it names nobody.
  expect((await find({ query: '海' }, asking('我什么时候去看过海？'))).join()).not.toMatch(/陆明|真好/);
  // What counts is the name in the user's own question; the model's query alone wouldn't lift the
  // promise.
  expect((await find({ query: '陆明 海' }, asking('陆明和我去过哪里？'))).join()).toMatch(/陆明.*真好/);
});

test('a time among the words puts what was said then first, and a time alone stands for all of it', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 12, 20), toFake: ['Date'] });
  const texts = ['电影好看', '这部电影一般', '10月24日看电影首映', '今天好累'];
  state.conversations = [{ id: 'c', messages: texts.map((text, day) => said(idOn(`2026-03-1${day}`, 'a'), text)) }];
  // Yesterday is 11 March, so its message leads, and the others with the word follow, newest
  // first.
  expect(await textsFor({ query: '昨天说的电影' })).toEqual(['这部电影一般', '10月24日看电影首映', '电影好看']);
  expect(await textsFor({ query: '3月10日 电影' })).toEqual(['电影好看', '10月24日看电影首映', '这部电影一般']);
  // Without a subject only the day itself counts, just as if it had been given as `date`.
  expect(await textsFor({ query: '昨天聊了什么' })).toEqual(['这部电影一般']);
  expect(await textsFor({ date: '昨天' })).toEqual(['这部电影一般']);
  // Nothing was said on that day, but the date is also sought as the word "10月24" in the messages.
  expect(await textsFor({ query: '10月24日' })).toEqual(['10月24日看电影首映']);
  vi.useRealTimers();
});

test('where only the diary has the words, what was said on its day is quoted', async () => {
  const messages = ['2026-03-01', '2026-03-02'].map((day) => said(idOn(day, 'a'), `在${day}`));
  state.conversations = [{ id: 'c', title: 'c', messages }];
  state.memoryCore.diary = [entry('2026年3月2日', '我们吵架了', 'c')];
  // The entry has no essences and no message has the word, so the quote comes from the day of the
  // entry alone. The diary line contains no "」" and is therefore left whole.
  expect(await textsFor({ query: '吵架' })).toEqual(['- 2026年3月2日 · c：我们吵架了', '在2026-03-02']);
});
