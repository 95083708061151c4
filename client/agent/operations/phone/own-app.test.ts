/*
 * Checks which steps are withheld from the persona, on screens written out as the phone lists
 * them. In the table, one listing serves both as what she read last and as what the phone shows
 * now, and each step comes with the app in front. The last test lets the two differ.
 */
import { expect, test } from 'vitest';
import { AgentRun } from '../../run.ts';
import type { App } from './apps.ts';
import { parsePhoneOperation } from './parser.ts';
import { keepOffOwnApp } from './own-app.ts';
import { noteShown } from './reading.ts';
import { parseScreen } from './screen/nodes.ts';

const app = (label: string, pkg: string): App => ({ label, pkg });
const OURS = app('DidevuRude Mod', 'com.didevurude.mod');
/**
 * Its package name alone marks an app where permissions are decided, so its screens need no
 * telling heading. The chat app below has no such name and is judged by what is on screen.
 */
const SETTINGS = app('设置', 'com.android.settings');
const CHAT = app('微信', 'com.chat');

/** A screen that she has read, as phones list it: a row is a nameless control, followed by its texts. */
const screen = (...lines: string[]) => lines.map((line, at) => `#${at + 1} ${line}`).join('\n');
/**
 * The title 30 above and the summary 35 below both lie nearest to a control of their own row, at y
 * or y + 4. Rows 200 apart therefore can't be mixed up: a tap at 435 belongs to 404, not to 600.
 */
const row = (name: string, y: number, state = '已关闭') => [
  `可点 [540,${y}]`,
  `“${name}” id=android:id/title [300,${y - 30}]`,
  `“${state}” id=android:id/summary [240,${y + 35}]`,
  `id=android:id/switch_widget 可点 [980,${y + 4}]`,
];
/**
 * The buttons differ by 5 in height, too little to pass for rows of a list above a name.
 */
const BAR = ['[描述]“转到上一层级” 可点 [80,160]', '[描述]“搜索” 可点 [1000,165]'];

const LIST = screen(
  ...BAR,
  '“自启动管理” [300,160]',
  ...row('地图', 400),
  ...row('DidevuRude Mod', 600),
  ...row('音乐', 800),
);
/**
 * Above our name there is just the bar, so only the id shared with the next title shows that it is
 * an entry.
 */
const FIRST = screen(...BAR, '“无障碍” [300,160]', ...row('DidevuRude Mod 手机操作', 400), ...row('放大', 600));
/**
 * Our name has no id here and only the bar above it, so it stands for the whole page, and even the
 * switch at 804 is withheld.
 */
const APP_INFO = screen(
  ...BAR,
  '“应用信息” [300,160]',
  '“DidevuRude Mod” [540,420]',
  '“卸载” 可点 [270,600]',
  ...row('短信', 800),
);
const SERVICE = screen(BAR[0]!, '“DidevuRude Mod 手机操作” [400,300]', ...row('使用服务', 500));
const QUESTION = screen(
  '“允许“DidevuRude Mod”读取短信？” [540,1500]',
  '“拒绝” 可点 [300,1800]',
  '“始终允许” 可点 [780,1800]',
);
const TALK = screen(
  ...BAR,
  '“周晓” [540,160]',
  '“DidevuRude 的短信权限要打开吗？” 可点 [400,500]',
  '“点允许就行” 可点 [700,700]',
  '可输入 [500,2200]',
  '“发送” 可点 [980,2200]',
);
/**
 * “拒绝回答” reads like an answer to a permission question, but it can't be pressed, so it decides
 * nothing.
 */
const REFUSING_TALK = screen(
  ...BAR,
  '“周晓” [540,160]',
  '“DidevuRude 好用吗？” [400,500]',
  '“拒绝回答” [700,700]',
  '可输入 [500,2200]',
  '“发送” 可点 [980,2200]',
);
const OTHERS_QUESTION = screen(
  '“允许“地图”获取位置吗？” [540,1500]',
  '“拒绝” 可点 [300,1800]',
  '“允许” 可点 [780,1800]',
);
const HOME = screen('“地图” 可点 [200,300]', '“DidevuRude Mod” 可点 [500,300]', '“音乐” 可点 [200,600]');

