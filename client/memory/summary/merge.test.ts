/*
 * Checks how a model's answers are laid into the memory, with hand-written answers and nothing
 * stored. The helper `merge` puts a memory into the shared `state.memoryCore`, runs
 * `saveMemoryCoreFromSummary` and returns what the state then holds. What earlier answers left out
 * is noted in `leftOut` inside that memory, so a test about several answers in a row hands the
 * state of one call to the next as `now`. Lists of texts come first, then plans, then the diary.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type DiaryEntry, emptyMemoryCore, normalizeMemoryCoreShape } from '../../../common/memory.ts';
import { state } from '../../state/app-state.ts';
import { saveMemoryCore } from '../core.ts';
import type { Summary } from './answer.ts';
import { untoldRows } from './merge-diary.ts';
import { saveMemoryCoreFromSummary } from './merge.ts';

vi.mock('../core.ts', () => ({ saveMemoryCore: vi.fn() }));

const TODAY = '2026年8月11日';
const source = {
  conversationId: 'c',
  conversationTitle: '喝茶',
  timestamp: '2026-08-11T04:00:00.000Z',
  said: new Map(),
  cardId: 'card_first',
  persona: '欧丝翠',
};

beforeEach(() => {
  // Month 7 is August. Local noon falls on the day of `TODAY` in every time zone.
  vi.useFakeTimers({ now: new Date(2026, 7, 11, 12) });
  return () => vi.useRealTimers();
});

/** The model was shown the memory as it was, unless `now` says what has become of it meanwhile. */
function merge(shown: Summary, fresh: Summary, tidied: Summary | null, now = shown) {
  // Nothing counts as left out before unless `now` brings its `leftOut` along.
  state.memoryCore = { ...emptyMemoryCore(), ...(now as object) };
  saveMemoryCoreFromSummary({ source, fresh, shown: { ...emptyMemoryCore(), ...(shown as object) }, tidied });
  expect(saveMemoryCore).toHaveBeenCalled();
  return state.memoryCore;
}

const [CAT, TEA, NUTS, JAZZ, SWIM] = ['用户养猫', '用户爱喝绿茶', '用户对花生过敏', '用户听爵士乐', '用户在学游泳'];
const many = (count: number) => Array.from({ length: count }, (_, index) => `用户偏好第 ${index} 项`);

// The columns are the list as shown, what was noted down, the joined list (null when that failed)
// and the outcome. Entries that stay keep their order, and new wording goes to the end. One answer
// alone removes just what it has in other words: “热咖啡” replaces “咖啡”, but “可乐” stays. The cap of
// 100 limits what is added, not what is there: 120 old entries stay 120, while 120 new ones become
// 100.
test.each<[string, string[], string[], string[] | null, string[]]>([
  [
    'reworded and joined',
    [CAT, TEA, JAZZ],
    [NUTS],
    [CAT, '用户爱喝绿茶和红茶', JAZZ, NUTS],
    [CAT, JAZZ, NUTS, '用户爱喝绿茶和红茶'],
  ],
  [
    'reworded, and others forgotten',
    [TEA, '用户爱喝咖啡', '用户爱喝可乐'],
    [],
    ['用户爱喝热咖啡', TEA],
    [TEA, '用户爱喝可乐', '用户爱喝热咖啡'],
  ],
  ['failed', [CAT, TEA], ['用户养猫。', NUTS], null, [CAT, TEA, NUTS]],
  ['emptied', [CAT, TEA], [], [], [CAT, TEA]],
  ['only the new', [CAT, TEA], [NUTS, SWIM], [NUTS, SWIM], [CAT, TEA, NUTS, SWIM]],
  ['only the old', [CAT, TEA], [NUTS], [CAT, TEA], [CAT, TEA, NUTS]],
  ['less than half', [CAT, TEA, JAZZ, SWIM], [NUTS], [CAT, '用户热爱生活'], [CAT, TEA, JAZZ, SWIM, NUTS]],
  ['a row that says next to nothing', [CAT, TEA, NUTS], [], ['1', CAT], [CAT, TEA, NUTS, '1']],
  ['longer than one answer may be', many(120), [], many(120), many(120)],
  [
    'long, and in other words',
    many(120),
    [],
    many(120).map((text) => `${text}吧`),
    many(120).map((text) => `${text}吧`),
  ],
  ['the first, and too long', [], many(120), null, many(100)],
])('preferences, tidied: %s', (_, shown, fresh, tidied, expected) => {
  // Null stays null, but an empty array is truthy and becomes an answer with an empty list. So
  // “failed” and “emptied” remain two cases.
  const preference = merge({ preference: shown }, { preference: fresh }, tidied && { preference: tidied }).preference;
  expect(preference).toEqual(expected);
});

