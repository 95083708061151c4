/** What becomes of a task when the user writes again before it is done. */
import { isObservation } from '../../common/agent-results.ts';
import { pause } from '../base/pause.ts';
import { port } from '../base/port.ts';
import type { TurnKey } from '../chat/services.ts';
import { isReplying, turnEvents } from '../chat/turn/turn.ts';
import { Store } from '../platform/store/index.ts';
import { findConversation } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { messagesIn } from '../state/conversation-records.ts';
import type { ChatMessage } from '../state/records.ts';
import { asksUser } from './asks-user.ts';
import { cutOffNotice, leftByOtherPageNotice, supersededNotice } from './notices.ts';
import { insertAgentResult } from './results.ts';
import {
  type AgentRun,
  agentRunsChanged,
  newestMessageOf,
  ownRuns,
  runsIn,
  runStopped,
  supersededRuns,
  wishesOf,
} from './run.ts';

/** What the persona reads of a task that she hasn't finished when the user writes again. */
interface Notice {
  text: string;
  /** Whether it names a step. Operations of others may bring a name of their own. */
  namesStep: boolean;
}

/**
 * Ends the runs of a conversation before the user's next message is answered, and tells the persona what is left to do.
 * With that reply, she may take it up.
 */
export function interruptForNewMessage(turn: TurnKey) {
  const running = runsIn(turn.conversationId);
  const interrupted = ownRuns().filter((run) => running.includes(run) && !run.over.aborted);
  const notices: Notice[] =
    interrupted.length > 0
      ? interrupted.map((run) => ({
          text: supersededNotice(run.operation, wishesOf(run)),
          namesStep: run.operation !== '',
        }))
      : leftByOtherPage(turn);
  for (const { text, namesStep } of notices)
    insertAgentResult(turn, text, { asContext: true, foreign: namesStep ? undefined : false });
  for (const run of running) run.end();
}

/**
 * What the persona reads of a task on another page, or on this one before it was loaded anew. The user has written again,
 * or sent the same message again.
 */
function leftByOtherPage({ conversationId, messageId }: TurnKey): Notice[] {
  const underWay = findConversation(conversationId)?.underWay;
  if (!underWay) return [];
  const messages = messagesIn(conversationId);
  const { doing, done, page } = underWay;
  const at = messages.findLastIndex(({ id }) => id === messageId);
  if (underWay.messageId === messageId) {
    const text = cutOffNotice(underWay, messages[at]?.text ?? '');
    // After a failed try, it is there already.
    if (messages.at(-1)?.text.endsWith(text)) return [];
    return [{ text, namesStep: doing !== '' || done.length > 0 }];
  }
  const before = messages.slice(0, at).findLast(({ role }) => role === 'user');
  // A page that was closed has told her so itself, where the user reads it as well.
  if (!page || before?.id !== underWay.messageId) return [];
  return [{ text: leftByOtherPageNotice(doing, before.text), namesStep: doing !== '' }];
}

// The user may have written on another device. What has begun is finished first.
changes.conversations.add(() => {
  for (const run of supersededRuns()) if (!isReplying(run.conversationId)) run.end();
});

/** A task that waits until the user's newest message is answered. */
interface InterruptedTask {
  run: AgentRun;
  /** The id of the last message of the conversation when the task began to wait. */
  lastId: string;
  /** The id of the reply that had begun the run, if it also came too late. */
  ownReplyId: string;
  /** Completes when a device that has answered the user has had time to go on. */
  chance?: Promise<void>;
  isChanceOver?: boolean;
}

/** How long a device that has answered the user may take to go on with the task. */
const CHANCE_MS = 2000;

/**
 * An interrupted run can be taken up, as the persona hasn't told the user yet what has come of it. `hasAsked`: she has
 * meanwhile asked them something.
 */
export const readyToTakeUp = port<[run: AgentRun, hasAsked: boolean]>('[Agent] 没能接着做:');

