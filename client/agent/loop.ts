/** The persona acts, reads what came of it and takes the next step, until she is done, stopped or superseded. */
import { toClientApiError } from '../base/errors/client-api-error.ts';
import { cutMiddle } from '../base/text.ts';
import { uniqueBy } from '../base/unique.ts';
import { inUsualBrackets } from '../chat/roleplay/reply-tags.ts';
import { live2dService, type ReplyActions, type TurnKey } from '../chat/services.ts';
import type { Reply } from '../chat/turn/deliver.ts';
import { isObservation } from '../chat/turn/agent-results.ts';
import { settlePendingToolReply, showToolReply } from '../chat/turn/tool-replies.ts';
import { finishTurnTrace } from '../chat/turn/trace.ts';
import { leaving } from '../platform/store/index.ts';
import { findConversation } from '../state/app-state.ts';
import { saveConversations } from '../state/conversations.ts';
import { askPersona, askPersonaTwice, pauseRun } from './asking.ts';
import { asksUser } from './asks-user.ts';
import { takeUpWhenAnswered } from './interruptions.ts';
import {
  ARRANGED_NOTICE,
  continueNotice,
  endingNotice,
  failureNotice,
  INTERRUPTED_NOTICE,
  overtakenTags,
  REFUSED_NOTICE,
  stoppedNotice,
  unansweredNotice,
} from './notices.ts';
import { type OperationResult, OstrelOps } from './ops.ts';
import { ONLY_QUOTED, QUOTATION_NOTICE, withoutQuotations } from './quotations.ts';
import { insertAgentResult, insertTagResult, resultForModel } from './results.ts';
import type { Ending } from './progress.ts';
import { AgentRun, isSuperseded, messageOf, ownRuns } from './run.ts';
import { refusalToTell, runTags, runToolCalls } from './steps.ts';
import { dispatchOperations, OstrelTags } from './tags.ts';
import { extractAndCreateTasks, formatDueTime } from './tasks/tasks.ts';
import { taskTags } from './tasks/timing.ts';

const MAX_FAILURE = 600;

/** Does what a reply asks for, and goes on until the run ends. Callers needn't wait. */
export async function carryOut(turn: TurnKey, reply: ReplyActions): Promise<void> {
  const run = new AgentRun(turn);
  // Without a conversation, nobody could read the results.
  if (isSuperseded(run) || !findConversation(run.conversationId)) return leaveUndone(run, reply);
  createTasks(run, reply.taggedText);
  run.progress.hasAsked = asksUser(OstrelTags.strip(reply.taggedText));
  await work(run, async () => (await carryOutReply(run, reply)) ?? remindToAct(run, reply));
  if (run.step > 0 || reply.toolCalls.length > 0) settle(run);
}

/** Goes on with an interrupted task. `hasAsked`: the persona has meanwhile asked the user something. */
async function takeUp(interrupted: AgentRun, hasAsked: boolean) {
  const run = new AgentRun(interrupted, { takesUp: interrupted });
  run.progress.hasAsked = hasAsked;
  await work(run, () => continueAgentLoop(run));
  settle(run);
}

/** Carries out one reply after another. `begin` returns the first that is left to do. */
async function work(run: AgentRun, begin: () => Promise<ReplyActions | null>) {
  try {
    let next = await begin();
    while (next && !run.over.aborted) next = await carryOutReply(run, next);
  } catch (error) {
    if (!run.over.aborted) console.error('[Agent] 操作中断:', error);
  }
}

function settle(run: AgentRun) {
  // A reply's tool results must follow it directly, so the note about the user's stop comes last.
  if (run.signal.aborted) insertAgentResult(run, stoppedNotice(run));
  settlePendingToolReply(run.messageId, false);
  finishTurnTrace(run.conversationId, run.messageId);
  run.end();
}

/**
 * Carries out nothing of a reply that comes after the user has written again: the reply to that answers this one as well,
 * perhaps with "never mind". The persona is told what wasn't done.
 */
async function leaveUndone(run: AgentRun, { taggedText, toolCalls }: ReplyActions) {
  run.end();
  const ownReply = findConversation(run.conversationId)?.messages.findLast((message) => !isObservation(message));
  const tags = withoutQuotations(run, taggedText);
  const undone = [...(toolCalls.length > 0 ? [] : OstrelTags.extractOperations(tags)), ...taskTags(tags)];
  if (toolCalls.length === 0) animatePersona(taggedText);
  if (toolCalls.length + undone.length === 0) return;
  await runToolCalls(run, toolCalls);
  if (undone.length > 0) insertTagResult(run, overtakenTags(undone));
  takeUpWhenAnswered(run, takeUp, ownReply?.id);
  settle(run);
}

// Nobody goes on with a run when its page is gone. The user reads that when they return.
leaving.add((isClosing) => {
  for (const run of isClosing ? ownRuns() : []) {
    finishTurnTrace(run.conversationId, run.messageId);
    insertAgentResult(run, INTERRUPTED_NOTICE);
    run.end();
  }
});

