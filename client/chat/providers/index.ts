/** The wire formats in which chat models are asked, under the name by which other scripts of the page find them. */
import { chatFormatOf } from '../../state/config/formats.ts';
import type { ChatAdapter } from '../types.ts';
import { chatAdapter } from './adapter.ts';
import { anthropic, anthropicToolCalls } from './anthropic.ts';
import { convertOpenAIToAnthropicMessages } from './anthropic-messages.ts';
import { openAICompatible } from './openai-compatible.ts';
import { openAIResponses, toResponsesToolCalls } from './openai-responses.ts';
import { rejectedRequestParam, toolsAllowedFor } from './refusals.ts';
import { convertOpenAIToResponsesInput } from './responses-input.ts';
import { openAiToolCalls, toToolCall } from './tools.ts';

/**
 * Each adapter is built once, when the module loads. The same function then stands in PROVIDERS
 * and under its own name below.
 */
const callOpenAICompatibleChat = chatAdapter(openAICompatible);
const callAnthropicChat = chatAdapter(anthropic);
const callOpenAIResponsesChat = chatAdapter(openAIResponses);

/**
 * The keys are the format ids that chatFormatOf has to return; with another one, forFormat would
 * yield undefined. Freezing keeps the entries from being exchanged at run time.
 */
const PROVIDERS = Object.freeze({
  'openai-compatible': callOpenAICompatibleChat,
  anthropic: callAnthropicChat,
  'openai-responses': callOpenAIResponsesChat,
});

/**
 * This object itself isn't frozen, but forFormat looks into PROVIDERS: replacing a named member
 * here doesn't change which adapter a format gets.
 */
export const ChatProviders = {
  PROVIDERS,
  formats: () => Object.keys(PROVIDERS),
  forFormat: (format?: string): ChatAdapter => PROVIDERS[chatFormatOf(format)],
  callOpenAICompatibleChat,
  callAnthropicChat,
  callOpenAIResponsesChat,
  convertOpenAIToAnthropicMessages,
  convertOpenAIToResponsesInput,
  rejectedRequestParam,
  toToolCall,
  openAiToolCalls,
  anthropicToolCalls,
  toResponsesToolCalls,
  toolsAllowedFor,
};
