/**
 * Which task has which of the phone's screens: the one that the user sees, or the second display. A task keeps its screen
 * from its first step there until it ends, so that no other one changes what it has before it. If the user writes meanwhile,
 * it keeps the screen until the reply has shown whether she goes on.
 */
import { cameToRest, isBusy } from '../../../chat/turn/busy.ts';
import { findConversation } from '../../../state/app-state.ts';
import type { Progress } from '../../progress.ts';
import { type AgentRun, agentRunsChanged, isSuperseded, runsIn } from '../../run.ts';
import type { BackendId } from './backends.ts';
import { noteOtherScreen } from './reading.ts';
import { phoneWorkOf } from './run-mode.ts';

interface Screen {
  /** The run that has the screen. */
  owner: AgentRun | null;
  /** Wakes those who wait for it, in their order. */
  waiting: (() => void)[];
  /** The tasks that have taken steps there, and the one that has taken the latest. */
  readonly visitors: WeakSet<Progress>;
  latest?: Progress;
}

const screens: Record<BackendId, Screen> = {
  accessibility: { owner: null, waiting: [], visitors: new WeakSet() },
  module: { owner: null, waiting: [], visitors: new WeakSet() },
};

/** Resolves when the run has the screen that belongs to this way of working, or is over. */
export async function comeToScreen(run: AgentRun, way: BackendId) {
  const screen = screens[way];
  for (const other of Object.values(screens)) if (other !== screen && other.owner === run) passOn(other, null);
  const hasWaited = !isCalledByOwner(run, screen) && (await waitForTurn(run, screen));
  if (run.over.aborted) return;
  const { progress } = run;
  const isBack = screen.visitors.has(progress) && screen.latest !== progress;
  if (hasWaited || isBack) noteOtherScreen(run);
  screen.visitors.add(progress);
  screen.latest = progress;
}

/**
 * Whether a plug-in takes this step for an operation of its own that the screen's task is carrying out. That task would
 * wait for the step, and the step for the task.
 */
const isCalledByOwner = (run: AgentRun, { owner }: Screen): boolean =>
  run.isOfPlugin && owner !== null && owner.operation !== '' && !phoneWorkOf(owner).isTakingStep;

/** Returns whether the run had to wait. */
async function waitForTurn(run: AgentRun, screen: Screen): Promise<boolean> {
  let hasWaited = false;
  while (!run.over.aborted && screen.owner !== run) {
    if (!screen.owner) {
      screen.owner = run;
      break;
    }
    hasWaited = true;
    const untilLeft = () => new Promise<void>((wake) => void screen.waiting.push(wake));
    // It rejects once this run is over, which the loop finds out.
    await run.waitFor(reasonToWait(run, screen.owner), untilLeft).catch(() => {});
  }
  return hasWaited;
}

function reasonToWait({ conversationId }: AgentRun, owner: AgentRun): string {
  const title = owner.conversationId !== conversationId && findConversation(owner.conversationId)?.title;
  // On a phone, the run bar has room for the first ten characters.
  return `等着用手机：${title ? `「${title}」里的` : '前一个'}任务还没做完`;
}

function passOn(screen: Screen, next: AgentRun | null) {
  screen.owner = next;
  if (!next) for (const wake of screen.waiting.splice(0)) wake();
}

/** Frees the screens whose tasks are over. An interrupted task may go on with the next run of its conversation. */
function followTasks() {
  for (const screen of Object.values(screens)) {
    const { owner } = screen;
    if (!owner?.hasEnded) continue;
    const { conversationId, signal, isGivenUp } = owner;
    const mayGoOn = isSuperseded(owner) && !signal.aborted && !isGivenUp && isBusy(conversationId);
    const next = runsIn(conversationId).find((run) => !run.isOfPlugin && !run.over.aborted);
    if (!mayGoOn) passOn(screen, null);
    else if (next) passOn(screen, next);
  }
}

for (const change of [agentRunsChanged, cameToRest]) change.add(followTasks);
