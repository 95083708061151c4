/**
 * The bar that the phone floats over other apps while the persona operates them: what she is doing, a stop button, and
 * what the user has to decide. In the page itself the run bar does that.
 */
import { withTimeout } from '../../../base/with-timeout.ts';
import { deviceBridge } from '../../../platform/edition.ts';
import type { OstrelDevicePlugin } from '../../../platform/phone/device.ts';
import { showCustomModal } from '../../../ui/dialogs.ts';
import { questionsElsewhere } from '../../approvals.ts';
import { type AgentRun, agentRunsChanged, stopRuns, workingRuns } from '../../run.ts';
import { worksOnPhone } from './run-mode.ts';

const CALL_MS = 10_000;
/** How long the bar stays after a run, in case another one follows. */
const HIDE_DELAY_MS = 1200;

/** The run that the bar shows; null while there is no bar. */
let shown: AgentRun | null = null;
let line = '';
/** Whether the phone has shown the bar. */
let isUp = false;
let hiding: ReturnType<typeof setTimeout> | undefined;
let isListening = false;
/** Settles the question on the bar. Null instead of an answer: the page has to ask. */
let settle: ((answer: boolean | null) => void) | null = null;

export function startOverlay() {
  agentRunsChanged.add(follow);
  document.addEventListener('visibilitychange', follow);
  questionsElsewhere.provide(askOnBar);
}

const isPageSeen = () => document.visibilityState === 'visible';

function follow() {
  const runs = workingRuns().filter(worksOnPhone);
  if (isPageSeen()) return hide();
  if (runs.length === 0) return void (hiding ??= setTimeout(hide, HIDE_DELAY_MS));
  clearTimeout(hiding);
  hiding = undefined;
  const isNew = !shown;
  // The bar stays with its run, so that a press on its button stops what the user has seen there.
  shown = shown && runs.includes(shown) ? shown : runs.at(-1)!;
  if (isNew) void show();
  else tellStep();
}

async function show() {
  listen();
  const answer = await ask((device) => device.showOverlay?.({ text: 'AI 正在操作手机' }));
  isUp = shown !== null && answer?.ok === true;
  if (isUp) tellStep();
  // The user was back before the bar came.
  else if (answer?.ok) void ask((device) => device.hideOverlay?.());
}

function tellStep() {
  const text = `第 ${shown!.step} 步 · ${shown!.action}`;
  if (!isUp || text === line) return;
  line = text;
  void ask((device) => device.updateOverlay?.({ text }));
}

function hide() {
  clearTimeout(hiding);
  hiding = undefined;
  settle?.(null);
  if (!shown) return;
  shown = null;
  isUp = false;
  line = '';
  void ask((device) => device.hideOverlay?.());
}

/** Calls the phone. Undefined without an answer. */
async function ask<T>(call: (device: OstrelDevicePlugin) => Promise<T> | undefined): Promise<T | undefined> {
  const device = deviceBridge();
  try {
    return device ? await withTimeout(Promise.resolve(call(device)), CALL_MS, '没有回应') : undefined;
  } catch (error) {
    console.warn('[Agent] 悬浮窗:', error);
    return undefined;
  }
}

function listen() {
  const device = deviceBridge();
  if (isListening || !device?.addListener) return;
  isListening = true;
  device.addListener('overlayApproval', ({ allowed }) => settle?.(allowed === true));
  device.addListener('overlayStop', () => {
    settle?.(false);
    const stopped = shown;
    hide();
    if (stopped) stopRuns(stopped.conversationId, true);
  });
}

/** Asks the user on the bar. Null when that isn't possible, or no longer. */
async function askOnBar(action: string, signal: AbortSignal): Promise<boolean | null> {
  if (!isUp || settle) return null;
  const { promise, resolve } = Promise.withResolvers<boolean | null>();
  settle = resolve;
  const refuse = () => resolve(false);
  signal.addEventListener('abort', refuse);
  void ask(async (device) => (await device.askOverlayApproval?.({ action })) ?? { ok: false }).then((answer) => {
    if (!answer || answer.fallback || answer.ok === false) resolve(null);
  });
  const answer = await promise;
  signal.removeEventListener('abort', refuse);
  settle = null;
  return answer;
}

const PERMISSION_QUESTION = `AI 正在操作手机。

没有悬浮窗权限时，每一步确认都要你切回本应用来点 ——
而切回来会让被操作的应用退到后台，那一步操作就可能失败，
AI 只能重试，看起来像卡住了。

开了之后，AI 切到别的应用时屏幕上会浮一个小条：
随时点停止、需要确认时就地允许，全程不用切回本应用。
（在本应用里仍然用对话上方的状态条，不会多浮一条。）

现在去系统设置里打开「显示在其他应用上层」？`;

/** The time in which the system's page must have come up. */
const OPENING_MS = 3000;

const askedRuns = new WeakSet<AgentRun>();
/** Whether the user doesn't want the bar. They aren't asked again while the page is open. */
let isRefused = false;

/** Asks once a run for the right to show the bar. Whoever taps on the screen waits until the user is back. */
export async function checkOverlayPermission(run: AgentRun) {
  if (isRefused || askedRuns.has(run) || !isPageSeen()) return;
  askedRuns.add(run);
  const status = await ask((device) => device.overlayStatus?.());
  if (!status || status.canDraw) return;
  const isWanted = await showCustomModal({
    title: '需要悬浮窗权限',
    message: PERMISSION_QUESTION,
    confirmText: '去开启',
    cancelText: '这次不用',
    signal: run.signal,
  });
  run.signal.throwIfAborted();
  isRefused = isWanted !== true;
  if (!isRefused) await requestOverlay();
}

/** Opens the system's page that allows the bar, and resolves when the user is back. */
export async function requestOverlay() {
  const left = visibility('hidden');
  await ask((device) => device.requestOverlay?.());
  await Promise.race([left, new Promise((later) => setTimeout(later, OPENING_MS))]);
  await visibility('visible');
}

/** Resolves when the page is hidden or visible, as wanted. */
const visibility = (wanted: DocumentVisibilityState) =>
  new Promise<void>((resolve) => {
    const check = () => {
      if (document.visibilityState !== wanted) return;
      document.removeEventListener('visibilitychange', check);
      resolve();
    };
    document.addEventListener('visibilitychange', check);
    check();
  });
