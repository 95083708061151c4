/**
 * The bar that the phone floats over other apps while the persona operates them: what she is doing, a stop button, and
 * what the user has to decide. In the page itself the run bar does that.
 */
import { deviceBridge } from '../../../platform/edition.ts';
import { answered } from '../../../platform/phone/answered.ts';
import type { OstrelDevicePlugin } from '../../../platform/phone/device.ts';
import { questionsElsewhere } from '../../approvals.ts';
import { type AgentRun, agentRunsChanged, stopRuns, workingRuns } from '../../run.ts';
import { worksOnPhone } from './run-mode.ts';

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

function follow() {
  if (!document.hidden) return hide();
  const runs = workingRuns().filter(worksOnPhone);
  if (runs.length === 0) return void (hiding ??= setTimeout(hide, HIDE_DELAY_MS));
  clearTimeout(hiding);
  hiding = undefined;
  const isNew = !shown;
  const active = runs.filter(({ isHeldUp }) => !isHeldUp);
  const choices = active.length > 0 ? active : runs;
  // The bar stays with its run, so that a press on its button stops what the user has seen there.
  shown = shown && choices.includes(shown) ? shown : choices.at(-1)!;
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
    return device ? await answered(Promise.resolve(call(device))) : undefined;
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
  if (!isUp || settle || signal.aborted || !deviceBridge()?.askOverlayApproval) return null;
  const { promise, resolve } = Promise.withResolvers<boolean | null>();
  settle = resolve;
  const refuse = () => resolve(false);
  signal.addEventListener('abort', refuse);
  void ask(async (device) => (await device.askOverlayApproval!({ action })) ?? { ok: true }).then((answer) => {
    if (!answer || answer.fallback || answer.ok === false) resolve(null);
  });
  const answer = await promise;
  signal.removeEventListener('abort', refuse);
  settle = null;
  return answer;
}
