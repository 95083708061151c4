/**
 * Which task has which of the phone's screens: the one that the user sees, or the second display. A task keeps its screen
 * from its first step there until it ends, so that no other one changes what it has before it.
 */
import { findConversation } from '../../../state/app-state.ts';
import type { Progress } from '../../progress.ts';
import { type AgentRun, agentRunsChanged } from '../../run.ts';
import type { BackendId } from './backends.ts';
import { noteOtherScreen } from './reading.ts';
import { phoneWorkOf } from './run-mode.ts';

interface Screen {
  /** The run that has the screen, then those that wait for it, in their order. */
  runs: AgentRun[];
  /** The tasks that have taken steps there, and the one that has taken the latest. */
  readonly visitors: WeakSet<Progress>;
  latest?: Progress;
}

const screens: Record<BackendId, Screen> = {
  accessibility: { runs: [], visitors: new WeakSet() },
  module: { runs: [], visitors: new WeakSet() },
};

/** Whether a run waits until another one is done with the screen. */
export const waitsForScreen = (run: AgentRun) =>
  Object.values(screens).some((screen) => screen.runs.includes(run) && ownerOf(screen) !== run);

const ownerOf = ({ runs }: Screen) => runs.find(({ hasEnded }) => !hasEnded);

/** Resolves when the run has the screen that belongs to this way of working, or is over. */
export async function comeToScreen(run: AgentRun, way: BackendId) {
  const screen = screens[way];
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
function isCalledByOwner(run: AgentRun, screen: Screen): boolean {
  const owner = ownerOf(screen);
  return run.isOfPlugin && owner !== undefined && owner.operation !== '' && !phoneWorkOf(owner).isTakingStep;
}

/** Returns whether the run had to wait. */
async function waitForTurn(run: AgentRun, screen: Screen): Promise<boolean> {
  screen.runs = screen.runs.filter(({ hasEnded }) => !hasEnded);
  if (!screen.runs.includes(run)) screen.runs.push(run);
  let hasWaited = false;
  while (!run.over.aborted) {
    const owner = ownerOf(screen);
    if (!owner || owner === run) break;
    hasWaited = true;
    // It rejects once this run is over, which the loop finds out.
    await run.waitFor(reasonToWait(run, owner), () => untilEnded(owner)).catch(() => {});
  }
  return hasWaited;
}

function reasonToWait({ conversationId }: AgentRun, owner: AgentRun): string {
  const title = owner.conversationId !== conversationId && findConversation(owner.conversationId)?.title;
  // On a phone, the run bar has room for the first ten characters.
  return `等着用手机：${title ? `「${title}」里的` : '前一个'}任务还没做完`;
}

const untilEnded = (run: AgentRun) =>
  new Promise<void>((resolve) => {
    const remove = agentRunsChanged.add(() => {
      if (!run.hasEnded) return;
      remove();
      resolve();
    });
  });
