/**
 * Asks the persona's model: with less of the dialogue and the memory when its service refuses some of that, and once more
 * when the output limit left nothing of use.
 */
import { estimateTokens } from '../../../common/memory-tiers.ts';
import { ClientApiError, isAbortError } from '../../base/errors/client-api-error.ts';
import { isPictureRefusal } from '../../base/errors/reply-errors.ts';
import type { TextChunk } from '../../base/stream/consume.ts';
import { canStream } from '../../platform/egress/index.ts';
import { serviceOf } from '../../providers/base-url.ts';
import { callChatWriting, outputLimitFor, type WriteMessages } from '../../providers/call-chat.ts';
import {
  EMPTY_OUTPUT_RETRY_TOKEN_LIMIT,
  LONG_STEP_TOKEN_LIMIT,
  ROLEPLAY_OUTPUT_TOKEN_LIMITS,
  higherTokenLimit,
  patienceWith,
} from '../../providers/chat/limits.ts';
import { emptyReplyError, isCutOff, reachedOutputLimit } from '../../providers/chat/reply.ts';
import {
  freshReplyInfo,
  type ChatCallOptions,
  type ChatTarget,
  type FunctionTool,
  type ReplyInfo,
  type RequestMessage,
} from '../../providers/types.ts';
import { state } from '../../state/app-state.ts';
import { CHAT_SAMPLING_FIELDS, normalizeSamplingInput } from '../../state/config/sampling.ts';
import { HISTORY_LENGTH } from '../needed-history.ts';
import { withoutTimeMarks } from '../prompt/day-marks.ts';
import { recentMessages } from '../prompt/dialogue.ts';
import type { PromptOptions } from '../prompt/inputs.ts';
import { rememberedFor } from '../prompt/layouts.ts';
import { type EarlierPictures, onlyDescribed, showsAny } from '../prompt/pictures.ts';
import { askWithLess, refusedFor } from '../refused-messages.ts';
import { withoutOpenScript } from '../spoken-text.ts';
import type { TurnPhase } from '../turn/trace.ts';
import { askWithinRoom, checkPromptSize, isBrief } from './context-size.ts';
import { isEmptyReply } from './empty-reply.ts';
import { notePictureRefused, refusesPictures } from './image-verdict.ts';
import { findReplyTags } from './reply-tags.ts';
import { picturesInSight } from './vision.ts';

/** A piece of the reply. In a two-stage reply, `phase` is its stage. */
export type ReplyChunk = TextChunk & { phase?: number };

/** A reply that was cut off at the output limit, and is requested once more. */
export interface UnfinishedReply {
  text: string;
  info: ReplyInfo;
}

export interface RoleplayCallOptions extends Omit<PromptOptions, 'model' | keyof PromptForm> {
  /** Whether the model sees the pictures of what is still under way in the conversation. */
  seesEarlierPictures?: boolean;
  /** Whether the persona's model gets the picture itself, not a vision model's description. */
  directImage?: boolean;
  /** The output limit; by default that of role-play replies. */
  maxTokens?: number;
  signal?: AbortSignal | null;
  onDelta?: ((chunk: ReplyChunk) => void) | null;
  /** Called with each piece of the reply, also with those of a tool call. */
  onProgress?: (() => void) | undefined;
  /**
   * Called when the request is repeated, with the reason. Text streamed so far is void, except for that of an
   * unfinished reply.
   */
  onNotice?: ((reason: string, unfinished: UnfinishedReply | null) => void) | null;
  onPhase?: ((phase: TurnPhase) => void) | null;
  tools?: FunctionTool[];
  /** Whether a narration that asks for no operation will be read. If not, it gets no retelling. */
  isRead?: (text: string) => boolean;
  replyInfo?: ReplyInfo;
}

const CHAT_CALL_HARD_DEADLINE_MS = 8 * 60 * 1000;
/** The deadline comes before the connection's own limit, after which the model would be asked again. */
const GRACE_MS = 10_000;

/** How long a reply may give no sign. Where it comes only as a whole, there is none before its end. */
export const patienceForReply = (model: ChatTarget, usualMs = CHAT_CALL_HARD_DEADLINE_MS): number =>
  patienceWith(model, canStream() ? usualMs : CHAT_CALL_HARD_DEADLINE_MS);

/** What a prompt has to go by that only the answers to earlier requests have shown. */
export type PromptForm = Pick<PromptOptions, 'canCallTools' | 'leftOut' | 'isBrief' | 'earlierPictures'>;

