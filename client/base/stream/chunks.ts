import type { PartialToolCalls, ToolCallPart } from './tool-calls.ts';

/** A piece of the visible reply or of the model's reasoning. */
export interface TextChunk {
  kind: 'text' | 'reasoning';
  text: string;
}

/** The most that is kept of a reply, and of its reasoning. A model stuck in a loop would write on without end. */
export const MAX_REPLY_CHARACTERS = 200_000;

/** One contribution of an event to the reply, the same for all wire formats. */
export type StreamChunk =
  | TextChunk
  | { kind: 'toolcall'; part: ToolCallPart }
  | { kind: 'done'; finishReason?: string };

/** What a stream has brought so far. */
export interface StreamAccumulator {
  text: string;
  reasoning: string;
  toolCalls: PartialToolCalls;
  finishReason: string;
}

/** The chunk of a piece of text; none when it is empty or no text. */
export function textChunk(kind: TextChunk['kind'], text: unknown): TextChunk[] {
  return typeof text === 'string' && text ? [{ kind, text }] : [];
}
