/**
 * The wire format of OpenAI's Responses interface. Nearly every name differs from chat completions, and a wrong one is
 * refused.
 */
import { textChunk } from '../../base/stream/consume.ts';
import { providerFailure, readPayload } from '../../base/stream/sse.ts';
import { collectToolCalls } from '../../base/stream/tool-calls.ts';
import { CHAT_API_FORMATS } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import { bearerHeaders } from '../base-url.ts';
import type { ContentPart, RequestMessage } from '../types.ts';
import { toToolCall } from './calls.ts';
import {
  answeredCall,
  contentParts,
  describeTools,
  entriesOf,
  joinTexts,
  openAiToolCalls,
  systemText,
} from './messages.ts';
import { extractTextContent, noteFor } from './reply.ts';
import { levelWishes } from './thinking.ts';
import type { WireFormat } from './wire-format.ts';
import { wish } from './wishes.ts';

/**
 * A plain reply goes straight to `readReply`. `composeReply` builds the same `output` list out of
 * collected chunks, so an item type that one of them writes must be one that the other looks for.
 */
export const openAIResponses: WireFormat = {
  id: 'openai-responses',

  root: (baseUrl) => baseUrl,
  chatPath: '/responses',
  headers: bearerHeaders,
  buildBody(messages, target) {
    const { instructions, input } = convertOpenAIToResponsesInput(messages);
    // An empty `instructions` becomes undefined, and JSON leaves undefined fields out, so a
    // conversation without system texts sends no such field.
    return {
      model: target.model.trim() || CHAT_API_FORMATS['openai-responses'].defaultModel,
      instructions: instructions || undefined,
      input,
    };
  },
  wishes: (options, effort) => [
    // Unless `strict` is off, this interface makes every parameter required.
    ...wish(
      'tools',
      'tools',
      describeTools(options.tools)?.map((tool) => ({ type: 'function', ...tool, strict: false })),
    ),
    ...wish('temperature', 'temperature', options.temperature),
    ...wish('top_p', 'top_p', options.topP),
    ...wish('limit', 'max_output_tokens', options.maxTokens),
    ...levelWishes(Boolean(options.thinking), effort),
  ],
  returnsThoughts: false,

  readReply({ output_text, output, status, incomplete_details }) {
    // Gathers the content parts of one type across all message items, since a reply may hold
    // several messages and a message may mix text with refusals.
    const parts = (type: string) => entriesOf(output, 'message').flatMap((item) => entriesOf(item.content, type));
    // `output_text` is a shortcut that may be absent or blank. The parts are joined instead then,
    // which is also what happens with the shape from `composeReply`, as that has no shortcut.
    const text = typeof output_text === 'string' && output_text.trim() ? output_text : joinTexts(parts('output_text'));
    // The reason for an incomplete reply comes before the bare status: `{ status: 'incomplete',
    // incomplete_details: { reason: 'max_output_tokens' } }` gives 'max_output_tokens', while a
    // finished reply gives 'completed'.
    return {
      content: [text, ...entriesOf(output, 'image_generation_call')],
      reasoning: joinTexts(entriesOf(output, 'reasoning').flatMap((item) => entriesOf(item.summary))),
      refusal: joinTexts(parts('refusal'), 'refusal'),
      toolCalls: toResponsesToolCalls(output),
      finishReason: String(incomplete_details?.reason ?? status ?? ''),
    };
  },
  texts: { keyMissing: '请先在设置中填写 OpenAI API Key', failed: 'OpenAI 请求失败', malformed: 'OpenAI 返回格式异常' },

  readEvent(event) {
    const payload = readPayload(event);
    if (!payload) return [];
    const { item } = payload;
    // The type inside the payload decides, and the name of the event stands in where the payload
    // has none.
    switch (payload.type ?? event.event) {
      case 'response.output_text.delta':
        return textChunk('text', payload.delta);
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        return textChunk('reasoning', payload.delta);
      case 'response.refusal.delta':
        return textChunk('refusal', payload.delta);
      // This event repeats the full refusal after its deltas. `isWhole` sets it apart from one
      // more fragment, which would be added to the words already received.
      case 'response.refusal.done':
        return textChunk('refusal', payload.refusal).map((chunk) => ({ ...chunk, isWhole: true }));
      case 'response.output_item.done':
        // The finished item holds the whole call, so the fragments before it are not needed.
        if (item?.type !== 'function_call') return textChunk('text', noteFor(item));
        // `output_index` is the item's place in the whole output, so two calls in one reply keep
        // different indexes. `call_id` is preferred to `id` because the result of the call has to
        // refer to it.
        return [
          {
            kind: 'toolcall',
            part: {
              index: payload.output_index,
              id: item.call_id || item.id,
              type: 'function',
              function: { name: item.name, arguments: item.arguments },
            },
          },
        ];
      // Throws instead of returning a chunk, so a failure in mid-stream is not taken for the end
      // of a reply. Without error details the failure gets an empty string.
      case 'response.failed':
        throw providerFailure(payload.response?.error ? JSON.stringify(payload.response.error) : '');
      // No reason is passed on here. `composeReply` adds the status 'incomplete' for any reason it
      // is given, so a reason such as 'completed' would turn a finished reply into a cut one.
      case 'response.completed':
        return [{ kind: 'done' }];
      // Falls back to 'incomplete' when the service gives no details, so that the reply is still
      // known to be cut.
      case 'response.incomplete':
        return [{ kind: 'done', finishReason: String(payload.response?.incomplete_details?.reason ?? 'incomplete') }];
      // The other events, such as those for progress and for fragments of arguments, add nothing
      // to the reply.
      default:
        return [];
    }
  },

  /** Only incomplete replies have a status. */
  composeReply: ({ text, reasoning, refusal, toolCalls, finishReason }) => ({
    output: [
      ...(reasoning ? [{ type: 'reasoning', summary: [{ type: 'summary_text', text: reasoning }] }] : []),
      {
        type: 'message',
        role: 'assistant',
        content: [{ type: 'output_text', text }, ...(refusal ? [{ type: 'refusal', refusal }] : [])],
      },
      ...collectToolCalls(toolCalls).map(({ id, function: { name, arguments: args } }) => ({
        type: 'function_call',
        call_id: id,
        name,
        arguments: args,
      })),
    ],
    ...(finishReason && { status: 'incomplete', incomplete_details: { reason: finishReason } }),
  }),

  listModels: (endpoint, key) => [{ url: endpoint, headers: bearerHeaders(key) }],
};

