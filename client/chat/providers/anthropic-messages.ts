import { extractTextContent, stripThinkTags } from '../reply.ts';
import type { ContentPart, RequestMessage } from '../types.ts';
import { systemText } from './system-text.ts';
import { toToolCall } from './tools.ts';

export type AnthropicBlock =
  | { type: 'text'; text: string }
  | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } }
  | { type: 'tool_use'; id: string; name: string; input: object }
  | { type: 'tool_result'; tool_use_id: string; content: string };

export interface AnthropicMessage {
  role: 'user' | 'assistant';
  content: AnthropicBlock[];
}

/** The conversation as Anthropic takes it: the system's words apart, and user and assistant in turns. */
export function convertOpenAIToAnthropicMessages(messages: RequestMessage[]): { system: string; messages: AnthropicMessage[] } {
  const turns: AnthropicMessage[] = [];
  for (const message of messages) {
    if (message.role === 'system') continue;
    const role = message.role === 'assistant' ? 'assistant' : 'user';
    const previous = turns.at(-1);
    if (previous?.role === role) previous.content.push(...blocksOf(message));
    else turns.push({ role, content: blocksOf(message) });
  }
  return { system: systemText(messages), messages: turns };
}

function blocksOf(message: RequestMessage): AnthropicBlock[] {
  switch (message.role) {
    case 'assistant':
      return assistantBlocks(message);
    case 'tool':
      return [{ type: 'tool_result', tool_use_id: message.tool_call_id ?? '', content: extractTextContent(message.content) }];
    default:
      return anthropicContentBlocks(message.content);
  }
}

function assistantBlocks({ content, tool_calls = [] }: RequestMessage): AnthropicBlock[] {
  const text = stripThinkTags(extractTextContent(content));
  const calls = tool_calls.map(({ id, function: { name, arguments: args } }) => {
    return { type: 'tool_use', id, name, input: toToolCall(id, name, args).args } as const;
  });
  return text || calls.length === 0 ? [textBlock(text), ...calls] : calls;
}

/** The blocks of a user message, at least one. */
export function anthropicContentBlocks(content: string | ContentPart[]): AnthropicBlock[] {
  if (typeof content === 'string' || content.length === 0) return [textBlock(extractTextContent(content))];
  return content.map((part) => {
    switch (part.type) {
      case 'text':
        return textBlock(part.text);
      case 'image_url':
        return imageBlock(part.image_url.url) ?? textBlock('[图片]');
      default:
        return textBlock('[附件]');
    }
  });
}

/** Null for pictures that lie elsewhere, and for kinds that Anthropic doesn't read. */
function imageBlock(url: string): AnthropicBlock | null {
  const [, mediaType, data] = /^data:(image\/(?:png|jpeg|webp|gif));base64,(.+)$/is.exec(url) ?? [];
  return mediaType && data ? { type: 'image', source: { type: 'base64', media_type: mediaType.toLowerCase(), data } } : null;
}

/** Empty texts are refused. */
function textBlock(text: string): AnthropicBlock {
  return { type: 'text', text: text || ' ' };
}
