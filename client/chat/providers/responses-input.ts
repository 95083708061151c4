/*
 * Turns the conversation into the flat list of items that the Responses interface reads. System
 * messages are gathered into the instructions, and each other message yields items in its place,
 * so the order of the conversation is kept. Calls and their results are tied together by call_id
 * alone.
 */
import { extractTextContent } from '../reply.ts';
import type { ContentPart, RequestMessage } from '../types.ts';
import { systemText } from './system-text.ts';
import { answeredCall, openAiToolCalls } from './tools.ts';

type InputPart = { type: 'input_text' | 'output_text'; text: string } | { type: 'input_image'; image_url: string };

export type ResponsesItem =
  | { role: 'user' | 'assistant'; content: InputPart[] }
  | { type: 'function_call'; call_id: string; name: string; arguments: string }
  | { type: 'function_call_output'; call_id: string; output: string };

/** The conversation as the Responses interface takes it: the system's words apart, and a tool call as an item of its own. */
export function convertOpenAIToResponsesInput(messages: RequestMessage[]): {
  instructions: string;
  input: ResponsesItem[];
} {
  return { instructions: systemText(messages), input: messages.flatMap(itemsOf) };
}

/**
 * Usually gives one item, but none for a system message, and several for an assistant's message
 * with calls. One whose calls all lack a name, and which has no text either, gives none.
 */
function itemsOf(message: RequestMessage): ResponsesItem[] {
  const { role, content } = message;
  if (role === 'system') return [];
  if (role === 'tool')
    return [{ type: 'function_call_output', call_id: answeredCall(message), output: extractTextContent(content) }];
  if (!message.tool_calls?.length) return [messageItem(role, content)];

  // Arguments go back as the raw text the model sent, even if it couldn't be parsed; an empty one
  // becomes "{}".
  const calls = openAiToolCalls(message).map(({ id, name, raw }) => {
    return { type: 'function_call', call_id: id, name, arguments: raw || '{}' } as const;
  });
  // Two calls and the text "ok" give three items, the text last. Blank text gives no item.
  const text = extractTextContent(content).trim();
  return text ? [...calls, messageItem(role, text)] : calls;
}

function messageItem(role: 'user' | 'assistant', content: string | ContentPart[]): ResponsesItem {
  const type = role === 'assistant' ? 'output_text' : 'input_text';
  // Empty texts are refused.
  const textPart = (text: string): InputPart => ({ type, text: text || ' ' });

  // An empty list is treated like a string, so the item still gets one part.
  if (!Array.isArray(content) || content.length === 0)
    return { role, content: [textPart(extractTextContent(content))] };
  return {
    role,
    content: content.map((part) => {
      switch (part.type) {
        case 'text':
          return textPart(part.text);
        case 'image_url':
          return imagePart(part.image_url.url) ?? textPart('[图片]');
        default:
          return textPart('[附件]');
      }
    }),
  };
}

/**
 * Web addresses pass as well as data URLs. Any other kind gives null, and the caller puts a short
 * text in the picture's place.
 */
function imagePart(url: string): InputPart | null {
  return /^(https?:\/\/|data:)/i.test(url) ? { type: 'input_image', image_url: url } : null;
}
