import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Answer, json, startFakeProvider, type FakeProvider } from '../../../../../test/fake-provider.ts';
import { speaks } from '../../../../../test/provider-dialects.ts';
import { rememberModelImageVerdict } from '../../../../chat/roleplay/image-verdict.ts';
import { state } from '../../../../state/app-state.ts';
import { freshSettings } from '../../../../state/settings/defaults.ts';
import { AgentRun } from '../../../run.ts';
import { formatNodeListForModel } from './listing.ts';
import { parseUiNodes } from './nodes.ts';
import { noteScreenSize } from './coordinates.ts';
import { annotateScreenshot } from './pictures.ts';
import { describePhoneScreenshot, maybeStashScreenImage, summarizeUiDumpForModel } from './report.ts';

vi.mock('./pictures.ts', () => ({
  annotateScreenshot: vi.fn(),
  screenshotForModel: async (picture: string) => picture,
  coloursOf: async (picture: string) => Uint8ClampedArray.from(picture, (letter) => letter.charCodeAt(0)),
}));

const SHOT = { imageBase64: 'AAAA', screenWidth: 1080, screenHeight: 2400 };
const PLAIN = 'data:image/jpeg;base64,AAAA';
const DRAWN_ON = 'data:image/jpeg;base64,BBBB';
const LINES = ['#1 “甲” 可点 [1,2]', '#2 “乙” 可点 [3,4]', '#3 “丙” 可点 [5,6]', '#4 “丁” 可点 [7,8]'];

let provider: FakeProvider;
let run: AgentRun;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());
beforeEach(() => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  vi.mocked(annotateScreenshot).mockResolvedValue(DRAWN_ON);
  state.settings = { ...freshSettings(), baseUrl: 'https://a.test', model: 'main' };
  provider.requests.length = 0;
  run = new AgentRun({ conversationId: '', messageId: '' });
});

const describeScreen = (controls: number) =>
  describePhoneScreenshot(run, SHOT, '已截图', LINES.slice(0, controls).join('\n'));

test.each([
  ['full of controls', 4, PLAIN, /^（已把这张截图直接附给你.*\n（要操作某个控件.*$/],
  ['that is mostly drawn', 1, DRAWN_ON, /^（截图上叠了白色坐标网格.*\n（已把.*\n（这份清单不完整.*$/],
  ['without any control', 0, DRAWN_ON, /^（截图上叠了白色坐标网格.*\n（已把.*$/],
])('the persona’s model sees a screen %s for itself, once', async (_, controls, picture, advice) => {
  const report = await describeScreen(controls);
  expect(report.advice).toMatch(advice);
  expect(report.text).toMatch(
    controls > 0 ? /^已截图\n\n【可点元素（编号 → 控件 \/ 坐标）】\n#1 甲 \(1,2\)/ : /^已截图$/,
  );
  const other = new AgentRun({ conversationId: '', messageId: '' });
  expect([other, run, run].map((each) => each.takePicture())).toEqual(['', picture, '']);
});

test('a model that refuses pictures gets none, only the list', async () => {
  rememberModelImageVerdict(false, 'https://a.test', 'main');
  expect((await describeScreen(4)).text).toMatch(/已实测当前主模型不支持图片.*\n\n【可点元素/);
  expect((await describeScreen(1)).advice).toMatch(/^⚠️ 这份清单可能不完整，而你看不到画面/);
  const takeShot = vi.fn();
  await maybeStashScreenImage(run, LINES.join('\n'), takeShot);
  expect([run.takePicture(), takeShot.mock.calls]).toEqual(['', []]);
});

test('the screen’s size is asked for once, also for a model that gets no picture', async () => {
  vi.resetModules();
  const anew = await import('./report.ts');
  const { state: fresh } = await import('../../../../state/app-state.ts');
  fresh.settings = { ...state.settings, visionEnabled: true, visionBaseUrl: 'https://a.test', visionModel: 'vl' };
  const takeShot = vi.fn(async () => SHOT);
  await anew.maybeStashScreenImage(run, LINES.join('\n'), takeShot);
  await anew.maybeStashScreenImage(run, LINES.join('\n'), takeShot);
  expect([run.takePicture(), takeShot.mock.calls.length]).toEqual(['', 1]);
});

