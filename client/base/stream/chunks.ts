/** A piece of the visible reply or of the model's reasoning. */
export interface TextChunk {
  kind: 'text' | 'reasoning';
  text: string;
}

/** How much of a reply, and of the thoughts behind it, is kept. No model is asked for as much, but one that has lost its thread writes on and on. */
export const MAX_REPLY_CHARACTERS = 200_000;

/** A fragment of a tool call; name and arguments may come in several. */
export interface ToolCallPart {
  index?: number;
  id?: string;
  type?: 'function';
  function?: { name?: string; arguments?: string };
}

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

/** By index, in the order in which each index first appeared. */
export type PartialToolCalls = Map<number, PartialToolCall>;

/** A call whose pieces are still arriving. */
export interface PartialToolCall {
  index: number;
  id: string;
  name: string;
  args: string;
}

/** The chunk of a piece of text; none when it is empty or no text. */
export function textChunk(kind: TextChunk['kind'], text: unknown): TextChunk[] {
  return typeof text === 'string' && text ? [{ kind, text }] : [];
}
