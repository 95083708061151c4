import { isLocalAddress } from '../../common/local-address.ts';
import { withShortPictures } from '../../common/pictures-in-text.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { isWebPage } from '../base/errors/reply-words.ts';
import { connectionGap, type Gap } from '../base/gap.ts';
import { providerFailure } from '../base/stream/sse.ts';
import { requestChatJson, throwProviderResponseError } from '../platform/egress/index.ts';
import {
  failureText,
  getChatBaseUrl,
  serviceOf,
  stripChatFunctionSuffix,
  WEB_PAGE_FOUND,
  wrongAddressText,
} from './base-url.ts';
import { wireFormatOf } from './chat/formats.ts';
import {
  CHAT_TIMEOUT_DEFAULT_MS,
  CHAT_TIMEOUT_THINKING_MS,
  patienceWith,
  resolveOutputTokenLimit,
} from './chat/limits.ts';
import { systemText } from './chat/messages.ts';
import { onAgreedTerms } from './chat/negotiation.ts';
import { hasFailed } from './chat/refusals.ts';
import { normalizeChatReply, reachedOutputLimit, replyText, withoutPictureLetters } from './chat/reply.ts';
import { writeRequest } from './chat/request.ts';
import { countWordless, noteThoughts, noteToolCall, type Terms } from './chat/terms.ts';
import { streamWithOpeningTag, withOpeningTag } from './chat/thoughts.ts';
import type { ModelReply, WireFormat } from './chat/wire-format.ts';
import { activeChatSettings, chatProviders } from './models/pairs.ts';
import { freshReplyInfo, type ChatCallOptions, type ChatTarget, type RequestMessage } from './types.ts';

/**
 * Asks a chat model, by default the default one, and returns its visible reply. All of the page's chat requests go
 * through here.
 */
export const callChatAPI = (
  messages: RequestMessage[],
  options: ChatCallOptions = {},
  target: ChatTarget = activeChatSettings(),
): Promise<string> => callChatWriting(() => messages, options, target);

/**
 * Writes the messages of a request. What they say depends on whether the model can call tools, and their refusal has to
 * count in the very next request.
 */
export type WriteMessages = (canCallTools: boolean) => RequestMessage[];

/** Like `callChatAPI`, for messages that are written anew for each request. */
export async function callChatWriting(
  write: WriteMessages,
  options: ChatCallOptions,
  target: ChatTarget,
): Promise<string> {
  const wire = wireOf(target);
  // Callers may reuse the record for several calls, and expect only what this one reports.
  if (options.replyInfo) Object.assign(options.replyInfo, freshReplyInfo());
  if (target.missing === 'provider')
    throw new ClientApiError('APP_KEY_MISSING', '还没有对话服务，先在「设置 → 模型」里添加一家。', {
      provider: { kind: 'chat', id: '' },
    });
  if (target.missing === 'model')
    throw new ClientApiError(
      'REQUEST_FAILED',
      '还没有可以对话的模型。请到 设置 → 模型 → 我的模型，给提供商添加一个模型。',
      { gap: 'model', provider: { kind: 'chat', id: chatProviders()[0]?.id ?? '' } },
    );

  const maxTokens = outputLimitFor(target, options.maxTokens);
  const usualTimeoutMs = options.thinking ? CHAT_TIMEOUT_THINKING_MS : CHAT_TIMEOUT_DEFAULT_MS;
  const timeoutMs = patienceWith(target, options.timeoutMs ?? usualTimeoutMs);
  const writeMerged: WriteMessages = (canCallTools) => {
    const merged = mergeLeadingSystemMessages(write(canCallTools));
    const roles = merged.map((message) => message.role).join(',');
    console.info(`[Chat] ${wire.id} 发送 ${merged.length} 条：${roles}，输出上限 ${maxTokens ?? '服务商默认'}`);
    return merged;
  };
  try {
    return await requestChat(wire, writeMerged, { ...options, maxTokens, timeoutMs }, target);
  } catch (error) {
    // The error names the provider, since later nobody knows which of the user's models was asked.
    if (error instanceof ClientApiError) {
      if (target.providerId) error.provider ??= { kind: 'chat', id: target.providerId };
      error.isOwnMachine = isLocalAddress(target.baseUrl);
    }
    throw error;
  }
}

/** The limit that is sent when a caller requests this one; null for the provider's default. */
export function outputLimitFor(target: ChatTarget, requested?: number | null): number | null {
  const isRequired = wireOf(target)
    .wishes({}, null, target)
    .some(({ isNeeded }) => isNeeded);
  return resolveOutputTokenLimit(target.model, requested, isRequired);
}

const wireOf = ({ apiFormat }: ChatTarget) => wireFormatOf(apiFormat.toLowerCase());