/**
 * Leaves out calls without a name, which could not be matched to a tool. An item without `call_id`
 * is known by its own `id`.
 */
export function toResponsesToolCalls(items: unknown): ToolCall[] {
  return entriesOf(items, 'function_call')
    .filter((item) => item.name)
    .map((item) => toToolCall(item.call_id || item.id, item.name, item.arguments));
}

type InputPart = { type: 'input_text' | 'output_text'; text: string } | { type: 'input_image'; image_url: string };

/**
 * A call and its result are separate items beside the messages, tied together only by an equal
 * `call_id`.
 */
type InputItem =
  | { role: 'user' | 'assistant'; content: InputPart[] }
  | { type: 'function_call'; call_id: string; name: string; arguments: string }
  | { type: 'function_call_output'; call_id: string; output: string };

/** Translates the messages. System texts go into a field of their own, and each tool call becomes an item. */
export function convertOpenAIToResponsesInput(messages: RequestMessage[]): {
  instructions: string;
  input: InputItem[];
} {
  // `flatMap` is needed because one message may become no item, one item or several.
  return { instructions: systemText(messages), input: messages.flatMap(itemsOf) };
}

function itemsOf(message: RequestMessage): InputItem[] {
  const { role, content } = message;
  // `systemText` has already been given these messages for `instructions`; an item here would send
  // their text twice.
  if (role === 'system') return [];
  if (role === 'tool')
    return [{ type: 'function_call_output', call_id: answeredCall(message), output: extractTextContent(content) }];
  if (!message.tool_calls?.length) return [messageItem(role, content)];

  // Sends the arguments as the raw text of the call. A call without arguments has an empty `raw`,
  // which is not valid JSON, so '{}' takes its place.
  const calls = openAiToolCalls(message).map(({ id, name, raw }) => {
    return { type: 'function_call', call_id: id, name, arguments: raw || '{}' } as const;
  });
  // Text beside calls is optional, so blank text adds no message. With two calls and the text
  // 'wait', the result is three items: both calls, then the message.
  const text = extractTextContent(content).trim();
  return text ? [...calls, messageItem(role, text)] : calls;
}

/**
 * The part type follows the role: this interface takes earlier replies as `output_text` and the
 * user's words as `input_text`.
 */
function messageItem(role: 'user' | 'assistant', content: string | ContentPart[]): InputItem {
  const type = role === 'assistant' ? 'output_text' : 'input_text';
  // A blank takes the place of an empty text, which the provider would refuse.
  const textPart = (text: string): InputPart => ({ type, text: text || ' ' });
  return { role, content: contentParts(content, textPart, imagePart) };
}

/**
 * Only web addresses and data URLs can be read by the service. Another scheme, such as `blob:`,
 * has a meaning only inside the browser and gives null.
 */
function imagePart(url: string): InputPart | null {
  return /^(https?:\/\/|data:)/i.test(url) ? { type: 'input_image', image_url: url } : null;
}
