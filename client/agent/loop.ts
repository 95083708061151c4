/** The persona acts, reads what came of it and takes the next step, until she is done, stopped or superseded. */
import { pauseBeforeRetry, toClientApiError } from '../base/errors/client-api-error.ts';
import { pause } from '../base/pause.ts';
import { cutMiddle } from '../base/text.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { refusalOf } from '../chat/refused-messages.ts';
import { withChatDeadline } from '../chat/roleplay/ask-model.ts';
import { callAI } from '../chat/roleplay/call-ai.ts';
import { inUsualBrackets } from '../chat/roleplay/reply-tags.ts';
import { type AgentToolOptions, live2dService, type ReplyActions, type TurnKey } from '../chat/services.ts';
import { readReply, type Reply } from '../chat/turn/deliver.ts';
import { settlePendingToolReply, showToolReply } from '../chat/turn/tool-replies.ts';
import { finishTurnTrace } from '../chat/turn/trace.ts';
import { leaving } from '../platform/store/index.ts';
import { serviceOf } from '../providers/base-url.ts';
import { patienceWith } from '../providers/chat/limits.ts';
import { chatSettingsOf, fallbackChatChainSettings } from '../providers/models/pairs.ts';
import { type ChatTarget, freshReplyInfo } from '../providers/types.ts';
import { findConversation } from '../state/app-state.ts';
import { saveConversations } from '../state/conversations.ts';
import { asksUser } from './asks-user.ts';
import {
  ARRANGED_NOTICE,
  continueNotice,
  failingNotice,
  failureNotice,
  INTERRUPTED_NOTICE,
  REFUSED_NOTICE,
  repeatingNotice,
  stoppedNotice,
  supersededNotice,
  unansweredNotice,
  WAIT_FOR_USER,
} from './notices.ts';
import { type OperationResult, OstrelOps } from './ops.ts';
import { ONLY_QUOTED, QUOTATION_NOTICE, withoutQuotations } from './quotations.ts';
import { insertAgentResult, insertTagResult, resultForModel } from './results.ts';
import { AgentRun, supersedeRuns, workingRuns } from './run.ts';
import { refusalToTell, runTags, runToolCalls } from './steps.ts';
import { dispatchOperations, OstrelTags } from './tags.ts';
import { extractAndCreateTasks, formatDueTime } from './tasks/tasks.ts';
import { taskTags } from './tasks/timing.ts';

/** The run ends after this many failures without anything new between them. */
const AGENT_STALL_FUSE = 3;
/** The run ends after this many replies of which a step was refused, without anything new between them. */
const AGENT_REFUSAL_FUSE = 3;
/**
 * The run ends after this many steps that only repeated known results. The persona may be waiting for a download, but
 * some models repeat a step for ever, and each time costs money.
 */
const AGENT_REPEAT_FUSE = 30;
/**
 * The pause before a repeated step is this long times the square of the repetitions so far: the first ones are hardly
 * held up, and all 30 take half an hour.
 */
const REPEAT_PAUSE_MS = 200;
/** The most replies in a row without any operation that are answered with a nudge, as long as nothing is done. */
const AGENT_NARRATION_NUDGE_LIMIT = 3;
/** The output limit of a step. Reasoning counts as output, and a step is useless without its operation. */
const AGENT_CONTINUE_OUTPUT_TOKEN_LIMIT = 4096;
/** How long a step may be decided without any sign of the reply. */
const AGENT_CONTINUE_CALL_DEADLINE_MS = 180_000;
const RETRY_PAUSE_MS = 800;
const MAX_FAILURE = 600;

