import { ClientApiError } from '../base/errors/client-api-error.ts';
import { reportsFailure } from '../base/errors/reply-errors.ts';
import { connectionGap, type Gap } from '../base/gap.ts';
import { requestChatJson, throwProviderResponseError } from '../platform/egress/index.ts';
import { state } from '../state/app-state.ts';
import { failureText, getChatBaseUrl, serviceOf, stripChatFunctionSuffix } from './base-url.ts';
import { sendAsDemanded } from './chat/demands.ts';
import { wireFormatOf } from './chat/formats.ts';
import { CHAT_TIMEOUT_DEFAULT_MS, CHAT_TIMEOUT_THINKING_MS, resolveOutputTokenLimit } from './chat/limits.ts';
import { systemText } from './chat/messages.ts';
import { sendWithoutRefusedFields } from './chat/refusals.ts';
import { extractTextContent, reachedOutputLimit, normalizeChatReply } from './chat/reply.ts';
import { detectThinkingVendor, mapThinkingEffort } from './chat/thinking.ts';
import { streamWithOpeningTag, withOpeningTag } from './chat/thoughts.ts';
import type { RequestBody, WireFormat } from './chat/wire-format.ts';
import { activeChatSettings } from './models/pairs.ts';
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
 * The same for messages that depend on what the service takes. `write` writes them for each attempt: what to do without
 * tools has to stand in the very request that follows their refusal.
 */
export async function callChatWriting(
  write: () => RequestMessage[],
  options: ChatCallOptions,
  target: ChatTarget,
): Promise<string> {
  const wire = wireOf(target);
  // Callers may reuse the record for several calls, and expect only what this one reports.
  if (options.replyInfo) Object.assign(options.replyInfo, freshReplyInfo());
  if (target.missing === 'provider')
    throw new ClientApiError('APP_KEY_MISSING', '还没有对话服务：先在 设置 → 模型 → 对话 里点「＋新增」添加一家', {
      provider: { kind: 'chat', id: '' },
    });
  if (target.missing === 'model')
    throw new ClientApiError(
      'REQUEST_FAILED',
      '还没有可以对话的模型。请到 设置 → 模型 → 我的模型，给提供商添加一个模型。',
      { gap: 'model', provider: { kind: 'chat', id: state.settings.chatProviders[0]?.id ?? '' } },
    );

  const maxTokens = outputLimitFor(target, options.maxTokens);
  const timeoutMs = options.timeoutMs ?? (options.thinking ? CHAT_TIMEOUT_THINKING_MS : CHAT_TIMEOUT_DEFAULT_MS);
  const writeMerged = () => {
    const merged = mergeLeadingSystemMessages(write());
    const roles = merged.map((message) => message.role).join(',');
    console.info(`[Chat] ${wire.id} 发送 ${merged.length} 条：${roles}，输出上限 ${maxTokens ?? '服务商默认'}`);
    return merged;
  };
  try {
    return await requestChat(wire, writeMerged, { ...options, maxTokens, timeoutMs }, target);
  } catch (error) {
    // The error names the provider, since later nobody knows which of the user's models was asked.
    if (error instanceof ClientApiError && target.providerId)
      error.provider ??= { kind: 'chat', id: target.providerId };
    throw error;
  }
}

/** The limit that is sent when a caller requests this one; null for the provider's default. */
export function outputLimitFor(target: ChatTarget, requested?: number | null): number | null {
  return resolveOutputTokenLimit(target.model, requested, wireOf(target).needs.includes('max_tokens'));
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

/** Sends one request in a wire format, and returns the reply's text. */
export async function requestChat(
  wire: WireFormat,
  write: () => RequestMessage[],
  options: ChatCallOptions,
  target: ChatTarget,
): Promise<string> {
  const key = target.apiKey.trim();
  if (connectionGap(key, target.baseUrl) === 'key') {
    throw new ClientApiError('APP_KEY_MISSING', wire.texts.keyMissing, {
      provider: { kind: 'chat', id: target.providerId ?? '' },
    });
  }

  const endpoint = wire.root(stripChatFunctionSuffix(getChatBaseUrl(target))) + wire.chatPath;
  const { signal, stream, timeoutMs, tools, replyInfo } = options;
  const source = `${target.baseUrl}|${target.model}|${Boolean(options.thinking)}`;
  const onDelta = options.onDelta && streamWithOpeningTag(source, target.model, options.onDelta);
  const send = (body: RequestBody) =>
    requestChatJson(endpoint, body, wire.headers(key), { signal, onDelta, stream, timeoutMs, format: wire });

  const { result, sent } = await sendAsDemanded(write, target, Boolean(options.thinking), (writeFitted) =>
    sendWithoutRefusedFields(() => requestBody(wire, writeFitted(), options, target), target, send, wire),
  );
  if (!result.ok || reportsFailure(result.payload))
    throwProviderResponseError(result, failureText(wire.texts.failed, '对话', result.status, endpoint));
  if (!result.payload) throw new ClientApiError('UPSTREAM_UNAVAILABLE', wire.texts.malformed);

  const { content, ...reply } = wire.readReply(result.payload);
  // OpenAI ends a refusal like any other reply.
  if (reply.refusal) reply.finishReason = 'refusal';
  const info = {
    ...reply,
    service: wire.returnsThoughts ? serviceOf(target) : '',
    toolsSkipped: Boolean(tools?.length) && !sent.tools,
  };
  if (replyInfo) Object.assign(replyInfo, info);
  const text = withOpeningTag(
    source,
    extractTextContent(content),
    reachedOutputLimit(reply.finishReason) && !reply.reasoning,
  );
  return normalizeChatReply(text, replyInfo ?? info, tools);
}

export function requestBody(
  wire: WireFormat,
  messages: RequestMessage[],
  options: ChatCallOptions,
  target: ChatTarget,
): RequestBody {
  const thinking = Boolean(options.thinking);
  const effort = thinking ? mapThinkingEffort(options.thinkingEffort, detectThinkingVendor(target)) : null;
  return { ...wire.buildBody(messages, options, target), ...wire.thinkingFields(thinking, effort, target) };
}
