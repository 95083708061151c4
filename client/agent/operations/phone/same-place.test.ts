/*
 * Checks when a step may still be taken although the screen may have changed since the persona
 * read it. The helpers build made-up screens as text dumps, and setUp notes one as read and lets
 * the phone show another. A step then goes through changedSince, which gives a refusal or nothing,
 * and a step that passes is noted as a touch. The table covers single steps; the tests after it
 * follow several steps through one run, where replies, looks and touches matter.
 */
import { expect, test } from 'vitest';
import { AgentRun } from '../../run.ts';
import { parsePhoneOperation } from './parser.ts';
import { noteShown, noteTouch } from './reading.ts';
import { changedSince } from './same-place.ts';
import { parseScreen } from './screen/nodes.ts';

/**
 * The numbers are the point by which a step finds the item, so the steps in the table have to fit
 * the places that these helpers compute.
 */
type Line = [words: string, x: number, y: number];
/**
 * Numbers the items from 1: the button 发送 as the first line becomes "#1 按钮 “发送” 可点 [980,2250]".
 */
const dumpOf = (lines: Line[]) => lines.map(([words, x, y], at) => `#${at + 1} ${words} [${x},${y}]`).join('\n');
const text = (words: string, x: number, y: number): Line => [`文字 “${words}”`, x, y];
const button = (words: string, x: number, y: number): Line => [`按钮 “${words}” 可点`, x, y];

/** Rows as phones list them: a box without a name, and the texts in it. */
const list = (...rows: [name: string, ...more: string[]][]): Line[] => [
  text('消息', 540, 120),
  text('全部', 200, 220),
  ...rows.flatMap(([name, said = '', time = '12:03'], at): Line[] => {
    // Rows lie 200 apart from 400 on, so a tap at 540 800 hits the third. The box itself has no
    // words; what tells it apart are the texts 30 above and below its middle.
    const y = 400 + at * 200;
    const message = said ? [text(said, 400, y + 30)] : [];
    return [['id=row 可点', 540, y], text(name, 300, y - 30), ...message, text(time, 1000, y - 30)];
  }),
  button('通讯录', 800, 2300),
];
/**
 * The latest message stands at 1950 and pushes the older ones up by 150, while the field and the
 * button 发送 stay. Two talks therefore differ in title and messages but not where one taps.
 */
const talk = (name: string, ...said: string[]): Line[] => [
  text(name, 540, 120),
  ...said.map((words, at) => text(words, 400, 2100 - (said.length - at) * 150)),
  ['输入框 “” [描述]“短信内容” id=message 可点 可输入', 400, 2250],
  button('发送', 980, 2250),
];
/**
 * The buttons all read 领取, so only the sum beside each tells them apart. In coupons(100, 10, 50)
 * the button at 410 belongs to 100, where coupons(10, 50) had 10.
 */
const coupons = (...sums: number[]): Line[] =>
  sums.flatMap((sum, at) => [text(`${sum} 元券`, 200, 400 + at * 200), button('领取', 960, 410 + at * 200)]);
/**
 * Three keys to a line, at x 200, 500 and 800. The tap at 500 1600 hits the second digit given: 2
 * in order, but 1 in the shuffled keys.
 */
const keys = (...digits: number[]): Line[] => [
  text('请输入密码', 540, 200),
  ...digits.map((digit, at) => button(String(digit), 200 + (at % 3) * 300, 1600 + Math.floor(at / 3) * 200)),
];
/**
 * The fields have no words of their own and are known by the name to their left. With 称呼 put on
 * top, the field at 400 no longer belongs to 姓名.
 */
const form = (...names: string[]): Line[] =>
  names.flatMap((name, at) => [text(name, 200, 400 + at * 150), ['可点 可输入', 600, 400 + at * 150] as Line]);
/**
 * Only the first switch takes the given state; the second stays off, so the row at 600 is the same
 * before and after.
 */
const switches = (state: string): Line[] => [
  ...[`开关 ${state}`, '开关 已关闭'].flatMap((words, at): Line[] => {
    const y = 400 + at * 200;
    return [['按钮 可点', 540, y], text(['勿扰', '蓝牙'][at]!, 200, y), [words, 980, y]];
  }),
];
/**
 * The last two rows carry the same message, so their names have to tell them apart.
 */
const friends = [
  ['妈妈', '在吗'],
  ['周晓', '[图片]'],
  ['爸爸', '[图片]'],
] as [string, string][];

