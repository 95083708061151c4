import { extractTextContent } from '../reply.ts';
import type { RequestMessage } from '../types.ts';

/** What all system messages of a list say, as one text. */
export function systemText(messages: RequestMessage[]): string {
  return messages
    .filter((message) => message.role === 'system')
    .map((message) => extractTextContent(message.content))
    .filter((text) => text.trim())
    .join('\n\n');
}