/** If the persona has only talked where the user wants something done by an operation, reminds her once to act. */
async function remindToAct(run: AgentRun, { taggedText, toolCalls }: ReplyActions): Promise<ReplyActions | null> {
  const hasActed = toolCalls.length > 0 || OstrelTags.extractOperations(taggedText).length > 0;
  if (hasActed || taskTags(taggedText).length > 0 || run.progress.hasAsked || run.over.aborted) return null;
  const notice = OstrelOps.availableOps()
    .map(({ remindOf }) => remindOf?.(messageOf(run)?.text ?? ''))
    .find(Boolean);
  if (!notice) return null;
  run.think();
  const reply = await askPersona(run, notice);
  const acts = isActing(reply);
  // Other words would only repeat what the user has just read.
  if (acts || asksUser(reply.message.text)) addReply(run, reply);
  return acts ? actionsOf(reply) : null;
}

/** Carries out one reply, and returns the next one that asks for something; null when the persona is done. */
async function carryOutReply(run: AgentRun, { taggedText, toolCalls }: ReplyActions): Promise<ReplyActions | null> {
  const callsTools = toolCalls.length > 0;
  const results = callsTools ? await runToolCalls(run, toolCalls) : await actByTags(run, taggedText);
  if (run.over.aborted) {
    // The reply to the user's newest message couldn't go by these results.
    if (results.length > 0 && !run.signal.aborted) takeUpWhenAnswered(run, takeUp);
    return null;
  }
  run.progress.noteResults(results);
  const taskFailures = takeTaskFailures(run);
  const isTold = refusalToTell(results) !== undefined;
  if (callsTools || (!isTold && results.some(({ ok, refused }) => ok || refused))) {
    for (const result of taskFailures) insertTagResult(run, result);
    return continueAgentLoop(run);
  }
  const failures = [...results.filter(({ refused }) => !refused), ...taskFailures];
  if (failures.length > 0) return explainAgentFailure(run, failures);
  return isTold || OstrelTags.strip(taggedText) ? null : askForWords(run, taggedText);
}

/** After a reply that only promised reminders, asks for words to the user. */
async function askForWords(run: AgentRun, taggedText: string) {
  if (run.step > 0 || !run.messageId || taskTags(taggedText).length === 0) return null;
  insertAgentResult(run, ARRANGED_NOTICE, { asContext: true, foreign: false });
  return continueAgentLoop(run);
}

async function actByTags(run: AgentRun, taggedText: string): Promise<OperationResult[]> {
  const ownWords = withoutQuotations(run, taggedText);
  const steps = dispatchOperations(ownWords);
  const isQuoting = ownWords !== taggedText;
  // The user would get no answer at all.
  const isSilent = isQuoting && steps.length === 0 && !OstrelTags.strip(taggedText);
  if (isQuoting && !isSilent) insertAgentResult(run, QUOTATION_NOTICE, { asContext: true, foreign: false });
  // The persona's face doesn't wait for the operations, which may take minutes.
  animatePersona(taggedText);
  return isSilent ? [ONLY_QUOTED] : runTags(run, steps);
}

/** Lets the plug-in that displays the persona show her expression, her movements and the like. */
function animatePersona(taggedText: string) {
  try {
    live2dService()?.drivePresentation?.(inUsualBrackets(taggedText));
  } catch (error) {
    console.warn('[Tags] 表现层驱动失败:', error);
  }
}

/**
 * Asks the persona to go on from the results until a reply asks for something again. Returns that reply; null when she
 * is done.
 */
async function continueAgentLoop(run: AgentRun): Promise<ReplyActions | null> {
  const { progress } = run;
  while (!run.over.aborted) {
    const { ending, pauseMs } = progress;
    if (ending) return sayHowItEnded(run, ending);
    if (pauseMs > 0) {
      run.showAction('没有变化，稍后再看');
      await pauseRun(run, pauseMs);
    }
    run.think();
    const reply = await askForNextReply(run);
    if (!reply) return null;

    const acts = isActing(reply);
    progress.noteReply(acts);
    // If the persona says several times that she is done, the first time is enough.
    if (acts || progress.isNewlyDone || asksUser(reply.message.text)) addReply(run, reply);
    if (acts) return actionsOf(reply);
    const taskFailures = takeTaskFailures(run);
    if (taskFailures.length > 0) return explainAgentFailure(run, taskFailures);
    // The user reads that the model declined to go on. It would do so each time.
    if (reply.message.cutOff === 'declined' || !progress.isWorthAsking(() => isAskedToAct(run))) return null;
  }
  return null;
}

const isAskedToAct = (run: AgentRun) =>
  OstrelOps.opsForIntent(messageOf(run)?.text ?? '').some(({ risk }) => risk !== 'safe');