async function isKeptOff(words: string, front: App | null, dump: string): Promise<boolean> {
  const run = new AgentRun({ conversationId: '', messageId: '' });
  noteShown(run, parseScreen(dump));
  const result = await keepOffOwnApp(run, parsePhoneOperation(words)!, { front, dump: async () => dump });
  // A step is either let through with null or refused; the check itself must not report success.
  expect(result?.ok).not.toBe(true);
  return result !== null;
}

test.each<[where: string, front: App | null, dump: string, kept: string[], free: string[]]>([
  [
    'our own app',
    OURS,
    HOME,
    ['手机点击 200 600', '手机输入 你好', '手机滑动 500 1500 500 500', '手机按键 回车', '手机按键 id:send'],
    ['手机按键 返回', '手机按键 主页'],
  ],
  [
    'a list of apps',
    SETTINGS,
    LIST,
    [
      '手机点击 980 604',
      '手机点击 300 570',
      '手机点击 240 635',
      '手机滑动 950 604 1010 604',
      '手机按键 id:android:id/switch_widget',
      '手机按键 id:switch_widget',
    ],
    ['手机点击 980 404', '手机点击 240 435', '手机点击 300 770', '手机点击 980 804', '手机滑动 540 1600 540 600'],
  ],
  [
    'a list that our app leads',
    SETTINGS,
    FIRST,
    ['手机点击 980 404'],
    ['手机点击 980 604', '手机滑动 540 1600 540 600'],
  ],
  [
    'our app’s page',
    SETTINGS,
    APP_INFO,
    ['手机点击 980 804', '手机点击 270 600', '手机按键 回车', '手机滑动 540 1600 540 600'],
    ['手机按键 返回'],
  ],
  ['our service', app('无障碍', 'com.vendor.settings'), SERVICE, ['手机点击 980 504'], ['手机按键 主页']],
  ['a question', app('权限管理', 'com.lbe.security.miui'), QUESTION, ['手机点击 780 1800', '手机点击 300 1800'], []],
  ['a question over another app', CHAT, QUESTION, ['手机点击 780 1800'], []],
  ['a list on the second display', null, LIST, ['手机点击 980 604'], ['手机点击 980 404']],
  ['our app’s page on the second display', null, APP_INFO, ['手机点击 980 804'], []],
  ['a question about another app', SETTINGS, OTHERS_QUESTION, [], ['手机点击 780 1800']],
  ['a talk about our app', CHAT, TALK, [], ['手机点击 980 2200', '手机点击 400 500', '手机输入 好']],
  ['a talk with words that answer questions, too', CHAT, REFUSING_TALK, [], ['手机点击 980 2200', '手机输入 好']],
  ['a talk on the second display', null, TALK, [], ['手机点击 980 2200', '手机输入 好', '手机按键 回车']],
  ['the home screen', app('桌面', 'com.vendor.launcher'), HOME, [], ['手机点击 500 300', '手机点击 200 600']],
])('on %s she touches only what isn’t our app’s', async (_, front, dump, kept, free) => {
  // The words are compared along with the result so that a failure names its step.
  for (const words of kept) expect([words, await isKeptOff(words, front, dump)]).toEqual([words, true]);
  for (const words of free) expect([words, await isKeptOff(words, front, dump)]).toEqual([words, false]);
});

test('while the phone can’t list its screen, what she has read there last counts', async () => {
  const run = new AgentRun({ conversationId: '', messageId: '' });
  noteShown(run, parseScreen(APP_INFO));
  const press = parsePhoneOperation('手机点击 980 804')!;
  // The empty listing yields no items, so the page noted above is judged instead. Without that,
  // nothing would name our app and the press would pass.
  expect(await keepOffOwnApp(run, press, { front: SETTINGS, dump: async () => '' })).toMatchObject({ ok: false });
});