test('what one answer leaves out goes when the next one leaves it out too, also after a restart', () => {
  const preference = [CAT, TEA, JAZZ];
  const tidyAgain = (kept: string[]) => {
    // Stands for the restart. `leftOut` has to survive JSON, which a Map would not: it turns into
    // `{}`.
    const now = normalizeMemoryCoreShape(JSON.parse(JSON.stringify(state.memoryCore)));
    return merge({ preference: now.preference }, {}, { preference: kept }, now).preference;
  };
  merge({ preference }, {}, null);
  // Jazz is missing once and stays. The next answer has jazz again, which ends its count, and
  // lacks tea. The third lacks tea for the second time in a row, so tea goes.
  expect(tidyAgain([CAT, TEA])).toEqual([CAT, TEA, JAZZ]);
  expect(tidyAgain([CAT, JAZZ])).toEqual([CAT, TEA, JAZZ]);
  expect(tidyAgain([CAT, JAZZ])).toEqual([CAT, JAZZ]);
});

test('however much of a list is no longer true, it leaves in the end and doesn’t come back', () => {
  const outdated = ['用户住在上海', '用户在陆家嘴上班', '用户周末去外滩跑步'];
  const NOW = '用户搬到了北京';
  const listAfter = (fresh: string[], kept: string[]) => {
    const now = state.memoryCore;
    return merge({ preference: now.preference }, { preference: fresh }, { preference: kept }, now).preference;
  };
  merge({ preference: [...outdated, CAT] }, {}, null);
  // Each answer lacks three of the four old entries, too many to drop after two answers. The first
  // call makes 4 + 1 = 5 entries, two more change nothing, and the fourth leaves two.
  const sizes = Array.from({ length: 4 }, () => listAfter([NOW], [CAT, NOW]).length);
  expect([sizes, state.memoryCore.preference]).toEqual([
    [5, 5, 5, 2],
    [CAT, NOW],
  ]);
  // An old conversation is summarised again.
  expect(listAfter([outdated[0]!], [CAT, NOW])).toEqual([CAT, NOW]);
  // The outdated entry is true again.
  expect(listAfter([outdated[0]!], [CAT, outdated[0]!])).toContain(outdated[0]);
});

const YOUNG = {
  promise: ['每周日晚上通话'],
  preference: ['用户住在上海', NUTS, CAT],
  motivation: ['用户想跑完半程马拉松'],
  plan: [{ date: '待定', content: '考驾照' }],
};
const MOVED = '用户搬到了北京';
const NO_NUTS = '用户不是对花生过敏，是对虾过敏';

