/** The persona acts, reads what came of it and takes the next step, until she is done, stopped or superseded. */
import type { ReplyActions, TurnKey } from '../chat/services.ts';
import type { Reply } from '../chat/turn/deliver.ts';
import { whileBusy } from '../chat/turn/busy.ts';
import { keepPicturesForAnswer } from '../chat/turn/pictures-in-sight.ts';
import { settlePendingToolReply, showToolReply } from '../chat/turn/tool-replies.ts';
import { finishTurnTrace } from '../chat/turn/trace.ts';
import { leaving, Store } from '../platform/store/index.ts';
import { findConversation } from '../state/app-state.ts';
import { messagesIn } from '../state/conversation-records.ts';
import { askPersona, askPersonaTwice } from './asking.ts';
import { asksUser } from './asks-user.ts';
import { explainAgentFailure, sayHowItEnded } from './failures.ts';
import { interruptedBy, noteGoingOn, readyToTakeUp, takeUpWhenAnswered } from './interruptions.ts';
import { leavesOpen } from './leaves-open.ts';
import {
  ARRANGED_NOTICE,
  continueNotice,
  INTERRUPTED_NOTICE,
  overtakenTags,
  REFUSED_NOTICE,
  stoppedNotice,
  unansweredNotice,
} from './notices.ts';
import type { OperationResult } from './operation.ts';
import { OstrelOps } from './ops.ts';
import { mayQuotePicture, ONLY_QUOTED, QUOTATION_NOTICE, withoutQuotations } from './quotations.ts';
import {
  actionsOf,
  addReply,
  animatePersona,
  asksForMore,
  createTasks,
  isActing,
  ownRequestOf,
  takeTaskFailures,
} from './replies.ts';
import { insertAgentResult, insertTagResult } from './results.ts';
import { AgentRun, isSuperseded, ownRuns, requestOf } from './run.ts';
import { leadOn, refusalToTell, runTags, runToolCalls } from './steps.ts';
import { dispatchOperations, OstrelTags } from './tags.ts';
import { taskTags } from './tasks/timing.ts';
import { confirmTask, leaveNote } from './under-way.ts';

/** Does what a reply asks for, and goes on until the run ends. Callers needn't wait. */
export const carryOut = (turn: TurnKey, reply: ReplyActions): Promise<void> =>
  whileBusy(turn.conversationId, () => act(turn, reply));

async function act(turn: TurnKey, reply: ReplyActions) {
  const takesUp = interruptedBy(turn);
  takesUp?.progress.noteInterjection();
  const run = new AgentRun(turn, { takesUp });
  // Without a conversation, nobody could read the results.
  if (isSuperseded(run) || !findConversation(run.conversationId)) return leaveUndone(run, reply);
  createTasks(run, reply.taggedText);
  run.progress.hasAsked = asksUser(OstrelTags.strip(reply.taggedText));
  if (asksForMore(reply)) noteGoingOn(run);
  await work(run, async () => (await carryOutReply(run, reply)) ?? (takesUp ? null : remindToAct(run, reply)));
  if (run.hasBegun || reply.toolCalls.length > 0) settle(run);
}

readyToTakeUp.add((interrupted, hasAsked) =>
  whileBusy(interrupted.conversationId, async () => {
    interrupted.progress.noteInterjection();
    const run = new AgentRun(interrupted, { takesUp: interrupted });
    run.progress.hasAsked = hasAsked;
    await work(run, () => continueAgentLoop(run));
    settle(run);
  }),
);

/** Carries out one reply after another. `begin` returns the first that is left to do. */
async function work(run: AgentRun, begin: () => Promise<ReplyActions | null>) {
  try {
    let next = await begin();
    while (next && !run.over.aborted) next = await carryOutReply(run, next);
  } catch (error) {
    if (!run.over.aborted) console.error('[Agent] 操作中断:', error);
  }
  if (waitsForAnswer(run)) keepPicturesForAnswer(run.conversationId);
  // The reply to the user's newest message may hold no next step, and couldn't go by the last results.
  if (run.isInterrupted && run.progress.isUnderWay) takeUpWhenAnswered(run);
}

/** Whether the persona has asked something that a task depends on, and not in mere talk. */
const waitsForAnswer = (run: AgentRun) =>
  run.progress.hasAsked && !run.over.aborted && (run.hasBegun || isAskedToAct(run));

function settle(run: AgentRun) {
  // A reply's tool results must follow it directly, so the note about the user's stop comes last.
  if (run.signal.aborted) {
    insertAgentResult(run, stoppedNotice(run));
    // The note that the task is under way has gone already.
    Store._flush();
  }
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
  const ownReply = messagesIn(run.conversationId).at(-1);
  const callsTools = toolCalls.length > 0;
  const tags = withoutQuotations(run, taggedText);
  // Beside tool calls, only tags for reminders count.
  const undone = [...(callsTools ? [] : OstrelTags.extractOperations(tags)), ...taskTags(tags)];
  if (!callsTools) animatePersona(taggedText);
  if (!callsTools && undone.length === 0) return;
  await runToolCalls(run, toolCalls);
  if (undone.length > 0) insertTagResult(run, overtakenTags(undone));
  takeUpWhenAnswered(run, ownReply?.id);
  settle(run);
}

