import { beforeEach, expect, test, vi } from 'vitest';
import type { AgentBrowserReply, BrowserStatus } from '../../../../common/protocol/agent.ts';
import { control } from '../../../../test/controls.ts';
import { beginTurnTrace, createTurnTrace, recordTurnTool, type TurnToolItem } from '../../../chat/turn/trace.ts';
import { settingsSections } from '../../../settings/frame/sections.ts';
import { state } from '../../../state/app-state.ts';
import { openOverlay } from '../../../state/view.ts';
import { elements } from '../../../ui/elements.ts';
import { OstrelOps } from '../../ops.ts';
import { AgentRun } from '../../run.ts';
import { BROWSER_TAGS } from '../../tag-grammar.ts';
import { dispatchOperations } from '../../tags.ts';
import { BROWSER } from './operation.ts';
import { startBrowserSection } from './section.ts';

OstrelOps.define(BROWSER);
startBrowserSection();

const ask = vi.fn<(url: string, request?: RequestInit) => Promise<Response>>();
vi.stubGlobal('fetch', ask);

let row: TurnToolItem;

beforeEach(() => {
  ask.mockReset();
  Object.assign(state.settings, { agentAccess: 'strict', agentBrowserEnabled: true });
  beginTurnTrace('m', createTurnTrace());
  row = recordTurnTool('m', { state: 'running' })!;
});

const take = (args: Record<string, unknown>) =>
  OstrelOps.invoke('browser', args, { run: new AgentRun({ conversationId: 'c', messageId: '' }), row });
const replies = (reply: AgentBrowserReply) => ask.mockResolvedValueOnce(Response.json(reply));

test.each([
  [{ action: ' goto ', url: 'https://a.cn', ref: null }, '浏览器 · 打开网页', 'https://a.cn'],
  [{ action: 'click', ref: 3 }, '浏览器 · 点击页面元素', '[3]'],
  [{ action: 'type', ref: '3', text: '字'.repeat(200) }, '浏览器 · 填写输入框', `[3] ← ${'字'.repeat(80)}`],
  [{ action: 'type', ref: '3', text: '' }, '浏览器 · 填写输入框', '[3] ← '],
  [{ action: 'scroll' }, '浏览器 · scroll', ''],
  [{}, '浏览器 · 操作', ''],
])('the step %o is shown in words', async (args, title, summary) => {
  replies({ ok: true });
  expect(await take(args)).toMatchObject({ ok: true, text: '' });
  expect(row).toMatchObject({ kind: 'browser', title, summary });
});

test('what the settings forbid fails without asking anybody, so that she says why', async () => {
  state.settings.agentBrowserEnabled = false;
  expect(await take({ action: 'open' })).toMatchObject({
    ok: false,
    foreign: false,
    text: expect.stringContaining('没有打开'),
  });
  state.settings.agentAccess = 'off';
  expect(await take({ action: 'open' })).toMatchObject({
    ok: false,
    foreign: false,
    text: expect.stringContaining('已在设置里关闭'),
  });
  expect(ask).not.toHaveBeenCalled();
});

test('the user reads what a window would mean before it opens', async () => {
  replies({ ok: false, needApproval: true, approvalToken: 't' });
  replies({ ok: true, text: '标题：甲' });
  const done = take({ action: 'goto', url: 'https://a.cn' });
  await vi.waitFor(() => expect(elements.customModalMessage!.textContent).toContain('不碰你平时那个浏览器的书签'));
  expect(elements.customModalMessage!.textContent).toContain('https://a.cn');
  elements.customModalConfirmBtn!.click();
  expect(await done).toEqual({ ok: true, foreign: true, text: '标题：甲' });
  expect(JSON.parse(ask.mock.calls[1]![1]!.body as string)).toMatchObject({ action: 'goto', approvalToken: 't' });
});

test('an answer that isn’t the server’s own is a failure', async () => {
  ask.mockResolvedValueOnce(new Response('<html>', { status: 502 }));
  expect(await take({ action: 'snapshot' })).toMatchObject({
    ok: false,
    text: '浏览器接口返回的不是 JSON（HTTP 502）',
  });
});