// The last column names just the lists that end up different from `YOUNG`. The new row alone takes
// nothing away, nor does an answer that calls nearly everything removed. An entry goes when
// `removed` names it, when the new row denies it, or when the rest of its list is there without
// it. An empty list beside a changed one clears nothing.
test.each<[string, string, Summary, Summary]>([
  ['only what is new', MOVED, { preference: [MOVED] }, { preference: [...YOUNG.preference, MOVED] }],
  [
    'only what is new and what has ended',
    MOVED,
    { preference: [MOVED], removed: ['用户住在上海'] },
    { preference: [NUTS, CAT, MOVED] },
  ],
  [
    'only what is new, and calls the rest removed',
    MOVED,
    { preference: [MOVED], removed: [...YOUNG.promise, ...YOUNG.preference, '考驾照'] },
    { preference: [...YOUNG.preference, MOVED] },
  ],
  [
    'only what is new, which denies the old',
    NO_NUTS,
    { preference: [NO_NUTS] },
    { preference: ['用户住在上海', CAT, NO_NUTS] },
  ],
  [
    'only the lists that change',
    MOVED,
    { promise: [], preference: [NUTS, CAT, MOVED], motivation: [], plan: [] },
    { preference: [NUTS, CAT, MOVED] },
  ],
  [
    'only the list that changes, and leaves another empty',
    MOVED,
    { promise: [], preference: [NUTS, CAT, MOVED] },
    { preference: [NUTS, CAT, MOVED] },
  ],
  [
    'with what it remembers, and names one entry as removed',
    MOVED,
    { ...YOUNG, promise: [], preference: [CAT, MOVED], plan: [], removed: ['用户住在上海'] },
    { preference: [NUTS, CAT, MOVED] },
  ],
  [
    'with the whole, but not that something has ended',
    '用户现在住在北京，不再住在上海',
    { ...YOUNG, preference: [NUTS, CAT, '用户住在北京'] },
    { preference: [NUTS, CAT, '用户住在北京'] },
  ],
  ['with the whole', MOVED, { ...YOUNG, preference: [NUTS, CAT, MOVED] }, { preference: [NUTS, CAT, MOVED] }],
  [
    'with the whole, and says that it removed nothing',
    MOVED,
    { ...YOUNG, preference: [NUTS, CAT, MOVED], removed: [] },
    { preference: [NUTS, CAT, MOVED] },
  ],
  [
    'with the whole, and a plan has ended',
    MOVED,
    { ...YOUNG, preference: [NUTS, CAT, MOVED], removed: ['考驾照', '用户住在上海'], plan: [] },
    { preference: [NUTS, CAT, MOVED], plan: [] },
  ],
  [
    'in other words',
    MOVED,
    {
      promise: ['双方约定周日晚上通话'],
      preference: ['用户花生过敏', '用户养着猫', '用户现在搬到北京'],
      motivation: ['用户希望跑完半马'],
      plan: YOUNG.plan,
    },
    {
      promise: ['双方约定周日晚上通话'],
      preference: ['用户花生过敏', '用户养着猫', '用户现在搬到北京'],
      motivation: ['用户希望跑完半马'],
    },
  ],
])('a young memory and a model that twice answers %s', (_, said, answer, expected) => {
  merge(YOUNG, { preference: [said] }, answer);
  // `leftOut` isn't among what the model is shown, but has to be in `now`, or the second answer
  // would count as the first.
  const { leftOut, ...core } = state.memoryCore;
  expect(merge(core, {}, answer, { ...core, leftOut } as Summary)).toMatchObject({ ...YOUNG, ...expected });
});

const SHANGHAI = '用户住在上海';

// One answer has to be enough here. `removed` needn't repeat an entry word for word: “用户住在上海（已搬家）”
// still takes out “用户住在上海”. The notice of the cancelled trip leaves the plans along with the trip.
test.each<[string, Summary, Summary, Summary, Summary]>([
  [
    'a new entry that the answer has in other words',
    { preference: [CAT, TEA] },
    { preference: ['用户的新工作是产品经理'] },
    { preference: [CAT, TEA, '用户换了工作，现在是产品经理'] },
    { preference: [CAT, TEA, '用户换了工作，现在是产品经理'] },
  ],
  [
    'what is named as removed in other words, though a cancellation isn’t told any more',
    { preference: [SHANGHAI, CAT], plan: [{ date: '', content: '去杭州玩' }] },
    { preference: [MOVED], plan: [{ date: '', content: '用户取消了去杭州' }] },
    { preference: [CAT, MOVED], removed: ['用户住在上海（已搬家）', '去杭州玩', '取消了去杭州'] },
    { preference: [CAT, MOVED], plan: [] },
  ],
  [
    'nothing by an answer with what is new alone, even if that is like something old',
    { preference: [SHANGHAI, NUTS] },
    { preference: ['用户的公司在上海'] },
    { preference: ['用户的公司在上海'] },
    { preference: [SHANGHAI, NUTS, '用户的公司在上海'] },
  ],
  [
    'a text that one in other words has taken up, also in an answer with little else',
    { preference: [CAT, TEA, NUTS, JAZZ, SWIM] },
    { preference: ['用户爱喝红茶'] },
    { preference: ['用户爱喝绿茶和红茶'], removed: [TEA, '用户爱喝红茶'] },
    { preference: [CAT, NUTS, JAZZ, SWIM, '用户爱喝绿茶和红茶'] },
  ],
  [
    'the only entry',
    { preference: [SHANGHAI] },
    {},
    { preference: [MOVED], removed: [SHANGHAI] },
    { preference: [MOVED] },
  ],
])('from a memory of few entries goes at once: %s', (_, memory, fresh, answer, expected) => {
  merge(memory, fresh, answer);
  expect(state.memoryCore).toMatchObject(expected);
});

