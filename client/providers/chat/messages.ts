/** What the wire formats share when they write requests and read replies. */
import { isRecord } from '../../base/json.ts';
import type { ToolCall } from '../../state/records.ts';
import type { ContentPart, FunctionTool, RequestMessage } from '../types.ts';
import { toToolCall } from './calls.ts';
import { extractTextContent } from './reply.ts';

/** The text of all system messages in a list. */
export function systemText(messages: RequestMessage[]): string {
  return messages
    .filter((message) => message.role === 'system')
    .map((message) => extractTextContent(message.content))
    .filter((text) => text.trim())
    .join('\n\n');
}

/** The parts of a message in a format's own shape, at least one. `pictureOf` gives null for pictures that the format refuses. */
export function contentParts<Part>(
  content: string | ContentPart[],
  textOf: (text: string) => Part,
  pictureOf: (url: string) => Part | null,
): Part[] {
  if (!Array.isArray(content) || content.length === 0) return [textOf(extractTextContent(content))];
  return content.map((part) => {
    switch (part.type) {
      case 'text':
        return textOf(part.text);
      case 'image_url':
        return pictureOf(part.image_url.url) ?? textOf('[图片]');
      default:
        return textOf('[附件]');
    }
  });
}

const imagePart = (url: string): ContentPart => ({ type: 'image_url', image_url: { url } });

/** A picture as parts of a message. Where it comes in several, the model would take them for as many pictures. */
export function pictureParts(urls: readonly string[]): ContentPart[] {
  const pictures = urls.map(imagePart);
  if (urls.length < 2) return pictures;
  return [{ type: 'text', text: `（下面 ${urls.length} 张图是同一张长图，按顺序切开的。）` }, ...pictures];
}

const OBSERVATION = '【系统内部观察结果（不是用户发言）；只当判断下一步的依据，绝不要复述或转述给用户】';

/** The result of an operation as a message of its own. The model must not take it for the persona's words. */
export const asObservation = (text: string): RequestMessage => ({ role: 'user', content: `${OBSERVATION}\n${text}` });

/** Whether a message has words or pictures. */
export const hasContent = ({ content }: RequestMessage) => typeof content !== 'string' || content.trim() !== '';

/** The id of the call that a tool message answers. */
export function answeredCall({ tool_call_id, toolCallId }: RequestMessage): string {
  return tool_call_id || toolCallId || '';
}

/** The offered tools with every member that strict providers require; undefined instead of an empty list. */
export function describeTools(tools: FunctionTool[] = []) {
  if (tools.length === 0) return undefined;
  return tools.map(({ function: { name, description = '', parameters = { type: 'object', properties: {} } } }) => {
    return { name, description, parameters };
  });
}

/** The records in a list of a reply, all or those of one type. Anything but a list counts as an empty one. */
export function entriesOf(list: unknown, type?: string): Record<string, any>[] {
  const entries = Array.isArray(list) ? list.filter(isRecord) : [];
  return type ? entries.filter((entry) => entry.type === type) : entries;
}

export function joinTexts(entries: Record<string, any>[], member = 'text'): string {
  return entries.map((entry) => entry[member]).join('');
}

/** The calls in a chat completions message, received or sent. */
export function openAiToolCalls(message: any): ToolCall[] {
  return entriesOf(message?.tool_calls)
    .filter((call) => call.function?.name)
    .map((call) => toToolCall(call.id, call.function.name, call.function.arguments));
}
