/** Answers a message of the user, from its arrival to the persona's reply in the conversation. */
import { isLocalAddress } from '../../../common/local-address.ts';
import { pauseBeforeRetry, toClientApiError } from '../../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../../base/errors/presentation.ts';
import { pause } from '../../base/pause.ts';
import { wholePage } from '../../base/start.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import { detectLocalRelay } from '../../platform/egress/relay.ts';
import { chatSettingsOf, fallbackChatChainSettings } from '../../providers/models/pairs.ts';
import { findSuccessor, isModelGone, noteRefusal } from '../../providers/models/successor.ts';
import { freshReplyInfo, type ChatTarget, type ReplyInfo } from '../../providers/types.ts';
import { findConversation, getCurrentConversation, state } from '../../state/app-state.ts';
import { messagesHere } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { loadNeededHistory, requireNeededHistory } from '../needed-history.ts';
import type { ReplyChunk, RoleplayCallOptions, UnfinishedReply } from '../roleplay/ask-model.ts';
import { callAI } from '../roleplay/call-ai.ts';
import { agent } from '../services.ts';
import { whileBusy } from './busy.ts';
import { configuredSpeech, deliverReply, readReply } from './deliver.ts';
import { askWithinReach } from './outage.ts';
import { pictureToSend } from './pictures-in-sight.ts';
import { guarded, Turn } from './turn.ts';

/**
 * Saves and answers a user message that the caller has added to its conversation. Callers needn't wait:
 * `turnEvents` tells how it goes, and at the end why there is no reply.
 */
export async function handleUserInput(
  message: ChatMessage,
  conversation: Conversation | null = getCurrentConversation(),
): Promise<void> {
  if (!conversation) return;
  // A screen that has read only the end of a long conversation has a copy.
  const record = messagesHere(conversation).findLast(({ id }) => id === message.id) ?? message;
  const turn = new Turn(record, conversation.id);
  if (!turn.begin()) return console.log('[Chat] 忽略同一条用户消息的重复回复任务');
  await whileBusy(conversation.id, () => answer(turn, conversation));
}

async function answer(turn: Turn, conversation: Conversation) {
  const { message } = turn;
  try {
    saveConversations();
    // The first request would wait for the answer.
    void detectLocalRelay();
    // The page's first message may come before what gives her memory, hands and voice.
    await unlessStopped(turn.signal, wholePage);
    // The agent looks there for a task that was cut off.
    await unlessStopped(turn.signal, () => loadNeededHistory(conversation));
    guarded(() => agent.current?.maybeAutoExpression(message.text));
    guarded(() => agent.current?.resetAgentContinueBudget(turn));

    const voice = configuredSpeech();
    const japanese = voice !== null && state.settings.ttsLang === 'japanese';
    const options = turnOptions(turn, conversation, japanese);
    const text = await runAttempts(turn, options);
    // If the conversation was deleted, the reply must not act either.
    if (!findConversation(conversation.id)) return turn.settle('dropped');

    const reply = readReply(text, options);
    await deliverReply(turn, reply, turn.signal.aborted ? null : voice);
  } catch (error) {
    endWithoutReply(turn, error);
  } finally {
    turn.end();
  }
}

function endWithoutReply(turn: Turn, failure: unknown) {
  if (turn.isStop(failure)) {
    console.log('[Chat] 回复已被用户停止，安静收尾');
    return turn.settle('stopped');
  }
  if (!(failure as { providerLogged?: boolean }).providerLogged) console.error('API Error:', failure);
  turn.settle('failed', { failure });
}

const RETRYABLE_CHAT_CODES: readonly string[] = [
  'REQUEST_TIMEOUT',
  'NETWORK_ERROR',
  'PROVIDER_UNREACHABLE',
  'LOCAL_SERVER_UNREACHABLE',
  'RATE_LIMITED',
  'UPSTREAM_RATE_LIMITED',
  'UPSTREAM_UNAVAILABLE',
];

interface TurnOptions extends RoleplayCallOptions {
  conversation: Conversation;
  includeVoiceJp: boolean;
  replyInfo: ReplyInfo;
  /** A first reply that was cut off, while it is requested again. The user keeps it if they stop the second request. */
  unfinished: UnfinishedReply | null;
}

/** The options that all attempts of a turn share. */
function turnOptions(turn: Turn, conversation: Conversation, includeVoiceJp: boolean): TurnOptions {
  const { message, signal } = turn;
  const options: TurnOptions = {
    conversation,
    answered: message,
    includeVoiceJp,
    signal,
    seesEarlierPictures: true,
    unfinished: null,
    onNotice(text, unfinished) {
      options.unfinished = unfinished;
      turn.emit({ type: 'notice', text });
    },
    onPhase: (phase) => turn.emit({ type: 'phase', phase }),
    replyInfo: freshReplyInfo(),
  };
  guarded(() => Object.assign(options, agent.current?.agentToolOptions()));
  return options;
}

