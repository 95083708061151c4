/**
 * The ways in which she can operate the phone, called backends: the system's accessibility service, on the screen that the
 * user sees, or a system module, on a second display.
 */
import { pause } from '../../../base/pause.ts';
import { port } from '../../../base/port.ts';
import { deviceBridge } from '../../../platform/edition.ts';
import { answered } from '../../../platform/phone/answered.ts';
import type { DeviceStatus, OstrelDevicePlugin } from '../../../platform/phone/device.ts';
import { state } from '../../../state/app-state.ts';

export type BackendId = 'accessibility' | 'module';

interface Backend {
  id: BackendId;
  name: string;
  tag: string;
  desc: string;
  need: string;
}

export const AGENT_BACKENDS: readonly Backend[] = [
  {
    id: 'accessibility',
    name: '无障碍',
    tag: '免 root',
    desc: '用系统自带的无障碍服务点击、输入、读取界面。不用装任何东西，门槛最低；中文输入也只有它能可靠做到。截图（看图）需要 Android 11 及以上；Android 10 及以下只能读界面与点击、滑动、输入。',
    need: '系统设置 → 无障碍里开启本应用的服务',
  },
  {
    id: 'module',
    name: '模块',
    tag: '需要 KernelSU',
    desc: '刷入系统模块，后台静默操作：不抢前台、不被后台清理打断，能力最强。',
    need: '刷入 KernelSU 模块（本机 3070 端口有服务）',
  },
];

export interface BackendStatusEntry {
  /** "pending": this edition can't find out. "silent": the phone hasn't answered, so nobody knows. */
  state: 'ready' | 'unavailable' | 'pending' | 'silent';
  /** Why, for the user. */
  text: string;
}

/** What is known of each backend. One that is missing hasn't been looked at yet. */
export const backendStatus: Partial<Record<BackendId, BackendStatusEntry>> = {};

/** Called when `backendStatus` or the chosen backend has changed. */
export const backendsChanged = port<[]>('[Agent] 实现方式没能显示:');

/** The phone's model and version, once it has answered. */
export const backendDeviceInfo = { model: '', android: '' };

const isBackendReady = (id: BackendId) => backendStatus[id]?.state === 'ready';
export const readyBackends = (): BackendId[] => AGENT_BACKENDS.map(({ id }) => id).filter(isBackendReady);

/** Whether the phone hasn't said yet, or not the last time, what can be used. */
export const isPhoneSilent = () =>
  AGENT_BACKENDS.every(({ id }) => (backendStatus[id]?.state ?? 'silent') === 'silent');

/** The backend that the user has chosen as the usual one; empty before. */
export function currentBackendId(): BackendId | '' {
  return AGENT_BACKENDS.find(({ id }) => id === state.settings.agentBackend)?.id ?? '';
}

export const backendNameOf = (id: string) => AGENT_BACKENDS.find((backend) => backend.id === id)?.name ?? '';

/** Asks the phone which backends can be used. Null without an answer. */
async function askDevice(device: OstrelDevicePlugin): Promise<DeviceStatus | null> {
  try {
    const status = (await answered(device.status!())) ?? {};
    Object.assign(backendDeviceInfo, { model: status.model ?? '', android: status.android ?? '' });
    return status;
  } catch (error) {
    console.warn('[Agent] 原生设备层状态查询失败:', error);
    return null;
  }
}

/** Where the module listens on the phone. */
const MODULE_GATEWAY = 'http://127.0.0.1:3070/api/status';
const GATEWAY_MS = 1500;

/** What a page can find out by itself. */
async function detectWithoutShell(id: BackendId): Promise<BackendStatusEntry> {
  if (id !== 'module') return { state: 'pending', text: '需要在安卓版 App 里使用' };
  try {
    // The reply can't be read, and needn't be: it is enough that there is one.
    await fetch(MODULE_GATEWAY, { mode: 'no-cors', cache: 'no-store', signal: AbortSignal.timeout(GATEWAY_MS) });
    return { state: 'ready', text: '已就绪' };
  } catch {
    return { state: 'unavailable', text: '未检测到' };
  }
}

function describeAnswer(status: DeviceStatus | null, id: BackendId): BackendStatusEntry {
  if (!status) return { state: 'silent', text: '原生设备层没有响应，重启一下应用再试' };
  const item = status[id];
  if (!item || typeof item !== 'object') return { state: 'unavailable', text: '这个版本里没有这种实现方式' };
  return item.available === true
    ? { state: 'ready', text: item.detail || '已就绪' }
    : { state: 'unavailable', text: item.detail || '不可用' };
}

/**
 * Finds out what can be used, since the prompt says so. While that is nothing, looks again whenever the user comes back:
 * they may have set something up.
 */
export function startBackendChecks() {
  void look();
  document.addEventListener('visibilitychange', () => {
    const isNothingReady = AGENT_BACKENDS.every(({ id }) => backendStatus[id]?.state === 'unavailable');
    if (!document.hidden && (isNothingReady || isPhoneSilent())) void refreshBackendStatus();
  });
}

let looking: Promise<unknown> | null = null;
/** Looks at all backends, once for all who want to know at the same time. */
const look = () => (looking ??= refreshBackendStatus().finally(() => (looking = null)));

/** How long a message waits for a phone that hasn't answered before. */
const MESSAGE_MS = 1500;
let mayWait = true;

/**
 * Asks the phone again before a message is answered, if it hasn't said what can be used. Of a phone that stays silent only
 * the first message waits.
 */
export async function askSilentPhone() {
  // The shell may bring its plug-in after the first look.
  const isLate = deviceBridge()?.status && AGENT_BACKENDS.some(({ id }) => backendStatus[id]?.state === 'pending');
  if (!isLate && !isPhoneSilent()) {
    mayWait = true;
    return;
  }
  const answer = look().then(() => true);
  if (mayWait) mayWait = await Promise.race([answer, pause(MESSAGE_MS).then(() => false)]);
}

let questions = 0;
let lastAnswered = 0;

/** Looks at all backends anew, and returns those that can be used. What was known holds meanwhile: she may be at work. */
export async function refreshBackendStatus(): Promise<BackendId[]> {
  const device = deviceBridge();
  if (device?.status) {
    const question = ++questions;
    const status = await askDevice(device);
    // A later question has been answered meanwhile.
    if (lastAnswered > question) return readyBackends();
    if (status) lastAnswered = question;
    for (const { id } of AGENT_BACKENDS) backendStatus[id] = describeAnswer(status, id);
  } else {
    for (const { id } of AGENT_BACKENDS) backendStatus[id] = await detectWithoutShell(id);
  }
  backendsChanged.call();
  return readyBackends();
}
