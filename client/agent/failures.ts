/** Has the persona tell the user what has failed, and how a task that comes to nothing has ended. */
import { toClientApiError } from '../base/errors/client-api-error.ts';
import { cutMiddle } from '../base/text.ts';
import { uniqueBy } from '../base/unique.ts';
import type { ReplyActions } from '../chat/services.ts';
import type { Reply } from '../chat/turn/deliver.ts';
import { showToolReply } from '../chat/turn/tool-replies.ts';
import { askPersona } from './asking.ts';
import { endingNotice, failureNotice } from './notices.ts';
import type { OperationResult } from './operation.ts';
import type { Ending } from './progress.ts';
import { actionsOf, addReply, isActing, takeTaskFailures } from './replies.ts';
import { insertAgentResult, resultForModel } from './results.ts';
import type { AgentRun } from './run.ts';
import { taskTags } from './tasks/timing.ts';

/** How much of a failure the persona reads when she explains it, and the user, if she can't. */
const MAX_FAILURE = 600;

/** Has the persona explain the failures to the user. She may also try again, once after each success. */
export async function explainAgentFailure(
  run: AgentRun,
  failures: readonly OperationResult[],
): Promise<ReplyActions | null> {
  const mayRetry = run.progress.takeRetry();
  const reply = await askForReasons(run, failures, mayRetry);
  if (run.over.aborted) return null;
  if (reply && mayRetry && isActing(reply)) {
    addReply(run, reply);
    return actionsOf(reply);
  }
  if (!addExplanation(run, reply)) tellFailures(run, failures.map(shortened));
  const taskFailures = takeTaskFailures(run);
  if (mayRetry && taskFailures.length > 0) return explainAgentFailure(run, taskFailures);
  tellFailures(run, taskFailures);
  return null;
}

/** Ends a task that comes to nothing with the persona's words, or else with the program's own. */
export async function sayHowItEnded(run: AgentRun, ending: Ending): Promise<null> {
  const notice = endingNotice(ending);
  console.warn(`[Agent] 没有进展，停下来：${notice}`);
  const failures = ending.why === 'failures' ? ending.failures : [{ ok: false, text: notice, foreign: false }];
  // She has already been asked to accept the user's refusal, and insists.
  const reply = ending.why === 'refusals' ? null : await askForReasons(run, failures, false);
  if (run.over.aborted) return null;
  const isTold = reply?.message.text && addExplanation(run, reply);
  if (!isTold) {
    showToolReply(run.messageId);
    insertAgentResult(run, notice, { foreign: failures.some(({ foreign }) => foreign !== false) });
  }
  tellFailures(run, takeTaskFailures(run));
  return null;
}

/** Has the persona say why something failed. Null if she can't, or the run is over. */
async function askForReasons(
  run: AgentRun,
  failures: readonly OperationResult[],
  mayRetry: boolean,
): Promise<Reply | null> {
  const reasons = uniqueBy(failures.map(shortened), resultForModel);
  for (const { foreign, text } of reasons) if (foreign !== false) run.progress.foreignFailure += `${text}\n`;
  run.think();
  const asked = mayRetry ? reasons.flatMap((failure) => failure.asked ?? []) : [];
  const notice = failureNotice(reasons.map(resultForModel).join('\n'), mayRetry, asked);
  const isEmpty = (error: unknown) => toClientApiError(error).code === 'EMPTY_MODEL_OUTPUT';
  return askPersona(run, notice)
    .catch((error) => {
      if (isEmpty(error)) return askPersona(run, notice);
      throw error;
    })
    .catch((error) => {
      if (!run.over.aborted) console.warn('[Agent] 失败的原因没能由角色来说:', error);
      return null;
    });
}

/**
 * Adds what the persona says of failures to the conversation. Returns whether the user knows by it how things are: her
 * words may also announce a step that isn't taken any more.
 */
function addExplanation(run: AgentRun, reply: Reply | null): boolean {
  if (!reply) return false;
  const arranges = taskTags(reply.taggedText).length > 0;
  if (!reply.message.text && !arranges) return false;
  const announcesMore = isActing(reply);
  // A tool call that isn't carried out would have no result, which providers refuse.
  delete reply.message.toolCalls;
  addReply(run, reply);
  return !announcesMore && (arranges || !reply.message.hidden);
}

/** Tells the user of failures in the program's own words, for when the persona can't. */
function tellFailures(run: AgentRun, failures: readonly OperationResult[]) {
  for (const { foreign, tellable, text } of failures)
    insertAgentResult(run, `操作失败：${text}`, { foreign, tellable });
}

const shortened = (failure: OperationResult) => ({ ...failure, text: cutMiddle(failure.text, MAX_FAILURE) });
