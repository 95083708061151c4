import { chatFormatOf, type ChatApiFormat } from '../../state/config/formats.ts';
import { anthropic } from './anthropic.ts';
import { openAICompatible } from './openai-compatible.ts';
import { openAIResponses } from './openai-responses.ts';
import type { WireFormat } from './wire-format.ts';

/**
 * One record for each row of `CHAT_API_FORMATS`; the compiler names what is missing. Protocol detection tries them in
 * this order.
 */
export const WIRE_FORMATS: Readonly<Record<ChatApiFormat, WireFormat>> = Object.freeze({
  'openai-compatible': openAICompatible,
  anthropic,
  'openai-responses': openAIResponses,
});

/** An unknown id means the format that most services speak. */
export const wireFormatOf = (id?: string): WireFormat => WIRE_FORMATS[chatFormatOf(id)];