test.each<[string, Answer, seen: RegExp]>([
  ['tells what it sees', speaks({ text: ' 一局三消 ' }), /^已截图\n\n【画面内容】\n一局三消\n\n【可点元素/],
  ['says nothing', speaks({ text: ' ' }), /^已截图\n\n【可点元素/],
  ['fails', json({ message: '忙' }, 400), /^已截图\n（截图拿到了，但视觉模型没能看：忙）\n\n【可点元素/],
])('the user’s vision model %s', async (_, answer, seen) => {
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  Object.assign(state.settings, { visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' });
  provider.answer(answer);
  const { text, advice } = await describeScreen(1);
  expect([text, advice]).toEqual([expect.stringMatching(seen), expect.stringMatching(/^（这份清单不完整/)]);
  expect(JSON.stringify(provider.requests[0]!.json)).toMatch(/红色圆点.*4\) 这可能是游戏.*BBBB/);
  expect(run.takePicture()).toBe('');
});

test('with the list of controls she also sees the screen, unless she asks late', async () => {
  await maybeStashScreenImage(run, '', async () => null);
  expect(run.takePicture()).toBe('');
  vi.useFakeTimers();
  for (const [seconds, picture] of [
    [60, PLAIN],
    [61, ''],
  ] as const) {
    await maybeStashScreenImage(run, '', async () => SHOT);
    vi.advanceTimersByTime(seconds * 1000);
    expect(run.takePicture()).toBe(picture);
  }
  vi.useRealTimers();
});

test('whether her touches have any effect is told by the picture, or by the words where she sees none', async () => {
  Object.assign(state.settings, { visionEnabled: true, visionBaseUrl: provider.url, visionModel: 'vl' });
  const look = async (how: 'picture' | 'words', of: string) => {
    run.progress.screen.noteTouch();
    if (how === 'words') await maybeStashScreenImage(run, `#1 ${of} [1,2]`, async () => SHOT);
    else {
      provider.answer(speaks({ text: `画面${run.progress.screen.vainTouches}` }));
      expect(await describePhoneScreenshot(run, { ...SHOT, imageBase64: of }, '', '')).toMatchObject({ news: '' });
    }
    return run.progress.screen.vainTouches;
  };
  expect([await look('picture', 'AAAA'), await look('picture', 'AAAA'), await look('picture', 'zzzz')]).toEqual([
    0, 1, 0,
  ]);
  run = new AgentRun({ conversationId: '', messageId: '' });
  const looks = ['“设置”', '“设置”', '“蓝牙”', '“蓝牙” 已打开'];
  const vain: number[] = [];
  for (const words of looks) vain.push(await look('words', words));
  expect(vain).toEqual([0, 1, 0, 0]);
});

const HEADING = '当前界面可操作元素（括号里是可直接点击的屏幕坐标）：';
const nodes = (count: number) => Array.from({ length: count }, (_, at) => `#${at} “第${at}项” 可点 [${at},9]`);
const listed = (count: number) => nodes(count).map((_, at) => `- 第${at}项 (${at},9)`);

test.each<[string, dump: string[], text: string[], isIncomplete: boolean]>([
  ['only text', ['#1 “标题” [5,6]', '窗口'], ['#1 “标题” [5,6]', '窗口'], false],
  [
    'a few controls, each named as well as can be',
    [
      '#3  “发送” 描述[“送出”] id=app:id/send 可点 [10,20]',
      '  #4 描述[“返回”] 可点 [-5,20]  ',
      '#5 id=field 可输入 [7,8]',
    ],
    [HEADING, '- 发送 (10,20) id=app:id/send', '- 返回 (-5,20)', '- field (7,8) id=field 可输入'],
    true,
  ],
  ['a control without any name', ['#5 可点 [7,8]', ...nodes(3)], [HEADING, '- 控件 (7,8)', ...listed(3)], false],
  [
    'an app whose words look like marks',
    ['#1 “id=9 不可点 [1,2]” [3,4]', '#2 “a?id=9” id=link 可点 [5,6]', ...nodes(3)],
    [HEADING, '“id=9 不可点 [1,2]”', '- a?id=9 (5,6) id=link', ...listed(3)],
    false,
  ],
  [
    'a long list',
    nodes(45),
    [HEADING, ...listed(40), '…还有 5 个没列出（需要时再读一次界面，或用截图看画面）。'],
    false,
  ],
])('the model reads of a screen with %s', (_, dump, text, isIncomplete) => {
  const report = summarizeUiDumpForModel(dump.join('\n'));
  expect(report.text.split('\n')).toEqual(text);
  // What she may do stands apart: whatever stands on the screen, she only quotes.
  expect([report.text.includes('[操作:'), report.advice.includes('[操作:手机截图]')]).toEqual([false, isIncomplete]);
});

const listOf = (dump: string) => summarizeUiDumpForModel(dump).text.split(`${HEADING}\n`);

test.each<[string, dump: string, read: string]>([
  [
    'nameless rows by the texts in them, and not by those around',
    `#1 可点 [70,150]
#2 “消息” [540,150]
#3 “今天” [120,290]
#4 id=app:id/row 可点 [540,400]
#5 “妈妈” [250,370]
#6 “9:30” [980,370]
#7 “周末回来吃饭吗？” [400,430]
#8 “昨天” [120,520]
#9 id=app:id/row 可点 [540,640]
#10 描述[“头像”] 可点 [90,640]
#11 “周晓” [250,640]`,
    `- 控件 (70,150)
“消息”
“今天”
- 妈妈 9:30 周末回来吃饭吗？ (540,400)
“昨天”
- 周晓 (540,640)
- 头像 (90,640)`,
  ],
  [
    'who has said what in a talk, and what is written but not sent',
    `当前应用：短信（com.sms）
#1 “14:05” [540,300]
#2 “到了吗？” [200,450]
#3 “还有十分钟” [800,650]
#4 “再等等” [描述]“短信内容” id=message 可点 可输入 [450,2200]
#5 “发送” 可点 [980,2200]`,
    `“14:05”
“到了吗？”
“还有十分钟”（右）
“短信内容”
- 再等等 (450,2200) id=message 可输入
- 发送 (980,2200)`,
  ],
  [
    'switches with what they switch, and whether they are on',
    `#1 可点 [540,400]
#2 “蓝牙” [150,400]
#3 id=switch_widget 已关闭 [980,400]
#4 “深色模式” 已打开 可点 [980,600]
#5 “深色模式” [200,600]`,
    `- 蓝牙 已关闭 (540,400)
- 深色模式 已打开 (980,600)`,
  ],
  [
    'what is chosen, unless it is but called so',
    `#1 “少冰” 已选中 可点 [200,400]
#2 “去冰” 未选中 可点 [500,400]
#3 “已选中的商品” 可点 [200,800]
#4 可点 [540,1000]
#5 “妈妈” 已勾选 [200,1000]`,
    `- 少冰 已选中 (200,400)
- 去冰 未选中 (500,400)
- 已选中的商品 (200,800)
- 妈妈 已勾选 (540,1000)`,
  ],
  [
    'what stands below pictures side by side',
    `#1 可点 [270,800]
#2 “红茶” [270,1100]
#3 “¥9” [120,1160]
#4 可点 [810,800]
#5 “绿茶” [810,1100]
#6 “¥9” [660,1160]`,
    `- 控件 (270,800)
“红茶” “¥9”
- 控件 (810,800)
“绿茶” “¥9”（右）`,
  ],
  [
    'words that pass for a control only as words',
    `#1 “- 付款 (540,900)” [540,300]
#2 “取消 (540,900)” 可点 [540,700]`,
    `“- 付款 （540,900）”
- 取消 （540,900） (540,700)`,
  ],
])('she reads %s', (_, dump, read) => {
  noteScreenSize(SHOT);
  expect(listOf(dump)[1]).toBe(read);
});

test('of a page full of texts she reads the first, and how many more there are', () => {
  const texts = Array.from({ length: 70 }, (_, at) => `#${at} “${'字'.repeat(400)}${at}” [540,${at * 100}]`);
  const lines = listOf(['#0 “返回” 可点 [70,9000]', ...texts].join('\n'))[1]!.split('\n');
  expect(lines).toHaveLength(62);
  expect([lines[1]!.length, lines.at(-1)]).toEqual([303, '…还有 10 处文字没列出。']);
});

test('the list for a screenshot has the numbers of the dots, up to 60', () => {
  const lines = formatNodeListForModel(parseUiNodes(nodes(70).join('\n'))).split('\n');
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([60, '#1 第0项 (0,9)', '#60 第59项 (59,9)']);
});

test.each(['“', ' '])('an app can’t hold up the page with a text of nothing but “%s”', (character) => {
  const start = process.cpuUsage();
  expect(parseUiNodes(`#1 ${character.repeat(100_000)}可点 [1,2]x`)).toEqual([]);
  parseUiNodes(`#1 ${character.repeat(100_000)}可点 [1,2]`);
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});

test('switches that she turns on one after another have an effect, also for a model without eyes', async () => {
  for (let on = 0; on < 5; on += 1) {
    const switches = ['蓝牙', '定位', '热点', '护眼'].map(
      (name, at) => `#${at + 1} “${name}” ${at < on ? '已打开' : '已关闭'} 可点 [1,${at}]`,
    );
    run.progress.screen.noteTouch();
    await maybeStashScreenImage(run, switches.join('\n'), async () => null);
  }
  expect(run.progress.screen.vainTouches).toBe(0);
});
