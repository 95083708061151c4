import { cutText } from '../text.ts';
import { StreamIdleTimeout } from './read-stream.ts';
import { readSse, type SseEvent } from './sse.ts';
import {
  accumulateToolCall,
  collectToolCalls,
  type PartialToolCalls,
  type StreamedToolCall,
  type ToolCallPart,
} from './tool-calls.ts';

/** A piece of the visible reply or of the model's reasoning. An empty one only shows that more is arriving. */
export interface TextChunk {
  kind: 'text' | 'reasoning';
  text: string;
}

/** The most that is kept of a reply, and of its reasoning. A model stuck in a loop would write on without end. */
export const MAX_REPLY_CHARACTERS = 200_000;

/** How long a provider may take to close the connection behind the end of a reply. Some gateways never do. */
const CLOSING_MS = 500;

/**
 * What the model says when it declines. It isn't part of the reply, so nobody reads it as it arrives. `isWhole`: it
 * replaces the pieces before it.
 */
interface RefusalChunk {
  kind: 'refusal';
  text: string;
  isWhole?: boolean;
}

/** One contribution of an event to the reply, the same for all wire formats. */
export type StreamChunk =
  | TextChunk
  | RefusalChunk
  | { kind: 'toolcall'; part: ToolCallPart }
  | { kind: 'usage'; promptTokens: number }
  | { kind: 'done'; finishReason?: string };

/** The part of a reply that has arrived. */
interface StreamAccumulator {
  text: string;
  reasoning: string;
  refusal: string;
  toolCalls: PartialToolCalls;
  finishReason: string;
  /** The size of the prompt as the service counts it; 0 if it doesn't say. */
  promptTokens: number;
}

/** The chunk of a piece of text; none when it is empty or no text. */
export function textChunk<Kind extends (TextChunk | RefusalChunk)['kind']>(
  kind: Kind,
  text: unknown,
): { kind: Kind; text: string }[] {
  return typeof text === 'string' && text ? [{ kind, text }] : [];
}

/** How a wire format streams a reply. */
export interface StreamFormat {
  readonly id: string;
  /** What one event contributes to the reply. Throws when it reports a failure. */
  readEvent(event: SseEvent): StreamChunk[];
  /** The finished stream in the shape of the format's plain reply, so that one parser reads both. */
  composeReply(reply: StreamAccumulator): object;
}

/** A stream read to its end. */
interface StreamResult {
  /** The reply in the shape of the format's plain reply. */
  payload: any;
  text: string;
  reasoning: string;
  finishReason: string;
  toolCalls: StreamedToolCall[];
}

/** Receives each piece of text and reasoning as it arrives; an error thrown here ends the stream. */
export type OnDelta = (chunk: TextChunk) => void;

/** Reads a streamed reply to its end. */
export async function consumeStream(
  response: Response,
  format: StreamFormat,
  onDelta?: OnDelta | null,
  idleTimeoutMs = 0,
): Promise<StreamResult> {
  if (!response.body) throw new Error('响应没有可读流（该环境不支持流式）');

  const reply: StreamAccumulator = {
    text: '',
    reasoning: '',
    refusal: '',
    toolCalls: new Map(),
    finishReason: '',
    promptTokens: 0,
  };
  let isComplete = false;
  let closing: ReturnType<typeof setTimeout> | undefined;

  /** Notes that the provider has marked the end. What comes until the connection closes still counts. */
  function end() {
    isComplete = true;
    closing ??= setTimeout(() => reader.cancel().catch(() => {}), CLOSING_MS);
  }

  function take(chunk: StreamChunk) {
    switch (chunk.kind) {
      case 'text':
      case 'reasoning':
        takeText(chunk);
        break;
      case 'refusal':
        reply.refusal = cutText(chunk.isWhole ? chunk.text : reply.refusal + chunk.text, MAX_REPLY_CHARACTERS);
        break;
      case 'toolcall':
        accumulateToolCall(reply.toolCalls, chunk.part);
        break;
      case 'usage':
        reply.promptTokens = chunk.promptTokens;
        break;
      case 'done':
        if (!chunk.finishReason) return end();
        isComplete = true;
        // Some gateways end every stream with "stop", whatever reason they gave before.
        if (chunk.finishReason !== 'stop' || !reply.finishReason) reply.finishReason = chunk.finishReason;
    }
  }

  function takeText({ kind, text }: TextChunk) {
    const kept = cutText(text, MAX_REPLY_CHARACTERS - reply[kind].length);
    reply[kind] += kept;
    if (kept) onDelta?.({ kind, text: kept });
    // At the limit the reply is complete. Reasoning at its limit may still be followed by a reply.
    else if (kind === 'text' && text) reader.cancel().catch(() => {});
  }

  const reader = response.body.getReader();
  try {
    await readSse(
      reader,
      (event) => {
        if (event.data.trim() === '[DONE]') end();
        format.readEvent(event).forEach(take);
      },
      idleTimeoutMs,
    );
    // Gateways that lose their model halfway close the stream without any final event.
    if (!isComplete) reply.finishReason = 'unfinished';
  } catch (error) {
    // Releasing the reader alone would leave the connection open until the provider gives up.
    reader.cancel().catch(() => {});
    // A connection that is lost behind the end takes nothing with it. Asked again, the reply would be paid for twice.
    const isLost = error instanceof TypeError || error instanceof StreamIdleTimeout;
    if (!isComplete || !isLost) throw error;
  } finally {
    clearTimeout(closing);
    reader.releaseLock();
  }
  return {
    payload: format.composeReply(reply),
    text: reply.text,
    reasoning: reply.reasoning,
    finishReason: reply.finishReason,
    toolCalls: collectToolCalls(reply.toolCalls),
  };
}