/**
 * Requests one reply in a dialogue, without what the service refuses of what was said before. `write` writes the prompt
 * for `text`.
 */
export async function askInDialogue(
  text: string,
  write: (form: PromptForm) => RequestMessage[],
  options: RoleplayCallOptions,
  model: ChatTarget,
): Promise<string> {
  const { conversation = null, answered, seesEarlierPictures, onNotice } = options;
  const earlierPictures =
    seesEarlierPictures && conversation ? await picturesInSight(conversation, answered) : new Map();
  const dialogue = recentMessages({ text, conversation, answered, isBrief: isBrief(model), earlierPictures });
  let requests = 0;
  return askWithLess(
    serviceOf(model),
    { dialogue, answered, memory: () => rememberedFor(text, options) },
    ({ leftOut, mayGuess }) => {
      const isFirst = ++requests === 1;
      if (!isFirst) onNotice?.('服务商没有接受，正在换个问法再试…', null);
      const answer = () =>
        askWithPictures(earlierPictures, model, isFirst, (pictures) =>
          askModel(
            (canCallTools) => write({ canCallTools, leftOut, isBrief: isBrief(model), earlierPictures: pictures }),
            { ...options, mayGuess },
            model,
          ),
        );
      return isFirst && dialogue.length > HISTORY_LENGTH ? askWithinRoom(model, answer) : answer();
    },
  );
}

/**
 * Asks with the pictures of earlier messages, and without them if the service refuses that, which costs nothing. A task
 * can go on without its picture, perhaps with a fallback model that takes none.
 */
async function askWithPictures(
  pictures: EarlierPictures,
  model: ChatTarget,
  isFirst: boolean,
  ask: (pictures: EarlierPictures) => Promise<string>,
): Promise<string> {
  if (!showsAny(pictures) || refusesPictures(model)) return ask(onlyDescribed(pictures));
  try {
    return await ask(pictures);
  } catch (error) {
    // That may be chance, and the same goes out once more.
    if (isFirst && refusedFor(error) === 'content') throw error;
    const isBlind = isPictureRefusal(error);
    const mayBeTheCause = isBlind || refusedFor(error) || (error as { code?: string }).code === 'BAD_REQUEST';
    if (!mayBeTheCause) throw error;
    console.warn('[Chat] 服务商不接受前面的图片，不带图片再问一次：', (error as Error).message);
    if (isBlind) notePictureRefused(model);
    return ask(onlyDescribed(pictures));
  }
}

type RequestOptions = RoleplayCallOptions & Pick<ChatCallOptions, 'mayGuess'>;

/**
 * Requests one reply. If it held nothing for the user, or reached the output limit where that leaves nothing of use, it is
 * requested once more with a higher limit. If the second reply is shorter, the first one is kept. `write` writes the prompt
 * for each request.
 */
export async function askModel(write: WriteMessages, options: RequestOptions, model: ChatTarget): Promise<string> {
  const { replyInfo = freshReplyInfo() } = options;
  const ask = (maxTokens: number) => send(write, { ...options, replyInfo, maxTokens }, model);
  const limit = options.maxTokens ?? outputLimitFor(model, usualLimit(options))!;
  let reply: string | null = null;
  let isMidStep = false;
  let failure: unknown;
  try {
    reply = await ask(limit);
    if (!reachedOutputLimit(replyInfo.finishReason)) return reply;
    isMidStep = endsInStep(reply, replyInfo);
    const words = options.includeVoiceJp ? withoutOpenScript(reply) : reply;
    if (!isMidStep && words !== reply) {
      // Speech translates what has no script.
      replyInfo.finishReason = 'stop';
      return words;
    }
    // Nobody reads a narration. Otherwise what she has said stays, unless her thoughts have taken the room.
    const isOfUse = !options.thirdPerson && estimateTokens(reply) >= (replyInfo.outputLimit ?? limit) / 2;
    if (!isMidStep && (options.maxTokens || isOfUse)) return reply;
    console.warn('[Chat] 回复没有说完，用更大输出预算重试一次');
  } catch (error) {
    if (options.maxTokens || !(error instanceof ClientApiError && error.code === 'EMPTY_MODEL_OUTPUT')) throw error;
    failure = error;
    console.warn('[Chat] 模型没有写出可见的回复，用更大输出预算重试一次');
  }

  const firstInfo = { ...replyInfo };
  options.onNotice?.('回复没有说完，正在重新生成…', reply === null ? null : { text: reply, info: firstInfo });
  try {
    const higher = higherTokenLimit(firstInfo.outputLimit ?? limit);
    const again = await ask(isMidStep ? Math.max(higher, LONG_STEP_TOKEN_LIMIT) : higher);
    if (reply === null || !isCutOff(replyInfo.finishReason) || again.length >= reply.length) return again;
  } catch (error) {
    if (isAbortError(error)) throw error;
    // The higher limit was this page's idea: when the model refuses it, the first failure is what the user should read.
    if (reply === null) throw error instanceof ClientApiError && error.code === 'BAD_REQUEST' ? failure : error;
  }
  Object.assign(replyInfo, firstInfo);
  return reply;
}