/** Asks the models in turn until one replies or all attempts have failed. */
async function runAttempts(turn: Turn, options: TurnOptions): Promise<string> {
  const start = performance.now();
  const fallbacks = fallbackChatChainSettings(options.conversation);
  const own = chatSettingsOf(options.conversation);
  let first: unknown;
  for (let failures = 0; ;) {
    try {
      // The first attempt goes to the conversation's own model, and so does the second where there is no fallback.
      const settings = fallbacks[failures - 1] ?? null;
      const text = await askWithinReach(turn, () => attempt(turn, options, settings));
      noteRefusal(settings ?? own, false);
      console.log(`[TIMING] 文字模型完成: ${Math.round(performance.now() - start)}ms`);
      return text;
    } catch (error) {
      if (turn.isStop(error)) return unfinishedReply(options, error);
      options.unfinished = null;
      failures += 1;
      first ??= error;
      const next = planNextAttempt(error, failures, fallbacks.length);
      if (!next) {
        // Other failures may pass, while a model that is refused mostly stays so.
        const isRefused = toClientApiError(first).field === 'model';
        const told = (isRefused ? first : error) as Error;
        if (isRefused) noteRefusal(own, true);
        // The single configuration of older versions has no provider whose model could be replaced.
        if (isModelGone(first) && first.provider) first.successor = await lookForSuccessor(turn, own);
        throw Object.assign(told, { message: finalMessage(told, failures, fallbacks.length) });
      }

      const { code, message } = toClientApiError(error);
      console.warn(`[Chat] 请求失败（${code}），${next.step}：`, message);
      turn.emit({ type: 'notice', text: next.notice });
      await unlessStopped(turn.signal, () => pause(next.waitMs));
    }
  }
}

/** Asks the service of the conversation's model what it has in its place, which costs nothing. */
function lookForSuccessor(turn: Turn, target: ChatTarget): Promise<string> {
  turn.emit({ type: 'notice', text: '这个模型用不了了，正在看这家服务还有哪些模型…' });
  return unlessStopped(turn.signal, () => findSuccessor(target));
}

/** The part of a stopped reply that the user has read. It stays in the conversation, but its tool calls are dropped. */
function unfinishedReply({ unfinished, replyInfo }: TurnOptions, stop: unknown): string {
  if (!unfinished) throw stop;
  Object.assign(replyInfo, unfinished.info, { toolCalls: [] });
  return unfinished.text;
}

/** Asks one model; if `settings` is null, the conversation's own. */
async function attempt(turn: Turn, options: TurnOptions, settings: ChatTarget | null): Promise<string> {
  const endWait = explainWait(turn, settings ?? chatSettingsOf(options.conversation));
  let reasoned = false;
  const onDelta = ({ kind, text, phase }: ReplyChunk) => {
    endWait();
    reasoned ||= kind === 'reasoning';
    turn.emit({ type: kind, text, phase });
  };
  const asking = async () => {
    // Without a server, the page may have nothing of the conversation, and she would answer a stranger.
    const { conversation } = options;
    await requireNeededHistory(conversation);
    const imageDataUrls = await pictureToSend(turn.message, conversation);
    return callAI(turn.message.text, { ...options, imageDataUrls, onDelta }, settings);
  };
  const reply = await unlessStopped(turn.signal, asking).finally(endWait);

  // A reply that wasn't streamed brings its thoughts all at once.
  const thoughts = options.replyInfo.reasoning.trim();
  if (thoughts && !reasoned) turn.emit({ type: 'reasoning', text: thoughts });
  return reply;
}

/** How long the user waits for a model on their own machine until they read why. */
const UNEXPLAINED_WAIT_MS = 15_000;

/** Tells the user after a while that a model on their own machine still reads. Call the result when it has read. */
function explainWait(turn: Turn, { baseUrl }: ChatTarget): () => void {
  if (!isLocalAddress(baseUrl)) return () => {};
  let isTold = false;
  const timer = setTimeout(() => {
    isTold = true;
    turn.emit({ type: 'notice', text: '模型还在读设定和你们的对话，头一次会慢些…' });
  }, UNEXPLAINED_WAIT_MS);
  return () => {
    clearTimeout(timer);
    if (isTold) turn.emit({ type: 'notice', text: '' });
    isTold = false;
  };
}

interface NextAttempt {
  /** The next attempt in words for the log. */
  step: string;
  /** The notice that the user reads meanwhile. */
  notice: string;
  waitMs: number;
}

/**
 * Decides what happens after a failed attempt. Without fallback models, the same model is asked once more, but only
 * where that may help; with them, each is asked once, in the user's order. `failures` includes this failure. Null when
 * there is nothing left to try.
 */
export function planNextAttempt(failure: unknown, failures: number, fallbackModels: number): NextAttempt | null {
  const { code } = toClientApiError(failure);
  const retries = fallbackModels || (RETRYABLE_CHAT_CODES.includes(code) ? 1 : 0);
  if (failures > retries) return null;

  const reason = failures === 1 ? `默认模型失败（${reasonInBrief(failure)}），` : '上一套配置失败，';
  const usualMs = code === 'RATE_LIMITED' ? 2000 : 1000;
  if (fallbackModels) {
    const step = `切换回退模型（第 ${failures} / ${fallbackModels} 个）`;
    return { step, notice: `${reason}正在${step}…`, waitMs: usualMs };
  }
  const waitMs = pauseBeforeRetry(failure, usualMs);
  const when = waitMs > usualMs ? `等 ${Math.ceil(waitMs / 1000)} 秒后` : '正在';
  return { step: '自动重试', notice: `${reason}${when}自动重试…`, waitMs };
}

/** The message of the turn's failure, once all attempts have failed. */
export function finalMessage(failure: Error, failures: number, fallbackModels: number): string {
  if (fallbackModels) return `${describeFailure(failure)}（默认与回退模型共 ${failures} 套配置都失败）`;
  return failures > 1 ? `${describeFailure(failure)}（已自动重试 1 次，仍失败）` : failure.message;
}

function describeFailure(failure: unknown): string {
  const { message, code } = toClientApiError(failure);
  return message || code;
}

const LONGEST_REASON = 20;

/** A notice has three lines, on a phone short ones, and it ends with what happens next. */
function reasonInBrief(failure: unknown): string {
  const reason = describeFailure(failure);
  return reason.length > LONGEST_REASON ? getClientErrorPresentation(failure).title : reason;
}