/** Does what a reply asks for, and goes on until the run ends. Callers needn't wait. */
export async function carryOut(turn: TurnKey, reply: ReplyActions): Promise<void> {
  const run = new AgentRun(turn);
  // The reply to a newer message answers this one as well, perhaps with "never mind". And without a conversation,
  // nobody could read the results.
  if (hasNewerMessage(turn) || !findConversation(turn.conversationId)) run.end();
  else createTasks(run, reply.taggedText);
  run.hasAsked = asksUser(OstrelTags.strip(reply.taggedText));
  try {
    let next = (await carryOutReply(run, reply)) ?? (await remindToAct(run, reply));
    while (next && !run.over.aborted) next = await carryOutReply(run, next);
  } catch (error) {
    if (!run.over.aborted) console.error('[Agent] 操作中断:', error);
  }
  if (run.step === 0 && reply.toolCalls.length === 0) return;
  // A reply's tool results must follow it directly, so the note about the user's stop comes last.
  if (run.signal.aborted) insertAgentResult(run, stoppedNotice(run));
  settlePendingToolReply(run.messageId, false);
  finishTurnTrace(run.conversationId, run.messageId);
  run.end();
}

/** Whether the user has written again before this reply came. */
function hasNewerMessage({ conversationId, messageId }: TurnKey): boolean {
  const newest = findConversation(conversationId)?.messages.findLast(({ role }) => role === 'user');
  return messageId !== '' && newest !== undefined && newest.id !== messageId;
}

/** The runs of the persona, without those of plug-ins. */
const ownRuns = () => workingRuns().filter(({ isOfPlugin }) => !isOfPlugin);

/**
 * Ends the runs of a conversation before the user's next message is answered. With that reply, the persona may take up
 * the rest of her work.
 */
export function interruptForNewMessage({ conversationId }: TurnKey) {
  for (const run of ownRuns())
    if (run.conversationId === conversationId && !run.over.aborted)
      insertAgentResult(run, supersededNotice(run.operation, requestOf(run)), {
        asContext: true,
        // Operations of others may bring a name of their own.
        foreign: run.operation ? undefined : false,
      });
  supersedeRuns(conversationId);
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
  if (hasActed || taskTags(taggedText).length > 0 || run.hasAsked || run.over.aborted) return null;
  const notice = OstrelOps.availableOps()
    .map(({ remindOf }) => remindOf?.(requestOf(run)))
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
  if (results.some(({ refused }) => refused)) run.refusedReplies += 1;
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
  // Plug-ins carry out their tags at once, so a reply that a newer message has overtaken doesn't reach them.
  const ownWords = withoutQuotations(run, taggedText);
  const steps = run.over.aborted ? [] : dispatchOperations(ownWords);
  const isQuoting = ownWords !== taggedText && !run.over.aborted;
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
  while (!run.over.aborted) {
    const notice = stallNotice(run);
    if (notice) {
      console.warn(`[Agent] 没有进展，停下来：${notice}`);
      showToolReply(run.messageId);
      insertAgentResult(run, notice, { foreign: run.failures.some(({ foreign }) => foreign !== false) });
      return null;
    }
    if (run.repeatedSteps > 0 && run.narrationStreak === 0) {
      run.showAction('没有变化，稍后再看');
      await pauseRun(run, REPEAT_PAUSE_MS * run.repeatedSteps ** 2);
    }
    run.think();
    const reply = await askForNextReply(run);
    if (!reply) return null;

    const acts = isActing(reply);
    run.narrationStreak = acts ? 0 : run.narrationStreak + 1;
    // If the persona says several times that she is done, the first time is enough.
    if (acts || run.narrationStreak === 1 || asksUser(reply.message.text)) addReply(run, reply);
    if (acts) return actionsOf(reply);
    const taskFailures = takeTaskFailures(run);
    if (taskFailures.length > 0) return explainAgentFailure(run, taskFailures);
    // The persona waits for the user, or accepts their refusal. A nudge would answer in their place.
    if (run.hasAsked || run.refusals.length > 0) return null;
    // The user reads that the model declined to go on. It would do so each time.
    if (reply.message.cutOff === 'declined') return null;
    if (run.narrationStreak > nudgesFor(run)) return null;
  }
  return null;
}