/** Asks the persona for her next reply. If she doesn't answer, the user reads why, and the result is null. */
async function askForNextReply(run: AgentRun): Promise<Reply | null> {
  try {
    return await askPersonaTwice(run, continueNotice(run, messageOf(run)?.text ?? ''));
  } catch (error) {
    if (run.over.aborted) throw error;
    console.error('[Agent] 续跑失败:', error);
    // After the persona's closing words, the task may well be done: she was only asked whether it is.
    if (run.progress.isSaidToBeDone) return null;
    showToolReply(run.messageId);
    // "继续" would have her do what the user has just refused.
    insertAgentResult(run, run.progress.insistsOnRefused ? REFUSED_NOTICE : unansweredNotice(error as Error));
    return null;
  }
}

const actionsOf = ({ message, taggedText }: Reply): ReplyActions => ({
  taggedText,
  toolCalls: message.toolCalls ?? [],
});

const isActing = (reply: Reply) =>
  Boolean(reply.message.toolCalls) || OstrelTags.extractOperations(reply.taggedText).length > 0;

/**
 * Creates the reminders that the persona promises. They are noted in the run, so that she doesn't promise them again.
 */
function createTasks(run: AgentRun, taggedText: string) {
  // A run without a message began with a reminder. The persona would promise the same again each time it comes.
  if (!run.messageId) return;
  const { created, failures } = extractAndCreateTasks(withoutQuotations(run, taggedText));
  for (const { content, nextAt } of created)
    run.progress.record.push(`定时任务「${content}」：已安排，下次 ${formatDueTime(nextAt)}`);
  run.progress.brokenPromises.push(...failures.map((failure) => ({ ok: false, ...failure, foreign: false })));
}

const takeTaskFailures = ({ progress }: AgentRun): OperationResult[] => progress.brokenPromises.splice(0);

/**
 * Adds a reply to the conversation. The first reply with words replaces the one that was held back until its tools had
 * run.
 */
function addReply(run: AgentRun, reply: Reply) {
  const { message, taggedText } = reply;
  const conversation = findConversation(run.conversationId);
  if (!conversation) return;
  createTasks(run, taggedText);
  if (!isActing(reply)) animatePersona(taggedText);
  // A held-back reply that asked the user something stays.
  if (!message.hidden) settlePendingToolReply(run.messageId, !run.progress.hasAsked);
  run.progress.hasAsked ||= asksUser(message.text);
  conversation.messages.push(message);
  conversation.updatedAt = new Date().toISOString();
  saveConversations();
}

/** Tells the user of failures in the program's own words, for when the persona can't. */
function tellFailures(run: AgentRun, failures: readonly OperationResult[]) {
  for (const { foreign, text } of failures) insertAgentResult(run, `操作失败：${text}`, { foreign });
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
  const notice = failureNotice(reasons.map(resultForModel).join('\n'), mayRetry);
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

const shortened = (failure: OperationResult) => ({ ...failure, text: cutMiddle(failure.text, MAX_FAILURE) });

/** Has the persona explain the failures to the user. She may also try again, once after each success. */
async function explainAgentFailure(run: AgentRun, failures: readonly OperationResult[]): Promise<ReplyActions | null> {
  const mayRetry = run.progress.takeRetry();
  const reply = await askForReasons(run, failures, mayRetry);
  if (run.over.aborted) return null;

  const acts = reply !== null && isActing(reply);
  const retries = acts && mayRetry;
  const says = reply !== null && (retries || reply.message.text !== '' || taskTags(reply.taggedText).length > 0);
  if (says) {
    // A tool call that isn't carried out would have no result, which providers refuse.
    if (!retries) delete reply.message.toolCalls;
    addReply(run, reply);
  }
  // The persona's words may announce a step that isn't taken any more.
  if (!says || (acts && !retries)) tellFailures(run, failures.map(shortened));
  if (retries) return actionsOf(reply);
  const taskFailures = takeTaskFailures(run);
  if (taskFailures.length === 0) return null;
  if (mayRetry) return explainAgentFailure(run, taskFailures);
  tellFailures(run, taskFailures);
  return null;
}

/** Ends a task that comes to nothing with the persona's words, or else with the program's own. */
async function sayHowItEnded(run: AgentRun, ending: Ending): Promise<null> {
  const notice = endingNotice(ending);
  console.warn(`[Agent] 没有进展，停下来：${notice}`);
  const failures = ending.why === 'failures' ? ending.failures : [{ ok: false, text: notice, foreign: false }];
  // She has already been asked to accept the user's refusal, and insists.
  const reply = ending.why === 'refusals' ? null : await askForReasons(run, failures, false);
  if (run.over.aborted) return null;
  const says = reply !== null && reply.message.text !== '';
  const announcesMore = says && isActing(reply);
  if (says) {
    delete reply.message.toolCalls;
    addReply(run, reply);
  }
  if (says && !announcesMore) return null;
  showToolReply(run.messageId);
  insertAgentResult(run, notice, { foreign: failures.some(({ foreign }) => foreign !== false) });
  return null;
}
