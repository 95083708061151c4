/*
 * Builds requests for the Responses interface and reads its list of output items back into text,
 * reasoning and tool calls. Since the format isn't tolerant, the adapter sends the body once as
 * built, without the detour that leaves out refused fields.
 */
import { CHAT_API_FORMATS } from '../../state/config/formats.ts';
import type { ToolCall } from '../../state/records.ts';
import { bearerHeaders } from '../models/key-headers.ts';
import { buildThinkingParams } from '../models/thinking.ts';
import type { WireFormat } from './adapter.ts';
import { entriesOf, joinTexts } from './reply-parts.ts';
import { convertOpenAIToResponsesInput } from './responses-input.ts';
import { describeTools, toToolCall } from './tools.ts';

/** OpenAI's own interface. Nearly every name differs from chat completions, and a wrong one is refused. */
export const openAIResponses: WireFormat = {
  id: 'openai-responses',
  tolerant: false,
  texts: { keyMissing: '请先在设置中填写 OpenAI API Key', failed: 'OpenAI 请求失败', malformed: 'OpenAI 返回格式异常' },
  endpoint: (baseUrl) => `${baseUrl}/responses`,
  headers: bearerHeaders,

  // Tools are flat here: name, description and parameters stand beside type, not inside a function
  // member.
  buildBody(messages, options, settings) {
    const { instructions, input } = convertOpenAIToResponsesInput(messages);
    return {
      model: settings.model.trim() || CHAT_API_FORMATS['openai-responses'].defaultModel,
      instructions: instructions || undefined,
      input,
      tools: describeTools(options.tools)?.map((tool) => ({ type: 'function', ...tool })),
      temperature: options.temperature,
      top_p: options.topP,
      max_output_tokens: options.maxTokens ?? undefined,
      ...buildThinkingParams(options.thinking, options.thinkingEffort, 'openai-responses', settings),
    };
  },

  // A blank output_text counts as missing, and the text is then joined from the message items. The
  // reason for an incomplete reply goes before its status: "incomplete" with the reason
  // "max_output_tokens" yields the latter, which tells the adapter more.
  readReply({ output_text, output, status, incomplete_details }) {
    const spoken = entriesOf(output, 'message').flatMap((item) => entriesOf(item.content, 'output_text'));
    return {
      content: typeof output_text === 'string' && output_text.trim() ? output_text : joinTexts(spoken),
      reasoning: joinTexts(entriesOf(output, 'reasoning').flatMap((item) => entriesOf(item.summary))),
      toolCalls: toResponsesToolCalls(output),
      finishReason: String(incomplete_details?.reason ?? status ?? ''),
    };
  },
};

/**
 * call_id goes before id because the result sent back later names its call by call_id.
 */
export function toResponsesToolCalls(items: unknown): ToolCall[] {
  return entriesOf(items, 'function_call')
    .filter((item) => item.name)
    .map((item) => toToolCall(item.call_id || item.id, item.name, item.arguments));
}
