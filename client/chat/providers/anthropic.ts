/*
 * Puts a conversation into Anthropic's Messages format and reads the answer back into the shape
 * shared by the wire formats. The shared adapter calls buildBody before it sends, and readReply on
 * the payload that comes back, so nothing here touches the network. Both directions lean on the
 * list helpers, which treat anything that isn't a list as an empty one.
 */
import { ANTHROPIC_MIN_MAX_TOKENS } from '../../state/config/chat-limits.ts';
import { CHAT_API_FORMATS } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import { withVersion } from '../models/base-url.ts';
import { anthropicHeaders } from '../models/key-headers.ts';
import { buildThinkingParams } from '../models/thinking.ts';
import type { WireFormat } from './adapter.ts';
import { convertOpenAIToAnthropicMessages, saysSomething } from './anthropic-messages.ts';
import { entriesOf, joinTexts } from './reply-parts.ts';
import { describeTools, toToolCall } from './tools.ts';

export const anthropic: WireFormat = {
  id: 'anthropic',
  tolerant: true,
  needs: ['max_tokens'],
  texts: {
    keyMissing: '请先在设置中填写 Anthropic API Key',
    failed: 'Anthropic 请求失败',
    malformed: 'Anthropic 返回格式异常',
  },
  endpoint: (baseUrl) => `${withVersion(baseUrl)}/messages`,
  headers: anthropicHeaders,

  buildBody(messages, options, settings) {
    // Messages without content go before the conversion, which merges neighbours of one role:
    // user, blank assistant, user becomes a single user turn with the blocks of both.
    const { system, messages: turns } = convertOpenAIToAnthropicMessages(messages.filter(saysSomething));
    // With thinking on, the provider samples by its own rules and refuses others.
    const { temperature, topP } = options.thinking ? {} : options;
    // The thinking fields are spread last, so they win over a field of the same name above.
    return {
      model: settings.model.trim() || CHAT_API_FORMATS.anthropic.defaultModel,
      system: system || undefined,
      messages: turns,
      max_tokens: options.maxTokens ?? ANTHROPIC_MIN_MAX_TOKENS,
      tools: describeTools(options.tools)?.map(({ parameters, ...tool }) => ({ ...tool, input_schema: parameters })),
      temperature,
      top_p: topP,
      ...buildThinkingParams(options.thinking, options.thinkingEffort, 'anthropic', settings),
    };
  },

  readReply({ content, stop_reason }) {
    return {
      content: joinTexts(entriesOf(content, 'text')),
      reasoning: joinTexts(entriesOf(content, 'thinking'), 'thinking'),
      toolCalls: anthropicToolCalls(content),
      finishReason: String(stop_reason ?? ''),
    };
  },
};

/**
 * Blocks without a name are dropped. A missing input becomes {}, so the call's raw text is "{}"
 * and not empty.
 */
export function anthropicToolCalls(blocks: unknown): ToolCall[] {
  return entriesOf(blocks, 'tool_use')
    .filter((block) => block.name)
    .map((block) => toToolCall(block.id, block.name, block.input ?? {}));
}
