import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { reportsFailure } from '../../base/errors/reply-errors.ts';
import { connectionGap } from '../../base/gap.ts';
import { requestChatJson, throwProviderResponseError } from '../../platform/egress/index.ts';
import type { ChatApiFormat } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import { getChatBaseUrl, stripChatFunctionSuffix, withoutLogin } from '../models/base-url.ts';
import { extractTextContent, isCutOff, lackedRoom, normalizeChatReply } from '../reply.ts';
import { streamWithOpeningTag, withOpeningTag } from '../thoughts.ts';
import type { ChatAdapter, ChatCallOptions, ChatRequestSettings, RequestMessage } from '../types.ts';
import { sendTolerantly, type RequestBody } from './refusals.ts';
import { distrustLastCall } from './tools.ts';

/** How one wire format asks and answers. Nothing in here sends. */
export interface WireFormat {
  id: ChatApiFormat;
  /** Where chat requests go below the base URL. */
  endpoint(baseUrl: string): string;
  /** The headers that carry the key; an empty key is not sent. */
  headers(key: string): Record<string, string>;
  buildBody(messages: RequestMessage[], options: ChatCallOptions, settings: ChatRequestSettings): RequestBody;
  /** Reads a plain reply. A streamed one arrives in the same shape. */
  readReply(payload: any): ModelReply;
  /** Its gateways differ in what they accept: a refused field is left out and the request repeated. */
  tolerant: boolean;
  /** Fields that no request goes without, whatever a gateway says of them. */
  needs?: readonly string[];
  texts: { keyMissing: string; failed: string; malformed: string };
}

export interface ModelReply {
  content: unknown;
  reasoning: string;
  toolCalls: ToolCall[];
  finishReason: string;
}

/** What every chat request goes through, whatever its format: from the messages to the reply's text. */
export function chatAdapter(wire: WireFormat): ChatAdapter {
  return async (messages, options, settings) => {
    const key = settings.apiKey.trim();
    if (connectionGap(key, settings.baseUrl) === 'key') {
      // The single configuration of older versions stands in where no model is left to choose from.
      if (!settings.providerId && Object.values(settings.chatProviderKeys).some(Boolean)) {
        throw new ClientApiError(
          'REQUEST_FAILED',
          '还没有可以对话的模型。请到 设置 → 模型 → 对话模型，给提供商添加一个模型。',
        );
      }
      throw new ClientApiError('APP_KEY_MISSING', wire.texts.keyMissing, {
        provider: { kind: 'chat', id: settings.providerId ?? '' },
      });
    }

    const endpoint = wire.endpoint(stripChatFunctionSuffix(getChatBaseUrl(settings)));
    const { signal, stream, timeoutMs, tools, replyInfo } = options;
    const source = `${settings.baseUrl}|${settings.model}|${Boolean(options.thinking)}`;
    const onDelta = options.onDelta && streamWithOpeningTag(source, settings.model, options.onDelta);
    const send = (body: RequestBody) =>
      requestChatJson(endpoint, body, wire.headers(key), { signal, onDelta, stream, timeoutMs, format: wire.id });

    const body = wire.buildBody(messages, options, settings);
    const { result, sent } = wire.tolerant
      ? await sendTolerantly(body, settings, send, wire.needs)
      : { result: await send(body), sent: body };
    if (!result.ok || reportsFailure(result.payload))
      throwProviderResponseError(result, failureText(wire, result.status, endpoint));
    if (!result.payload) throw new ClientApiError('UPSTREAM_UNAVAILABLE', wire.texts.malformed);

    const { content, ...reply } = wire.readReply(result.payload);
    const isWhole = !isCutOff(reply.finishReason);
    if (!isWhole) distrustLastCall(reply.toolCalls);
    if (replyInfo) Object.assign(replyInfo, reply, { toolsSkipped: Boolean(tools?.length) && !sent.tools });
    const text = withOpeningTag(
      source,
      extractTextContent(content),
      lackedRoom(reply.finishReason) && !reply.reasoning,
    );
    return normalizeChatReply(text, reply.reasoning, reply.toolCalls);
  };
}

/** For a failure that the provider doesn't explain. A 404 or 405 then means that chat requests go somewhere else. */
function failureText({ texts }: WireFormat, status: number, endpoint: string): string {
  if (status !== 404 && status !== 405) return texts.failed;
  return `${texts.failed}：${withoutLogin(endpoint)} 不是对话接口（HTTP ${status}）。请检查接口地址，多半是少了或多了版本段，例如 /v1。`;
}
