import { cutText } from '../text.ts';
import { composeAnthropic, extractAnthropic } from './anthropic.ts';
import { MAX_REPLY_CHARACTERS, type StreamAccumulator, type StreamChunk, type TextChunk } from './chunks.ts';
import { composeOpenAICompatible, extractOpenAICompatible } from './openai-compatible.ts';
import { composeOpenAIResponses, extractOpenAIResponses } from './openai-responses.ts';
import { readSse, type SseEvent } from './sse.ts';
import { accumulateToolCall, collectToolCalls, type StreamedToolCall } from './tool-calls.ts';

/** What one event of a wire format contributes to the reply. */
export const EXTRACTORS: Readonly<Record<string, (event: SseEvent) => StreamChunk[]>> = Object.freeze({
  'openai-compatible': extractOpenAICompatible,
  anthropic: extractAnthropic,
  'openai-responses': extractOpenAIResponses,
});

/** The read stream in the shape of the format's plain reply, so that one parser serves both. */
export const COMPOSERS: Readonly<Record<string, (reply: StreamAccumulator) => object>> = Object.freeze({
  'openai-compatible': composeOpenAICompatible,
  anthropic: composeAnthropic,
  'openai-responses': composeOpenAIResponses,
});

/** A stream read to its end. */
export interface StreamResult {
  /** As the format's plain reply would have it. */
  payload: any;
  text: string;
  reasoning: string;
  finishReason: string;
  toolCalls: StreamedToolCall[];
}

/** Receives each piece of text and reasoning as it arrives; what it throws ends the stream. */
export type OnDelta = (chunk: TextChunk) => void;

/** Reads a streamed reply to its end. An unknown format is read as "openai-compatible". */
export async function consumeStream(
  response: Response,
  format: string,
  onDelta?: OnDelta | null,
  idleTimeoutMs = 0,
): Promise<StreamResult> {
  const extract = EXTRACTORS[format] ?? extractOpenAICompatible;
  const compose = COMPOSERS[format] ?? composeOpenAICompatible;
  if (!response.body) throw new Error('响应没有可读流（该环境不支持流式）');

  const reply: StreamAccumulator = { text: '', reasoning: '', toolCalls: new Map(), finishReason: '' };
  let isComplete = false;
  function take(chunk: StreamChunk) {
    switch (chunk.kind) {
      case 'text':
      case 'reasoning':
        takeText(chunk);
        break;
      case 'toolcall':
        accumulateToolCall(reply.toolCalls, chunk.part);
        break;
      case 'done':
        isComplete = true;
        // Some gateways close every stream with "stop", whatever reason they gave before.
        if (chunk.finishReason && (chunk.finishReason !== 'stop' || !reply.finishReason))
          reply.finishReason = chunk.finishReason;
    }
  }

  function takeText({ kind, text }: TextChunk) {
    const kept = cutText(text, MAX_REPLY_CHARACTERS - reply[kind].length);
    reply[kind] += kept;
    if (kept) onDelta?.({ kind, text: kept });
    // Cancelled, the stream ends like any other. After endless thoughts there may still be a reply.
    else if (kind === 'text') reader.cancel().catch(() => {});
  }

  const reader = response.body.getReader();
  try {
    await readSse(
      reader,
      (event) => {
        isComplete ||= event.data.trim() === '[DONE]';
        extract(event).forEach(take);
      },
      idleTimeoutMs,
    );
    // Closed without a word that this was all, as gateways do that lose their model halfway.
    if (!isComplete) reply.finishReason = 'unfinished';
  } catch (error) {
    // Merely released, the connection would stay open until the provider gives up.
    reader.cancel().catch(() => {});
    throw error;
  } finally {
    reader.releaseLock();
  }
  return {
    payload: compose(reply),
    text: reply.text,
    reasoning: reply.reasoning,
    finishReason: reply.finishReason,
    toolCalls: collectToolCalls(reply.toolCalls),
  };
}
