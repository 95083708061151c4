/** What becomes of a task when the user writes again before it is done. */
import type { TurnKey } from '../chat/services.ts';
import { isObservation } from '../chat/turn/agent-results.ts';
import { isReplying, turnEvents } from '../chat/turn/turn.ts';
import { findConversation } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import type { ChatMessage } from '../state/records.ts';
import { asksUser } from './asks-user.ts';
import { leftByOtherPageNotice, supersededNotice } from './notices.ts';
import { insertAgentResult } from './results.ts';
import {
  type AgentRun,
  agentRunsChanged,
  messageOf,
  newestMessageOf,
  ownRuns,
  runsIn,
  runStopped,
  supersededRuns,
} from './run.ts';

/**
 * Ends the runs of a conversation before the user's next message is answered, and tells the persona what is left to do.
 * With that reply, she may take it up.
 */
export function interruptForNewMessage(turn: TurnKey) {
  const { conversationId } = turn;
  late.delete(conversationId);
  const interrupted = ownRuns().filter((run) => run.conversationId === conversationId && !run.over.aborted);
  for (const run of interrupted)
    insertAgentResult(run, supersededNotice(run.operation, messageOf(run)?.text ?? ''), {
      asContext: true,
      // Operations of others may bring a name of their own.
      foreign: run.operation ? undefined : false,
    });
  const left = interrupted.length === 0 ? leftByOtherPage(turn) : null;
  if (left)
    insertAgentResult(turn, leftByOtherPageNotice(left.open, left.request), {
      asContext: true,
      foreign: left.open ? undefined : false,
    });
  for (const run of runsIn(conversationId)) run.end();
}

/**
 * What the persona was doing on another page, or here before the page was loaded anew, as far as the conversation tells;
 * null if she was done. `open`: the calls that have no result yet.
 */
function leftByOtherPage({ conversationId, messageId }: TurnKey): { open: string; request: string } | null {
  const messages = findConversation(conversationId)?.messages ?? [];
  const end = messages.findLastIndex(({ id }) => id === messageId);
  const last = messages[end - 1];
  if (last?.role !== 'tool' && !last?.toolCalls) return null;
  const start = messages.findLastIndex(({ role }, at) => role === 'user' && at < end);
  const steps = messages.slice(start + 1, end);
  const known = new Set(steps.map(({ toolCallId }) => toolCallId));
  const open = steps.flatMap(({ toolCalls = [] }) => toolCalls).filter(({ id }) => !known.has(id));
  return { open: open.map(({ name, raw }) => `${name} ${raw}`).join('\n'), request: messages[start]?.text ?? '' };
}

// The user may have written on another device. What has begun is finished first.
changes.conversations.add(() => {
  for (const run of supersededRuns()) if (!isReplying(run.conversationId)) run.end();
});

interface LateResult {
  run: AgentRun;
  /** The newest message of the user. Its answer couldn't go by the result. */
  words: ChatMessage;
  /** The last message of the conversation when the result had come. */
  lastId: string;
  /** The reply that had begun the run, if it also came too late. */
  ownReplyId: string;
  takeUp: TakeUp;
}

/** Goes on with an interrupted run. `hasAsked`: the persona has meanwhile asked the user something. */
type TakeUp = (run: AgentRun, hasAsked: boolean) => void;

/** The results that have come too late, by conversation. */
const late = new Map<string, LateResult>();

/**
 * A run was interrupted, and its last results came too late for the answer to the user's newest message. Once that message
 * is answered and nobody works on, `takeUp` is called. The caller still has to save the conversation.
 */
export function takeUpWhenAnswered(run: AgentRun, takeUp: TakeUp, ownReplyId = '') {
  const { conversationId } = run;
  const words = newestMessageOf(conversationId);
  const lastId = findConversation(conversationId)?.messages.at(-1)?.id;
  if (words && lastId) late.set(conversationId, { run, words, lastId, ownReplyId, takeUp });
}

/** The persona's next words to the user go by all results so far. */
export const noteResultsRead = ({ conversationId }: AgentRun) => void late.delete(conversationId);

function takeUpLateResults() {
  for (const [conversationId, { run, words, lastId, ownReplyId, takeUp }] of late) {
    const messages = findConversation(conversationId)?.messages ?? [];
    const after = (id: string) => messages.slice(messages.findLastIndex((message) => message.id === id) + 1);
    // The persona reads the late result together with a later one, or with the user's next message.
    const isRead = newestMessageOf(conversationId)?.id !== words.id || after(lastId).some(isObservation);
    if (isRead) late.delete(conversationId);
    if (isRead || isReplying(conversationId) || runsIn(conversationId).length > 0) continue;
    const answer = after(words.id).findLast((message) => !isObservation(message) && message.id !== ownReplyId);
    if (!answer || answer.toolCalls) continue;
    late.delete(conversationId);
    takeUp(run, asksUser(answer.text));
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
