import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { connectionGap } from '../../base/gap.ts';
import { requestChatJson, throwProviderResponseError } from '../../platform/egress/index.ts';
import type { ToolCall } from '../../state/records.ts';
import { getChatBaseUrl, stripChatFunctionSuffix, withoutLogin } from '../base-url.ts';
import type { ChatCallOptions, ChatTarget, RequestMessage } from '../types.ts';
import { sendWithoutRefusedFields } from './refusals.ts';
import { extractTextContent, isCutOff, reachedOutputLimit, normalizeChatReply } from './reply.ts';
import { detectThinkingVendor, mapThinkingEffort } from './thinking.ts';
import { streamWithOpeningTag, withOpeningTag } from './thoughts.ts';
import type { RequestBody, WireFormat } from './wire-format.ts';

/** One request, from the messages to the reply's text. */
export async function requestChat(
  wire: WireFormat,
  messages: RequestMessage[],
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

  const body = requestBody(wire, messages, options, target);
  const { result, sent } = wire.tolerant
    ? await sendWithoutRefusedFields(body, target, send, wire.needs)
    : { result: await send(body), sent: body };
  if (!result.ok || reportsFailure(result.payload))
    throwProviderResponseError(result, failureText(wire, result.status, endpoint));
  if (!result.payload) throw new ClientApiError('UPSTREAM_UNAVAILABLE', wire.texts.malformed);

  const { content, ...reply } = wire.readReply(result.payload);
  if (isCutOff(reply.finishReason)) invalidateLastCall(reply.toolCalls);
  if (replyInfo) Object.assign(replyInfo, reply, { toolsSkipped: Boolean(tools?.length) && !sent.tools });
  const text = withOpeningTag(
    source,
    extractTextContent(content),
    reachedOutputLimit(reply.finishReason) && !reply.reasoning,
  );
  return normalizeChatReply(text, reply.reasoning, reply.toolCalls);
}

export function requestBody(
  wire: WireFormat,
  messages: RequestMessage[],
  options: ChatCallOptions,
  target: ChatTarget,
): RequestBody {
  const thinking = Boolean(options.thinking);
  const effort = thinking ? mapThinkingEffort(options.thinkingEffort, detectThinkingVendor(target)) : null;
  return { ...wire.buildBody(messages, options, target), ...wire.thinkingFields(thinking, effort) };
}

/** In a reply that was cut off, the last call may lack its arguments. It must not run without them. */
function invalidateLastCall(calls: readonly ToolCall[]) {
  const last = calls.at(-1);
  if (last && Object.keys(last.args).length === 0) last.badArgs = true;
}

/** For failures that the provider doesn't explain. With 404 and 405 the endpoint is probably wrong. */
function failureText({ texts }: WireFormat, status: number, endpoint: string): string {
  if (status !== 404 && status !== 405) return texts.failed;
  return `${texts.failed}：${withoutLogin(endpoint)} 不是对话接口（HTTP ${status}）。请检查接口地址，多半是少了或多了版本段，例如 /v1。`;
}