/**
 * The messages that are being answered, up to what the answer asks for, each with its conversation. To wait until nothing is
 * under way any more would be too long: by then, the user's picture is forgotten.
 */
const inAnswer = new Map<string, string>();
/** The last message that was answered here, by conversation. */
const answeredHere = new Map<string, string>();

/** The interrupted tasks by conversation. */
const interruptedTasks = new Map<string, InterruptedTask>();

/**
 * A run was interrupted by the user's newest message. Once that is answered and nobody works on, the run can be taken up:
 * the answer may hold no next step, and the last results may have come too late for it. The caller still has to save the
 * conversation.
 */
export function takeUpWhenAnswered(run: AgentRun, ownReplyId = '') {
  const { conversationId } = run;
  const lastId = messagesIn(conversationId).at(-1)?.id;
  if (lastId) interruptedTasks.set(conversationId, { run, lastId, ownReplyId });
}

/** The run that a message of the user has interrupted: its task goes on with the answer, or after it. */
export const interruptedBy = ({ conversationId, messageId }: TurnKey): AgentRun | undefined =>
  messageId === ''
    ? undefined
    : (interruptedTasks.get(conversationId)?.run ??
      runsIn(conversationId).findLast((run) => run.isInterrupted && run.progress.isUnderWay));

/** The persona goes on by herself, and by all results so far. */
export const noteGoingOn = ({ conversationId }: TurnKey) => void interruptedTasks.delete(conversationId);

function takeUpTasks() {
  for (const [conversationId, task] of interruptedTasks) {
    const answer = answerBefore(task);
    if (!answer) continue;
    const isAtWork = [...inAnswer.values()].includes(conversationId) || runsIn(conversationId).length > 0;
    if (!answer.isTakenUp && (isAtWork || answer.message.toolCalls || mayOthersGoOn(task))) continue;
    interruptedTasks.delete(conversationId);
    if (!answer.isTakenUp) readyToTakeUp.call(task.run, asksUser(answer.message.text));
  }
}

/** Her last answer to the user's newest message, and whether somebody has gone on with the task since the first. */
function answerBefore({ run: { conversationId }, lastId, ownReplyId }: InterruptedTask) {
  const messages = messagesIn(conversationId);
  const placeOf = (id?: string) => messages.findLastIndex((message) => message.id === id);
  const newest = placeOf(newestMessageOf(conversationId)?.id);
  const isAnswer = (message: ChatMessage, at: number) =>
    at > newest && !isObservation(message) && message.id !== ownReplyId;
  const message = messages.findLast(isAnswer);
  if (!message) return null;
  const known = Math.max(placeOf(lastId), messages.findIndex(isAnswer));
  const { page = Store.clientId() } = findConversation(conversationId)?.underWay ?? {};
  const isTakenUp = page !== Store.clientId() || messages.slice(known + 1).some(isObservation);
  return { message, isTakenUp };
}

/** Whether another device has answered the user just now, and may go on by itself. */
function mayOthersGoOn(task: InterruptedTask): boolean {
  const { conversationId } = task.run;
  if (task.isChanceOver || answeredHere.get(conversationId) === newestMessageOf(conversationId)?.id) return false;
  task.chance ??= pause(CHANCE_MS).then(() => {
    task.isChanceOver = true;
    takeUpTasks();
  });
  return true;
}

for (const change of [changes.conversations, agentRunsChanged]) change.add(takeUpTasks);

/** Whoever stops what she does or says doesn't want her to begin with something else, also once a step is over. */
function forget(conversationId: string) {
  interruptedTasks.delete(conversationId);
  for (const run of runsIn(conversationId)) if (run.isInterrupted) run.giveUp();
}
runStopped.add(forget);
turnEvents.add((event) => {
  const { type, conversationId, messageId } = event;
  if (type === 'begin') inAnswer.set(messageId, conversationId);
  if (type !== 'end') return;
  inAnswer.delete(messageId);
  answeredHere.set(conversationId, messageId);
  if (event.outcome === 'stopped') forget(conversationId);
  takeUpTasks();
});
