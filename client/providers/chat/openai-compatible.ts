/** The wire format "chat completions", which most providers, gateways and local model servers speak. */
import { isLocalAddress } from '../../../common/local-address.ts';
import { serviceAt } from '../../../common/services.ts';
import { textChunk, type StreamChunk } from '../../base/stream/consume.ts';
import { readPayload } from '../../base/stream/sse.ts';
import { collectToolCalls } from '../../base/stream/tool-calls.ts';
import { CHAT_API_FORMATS } from '../../state/config/formats.ts';
import { bearerHeaders, serviceOf } from '../base-url.ts';
import { renewedName } from '../models/closest-model.ts';
import type { ChatTarget, RequestMessage } from '../types.ts';
import { EMPTY_OUTPUT_RETRY_TOKEN_LIMIT } from './limits.ts';
import { entriesOf, openAiToolCalls } from './messages.ts';
import { replyText } from './reply.ts';
import { isDeepSeekOfficial, thinkingWishes } from './thinking.ts';
import type { WireFormat } from './wire-format.ts';
import { wish, type Way, type Wish } from './wishes.ts';

export const openAICompatible: WireFormat = {
  id: 'openai-compatible',

  root: (baseUrl) => baseUrl,
  chatPath: '/chat/completions',
  headers: bearerHeaders,
  buildBody: (messages, target) => ({
    model: modelName(target),
    messages: withOwnThoughts(messages, serviceOf(target)),
  }),
  wishes: (options, effort, target) => [
    ...wish('temperature', 'temperature', options.temperature),
    ...wish('top_p', 'top_p', options.topP),
    ...limitWish(options.maxTokens, target),
    ...wish('tools', 'tools', options.tools?.length ? options.tools : undefined),
    ...usageWish(target),
    ...thinkingWishes(Boolean(options.thinking), effort, target),
  ],
  returnsThoughts: true,

  readReply(payload) {
    const [choice] = entriesOf(payload.choices);
    const message = choice?.message;
    return {
      content: withPictures(message),
      reasoning: String(message?.reasoning_content || message?.reasoning || ''),
      refusal: String(message?.refusal || ''),
      toolCalls: openAiToolCalls(message),
      finishReason: String(choice?.finish_reason ?? ''),
    };
  },
  texts: { keyMissing: '请先在设置中填写 API Key', failed: '对话服务请求失败', malformed: '对话服务返回格式异常' },

  /** Reads an event by its content, since the events of this format have no names. */
  readEvent(event) {
    const payload = readPayload(event);
    const choice = payload?.choices?.[0];
    const promptTokens = Number(payload?.usage?.prompt_tokens) || 0;
    if (!choice) return promptTokens ? [{ kind: 'usage', promptTokens }] : [];
    // Gateways that can't stream send the whole message as one event.
    const message = choice.delta ?? choice.message ?? {};
    const { reasoning_content, reasoning, refusal, tool_calls } = message;
    const chunks: StreamChunk[] = [
      ...textChunk('reasoning', reasoning_content || reasoning),
      // Mistral sends parts while it thinks, and plain text after that.
      ...textChunk('text', replyText(withPictures(message))),
      ...textChunk('refusal', refusal),
    ];
    if (Array.isArray(tool_calls)) for (const part of tool_calls) chunks.push({ kind: 'toolcall', part });
    if (choice.finish_reason) chunks.push({ kind: 'done', finishReason: String(choice.finish_reason) });
    return chunks;
  },

  composeReply({ text, reasoning, refusal, toolCalls, finishReason, promptTokens }) {
    const calls = collectToolCalls(toolCalls);
    return {
      choices: [
        {
          message: {
            role: 'assistant',
            content: text,
            ...(reasoning && { reasoning_content: reasoning }),
            ...(refusal && { refusal }),
            ...(calls.length > 0 && { tool_calls: calls }),
          },
          finish_reason: finishReason || (calls.length > 0 ? 'tool_calls' : 'stop'),
        },
      ],
      ...(promptTokens > 0 && { usage: { prompt_tokens: promptTokens } }),
    };
  },

  listModels: (endpoint, key) => [{ url: endpoint, headers: bearerHeaders(key) }],
  detect: (baseUrl, key) => [{ url: `${baseUrl}/models`, headers: bearerHeaders(key) }],
};

/** The parts of a message's content. Some gateways put the model's pictures beside it. */
const withPictures = (message: any): unknown[] => [message?.content, message?.images].flat();

/** Where there is no limit, OpenRouter wants an account to hold the price of the longest possible reply. */
const AFFORDABLE: Way = { fields: { max_tokens: EMPTY_OUTPUT_RETRY_TOKEN_LIMIT }, advisedAs: 'fewer max_tokens' };

/** OpenAI has renamed the limit, and its newer models take no other name. */
function limitWish(limit: number | null | undefined, { baseUrl }: ChatTarget): Wish[] {
  const [old] = wish('limit', 'max_tokens', limit);
  const [renamed] = wish('limit', 'max_completion_tokens', limit);
  if (!old || !renamed) return [{ kind: 'limit', ways: [AFFORDABLE] }];
  if (serviceAt(baseUrl) === 'openai') return [renamed];
  return [
    {
      kind: 'limit',
      ways: [...old.ways, ...renamed.ways.map((way) => ({ ...way, advisedAs: 'max_completion_tokens' }))],
    },
  ];
}

/** Asks for the size of the prompt, which tells whether a server of the user's own has cut it. */
const usageWish = ({ baseUrl }: ChatTarget) =>
  isLocalAddress(baseUrl) ? wish('usage', 'stream_options', { include_usage: true }) : [];

/** The model's name for the request. DeepSeek's own service has dropped its old names; gateways may still use them. */
function modelName({ baseUrl, model }: { baseUrl: string; model: string }): string {
  const name = model.trim() || CHAT_API_FORMATS['openai-compatible'].defaultModel;
  return isDeepSeekOfficial(baseUrl) ? renewedName(name) : name;
}

/** Returns the thoughts behind earlier replies to the service that they came from. Others refuse them. */
const withOwnThoughts = (messages: RequestMessage[], service: string) =>
  messages.map(({ thoughts, ...message }) =>
    thoughts?.service === service ? { ...message, reasoning_content: thoughts.text } : message,
  );
