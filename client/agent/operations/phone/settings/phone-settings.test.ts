import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { LiveFrame, OstrelDevicePlugin, ReadKind } from '../../../../platform/phone/device.ts';
import { settingsSections } from '../../../../settings/frame/sections.ts';
import { state } from '../../../../state/app-state.ts';
import { changes } from '../../../../state/changes.ts';
import { freshSettings } from '../../../../state/settings/defaults.ts';
import { isOverlayOpen, openOverlay } from '../../../../state/view.ts';
import { showCustomAlert } from '../../../../ui/dialogs.ts';
import { byId } from '../../../../ui/elements.ts';
import { openLayers } from '../../../../ui/layers.ts';
import { backendStatus } from '../backends.ts';
import { phoneStepTaken } from '../chain.ts';
import { enableOverlay } from '../overlay-permission.ts';
import { startPhoneSettings } from './index.ts';

vi.mock('../../../../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn(async () => true) }));
const gateway = vi.fn(async () => Promise.reject(new TypeError('Failed to fetch')));

beforeAll(() => {
  vi.stubGlobal('fetch', gateway);
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  startPhoneSettings();
});

beforeEach(() => {
  vi.useRealTimers();
  for (const id of ['accessibility', 'module'] as const) delete backendStatus[id];
  state.settings = freshSettings();
  told();
  gateway.mockClear();
});

/** Makes this the phone that the page runs on. Without one, it is a page in a browser. */
function use(device?: OstrelDevicePlugin) {
  globalThis.OstrelDevice = device;
  changes.settings.call();
}

/** The dialogs since the last call, as "title: text". */
function told(): string[] {
  const { calls } = vi.mocked(showCustomAlert).mock;
  return calls.splice(0).map(([text, title]) => `${title}: ${text}`);
}

const words = (id: string) => byId(id).textContent.replace(/\s+/g, ' ').trim();
const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
const dots = () =>
  [...document.querySelectorAll('#agentPermList .agent-perm-dot')].map((dot) => dot.getAttribute('title'));
const fails = () => Promise.reject(new Error('坏了'));

test('a web page says that all this needs the app, and asks the phone’s ports nothing until the user wants to know', async () => {
  use();
  settingsSections.opened.call();
  await vi.waitFor(() => expect(words('agentPermSummaryBadge')).toBe('仅安卓版'));
  expect(words('settingBackendBridge')).toContain('手机操作只能在安卓版 App 里用');
  expect(new Set(dots())).toEqual(new Set(['无法检测']));
  expect(byId('overlayBlock').classList.contains('hidden')).toBe(true);
  expect(gateway).not.toHaveBeenCalled();

  press('#settingBackendChooseBtn');
  await vi.waitFor(() => expect(words('backendList')).toMatch(/仅 APK 需要在安卓版 App 里使用.*不可用 未检测到/));
  expect(gateway).toHaveBeenCalledOnce();

  press('#agentFolderPickBtn');
  press('[data-perm-act="requestAll"]');
  await enableOverlay();
  expect(told()).toEqual([
    '不可用: 文件夹授权只在安卓版 App 里可用（网页版没有系统文件选择器）。',
    '不可用: 系统权限只能在安卓版 App 里设置。',
    '操作悬浮窗: 当前环境没有原生设备层（电脑版没有这个功能）。',
  ]);
});

test('a phone on which every call fails leaves no question open', async () => {
  use({
    status: fails,
    readPermissionStatus: fails,
    overlayStatus: fails,
    requestOverlay: fails,
    pickAgentFolder: fails,
    openAccessibilitySettings: fails,
    requestReadPermission: fails,
  });
  state.settings.agentBackend = 'accessibility';
  settingsSections.opened.call();
  await vi.waitFor(() => expect(words('settingBackendSummary')).toContain('不知道能不能用：原生设备层没有响应'));
  expect([words('overlayStatusText'), new Set(dots())]).toEqual(['检测失败', new Set(['无法检测'])]);
  press('#agentFolderPickBtn');
  press('[data-perm-act="sms"]');
  press('#overlayEnableBtn');
  press('#backendList button');
  await vi.waitFor(() => expect(vi.mocked(showCustomAlert)).toHaveBeenCalledTimes(3));
  expect(told().toSorted()).toEqual([
    expect.stringContaining('去开启无障碍: 1. 打开系统的'),
    '操作悬浮窗: 打开系统设置失败：坏了',
    '文件夹授权: 选择文件夹失败：坏了',
  ]);
});

test('one press asks for each missing permission, also after one was refused, and shows what came of it', async () => {
  const permissions: Partial<Record<ReadKind | 'notifications', boolean>> = { sms: true, notifications: true };
  const asked: string[] = [];
  use({
    readPermissionStatus: async () => ({ permissions }),
    async requestReadPermission({ kind }) {
      asked.push(kind);
      if (kind === 'contacts') throw new Error('refused');
      permissions[kind] = true;
    },
  });
  press('#agentPermSheet [data-perm-act="requestAll"]');
  await vi.waitFor(() => expect(words('agentPermSheetSummary')).toBe('3/5 已授权'));
  expect(asked).toEqual(['contacts', 'calendar']);
  // This phone doesn't tell of its battery, and nobody can of the autostart.
  expect(dots()).toEqual(['已开启', '未开启', '已开启', '已开启', '无法检测', '无法检测', '已开启', '已开启']);

  // The user comes back from the system's settings.
  permissions.contacts = true;
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(words('agentPermSummaryBadge')).toBe('4/5 已授权'));
});

