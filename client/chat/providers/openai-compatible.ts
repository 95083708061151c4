/*
 * Asks and reads in the chat completions format, which is also the form in which the program holds
 * its messages. They therefore go into the body unconverted, while the other formats rebuild them.
 * The shared adapter sends the body and hands the payload to readReply.
 */
import { CHAT_API_FORMATS } from '../../state/config/formats.ts';
import { bearerHeaders } from '../models/key-headers.ts';
import { buildThinkingParams, isDeepSeekOfficial } from '../models/thinking.ts';
import type { WireFormat } from './adapter.ts';
import { entriesOf } from './reply-parts.ts';
import { openAiToolCalls } from './tools.ts';

/** Chat completions, which most providers, gateways and local model servers speak. */
export const openAICompatible: WireFormat = {
  id: 'openai-compatible',
  tolerant: true,
  texts: { keyMissing: '请先在设置中填写 API Key', failed: '对话服务请求失败', malformed: '对话服务返回格式异常' },
  endpoint: (baseUrl) => `${baseUrl}/chat/completions`,
  headers: bearerHeaders,

  buildBody: (messages, options, settings) => ({
    model: modelName(settings),
    messages,
    temperature: options.temperature,
    top_p: options.topP,
    max_tokens: options.maxTokens ?? undefined,
    tools: options.tools?.length ? options.tools : undefined,
    ...buildThinkingParams(options.thinking, options.thinkingEffort, 'openai-compatible', settings),
  }),

  // Without a usable first choice, content is undefined, the texts are empty and there are no
  // calls. An empty reasoning_content gives way to reasoning.
  readReply(payload) {
    const [choice] = entriesOf(payload.choices);
    const message = choice?.message;
    return {
      content: message?.content,
      reasoning: String(message?.reasoning_content || message?.reasoning || ''),
      toolCalls: openAiToolCalls(message),
      finishReason: String(choice?.finish_reason ?? ''),
    };
  },
};

/** DeepSeek itself no longer knows its old names; gateways may. */
function modelName({ baseUrl, model }: { baseUrl: string; model: string }): string {
  // " DeepSeek-Chat " becomes deepseek-flash at DeepSeek itself and "DeepSeek-Chat" elsewhere. A
  // blank name elsewhere becomes the format's default.
  const name = model.trim();
  const outdated = !name || /^deepseek-(chat|reasoner|coder)$/i.test(name);
  return outdated && isDeepSeekOfficial(baseUrl)
    ? 'deepseek-flash'
    : name || CHAT_API_FORMATS['openai-compatible'].defaultModel;
}
