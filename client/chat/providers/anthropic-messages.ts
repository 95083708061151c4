import { extractTextContent } from '../reply.ts';
import { stripThinkTags } from '../thoughts.ts';
import type { ContentPart, RequestMessage } from '../types.ts';
import { systemText } from './system-text.ts';
import { answeredCall, openAiToolCalls } from './tools.ts';

export type AnthropicBlock =
  | { type: 'text'; text: string }
  | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } }
  | { type: 'tool_use'; id: string; name: string; input: object }
  | { type: 'tool_result'; tool_use_id: string; content: string };

export interface AnthropicMessage {
  role: 'user' | 'assistant';
  content: AnthropicBlock[];
}

/**
 * False for a message without a word, a picture or a call: what is left of a turn that was only a picture,
 * for instance. Anthropic itself refuses the whole request over a blank text.
 */
export function saysSomething({ role, content, tool_calls }: RequestMessage): boolean {
  return role === 'tool' || typeof content !== 'string' || content.trim() !== '' || Boolean(tool_calls?.length);
}

/** Before the assistant's words when a conversation, or what is sent of it, begins with them. */
const USER_IS_SILENT: AnthropicMessage = { role: 'user', content: [{ type: 'text', text: '…' }] };

/** The conversation as Anthropic takes it: the system's words apart, and user and assistant in turns, the user first. */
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
  if (turns[0]?.role === 'assistant') turns.unshift(USER_IS_SILENT);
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
      return anthropicContentBlocks(message.content);
  }
}

function assistantBlocks(message: RequestMessage): AnthropicBlock[] {
  const text = stripThinkTags(extractTextContent(message.content));
  const calls = openAiToolCalls(message).map(
    ({ id, name, args }) => ({ type: 'tool_use', id, name, input: args }) as const,
  );
  return text || calls.length === 0 ? [textBlock(text), ...calls] : calls;
}

/** The blocks of a user message, at least one. */
export function anthropicContentBlocks(content: string | ContentPart[]): AnthropicBlock[] {
  if (!Array.isArray(content) || content.length === 0) return [textBlock(extractTextContent(content))];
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
  return mediaType && data
    ? { type: 'image', source: { type: 'base64', media_type: mediaType.toLowerCase(), data } }
    : null;
}

/** Empty texts are refused. */
function textBlock(text: string): AnthropicBlock {
  return { type: 'text', text: text || ' ' };
}
