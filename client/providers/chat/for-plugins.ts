/** The wire formats for plug-ins and other scripts of the page, as `ChatProviders` and `ChatStream`. */
import { consumeStream, type OnDelta } from '../../base/stream/consume.ts';
import { parseSseData, readSse } from '../../base/stream/sse.ts';
import { accumulateToolCall, collectToolCalls, parseToolArgs } from '../../base/stream/tool-calls.ts';
import { chatFormatOf } from '../../state/config/formats.ts';
import { requestChat } from '../call-chat.ts';
import type { ChatAdapter } from '../types.ts';
import { anthropic, anthropicToolCalls, convertOpenAIToAnthropicMessages } from './anthropic.ts';
import { toToolCall } from './calls.ts';
import { WIRE_FORMATS, wireFormatOf } from './formats.ts';
import { openAiToolCalls } from './messages.ts';
import { openAICompatible } from './openai-compatible.ts';
import { convertOpenAIToResponsesInput, openAIResponses, toResponsesToolCalls } from './openai-responses.ts';
import { rejectedRequestParam } from './refusals.ts';
import { toolsAllowedFor } from './terms.ts';
import type { WireFormat } from './wire-format.ts';

/** One member of every wire format, by the format's id. */
const ofEachFormat = <Value>(member: (format: WireFormat) => Value) =>
  Object.freeze(
    Object.fromEntries(Object.values(WIRE_FORMATS).map((format) => [format.id, member(format)])),
  ) as Readonly<Record<WireFormat['id'], Value>>;

/**
 * Hands the messages to `requestChat` as a function that returns the same list however it is
 * called. So a request that goes out again in another form still carries the script's own
 * messages: nothing here rewrites them for a model without tools.
 */
const PROVIDERS = ofEachFormat<ChatAdapter>(
  (format) =>
    (messages, ...request) =>
      requestChat(format, () => messages, ...request),
);

/**
 * The three named calls are the very functions in `PROVIDERS`, so they do the same as what
 * `forFormat` returns. `PROVIDERS` is frozen but this object isn't: replacing a named call here
 * leaves `forFormat` as it was.
 */
export const ChatProviders = {
  PROVIDERS,
  // A new array on every call, in the order of `WIRE_FORMATS`.
  formats: () => Object.keys(PROVIDERS),
  // `chatFormatOf` settles a missing or unknown id before the lookup.
  forFormat: (format?: string): ChatAdapter => PROVIDERS[chatFormatOf(format)],
  callOpenAICompatibleChat: PROVIDERS['openai-compatible'],
  callAnthropicChat: PROVIDERS.anthropic,
  callOpenAIResponsesChat: PROVIDERS['openai-responses'],
  convertOpenAIToAnthropicMessages,
  convertOpenAIToResponsesInput,
  rejectedRequestParam,
  toToolCall,
  openAiToolCalls,
  anthropicToolCalls,
  toResponsesToolCalls,
  toolsAllowedFor,
};

/**
 * `extractors` and `composers` hold functions taken off their formats when this module loads, so
 * `readEvent` and `composeReply` must work without their format as `this`.
 */
export const ChatStream = {
  // Inside, the name means the import, not this member. The import takes a format's record, while
  // scripts pass its id.
  consumeStream: (response: Response, format: string, onDelta?: OnDelta | null, idleTimeoutMs?: number) =>
    consumeStream(response, wireFormatOf(format), onDelta, idleTimeoutMs),
  /** Adds the field that asks for a stream, which is the same in all formats. */
  withStreamFlag: (body: object, _format: string, enabled: boolean) => (enabled ? { ...body, stream: true } : body),
  readSse,
  extractors: ofEachFormat((format) => format.readEvent),
  composers: ofEachFormat((format) => format.composeReply),
  /** Functions for inspection only. */
  _internal: {
    parseSseData,
    extractOpenAICompatible: openAICompatible.readEvent,
    extractAnthropic: anthropic.readEvent,
    extractOpenAIResponses: openAIResponses.readEvent,
    accumulateToolCall,
    collectToolCalls,
    parseToolArgs,
  },
};
