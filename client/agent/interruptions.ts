/** What becomes of a task when the user writes again before it is done. */
import { port } from '../base/port.ts';
import type { TurnKey } from '../chat/services.ts';
import { isObservation } from '../chat/turn/agent-results.ts';
import { isReplying, turnEvents } from '../chat/turn/turn.ts';
import { findConversation } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { asksUser } from './asks-user.ts';
import { leftByOtherPageNotice, supersededNotice } from './notices.ts';
import { insertAgentResult } from './results.ts';
import {
  type AgentRun,
  agentRunsChanged,
  newestMessageOf,
  ownRuns,
  requestOf,
  runsIn,
  runStopped,
  supersededRuns,
} from './run.ts';

/** What the persona hasn't finished when the user writes again. */
interface Unfinished {
  /** What the user wanted. */
  request: string;
  /** The step under way; empty if there is none. */
  step: string;
  isElsewhere?: boolean;
}

/**
 * Ends the runs of a conversation before the user's next message is answered, and tells the persona what is left to do.
 * With that reply, she may take it up.
 */
export function interruptForNewMessage(turn: TurnKey) {
  noteResultsRead(turn);
  const running = runsIn(turn.conversationId);
  const interrupted = ownRuns().filter((run) => running.includes(run) && !run.over.aborted);
  const unfinished: Unfinished[] =
    interrupted.length > 0
      ? interrupted.map((run) => ({ request: requestOf(run), step: run.operation }))
      : leftByOtherPage(turn);
  for (const { request, step, isElsewhere } of unfinished) {
    const notice = isElsewhere ? leftByOtherPageNotice(step, request) : supersededNotice(step, request);
    // Operations of others may bring a name of their own.
    insertAgentResult(turn, notice, { asContext: true, foreign: step ? undefined : false });
  }
  for (const run of running) run.end();
}

/**
 * What the persona was doing on another page, or here before the page was loaded anew, as far as the conversation tells:
 * calls without a result, or a result without a word of hers.
 */
function leftByOtherPage({ conversationId, messageId }: TurnKey): Unfinished[] {
  const messages = findConversation(conversationId)?.messages ?? [];
  const end = messages.findLastIndex(({ id }) => id === messageId);
  const last = messages[end - 1];
  if (last?.role !== 'tool' && !last?.toolCalls) return [];
  const start = messages.findLastIndex(({ role }, at) => role === 'user' && at < end);
  const steps = messages.slice(start + 1, end);
  const known = new Set(steps.map(({ toolCallId }) => toolCallId));
  const open = steps.flatMap(({ toolCalls = [] }) => toolCalls).filter(({ id }) => !known.has(id));
  const step = open.map(({ name, raw }) => `${name} ${raw}`).join('\n');
  return [{ request: messages[start]?.text ?? '', step, isElsewhere: true }];
}

// The user may have written on another device. What has begun is finished first.
changes.conversations.add(() => {
  for (const run of supersededRuns()) if (!isReplying(run.conversationId)) run.end();
});

/** Results that couldn't reach the answer to the user's newest message. */
interface LateResults {
  run: AgentRun;
  /** The id of that message. */
  messageId: string;
  /** The id of the last message of the conversation when the results had come. */
  lastId: string;
  /** The id of the reply that had begun the run, if it also came too late. */
  ownReplyId: string;
}

/**
 * An interrupted run can be taken up, as the persona hasn't told the user yet what has come of it. `hasAsked`: she has
 * meanwhile asked them something.
 */
export const readyToTakeUp = port<[run: AgentRun, hasAsked: boolean]>('[Agent] 没能接着做:');

/** The late results by conversation. */
const late = new Map<string, LateResults>();

/**
 * A run was interrupted, and its last results came too late for the answer to the user's newest message. Once that message
 * is answered and nobody works on, the run can be taken up. The caller still has to save the conversation.
 */
export function takeUpWhenAnswered(run: AgentRun, ownReplyId = '') {
  const { conversationId } = run;
  const messageId = newestMessageOf(conversationId)?.id;
  const lastId = findConversation(conversationId)?.messages.at(-1)?.id;
  if (messageId && lastId) late.set(conversationId, { run, messageId, lastId, ownReplyId });
}

/** The persona's next words to the user go by all results so far. */
export const noteResultsRead = ({ conversationId }: TurnKey) => void late.delete(conversationId);

function takeUpLateResults() {
  for (const [conversationId, { run, messageId, lastId, ownReplyId }] of late) {
    const messages = findConversation(conversationId)?.messages ?? [];
    const after = (id: string) => messages.slice(messages.findLastIndex((message) => message.id === id) + 1);
    // The persona reads the late results together with later ones, or with the user's next message.
    if (newestMessageOf(conversationId)?.id !== messageId || after(lastId).some(isObservation)) {
      late.delete(conversationId);
      continue;
    }
    const isAtWork = isReplying(conversationId) || runsIn(conversationId).length > 0;
    const answer = after(messageId).findLast((message) => !isObservation(message) && message.id !== ownReplyId);
    if (isAtWork || !answer || answer.toolCalls) continue;
    late.delete(conversationId);
    readyToTakeUp.call(run, asksUser(answer.text));
  }
}

for (const change of [changes.conversations, agentRunsChanged]) change.add(takeUpLateResults);
// Whoever stops what she does or says doesn't want her to begin with something else.
const forget = (conversationId: string) => late.delete(conversationId);
runStopped.add(forget);
turnEvents.add((event) => {
  if (event.type !== 'end') return;
  if (event.outcome === 'stopped') forget(event.conversationId);
  takeUpLateResults();
});