// Nobody goes on with a run when its page is gone. The user reads that when they return.
leaving.add((isClosing) => {
  for (const run of isClosing ? ownRuns() : []) {
    finishTurnTrace(run.conversationId, run.messageId);
    leaveNote(run);
    insertAgentResult(run, INTERRUPTED_NOTICE);
    run.end();
  }
});

/** If the persona has only talked where the user wants something done by an operation, reminds her once to act. */
async function remindToAct(run: AgentRun, reply: ReplyActions): Promise<ReplyActions | null> {
  const hasActed = asksForMore(reply) || taskTags(reply.taggedText).length > 0;
  if (hasActed || run.progress.hasAsked || run.over.aborted) return null;
  const notice = OstrelOps.availableOps()
    .map(({ remindOf }) => remindOf?.(requestOf(run)))
    .find(Boolean);
  if (!notice) return null;
  await confirmTask(run);
  run.think();
  const next = await askPersona(run, notice);
  const acts = isActing(next);
  // Other words would only repeat what the user has just read.
  if (acts || asksUser(next.message.text)) addReply(run, next);
  return acts ? actionsOf(next) : null;
}

/** Carries out one reply, and returns the next one that asks for something; null when the persona is done. */
async function carryOutReply(run: AgentRun, { taggedText, toolCalls }: ReplyActions): Promise<ReplyActions | null> {
  const callsTools = toolCalls.length > 0;
  const results = callsTools ? await runToolCalls(run, toolCalls) : await actByTags(run, taggedText);
  if (run.over.aborted) return null;
  run.progress.noteResults(results);
  const taskFailures = takeTaskFailures(run);
  if (callsTools || leadOn(results)) {
    for (const result of taskFailures) insertTagResult(run, result);
    return continueAgentLoop(run);
  }
  // A quoted operation and a quoted reminder fail with the same result.
  const failures = [...new Set([...results.filter(({ refused, leftOut }) => !refused && !leftOut), ...taskFailures])];
  if (failures.length > 0) return explainAgentFailure(run, failures);
  const isAnswered = refusalToTell(results) || OstrelTags.strip(taggedText);
  return isAnswered ? null : askForWords(run, taggedText);
}

/** After a reply that only promised reminders, asks for words to the user. */
async function askForWords(run: AgentRun, taggedText: string) {
  if (run.hasBegun || !run.messageId || taskTags(taggedText).length === 0) return null;
  insertAgentResult(run, ARRANGED_NOTICE, { asContext: true, foreign: false });
  return continueAgentLoop(run);
}

async function actByTags(run: AgentRun, taggedText: string): Promise<OperationResult[]> {
  const ownWords = withoutQuotations(run, taggedText);
  const asked = dispatchOperations(ownWords);
  const isFromPicture = asked.length > 0 && mayQuotePicture(run);
  const steps = isFromPicture ? [] : asked;
  const isQuoting = isFromPicture || ownWords !== taggedText;
  const isOpen = isQuoting && steps.length === 0 && (isFromPicture || isLeftOpen(run, OstrelTags.strip(taggedText)));
  if (isQuoting && !isOpen) insertAgentResult(run, QUOTATION_NOTICE, { asContext: true, foreign: false });
  // The persona's face doesn't wait for the operations, which may take minutes.
  animatePersona(taggedText);
  return isOpen ? [ONLY_QUOTED] : runTags(run, steps);
}

/** Whether the user waits for more than the persona's words beside a quotation. */
function isLeftOpen(run: AgentRun, words: string): boolean {
  const { hasSucceeded } = run.progress;
  return !words || leavesOpen(words, hasSucceeded) || (!hasSucceeded && isAskedToAct(run));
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
    if (pauseMs > 0) await run.wait(pauseMs, '没有变化，稍后再看');
    run.think();
    const reply = await askForNextReply(run);
    if (!reply) return null;

    const acts = isActing(reply);
    const isRead = acts || progress.isWorthReading(reply.message.text);
    progress.noteReply(acts, isRead ? reply.message.text : '');
    if (isRead) addReply(run, reply);
    if (acts) return actionsOf(reply);
    const taskFailures = takeTaskFailures(run);
    if (taskFailures.length > 0) return explainAgentFailure(run, taskFailures);
    // She has nothing to add, or the user reads that the model declined to go on. It would do so each time.
    const isFinal = !isRead || reply.message.cutOff === 'declined';
    if (isFinal || !progress.isWorthAsking(() => isAskedToAct(run))) return null;
  }
  return null;
}

/** Whether the user's words ask for more than to look something up. */
const isAskedToAct = (run: AgentRun) => OstrelOps.opsForIntent(ownRequestOf(run)).some(({ risk }) => risk !== 'safe');

/** Asks the persona for her next reply. If she doesn't answer, the user reads why, and the result is null. */
async function askForNextReply(run: AgentRun): Promise<Reply | null> {
  try {
    return await askPersonaTwice(run, continueNotice(run));
  } catch (error) {
    if (run.over.aborted) throw error;
    console.error('[Agent] 续跑失败:', error);
    // After the persona's closing words, the task may well be done: she was only asked whether it is.
    if (run.progress.looksDone) return null;
    showToolReply(run.messageId);
    // "继续" would have her do what the user has just refused.
    insertAgentResult(run, run.progress.wasJustRefused ? REFUSED_NOTICE : unansweredNotice(error as Error));
    return null;
  }
}