test('the server learns which steps belong to one reply', async () => {
  const run = new AgentRun({ conversationId: 'c', messageId: '' });
  const step = async () => {
    replies({ ok: true });
    await OstrelOps.invoke('browser', { action: 'click', ref: 3 }, { run, row });
    return JSON.parse(ask.mock.lastCall![1]!.body as string).reply;
  };
  const first = await step();
  expect(await step()).toBe(first);
  run.think();
  expect(await step()).not.toBe(first);
  run.end();
});

const goto = (url: string) => ({ action: 'goto', url });
const click = (ref: string) => ({ action: 'click', ref });
const type = (ref: string, text: string) => ({ action: 'type', ref, text });

test.each([
  ['浏览器', { action: 'snapshot' }],
  ['浏览器：', { action: 'snapshot' }],
  ['网页 当前页面', { action: 'snapshot' }],
  ['浏览器关掉', { action: 'close' }],
  ['浏览器 Enter', { action: 'press_enter' }],
  ['浏览器点击 3', click('3')],
  ['浏览器点一下[ 12 ]', click('12')],
  ['浏览器 CLICK 3', click('3')],
  ['浏览器点击第3个', null],
  ['浏览器输入 3|雾港', type('3', '雾港')],
  ['浏览器填写 [3] ｜ 第一行\n第二行 | 甲', type('3', '第一行\n第二行 | 甲')],
  ['浏览器输入 3｜', type('3', '')],
  ['浏览器输入 雾港', null],
  ['浏览器打开 https://a.cn/B?q=1 2', goto('https://a.cn/B?q=1 2')],
  ['打开网址: HTTP://a.cn', goto('HTTP://a.cn')],
  ['浏览器访问 a.cn', goto('https://a.cn/')],
  ['浏览器 a.cn:8080/x', goto('https://a.cn:8080/x')],
  ['网页打开 雾港.中国', goto('https://xn--j6wn48f.xn--fiqs8s/')],
  ['浏览器打开', null],
  ['浏览器打开 那个网站. 谢谢', null],
  ['浏览器打开 file:///etc/passwd', null],
  ['浏览器 javascript:alert(document.cookie)', null],
])('the tag "%s" asks for %o', (tag, args) => {
  expect(dispatchOperations(`[操作:${tag}]`)).toEqual([
    args ? { operation: 'browser', args } : expect.objectContaining(BROWSER_TAGS),
  ]);
});

const line = () => control('settingBrowserStatus').textContent;

test.each<[BrowserStatus, string]>([
  [{ ok: true, available: true, executable: '/usr/bin/chromium' }, '已找到 chromium。现在没开，用到时才启动。'],
  [
    { ok: true, available: true, executable: 'C:\\Edge\\msedge.exe', running: true },
    '已找到 msedge.exe。现在开着（空闲几分钟后会自动关闭）。',
  ],
  [
    { ok: true, available: false },
    '这台电脑上没找到 Chrome / Edge —— 装一个才能用（也可以用环境变量 OSTREL_BROWSER 指定路径）。',
  ],
  [{ ok: false, message: '已关闭' }, '已关闭'],
  [{ ok: false }, '检测失败'],
])('the settings say how it stands: %o', async (status, text) => {
  ask.mockResolvedValueOnce(Response.json(status));
  control('settingBrowserRefreshBtn').click();
  expect(line()).toBe('检测中…');
  await vi.waitFor(() => expect(line()).toBe(text));
});

test('the newest answer stays, and open settings follow her steps', async () => {
  const status = (running: boolean) => Response.json({ ok: true, available: true, executable: 'chrome', running });
  const slow = Promise.withResolvers<Response>();
  ask.mockReturnValueOnce(slow.promise).mockResolvedValueOnce(status(true));
  settingsSections.opened.call();
  control('settingBrowserRefreshBtn').click();
  await vi.waitFor(() => expect(line()).toContain('现在开着'));
  slow.resolve(status(false));
  await slow.promise;
  await new Promise((later) => setTimeout(later));
  expect(line()).toContain('现在开着');

  openOverlay('settings');
  replies({ ok: true });
  ask.mockResolvedValueOnce(status(false));
  await take({ action: 'close' });
  await vi.waitFor(() => expect(line()).toContain('现在没开'));
});
