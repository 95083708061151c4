/** Anthropic's wire format: content comes and goes in blocks, and user and assistant take turns. */
import { serviceAt } from '../../../common/services.ts';
import { textChunk } from '../../base/stream/consume.ts';
import { readPayload } from '../../base/stream/sse.ts';
import { collectToolCalls, parseToolArgs } from '../../base/stream/tool-calls.ts';
import { CHAT_API_FORMATS } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import { bearerHeaders, withVersion } from '../base-url.ts';
import type { ChatTarget, FunctionTool, RequestMessage } from '../types.ts';
import { toToolCall } from './calls.ts';
import { ANTHROPIC_MIN_MAX_TOKENS } from './limits.ts';
import {
  answeredCall,
  contentParts,
  describeTools,
  entriesOf,
  hasContent,
  joinTexts,
  openAiToolCalls,
  systemText,
} from './messages.ts';
import { extractTextContent, noteFor } from './reply.ts';
import { stripThinkTags } from './thoughts.ts';
import type { WireFormat } from './wire-format.ts';
import { wish, type Way } from './wishes.ts';

export const anthropic: WireFormat = {
  id: 'anthropic',

  root: withVersion,
  chatPath: '/messages',
  headers: (key) => ({ ...(key && { 'x-api-key': key }), ...VERSION }),
  buildBody(messages, target) {
    const { system, messages: turns } = convertOpenAIToAnthropicMessages(messages.filter(isSendable));
    return {
      model: target.model.trim() || CHAT_API_FORMATS.anthropic.defaultModel,
      system: system || undefined,
      messages: turns,
    };
  },
  wishes(options, effort, target) {
    const thinking = Boolean(options.thinking);
    const limit = options.maxTokens ?? ANTHROPIC_MIN_MAX_TOKENS;
    return [
      {
        kind: 'limit',
        ways: [{ fields: { max_tokens: limit } }, { fields: { max_tokens: LOWER_LIMIT }, isCompromise: true }],
        isNeeded: true,
      },
      ...wish('tools', 'tools', toolsWithSchemas(options.tools)),
      // With thinking on, the provider refuses sampling parameters.
      ...(thinking
        ? []
        : [...wish('temperature', 'temperature', options.temperature), ...wish('top_p', 'top_p', options.topP)]),
      { kind: 'thinking', ways: thinkingWays(thinking, effort, limit, target) },
      ...(thinking && effort ? wish('effort', 'output_config', { effort }) : []),
    ];
  },
  returnsThoughts: false,

  readReply({ content, stop_reason, stop_details }) {
    return {
      content: entriesOf(content).filter(({ type }) => type === 'text' || type === 'image'),
      reasoning: joinTexts(entriesOf(content, 'thinking'), 'thinking'),
      refusal: whyDeclined(stop_details),
      toolCalls: anthropicToolCalls(content),
      finishReason: String(stop_reason ?? ''),
    };
  },
  texts: {
    keyMissing: '请先在设置中填写 Anthropic API Key',
    failed: 'Anthropic 请求失败',
    malformed: 'Anthropic 返回格式异常',
  },

  /** Reads an event. Each block of the reply is started once and then continued. */
  readEvent(event) {
    const payload = readPayload(event);
    if (!payload) return [];
    const { index, delta, content_block: block } = payload;
    switch (payload.type ?? event.event) {
      case 'content_block_start':
        // Anthropic begins with empty blocks, while some gateways put the first piece in there, or all.
        if (block?.type !== 'tool_use')
          return [...textChunk('reasoning', block?.thinking), ...textChunk('text', block?.text ?? noteFor(block))];
        return [
          {
            kind: 'toolcall',
            part: {
              index,
              id: block.id,
              type: 'function',
              function: { name: block.name, arguments: Object.keys(block.input ?? {}).length > 0 ? block.input : '' },
            },
          },
        ];
      case 'content_block_delta':
        if (delta?.type === 'thinking_delta') return textChunk('reasoning', delta.thinking);
        if (delta?.type === 'text_delta') return textChunk('text', delta.text);
        if (delta?.type !== 'input_json_delta') return [];
        return [{ kind: 'toolcall', part: { index, function: { arguments: delta.partial_json ?? '' } } }];
      case 'message_delta':
        return [
          ...textChunk('refusal', whyDeclined(delta?.stop_details)),
          ...(delta?.stop_reason ? [{ kind: 'done', finishReason: String(delta.stop_reason) } as const] : []),
        ];
      case 'message_stop':
        return [{ kind: 'done' }];
      default:
        return [];
    }
  },

  composeReply({ text, reasoning, refusal, toolCalls, finishReason }) {
    const calls = collectToolCalls(toolCalls);
    return {
      content: [
        ...(reasoning ? [{ type: 'thinking', thinking: reasoning }] : []),
        { type: 'text', text },
        ...calls.map(({ id, function: { name, arguments: args } }) => ({
          type: 'tool_use',
          id,
          name,
          input: parseToolArgs(args),
        })),
      ],
      stop_reason: finishReason || (calls.length > 0 ? 'tool_use' : 'end_turn'),
      ...(refusal && { stop_details: { type: 'refusal', explanation: refusal } }),
    };
  },

  listModels: (endpoint, key) => [
    // Without a limit, Anthropic lists 20 models.
    { url: `${endpoint}?limit=1000`, headers: anthropic.headers(key) },
    // Gateways for Anthropic often accept only a bearer key.
    { url: endpoint, headers: bearerHeaders(key) },
  ],
  detect(baseUrl, key) {
    // Gateways that speak several formats go by the presence of this header, even with an empty key.
    const headers = { 'x-api-key': key, ...bearerHeaders(key), ...VERSION };
    return [...new Set([withVersion(baseUrl), baseUrl])].map((base) => ({ url: `${base}/models`, headers }));
  },
};