/** The required setting that a chat model lacks; null when it is complete. */
export const chatGap = ({ apiKey, baseUrl }: ChatTarget): Gap | null => connectionGap(apiKey, baseUrl);

/** Joins the system messages at the start: many gateways accept only one, and only there. */
export function mergeLeadingSystemMessages(messages: RequestMessage[]): RequestMessage[] {
  const firstOther = messages.findIndex((message) => message.role !== 'system');
  const end = firstOther < 0 ? messages.length : firstOther;
  if (end < 2) return messages;
  return [{ role: 'system', content: systemText(messages.slice(0, end)) }, ...messages.slice(end)];
}

/** Asks in a wire format, or in the one that the model turns out to want, and returns the reply's text. */
export async function requestChat(
  ownWire: WireFormat,
  write: WriteMessages,
  options: ChatCallOptions,
  target: ChatTarget,
): Promise<string> {
  const key = target.apiKey.trim();
  if (connectionGap(key, target.baseUrl) === 'key') {
    throw new ClientApiError('APP_KEY_MISSING', ownWire.texts.keyMissing, {
      provider: { kind: 'chat', id: target.providerId ?? '' },
    });
  }

  const { signal, timeoutMs, onProgress, tools, replyInfo, thinking = false } = options;
  const source = `${target.baseUrl}|${target.model}|${thinking}`;
  const onDelta = options.onDelta && streamWithOpeningTag(source, target.model, options.onDelta);
  const ask = async (terms: Terms) => {
    const wire = terms.format ? wireFormatOf(terms.format) : ownWire;
    const request = writeRequest(wire, write(!terms.without.has('tools')), options, target, terms);
    const endpoint = wire.root(stripChatFunctionSuffix(getChatBaseUrl(target))) + wire.chatPath;
    const format = withoutPictureLetters(wire);
    const sending = { signal, onDelta, onProgress, stream: request.stream, timeoutMs, format };
    const result = await requestChatJson(endpoint, request.body, wire.headers(key), sending);
    return { ...request, wire, endpoint, result };
  };
  const { wire, endpoint, result, ...asked } = await onAgreedTerms(target, thinking, ask, options.mayGuess);
  if (hasFailed(result))
    throwProviderResponseError(result, failureText(wire.texts.failed, '对话', result.status, endpoint), {
      address: endpoint,
      key,
    });
  if (isWebPage(result.rawText)) throw new ClientApiError('APP_BAD_URL', wrongAddressText(endpoint, WEB_PAGE_FOUND));
  if (!result.payload)
    throw result.rawText.trim()
      ? providerFailure(result.rawText)
      : new ClientApiError('UPSTREAM_UNAVAILABLE', wire.texts.malformed);

  const read = wire.readReply(result.payload);
  const { content, ...reply } = thinking ? read : asSpoken(read, target);
  // OpenAI ends a refusal like any other reply.
  if (reply.refusal) reply.finishReason = 'refusal';
  const info = Object.assign(replyInfo ?? freshReplyInfo(), reply, {
    service: wire.returnsThoughts ? serviceOf(target) : '',
    toolsSkipped: Boolean(tools?.length) && asked.tools.length === 0,
    outputLimit: asked.limit,
    promptTokens: Number(result.payload.usage?.prompt_tokens) || 0,
  });
  const written = withShortPictures(replyText(content));
  if (!thinking && hasThought(reply, written, asked.limit)) noteThoughts(target);
  const text = withOpeningTag(source, written, reachedOutputLimit(reply.finishReason) && !reply.reasoning);
  const words = normalizeChatReply(text, info, tools);
  if (info.toolCalls.length > 0) noteToolCall(target);
  return words;
}

/**
 * Some servers on the user's own machine take all that a model says for thoughts while it shouldn't think. A model may
 * lose itself in thoughts over one message, for which it is asked twice, but not over the next one, too.
 */
function asSpoken(reply: ModelReply, target: ChatTarget): ModelReply {
  const { content, reasoning, toolCalls, finishReason } = reply;
  const isAllThoughts = finishReason === 'stop' && toolCalls.length === 0 && !replyText(content).trim();
  if (!isAllThoughts || !reasoning.trim() || !isLocalAddress(target.baseUrl)) return reply;
  return countWordless(target) > 2 ? { ...reply, content: reasoning, reasoning: '' } : reply;
}

/** Whether a model has spent its output on thoughts, which many keep to themselves. */
function hasThought(
  { reasoning, toolCalls, finishReason }: Omit<ModelReply, 'content'>,
  text: string,
  limit?: number | null,
): boolean {
  // No language needs two tokens for a letter.
  const lacksWords = toolCalls.length === 0 && text.length < (limit ?? 0) / 2;
  return reasoning.trim() !== '' || (reachedOutputLimit(finishReason) && lacksWords);
}
