/*
 * Checks which memories a message finds, and in which order, against one small fixed memory. Most
 * cases run through a table whose messages go to `idsFor`, which reduces the hits to their ids;
 * the last test looks at a whole hit and at the filter by kind. No test changes the memory, so all
 * share one opened search.
 */
import { expect, test } from 'vitest';
import { emptyMemoryCore } from '../../common/memory.ts';
import { openSearch } from './search.ts';

const day = (content: string, ...essences: string[]) => ({
  date: '2026年8月11日',
  content,
  essences,
  conversationId: 'c1',
  conversationTitle: '雾港',
  timestamp: '',
});

const core = {
  ...emptyMemoryCore(),
  diary: [
    { ...day('他告诉我小时候误吃了一块糖，差点进了急诊。', '花生过敏'), id: 'allergy' },
    { ...day('他说最近总是失眠，凌晨三点还醒着。我给他讲了一个关于月亮面包店的故事。', '失眠'), id: 'bakery' },
    { ...day('他第一次做了红烧肉，糖色炒糊了，整个厨房都是烟。', '红烧肉'), id: 'pork' },
    { ...day('他见了多年没见的高中同学阿凯，两个人在江边喝啤酒到半夜。', '阿凯'), id: 'friend' },
    { ...day('下午他在公司加班，衣服被咖啡弄脏了，心情很差。', '加班'), id: 'coffee' },
  ],
  preference: ['用户养了一只布偶猫', '用户用TypeScript写网页'],
  plan: [{ id: 'plan', date: '下周三', content: '用户去上海面试' }],
};
const search = openSearch(() => core);
/**
 * A preference is a bare string without an id of its own, so the table expects only what stands
 * before the first colon of its id.
 */
const idsFor = (message: string) => search(message, 16).map(({ id }) => id.replace(/:.*/, ''));

// With eight memories the least score is 1.5, since 0.45 · ln 8 is only about 0.94. A message with
// a single term has no such threshold. In the long message with a question, the part after the
// last `！` is also scored alone, which keeps the story from drowning it.
test.each([
  ['a word', '花生', ['allergy']],
  ['a word among small talk', '你还记得我对什么过敏吗？', ['allergy']],
  ['a single character', '猫', ['preference']],
  ['a name that no dictionary has', '阿凯要来找我玩', ['friend']],
  ['a Latin word, whole and in any case', 'typescript 真好用', ['preference']],
  ['part of a Latin word', 'script', []],
  ['two letters of one', 'PT', []],
  ['part of a longer word', '面试官好凶啊', ['plan']],
  ['the best first', '给我讲月亮面包店的故事，就像上次失眠的时候', ['bakery']],
  ['small talk alone', '你今天觉得怎么样，现在还有什么想要告诉我的吗', []],
  [
    'one common word in a long message',
    '今天下班路上突然下大雨，衣服全湿透了，鞋子里也都是水，路边的车还溅了我一身泥，好狼狈，回家第一件事就是洗热水澡',
    [],
  ],
  [
    'a question at the end of a long message',
    '今天下班路上突然下大雨，衣服全湿透了，鞋子里也都是水，路边的车还溅了我一身泥，好狼狈！对了，我对什么过敏来着？',
    ['allergy'],
  ],
  ['marks that mean something to a database', `"花生" OR '*' NEAR(`, ['allergy']],
  ['nothing', '', []],
])('finds by %s', (_, message, ids) => {
  expect(idsFor(message)).toEqual(ids);
});

test('a hit says where it belongs, and a kind leaves out the others', () => {
  expect(search('过敏', 1)).toEqual([{ id: 'allergy', kind: 'diary', scopeId: 'c1', content: core.diary[0]!.content }]);
  // Shows that the word is found without a kind, so the empty result below comes from the filter.
  expect(search('面试', 16)).toHaveLength(1);
  expect(search('面试', 16, 'diary')).toEqual([]);
});