/** Some plans and older models have no room for more. */
const LOWER_LIMIT = 2048;

function thinkingWays(thinking: boolean, effort: string | null, limit: number, { baseUrl }: ChatTarget): Way[] {
  const own: Way[] = thinking
    ? [
        { fields: { thinking: { type: 'adaptive', display: 'summarized' } } },
        // Older models want to be told how much to think.
        { fields: { thinking: { type: 'enabled', budget_tokens: Math.floor(limit / 2) } }, isCompromise: true },
      ]
    : [
        { fields: { thinking: { type: 'disabled' } } },
        { fields: { thinking: { type: 'between_tools' } }, advisedAs: 'between_tools' },
        { fields: { output_config: { effort: 'low' } }, isCompromise: true, stillThinks: true },
      ];
  if (serviceAt(baseUrl) === 'anthropic') return own;
  // Some gateways have a switch of their own. Others pass everything on to Anthropic, which refuses that.
  return [{ fields: { reasoning: { effort: thinking ? (effort ?? 'high') : 'none' } } }, ...own];
}

const toolsWithSchemas = (tools: FunctionTool[] = []) =>
  describeTools(tools.filter(hasPlainParameters))?.map(({ parameters, ...tool }) => ({
    ...tool,
    input_schema: parameters,
  }));

/** Why the model declined. There may be details of other ends, too. */
const whyDeclined = (details: any): string => (details?.type === 'refusal' ? String(details.explanation || '') : '');

const VERSION = { 'anthropic-version': '2023-06-01' };

export function anthropicToolCalls(blocks: unknown): ToolCall[] {
  return entriesOf(blocks, 'tool_use')
    .filter((block) => block.name)
    .map((block) => toToolCall(block.id, block.name, block.input ?? {}));
}

type AnthropicBlock =
  | { type: 'text'; text: string }
  | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } }
  | { type: 'tool_use'; id: string; name: string; input: object }
  | { type: 'tool_result'; tool_use_id: string; content: string };

interface AnthropicMessage {
  role: 'user' | 'assistant';
  content: AnthropicBlock[];
}

/**
 * Whether a tool has only plain parameter names. Because of one other name, such as a Chinese one, Anthropic refuses
 * all tools.
 */
const hasPlainParameters = ({ function: { parameters } }: FunctionTool) =>
  Object.keys((parameters as { properties?: object } | undefined)?.properties ?? {}).every((name) =>
    /^[\w.-]{1,64}$/.test(name),
  );

/** Anthropic refuses requests with empty messages, such as those whose only picture is gone. */
const isSendable = (message: RequestMessage) =>
  message.role === 'tool' || hasContent(message) || Boolean(message.tool_calls?.length);

/** Goes before an assistant message at the start, since the first message must be the user's. */
const PLACEHOLDER: AnthropicMessage = { role: 'user', content: [{ type: 'text', text: '…' }] };

/**
 * Translates the messages. System texts go into a field of their own, and neighbours with the same role become one
 * message.
 */
export function convertOpenAIToAnthropicMessages(messages: RequestMessage[]): {
  system: string;
  messages: AnthropicMessage[];
} {
  const turns: AnthropicMessage[] = [];
  for (const message of messages) {
    if (message.role === 'system') continue;
    const role = message.role === 'assistant' ? 'assistant' : 'user';
    const previous = turns.at(-1);
    if (previous?.role === role) previous.content.push(...blocksOf(message));
    else turns.push({ role, content: blocksOf(message) });
  }
  if (turns[0]?.role === 'assistant') turns.unshift(PLACEHOLDER);
  return { system: systemText(messages), messages: turns };
}

function blocksOf(message: RequestMessage): AnthropicBlock[] {
  switch (message.role) {
    case 'assistant':
      return assistantBlocks(message);
    case 'tool':
      return [
        { type: 'tool_result', tool_use_id: answeredCall(message), content: extractTextContent(message.content) },
      ];
    default:
      return contentParts(message.content, textBlock, imageBlock);
  }
}

function assistantBlocks(message: RequestMessage): AnthropicBlock[] {
  const text = stripThinkTags(extractTextContent(message.content));
  const calls = openAiToolCalls(message).map(
    ({ id, name, args }) => ({ type: 'tool_use', id, name, input: args }) as const,
  );
  return text || calls.length === 0 ? [textBlock(text), ...calls] : calls;
}

/** A picture as a block; null for remote pictures and for types that Anthropic doesn't accept. */
function imageBlock(url: string): AnthropicBlock | null {
  const [, mediaType, data] = /^data:(image\/(?:png|jpeg|webp|gif));base64,(.+)$/is.exec(url) ?? [];
  return mediaType && data
    ? { type: 'image', source: { type: 'base64', media_type: mediaType.toLowerCase(), data } }
    : null;
}

/** A text as a block. Anthropic refuses empty texts. */
function textBlock(text: string): AnthropicBlock {
  return { type: 'text', text: text || ' ' };
}