/** Whether a reply that was cut off ends within a tool call or an operation's tag. */
const endsInStep = (reply: string, { toolCalls }: ReplyInfo) =>
  Boolean(toolCalls.at(-1)?.badArgs) ||
  findReplyTags(reply, true).some(({ name, isWhole }) => name === '操作' && !isWhole);

/** The output limit of a first request. With thinking it is higher, since reasoning counts as output. */
function usualLimit({ includeVoiceJp }: RoleplayCallOptions): number {
  if (state.settings.thinkingMode) return EMPTY_OUTPUT_RETRY_TOKEN_LIMIT;
  return includeVoiceJp ? ROLEPLAY_OUTPUT_TOKEN_LIMITS.withVoice : ROLEPLAY_OUTPUT_TOKEN_LIMITS.text;
}

async function send(write: WriteMessages, options: RequestOptions, model: ChatTarget): Promise<string> {
  const { imageDataUrls = [], maxTokens, mayGuess, onDelta, tools, replyInfo = freshReplyInfo() } = options;
  const { thinkingMode: thinking, thinkingEffort } = state.settings;
  const patience = patienceForReply(model);
  const limits = { maxTokens, ...(!canStream() && { timeoutMs: patience + GRACE_MS }) };
  const request = { thinking, thinkingEffort, ...chatSamplingOpts(), ...limits, mayGuess, onDelta, tools, replyInfo };
  let messages: RequestMessage[] = [];
  const writeNoted: typeof write = (...given) => (messages = write(...given));
  try {
    const written = await withChatDeadline(
      (signal, heard) => {
        const onProgress = () => {
          heard();
          options.onProgress?.();
        };
        return callChatWriting(writeNoted, { ...request, signal, onProgress }, model);
      },
      patience,
      options.signal,
    );
    const reply = withoutTimeMarks(written);
    if (replyInfo.toolCalls.length > 0 || !isEmptyReply(reply, options.includeVoiceJp)) return reply;
    throw emptyReplyError(replyInfo, '模型的回复里只有标记，没有要说的话，请重试。');
  } catch (error) {
    if (imageDataUrls.length > 0 && error instanceof ClientApiError) error.imageHint = true;
    throw error;
  } finally {
    checkPromptSize(model, messages, replyInfo.promptTokens);
  }
}

/** The sampling parameters that the user has set; the others are left to the provider. */
function chatSamplingOpts(): { temperature?: number; topP?: number } {
  const chosen = CHAT_SAMPLING_FIELDS.map((field) => [
    field.optsKey,
    normalizeSamplingInput(state.settings[field.setting], field),
  ]);
  return Object.fromEntries(chosen.filter(([, value]) => value !== ''));
}

/**
 * Runs an operation until nothing has been heard of it for `ms` milliseconds, then aborts it and rejects. Its stream thus
 * can't write into the next attempt. `failure` gets the minutes and returns the error's message.
 */
export async function withChatDeadline<T>(
  operation: (signal: AbortSignal, heard: () => void) => Promise<T>,
  ms: number,
  signal?: AbortSignal | null,
  failure = (minutes: number) => `对话请求超过 ${minutes} 分钟没有返回，已停止等待。`,
): Promise<T> {
  const request = new AbortController();
  const stop = () => request.abort();
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop);

  const late = Promise.withResolvers<never>();
  const expire = () => {
    // A plain `Error` isn't retried by the turn: the user has waited long enough.
    late.reject(Object.assign(new Error(failure(Math.round(ms / 60_000))), { code: 'REQUEST_TIMEOUT_HARD' }));
    stop();
  };
  let timer = setTimeout(expire, ms);
  const heard = () => {
    clearTimeout(timer);
    timer = setTimeout(expire, ms);
  };
  try {
    return await Promise.race([operation(request.signal, heard), late.promise]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  }
}
