/** The bar above everything else that tells what the persona is doing, with the button that stops her. */
import { changes } from '../state/changes.ts';
import { byId } from '../ui/elements.ts';
import { giveFocusBack } from '../ui/overlay.ts';
import { agentRunsChanged, placeOf, shownRun, stopRuns, type AgentRun } from './run.ts';

export function startRunBar() {
  const bar = byId('agentRunBar');
  const status = byId('agentRunStatus');
  let shown: AgentRun | null = null;
  let focusedBefore: Element | null = null;

  function follow() {
    const before = shown;
    shown = shownRun();
    if (shown) {
      byId('agentRunPlace').textContent = placeOf(shown);
      byId('agentRunStep').textContent = `第 ${shown.step} 步 · ${shown.action}`;
    }
    if (!before !== !shown) {
      showBar(shown !== null);
      // Screen readers needn't hear every step.
      status.textContent = shown ? 'AI 正在操作' : '';
    }
    if (before?.signal.aborted) status.textContent = '已停止';
  }

  function showBar(isShown: boolean) {
    const hadFocus = bar.contains(document.activeElement);
    bar.togglePopover(isShown);
    // Style sheets make room for the bar.
    document.body.classList.toggle('has-run-bar', isShown);
    if (hadFocus) giveFocusBack(focusedBefore);
  }

  bar.addEventListener('focusin', ({ relatedTarget }) => (focusedBefore = relatedTarget as Element | null));
  byId('agentStopBtn').addEventListener('click', () => shown && stopRuns(shown.conversationId));
  for (const change of [agentRunsChanged, changes.view, changes.conversations]) change.add(follow);
}