// These pairs share most of their characters but state different facts. If one passed for a
// rewording of the other, the old fact would be lost at the first answer.
test.each([
  ['用户的爸爸有高血压', '用户的妈妈有高血压'],
  [NUTS, '用户对虾过敏'],
  ['用户的姐姐在北京上班', '用户的弟弟在北京上班'],
  ['用户讨厌吃香菜', '用户讨厌吃芹菜'],
  [SHANGHAI, '用户住在上海静安'],
])('"%s" goes only when a second answer in a row lacks it beside "%s"', (old, fresh) => {
  const answer = { preference: [CAT, fresh], removed: [] };
  expect(merge({ preference: [old, CAT] }, { preference: [fresh] }, answer).preference).toEqual([old, CAT, fresh]);
  expect(merge({ preference: [old, CAT, fresh] }, {}, answer, state.memoryCore).preference).toEqual([CAT, fresh]);
});

test('a model that cuts a long list short each time doesn’t empty it', () => {
  const preference = many(50);
  const promise = many(50).map((text) => `约好了${text}`);
  merge({ preference, promise }, {}, null);
  // Each answer keeps 60 of 100 entries overall, but just 10 of the 50 preferences. A list that
  // comes back this short must not shrink, even after 20 times.
  for (let time = 0; time < 20; time++)
    merge({ preference, promise }, {}, { preference: preference.slice(0, 10), promise }, state.memoryCore);
  expect(state.memoryCore.preference).toEqual(preference);
});

test('what has moved to another list leaves the first', () => {
  const answer = { promise: [], motivation: [SWIM] };
  merge({ promise: [SWIM], motivation: [SWIM] }, {}, answer);
  expect(merge({ promise: [SWIM], motivation: [SWIM] }, {}, answer, state.memoryCore).promise).toEqual([]);
});

test('what has changed while the model was thinking stays so', () => {
  // Meanwhile the cat was removed and swimming was added. The cat must not return although the
  // answer has it, and swimming must not go, since the model never saw it.
  const now = { preference: [TEA, SWIM] };
  expect(
    merge({ preference: [CAT, TEA] }, { preference: [NUTS] }, { preference: [CAT, TEA, NUTS] }, now),
  ).toMatchObject({ preference: [TEA, SWIM, NUTS] });
});

test('plans end with their day, or when they are left out twice', () => {
  const preference = [CAT];
  const plan = [
    { date: '2026年8月10日', content: '体检' },
    { date: '2026年8月12日', content: '面试' },
  ];
  // It is 11 August. Without an answer even the plan of the 10th stays. The first answer without
  // plans ends that one, and the second also ends the plan of the 12th.
  expect(merge({ plan }, {}, null).plan).toEqual(plan);
  expect(merge({ plan, preference }, {}, { plan: [], preference }).plan).toEqual([plan[1]]);
  expect(merge({ plan: [plan[1]!], preference }, {}, { plan: [], preference }, state.memoryCore).plan).toEqual([]);
});

/**
 * An empty `id` spreads to nothing, so the entry has no such property at all.
 */
const entry = (conversationId: string, date: string, content: string, id = ''): DiaryEntry => ({
  ...(id && { id }),
  date,
  content,
  essences: [content.slice(-2)],
  conversationId,
  conversationTitle: '旧题',
  timestamp: '',
});
const row = (content: string, date = TODAY) => ({ date, content, essences: [content.slice(-2)] });
const told = ({ diary }: { diary: readonly DiaryEntry[] }) =>
  diary.map(({ conversationId, date, content }) => [conversationId, date, content]);

const YESTERDAY = entry('old', '2026年8月10日', '我们一起看了一部很长的老电影');
const ELSEWHERE = entry('other', TODAY, '用户教我做了番茄炒蛋');
const MORNING = entry('c', TODAY, '早上用户说考试通过了，我替他高兴', 'own');
const EVENING = '晚上我们选好了布偶猫的名字';

