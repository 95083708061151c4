/** Asks the user before the persona does something that they should decide. */
import { showCustomModal } from '../ui/dialogs.ts';
import type { AgentRun } from './run.ts';

export interface Approval {
  /** What is to be done, in a word. */
  action: string;
  /** What it means, in simple markup. */
  message: string;
  /** The command or path, shown to the letter. */
  literal: string;
}

/** True when the user allowed it. A stop withdraws the question, which then counts as refused. */
export async function requestApproval(run: AgentRun, { action, message, literal }: Approval): Promise<boolean> {
  run.tell(`等你确认：${action}`);
  const answer = await showCustomModal({
    title: '危险操作确认',
    message,
    literal,
    confirmText: '允许这次',
    cancelText: '拒绝',
    signal: run.signal,
  });
  return answer === true && !run.signal.aborted;
}
