import { chatFormatOf, type ChatApiFormat } from '../../state/config/formats.ts';
import { anthropic } from './anthropic.ts';
import { openAICompatible } from './openai-compatible.ts';
import { openAIResponses } from './openai-responses.ts';
import type { WireFormat } from './wire-format.ts';

/** The record of each wire format in `CHAT_API_FORMATS`. Protocol detection tries them in this order. */
export const WIRE_FORMATS: Readonly<Record<ChatApiFormat, WireFormat>> = Object.freeze({
  'openai-compatible': openAICompatible,
  anthropic,
  'openai-responses': openAIResponses,
});

/** The wire format with this id. An unknown id means the format that most services speak. */
export const wireFormatOf = (id?: string): WireFormat => WIRE_FORMATS[chatFormatOf(id)];