/** How many replies in a row without any operation are answered with a nudge. Each costs as much as a step. */
function nudgesFor(run: AgentRun): number {
  const hasOnlyPromised = run.known.size === 0;
  if (hasOnlyPromised) return 0;
  if (!run.hasSucceeded) return AGENT_NARRATION_NUDGE_LIMIT;
  // What she has looked up may be all that the user wanted.
  const isAskedToAct = () => OstrelOps.opsForIntent(requestOf(run)).some(({ risk }) => risk !== 'safe');
  return run.hasDoneSomething || isAskedToAct() ? 1 : 0;
}

/** Why the run ends without any progress, for the user; empty while it may go on. */
function stallNotice(run: AgentRun): string {
  if (run.failures.length >= AGENT_STALL_FUSE) return failingNotice(run);
  if (run.refusedReplies >= AGENT_REFUSAL_FUSE) return REFUSED_NOTICE;
  return run.repeatedSteps >= AGENT_REPEAT_FUSE ? repeatingNotice(run) : '';
}

/**
 * Asks the persona for her next reply; the second attempt goes to a fallback model if there is one. If she doesn't
 * answer, the user reads why, and the result is null.
 */
async function askForNextReply(run: AgentRun): Promise<Reply | null> {
  const notice = continueNotice(run, requestOf(run));
  // The second attempt shows the same screenshot.
  const offered = agentToolOptions(run);
  try {
    return await askPersona(run, notice, offered).catch(async (error) => {
      const { code } = toClientApiError(error);
      // The same model would decline again, or be out of room again.
      const isFinal = code === 'MODEL_DECLINED' || code === 'CONTEXT_TOO_LONG';
      if (run.over.aborted || (isFinal && !fallbackModel(run))) throw error;
      console.warn(`[Agent] 续跑失败（${code}），重试一次`);
      const fallback = fallbackModel(run);
      const waitMs = fallback ? RETRY_PAUSE_MS : pauseBeforeRetry(error, RETRY_PAUSE_MS);
      if (waitMs > RETRY_PAUSE_MS) run.showAction(`服务商要求等 ${Math.ceil(waitMs / 1000)} 秒再继续`);
      await pauseRun(run, waitMs);
      return askPersona(run, notice, offered, fallback);
    });
  } catch (error) {
    if (run.over.aborted) throw error;
    console.error('[Agent] 续跑失败:', error);
    // After the persona's closing words, the task may well be done: she was only asked whether it is.
    if (run.narrationStreak > 0) return null;
    showToolReply(run.messageId);
    // "继续" would have her do what the user has just refused.
    insertAgentResult(run, run.refusedReplies > 0 ? REFUSED_NOTICE : unansweredNotice(error as Error));
    return null;
  }
}

const fallbackModel = ({ conversationId }: AgentRun): ChatTarget | null =>
  fallbackChatChainSettings(findConversation(conversationId))[0] ?? null;

/** The conversation's own model, unless its service refuses the user's request, which each step repeats. */
function modelFor(run: AgentRun): ChatTarget | null {
  const service = serviceOf(chatSettingsOf(findConversation(run.conversationId) ?? null));
  const request = messageOf(run);
  return request && refusalOf(request, service) ? fallbackModel(run) : null;
}

const pauseRun = ({ over }: AgentRun, ms: number) => unlessStopped(over, () => pause(ms));

/**
 * The tools that the model can call now, with a record for the reply's calls, and the screenshot that the run has for
 * this request. Null when there is nothing.
 */
export function agentToolOptions(run?: AgentRun): AgentToolOptions | null {
  const tools = OstrelOps.toolsForAccess();
  const imageDataUrl = run?.takePicture();
  if (tools.length === 0 && !imageDataUrl) return null;
  return {
    ...(tools.length > 0 && { tools, replyInfo: freshReplyInfo() }),
    ...(imageDataUrl && { imageDataUrl, directImage: true }),
  };
}