function setUp(before: Line[], now: Line[]) {
  const run = new AgentRun({ conversationId: '', messageId: '' });
  noteShown(run, parseScreen(dumpOf(before)));
  // Starts the next reply, for which the screen noted above counts as read. Steps are compared
  // with that, not with what is shown later within the reply.
  run.think();
  const screen = { lines: now, app: 'com.chat' };
  // Reads screen anew for each step, so a test can change the lines or the app between two steps.
  const sight = () => ({
    front: { label: '', pkg: screen.app },
    isFrontUnknown: false,
    dump: async () => dumpOf(screen.lines),
    shot: async () => null,
  });
  /** Whether the step is taken. */
  const take = async (words: string) => {
    const step = parsePhoneOperation(words)!;
    const refusal = await changedSince(run, step, sight());
    // Only a step that passes is noted as a touch. A refused one leaves the record of touches
    // alone, as nothing was done on the phone.
    if (!refusal) noteTouch(run, screen.app);
    return refusal?.text ?? 'taken';
  };
  return { run, screen, take };
}

const OTHER = /^屏幕变了，/;
// Numbers are judged by their use: a countdown from 5 to 4 or a count from (2) to (3) passes, but
// ¥12.00 against ¥1200.00 doesn't. Swipes are judged by their path: sideways from a row, or held
// on one point, they concern that row and are refused when it is another; a long upward one merely
// scrolls and passes. An empty dump or a place where nothing was listed gives no ground for
// refusal.
test.each<[string, before: Line[], now: Line[], step: string, result: string | RegExp]>([
  ['the same list', list(...friends), list(...friends), '手机点击 540 400', 'taken'],
  ['a rounded place', list(...friends), list(...friends), '手机点击 550 390', 'taken'],
  ['a new first row', list(...friends), list(['诈骗群', '转账'], ...friends), '手机点击 540 400', OTHER],
  [
    'a new row without a message',
    list(['妈妈'], ['周晓']),
    list(['诈骗群'], ['妈妈'], ['周晓']),
    '手机点击 540 400',
    OTHER,
  ],
  ['a row that has come up', list(...friends), list(friends[2]!, friends[0]!, friends[1]!), '手机点击 540 800', OTHER],
  ['the only row replaced', list(['妈妈', '在吗']), list(['诈骗群', '转账']), '手机点击 540 400', OTHER],
  ['a clock', list(['妈妈', '在吗', '1 分钟前']), list(['妈妈', '在吗', '2 分钟前']), '手机点击 540 400', 'taken'],
  ['another tab’s list', list(...friends), [text('通讯录', 540, 120), ...list().slice(-1)], '手机点击 800 2300', OTHER],
  ['buttons of one name', coupons(10, 50, 100), coupons(10, 50, 100), '手机点击 960 610', 'taken'],
  ['a new row told by its number alone', coupons(10, 50), coupons(100, 10, 50), '手机点击 960 410', OTHER],
  ['a countdown', [button('跳过 5', 980, 100)], [button('跳过 4', 980, 100)], '手机点击 980 100', 'taken'],
  ['a sum to pay', [button('支付 ¥12.00', 540, 900)], [button('支付 ¥1200.00', 540, 900)], '手机点击 540 900', OTHER],
  [
    'a sum in a button',
    [['可点', 540, 900], text('付 12 元', 540, 905)],
    [['可点', 540, 900], text('付 90 元', 540, 905)],
    '手机点击 540 900',
    OTHER,
  ],
  [
    'a count on a button',
    [button('购物车 (2)', 540, 900)],
    [button('购物车 (3)', 540, 900)],
    '手机点击 540 900',
    'taken',
  ],
  ['another number to send to', list(['138 0000 0001']), list(['139 0000 0002']), '手机点击 540 400', OTHER],
  [
    'a switch that is on by now',
    [['开关 “勿扰” 已关闭 可点', 980, 400]],
    [['开关 “勿扰” 已打开 可点', 980, 400]],
    '手机点击 980 400',
    OTHER,
  ],
  ['a row whose switch is on by now', switches('已关闭'), switches('已打开'), '手机点击 540 400', OTHER],
  ['a row beside such a one', switches('已关闭'), switches('已打开'), '手机点击 540 600', 'taken'],
  ['keys in their places', keys(1, 2, 3, 4, 5, 6), keys(1, 2, 3, 4, 5, 6), '手机点击 500 1600', 'taken'],
  ['keys that were shuffled', keys(1, 2, 3, 4, 5, 6), keys(4, 1, 6, 2, 5, 3), '手机点击 500 1600', OTHER],
  [
    'a key below other contacts',
    keys(1, 2, 3),
    [text('妈妈', 300, 400), ...keys(1, 2, 3).slice(1)],
    '手机点击 500 1600',
    'taken',
  ],
  ['another talk', talk('妈妈', '在吗'), talk('诈骗群', '转账'), '手机点击 980 2250', OTHER],
  ['a new message in the talk', talk('妈妈', '在吗'), talk('妈妈', '在吗', '人呢'), '手机点击 980 2250', 'taken'],
  [
    'what was typed',
    talk('妈妈'),
    [text('妈妈', 540, 120), ['“好” id=message 可输入', 400, 2250]],
    '手机点击 400 2250',
    'taken',
  ],
  ['a field of a form', form('姓名', '电话'), form('姓名', '电话'), '手机点击 600 550', 'taken'],
  ['a new field above', form('姓名', '电话'), form('称呼', '姓名', '电话'), '手机点击 600 400', OTHER],
  [
    'a short talk like another',
    talk('妈妈', '昨天', '今天'),
    talk('诈骗群', '昨天', '今天'),
    '手机点击 980 2250',
    OTHER,
  ],
  ['a dialog', talk('妈妈'), [text('要删除吗？', 540, 1000), button('删除', 980, 2250)], '手机点击 980 2250', OTHER],
  ['a place that no list names', list(...friends), talk('妈妈'), '手机点击 540 1500', 'taken'],
  ['a phone that says nothing', list(...friends), [], '手机点击 540 400', 'taken'],
  ['a row swiped away', list(...friends), list(['诈骗群'], ...friends), '手机滑动 540 400 100 400', OTHER],
  ['a row held down', list(...friends), list(['诈骗群'], ...friends), '手机滑动 540 400 540 400 800', OTHER],
  ['a swipe that scrolls', list(...friends), list(['诈骗群'], ...friends), '手机滑动 540 1200 540 400', 'taken'],
  ['the id of one thing', talk('妈妈'), talk('妈妈'), '手机按键 id:message', 'taken'],
  ['the same id in another talk', talk('妈妈'), talk('诈骗群'), '手机按键 id:message', OTHER],
  ['the id of each row', list(...friends), list(...friends), '手机按键 id:row', /共用这个 id/],
  ['a text into the talk', talk('妈妈', '在吗'), talk('妈妈', '在吗', '人呢'), '手机输入 好', 'taken'],
  ['a text into another talk', talk('妈妈', '在吗'), talk('诈骗群', '转账'), '手机输入 好', OTHER],
  ['Enter in another talk', talk('妈妈', '在吗'), talk('诈骗群', '转账'), '手机按键 回车', OTHER],
])('what she has read is compared with what is there: %s', async (_, before, now, step, result) => {
  // A string has to equal the whole answer, while a pattern needs to match only a part of the
  // refusal.
  expect(await setUp(before, now).take(step)).toEqual(
    typeof result === 'string' ? result : expect.stringMatching(result),
  );
});

