import { extractAnthropic } from './anthropic.ts';
import { COMPOSERS, consumeStream, EXTRACTORS } from './consume.ts';
import { parseSseData } from './event-payload.ts';
import { extractOpenAICompatible } from './openai-compatible.ts';
import { extractOpenAIResponses } from './openai-responses.ts';
import { readSse } from './sse.ts';
import { accumulateToolCall, collectToolCalls, parseToolArgs } from './tool-calls.ts';

/** The request body that asks for a stream; so far all formats ask alike. */
export function withStreamFlag(body: object, _format: string, enabled: boolean): object {
  return enabled ? { ...body, stream: true } : body;
}

/** The stream reader as other scripts of the page find it, under the name `ChatStream`. */
export const chatStream = {
  consumeStream,
  withStreamFlag,
  readSse,
  extractors: EXTRACTORS,
  composers: COMPOSERS,
  /** For inspection only. */
  _internal: {
    parseSseData,
    extractOpenAICompatible,
    extractAnthropic,
    extractOpenAIResponses,
    accumulateToolCall,
    collectToolCalls,
    parseToolArgs,
  },
};
