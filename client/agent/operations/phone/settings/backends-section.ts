/** The settings' block about the ways of operating the phone. */
import { deviceBridge } from '../../../../platform/edition.ts';
import { changes } from '../../../../state/changes.ts';
import { withSettingsTestButton } from '../../../../ui/busy.ts';
import { byId } from '../../../../ui/elements.ts';
import type { Tone } from '../../../../ui/outcome.ts';
import { draw, html } from '../../../../ui/template.ts';
import {
  backendDeviceInfo,
  backendNameOf,
  backendsChanged,
  backendStatus,
  type BackendStatusEntry,
  currentBackendId,
  isPhoneSilent,
  readyBackends,
  refreshBackendStatus,
} from '../backends.ts';

const BADGES: Readonly<Record<BackendStatusEntry['state'], [tone: string, text: string]>> = {
  ready: ['ok', '已就绪'],
  unavailable: ['warn', '不可用'],
  pending: ['accent', '仅 APK'],
  silent: ['warn', '没有回应'],
};

export function backendStatusBadge(status?: BackendStatusEntry) {
  const [tone, text] = status ? BADGES[status.state] : ['accent', '检测中'];
  return html`<span class="chip is-${tone}">${text}</span>`;
}

/** Why a backend can be used or not, unless the badge says it all. */
export function detailOf({ state, text }: BackendStatusEntry): string {
  return text === BADGES[state][1] ? '' : text;
}

export function startBackendSection() {
  startRefreshButton('settingBackendRefreshBtn');
  for (const change of [backendsChanged, changes.settings]) change.add(syncBackendSummary);
  syncBackendSummary();
}

export function startRefreshButton(id: string) {
  const button = byId<HTMLButtonElement>(id);
  button.addEventListener(
    'click',
    () => void withSettingsTestButton(button, '检测中…', async () => void (await refreshBackendStatus())),
  );
}

/**
 * Looks at the backends anew because the user sees the block. Without the shell and without a chosen backend, it tells
 * nothing of them, and a web page shouldn't knock at a port of the phone for nothing.
 */
export function refreshShownBackends() {
  if (deviceBridge() || currentBackendId()) void refreshBackendStatus();
}

function syncBackendSummary() {
  const id = currentBackendId();
  draw(byId('settingBackendBadge'), id ? backendStatusBadge(backendStatus[id]) : '');
  write('settingBackendSummary', ...describeChoice());
  write('settingBackendBridge', ...describeBridge());
}

function write(id: string, tone: Tone, text: string) {
  Object.assign(byId(id), { className: `text-${tone}`, textContent: text });
}

function describeChoice(): [Tone, string] {
  const id = currentBackendId();
  if (!id) return describeNoChoice('点下面的「选择实现方式」选一种。');
  const status = backendStatus[id];
  if (!status) return ['warn', `当前实现方式：${backendNameOf(id)}（检测中）`];
  const isReady = status.state === 'ready';
  const word = isReady ? '已就绪' : status.state === 'silent' ? '不知道能不能用' : '现在还不能用';
  const detail = detailOf(status);
  return [isReady ? 'ok' : 'warn', `当前实现方式：${backendNameOf(id)}（${word}${detail && `：${detail}`}）`];
}

/** Without a choice of the user, she takes what can be used. `advice` is for when that is nothing. */
export function describeNoChoice(advice: string): [Tone, string] {
  const [first, second] = readyBackends();
  const lacking = '还没有选择实现方式，';
  if (second) return ['ok', `${lacking}AI 每次操作手机前会先问你用哪种。`];
  if (first) return ['ok', `${lacking}AI 操作手机时会用「${backendNameOf(first)}」。`];
  if (isPhoneSilent()) return ['warn', `${lacking}也还不知道 AI 能不能操作手机。`];
  return ['warn', `${lacking}AI 现在不能操作手机。${advice}`];
}

function describeBridge(): [Tone, string] {
  if (!deviceBridge()) return ['warn', '原生设备层：不在（当前是网页版，手机操作只能在安卓版 App 里用）'];
  if (backendStatus.accessibility && isPhoneSilent()) return ['warn', '原生设备层：没有响应'];
  const { model, android } = backendDeviceInfo;
  return ['ok', `原生设备层：已连接${model && `（${model} / Android ${android}）`}`];
}
