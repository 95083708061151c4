import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { MAX_REPLY_CHARACTERS } from '../../base/stream/consume.ts';
import { cutText } from '../../base/text.ts';
import type { ToolCall } from '../../state/records.ts';
import { stripThinkTags } from './thoughts.ts';

/** The text of a message's content, which is text or a list of parts. Pictures count as empty. */
export function extractTextContent(content: unknown): string {
  return [content].flat().map(partText).join('');
}

function partText(part: any): string {
  const text = typeof part === 'object' ? (part?.text ?? part?.content ?? part?.transcript) : part;
  return String(text ?? '');
}

// Finish reasons of incomplete replies, in all formats and their gateways.
const LACKED_ROOM = /^(length|max_tokens|max_output_tokens|incomplete)$/i;
/**
 * The reply was broken off, and a higher output limit wouldn't help. The last reason comes from our own stream reader.
 */
const BROKE_OFF =
  /^(content_filter|sensitive|safety|refusal|error|network_error|model_length|model_context_window_exceeded|insufficient_system_resource|unfinished)$/i;

/** Whether the reply reached the output limit. */
export const reachedOutputLimit = (finishReason: string) => LACKED_ROOM.test(finishReason);
export const isCutOff = (finishReason: string) => reachedOutputLimit(finishReason) || BROKE_OFF.test(finishReason);

/** The reply's visible text. Only a reply with tool calls may be empty. */
export function normalizeChatReply(content: unknown, reasoning = '', toolCalls: readonly ToolCall[] = []): string {
  const written = cutText(extractTextContent(content), MAX_REPLY_CHARACTERS);
  const text = stripThinkTags(written);
  if (text || toolCalls.length > 0) return text;
  throw new ClientApiError(
    'EMPTY_MODEL_OUTPUT',
    reasoning.trim() || written.trim()
      ? '模型只返回了思考内容，没有生成可见回复，请重试或缩短输出。'
      : '模型返回了空回复，请重试。',
  );
}