async function askPersona(
  run: AgentRun,
  notice: string,
  offered = agentToolOptions(run),
  model = modelFor(run),
): Promise<Reply> {
  const conversation = findConversation(run.conversationId);
  const target = model ?? chatSettingsOf(conversation);
  const options = {
    ...offered,
    replyInfo: freshReplyInfo(),
    conversation,
    request: requestOf(run),
    now: run.startedAt,
    isRead: run.narrationStreak > 0 ? asksUser : undefined,
    maxTokens: AGENT_CONTINUE_OUTPUT_TOKEN_LIMIT,
  };
  const start = performance.now();
  // `unlessStopped` also ends the preparation of the request, which no signal reaches.
  const text = await unlessStopped(run.over, () =>
    withChatDeadline(
      (signal, onProgress) =>
        callAI(run.hasAsked ? `${notice}\n${WAIT_FOR_USER}` : notice, { ...options, signal, onProgress }, target),
      patienceWith(target, AGENT_CONTINUE_CALL_DEADLINE_MS),
      run.over,
      (minutes) => `这一步超过 ${minutes} 分钟没有任何结果，已停止等待。`,
    ),
  );
  console.log(`[Agent] 第 ${run.step} 步决定用时 ${((performance.now() - start) / 1000).toFixed(1)} 秒`);
  return readReply(text, { ...options, followsSteps: true });
}

const messageOf = ({ conversationId, messageId }: AgentRun) =>
  findConversation(conversationId)?.messages.findLast(({ id }) => id === messageId);

/** The user's words that began the run. */
const requestOf = (run: AgentRun) => messageOf(run)?.text ?? '';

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
    run.record.push(`定时任务「${content}」：已安排，下次 ${formatDueTime(nextAt)}`);
  run.taskFailures.push(...failures);
}

const takeTaskFailures = (run: AgentRun): OperationResult[] =>
  run.taskFailures.splice(0).map((failure) => ({ ok: false, ...failure, foreign: false }));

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
  if (!message.hidden) settlePendingToolReply(run.messageId, !run.hasAsked);
  run.hasAsked ||= asksUser(message.text);
  conversation.messages.push(message);
  conversation.updatedAt = new Date().toISOString();
  saveConversations();
}

/** Tells the user of failures in the program's own words, for when the persona can't. */
function tellFailures(run: AgentRun, failures: readonly OperationResult[]) {
  for (const { foreign, text } of failures) insertAgentResult(run, `操作失败：${text}`, { foreign });
}

/** Has the persona explain the failures to the user. She may also try again, once after each success. */
async function explainAgentFailure(run: AgentRun, failures: readonly OperationResult[]): Promise<ReplyActions | null> {
  const reasons = failures.map((failure) => ({ ...failure, text: cutMiddle(failure.text, MAX_FAILURE) }));
  for (const { foreign, text } of reasons) if (foreign !== false) run.foreignFailure += `${text}\n`;
  const { mayRetry } = run;
  run.mayRetry = false;
  run.think();
  const notice = failureNotice(reasons.map(resultForModel).join('\n'), mayRetry);
  const isEmpty = (error: unknown) => toClientApiError(error).code === 'EMPTY_MODEL_OUTPUT';
  const reply = await askPersona(run, notice)
    .catch((error) => {
      if (isEmpty(error)) return askPersona(run, notice);
      throw error;
    })
    .catch((error) => {
      if (!run.over.aborted) console.warn('[Agent] 失败的原因没能由角色来说:', error);
      return null;
    });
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
  if (!says || (acts && !retries)) tellFailures(run, reasons);
  if (retries) return actionsOf(reply);
  const taskFailures = takeTaskFailures(run);
  if (taskFailures.length === 0) return null;
  if (mayRetry) return explainAgentFailure(run, taskFailures);
  tellFailures(run, taskFailures);
  return null;
}