// The last column is today's entry. One row that tells of both morning and evening replaces it.
// Otherwise the old and the new words are joined by “；”, so neither half is lost or told twice.
test.each<[string, Summary | null, string]>([
  [
    'joined',
    { diary: [row('用户考试通过了，我很高兴；晚上选好了布偶猫的名字')] },
    '用户考试通过了，我很高兴；晚上选好了布偶猫的名字',
  ],
  ['failed', null, `${MORNING.content}；${EVENING}`],
  ['without the morning', { diary: [row(EVENING)] }, `${MORNING.content}；${EVENING}`],
  ['without the evening', { diary: [row(MORNING.content)] }, `${MORNING.content}；${EVENING}`],
  ['in two rows', { diary: [row(MORNING.content), row(EVENING)] }, `${MORNING.content}；${EVENING}`],
  ['twice', { diary: [row(MORNING.content), row(EVENING), row(EVENING)] }, `${MORNING.content}；${EVENING}`],
  ['with others’ entries', { diary: [YESTERDAY, ELSEWHERE, row(YESTERDAY.content)] }, `${MORNING.content}；${EVENING}`],
])('the day’s entry, tidied: %s', (_, tidied, content) => {
  const diary = [YESTERDAY, ELSEWHERE, MORNING];
  const core = merge({ diary }, { diary: [row(EVENING, '')] }, tidied);
  expect(told(core)).toEqual(told({ diary: [YESTERDAY, ELSEWHERE, { ...MORNING, content }] }));
  // The entry keeps its `id` and its old title, although `source` has another title.
  expect(core.diary[2]).toMatchObject({ id: 'own', conversationTitle: '旧题' });
});

test('a day’s entry isn’t taken for told because of the words that all entries share', () => {
  const offer = '今天用户告诉我他拿到了心仪公司的录用通知，我们聊了很久，他下个月要搬去上海。';
  const tired = '今天用户说工作很累，我们聊了很久，我劝他早点休息，他答应我十一点前睡。';
  const both = '用户拿到心仪公司的录用，下月迁往上海；晚上他工作累了，我劝他早休息，他答应十一点前睡。';
  const day = (tidied: string) =>
    merge({ diary: [entry('c', TODAY, offer)] }, { diary: [row(tired)] }, { diary: [row(tidied)] }).diary[0]!.content;
  // The shared phrases, such as “我们聊了很久”, must not make the evening alone pass for the whole day.
  expect(day(tired)).toBe(`${offer}；${tired}`);
  expect(day(both)).toBe(both);
});

test('a tidied row that joins two days changes neither', () => {
  const [saturday, monday] = [
    row('用户说明天下午要去面试，我让他早点睡', '2026年8月8日'),
    row('用户查出来是对虾过敏，打算周五去杭州', '2026年8月10日'),
  ];
  // This row has Monday's date but also tells of Saturday's interview, so both days keep the rows
  // that were noted down.
  const both = row('用户说明天要去面试；他查出来是对虾过敏，打算周五去杭州', monday.date);
  expect(merge({}, { diary: [saturday, monday] }, { diary: [both] }).diary).toMatchObject([saturday, monday]);
});

test('what is told already is left out, unless more was said since', () => {
  const rows = [row(MORNING.content), row(EVENING)];
  // The entry was told up to 5. With 5 said, the morning's row is dropped as known; with 6 there
  // is something newer, and both rows pass.
  const untold = (said: number) =>
    untoldRows(rows, [{ ...MORNING, toldUntil: 5 }], { conversationId: 'c', said: new Map([[TODAY, said]]) });
  expect([untold(5), untold(6)]).toEqual([[row(EVENING)], rows]);
});

test('an entry that another device has written meanwhile keeps its words', () => {
  // The evening is added to the words that are there now, and the morning that the model was shown
  // doesn't return.
  const now = { diary: [{ ...MORNING, content: '中午用户去了邮局' }] };
  const core = merge({ diary: [MORNING] }, { diary: [row(EVENING)] }, { diary: [row(EVENING)] }, now);
  expect(told(core)).toEqual([['c', TODAY, `中午用户去了邮局；${EVENING}`]]);
});