test('the steps of one reply go by what she had read before it, also after a look', async () => {
  const { run, screen, take } = setUp(talk('妈妈'), talk('妈妈'));
  expect(await take('手机点击 400 2250')).toBe('taken');
  expect(await take('手机输入 好')).toBe('taken');
  screen.lines = talk('诈骗群');
  // A look within the reply changes what is shown but not what was read before it, so the next tap
  // is still refused, though 发送 stands in the same place in both talks.
  noteShown(run, parseScreen(dumpOf(screen.lines)));
  expect(await take('手机点击 980 2250')).toMatch(/那里已经不是刚才的「发送」/);
  // With a new reply the other talk counts as read, and the same tap passes.
  run.think();
  expect(await take('手机点击 980 2250')).toBe('taken');
});

test('a text isn’t typed into an app that has come to the front by itself', async () => {
  const { screen, take } = setUp(talk('妈妈'), talk('妈妈'));
  // This tap records com.chat as the app touched. The lines stay the same afterwards, so the
  // refusal can come only from the other package in front.
  await take('手机点击 400 2250');
  screen.app = 'com.other';
  expect(await take('手机输入 好')).toMatch(OTHER);
});

test('a row that never rests is pressed once she has looked again, unless it is another one', async () => {
  // The first tap is refused because the message of the row has changed from 早 to 好.
  const { run, screen, take } = setUp(list(['群', '早'], ['妈妈', '在吗']), list(['群', '好'], ['妈妈', '在吗']));
  expect(await take('手机点击 540 400')).toMatch(OTHER);
  run.think();
  // The rows have changed places, so the tap would now hit another talk; having looked again
  // doesn't excuse that.
  screen.lines = list(['妈妈', '在吗'], ['群', '好']);
  expect(await take('手机点击 540 400')).toMatch(OTHER);
  run.think();
  // Against the screen before, the row at 400 keeps its name and differs only in its message. That
  // was enough for a refusal at first, but not after she has had to look again.
  screen.lines = list(['妈妈', '人呢'], ['群', '好']);
  expect(await take('手机点击 540 400')).toBe('taken');
});