test('a folder is granted, kept when the user changes their mind, and given back whatever the phone says', async () => {
  const answers = [{ ok: true, folderUri: 'content://1' }, { cancelled: true }, { text: '没有空间' }];
  use({
    pickAgentFolder: async () => answers.shift(),
    clearAgentFolder: fails,
    readPermissionStatus: async () => ({ workspaceFiles: 3 }),
  });
  for (const dialogs of [['文件夹授权: 已授权文件夹。'], [], ['文件夹授权: 没有空间']]) {
    press('#agentFolderPickBtn');
    await vi.waitFor(() => expect(byId('agentFolderPickBtn').ariaDisabled).toBeNull());
    expect(told()).toEqual(dialogs);
    expect(words('agentFolderSummary')).toBe('已授权文件夹：（未命名） —— AI 可以读写这个文件夹里的文件。');
  }
  press('#agentFolderClearBtn');
  await vi.waitFor(() => expect(state.settings.agentFolderUri).toBe(''));
  settingsSections.opened.call();
  await vi.waitFor(() => expect(words('agentFolderSummary')).toContain('（工作区里现在有 3 个文件）。'));
});

test('a backend that can’t be used yet can be chosen, and the user reads what is missing', async () => {
  use({
    status: async () => ({
      accessibility: { available: true },
      module: { available: false, detail: '<b>没有</b>服务' },
    }),
  });
  press('#settingBackendRefreshBtn');
  await vi.waitFor(() => expect(words('backendList')).toContain('<b>没有</b>服务'));
  const [accessibility, module] = document.querySelectorAll<HTMLInputElement>('#backendList input');
  accessibility!.click();
  expect([words('backendCurrent'), told()]).toEqual(['无障碍', []]);
  module!.click();
  expect(state.settings.agentBackend).toBe('module');
  expect(told()).toEqual([expect.stringMatching(/^还需要一步: 已选择「模块」，但它现在还不能用：<b>没有<\/b>服务\n/)]);
  expect(words('settingBackendSummary')).toBe('当前实现方式：模块（现在还不能用：<b>没有</b>服务）');
});

test.each([
  [[], 'AI 现在不能操作手机。点下面的「选择实现方式」选一种。'],
  [['accessibility'], 'AI 操作手机时会用「无障碍」。'],
  [['accessibility', 'module'], 'AI 每次操作手机前会先问你用哪种。'],
])('who has chosen no backend reads what she does when %j can be used', async (ready, text) => {
  const available = (id: string) => ({ available: ready.includes(id) });
  use({ status: async () => ({ accessibility: available('accessibility'), module: available('module') }) });
  press('#settingBackendRefreshBtn');
  await vi.waitFor(() => expect(words('settingBackendSummary')).toBe(`还没有选择实现方式，${text}`));
});

const frame = {
  ok: true,
  imageBase64: 'QQ==',
  bytes: 50_000,
  status: 'running',
  displayId: 2,
  width: 720,
  height: 1600,
};

test('the watch window follows the display while it is open', async () => {
  vi.useFakeTimers();
  const frames: (LiveFrame | Error)[] = [];
  const power: string[] = [];
  use({
    async liveFrame() {
      const next = frames.shift();
      if (next instanceof Error) throw next;
      return next;
    },
    moduleDisplay: async ({ op }) => void power.push(op),
  });
  openOverlay('settings');
  frames.push({ ok: false, reason: 'no-frame' });
  press('#agentWatchBtn');
  expect(isOverlayOpen('settings')).toBe(false);
  await vi.advanceTimersByTimeAsync(0);
  const shown = () => [words('screenWatchMeta'), words('screenWatchPowerBtn'), byId('screenWatchImg') !== null];
  expect(shown()).toEqual(['副屏无画面', '启动副屏', false]);

  for (const [next, ...expected] of [
    [{ ...frame, bytes: 9000 }, '运行中 · Display 2 · 画面更新中…', '关闭副屏', true],
    [frame, '运行中 · Display 2 · 720×1600', '关闭副屏', true],
    [new Error('gone'), '读取失败', '关闭副屏', true],
    [{ ok: true, status: 'asleep' }, '已休眠', '启动副屏', true],
    [{ ok: false, text: '没有模块' }, '模块不可用', '启动副屏', false],
    [frame, '运行中 · Display 2 · 720×1600', '关闭副屏', true],
  ] as const) {
    frames.push(next);
    await vi.advanceTimersByTimeAsync(1500);
    expect(shown()).toEqual(expected);
  }
  press('#screenWatchPowerBtn');
  phoneStepTaken.call('打开 <b>天气</b>');
  await vi.advanceTimersByTimeAsync(0);
  expect(power).toEqual(['stop']);
  expect(words('screenWatchLog')).toMatch(/^\d\d:\d\d:\d\d 打开 <b>天气<\/b>\d\d:\d\d:\d\d 已请求关闭副屏$/);

  openLayers().at(-1)!.leave!();
  await vi.advanceTimersByTimeAsync(3000);
  frames.push(frame);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(frames).toEqual([frame]);
});
