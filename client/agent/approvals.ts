/** Asks the user before the persona does something that they should decide. */
import { service } from '../base/service.ts';
import { showCustomModal } from '../ui/dialogs.ts';
import { placeOf, type AgentRun } from './run.ts';
import { confirmTask } from './under-way.ts';

export interface Approval {
  /** What the persona wants to do, in a word. */
  action: string;
  /** Whether the step destroys something, or may do harm that can't be undone. */
  dangerous?: boolean;
  /** What the persona wants, in simple markup. */
  message: string;
  /** The command or path, shown to the letter. */
  literal: string;
  /** The text that a file is to hold, shown below its path. */
  content?: string;
  /** What the user's consent would lead to, in simple markup. */
  note: string;
}

/** Asks the user outside of this page, such as over another app of the phone. Null when they can't be asked there. */
export const questionsElsewhere = service<(question: string, signal: AbortSignal) => Promise<boolean | null>>();

/**
 * Asks the user, and returns whether they allow the step. A stop or their next message withdraws the question, which then
 * counts as refused. Callers decide whether to ask at all: by the server's answer, or by the access level.
 */
export async function requestApproval(run: AgentRun, approval: Approval): Promise<boolean> {
  const { action, dangerous = false, message, literal, content, note } = approval;
  const interrupted = run.action;
  run.showAction(`等你确认：${action}`);
  const place = placeOf(run);
  const question = literal ? `${action} —— ${literal}` : action;
  const answer =
    (await questionsElsewhere.current?.(question, run.over)) ??
    (await showCustomModal({
      title: `${dangerous ? '危险' : '敏感'}操作确认：${action}${place && `（${place}）`}`,
      message,
      literal,
      content,
      note,
      confirmText: '允许这次',
      cancelText: '拒绝',
      isAskedFor: false,
      signal: run.over,
    }));
  run.showAction(interrupted);
  // The question may have stood there while the device slept.
  await confirmTask(run);
  return answer === true && !run.over.aborted;
}
