/*
 * Reads chat-completions events into the shared chunks and rebuilds the plain reply from the
 * gathered result. One event may yield reasoning, text, tool call parts and the end together, in
 * that order.
 */
import { textChunk, type StreamAccumulator, type StreamChunk } from './chunks.ts';
import { readPayload } from './event-payload.ts';
import type { SseEvent } from './sse.ts';
import { collectToolCalls } from './tool-calls.ts';

/** The chat-completions dialect, in which events have no names. */
export function extractOpenAICompatible(event: SseEvent): StreamChunk[] {
  // Only the first choice is read. An event with an empty `choices` list contributes nothing.
  const choice = readPayload(event)?.choices?.[0];
  if (!choice) return [];
  const { reasoning_content, reasoning, content, tool_calls } = choice.delta ?? {};
  // `reasoning` counts only where `reasoning_content` is null or absent.
  const chunks: StreamChunk[] = [
    ...textChunk('reasoning', reasoning_content ?? reasoning),
    ...textChunk('text', content),
  ];
  if (Array.isArray(tool_calls)) chunks.push(...tool_calls.map((part) => ({ kind: 'toolcall', part }) as const));
  // Put last, so that content in the same event is taken before the end is noted.
  if (choice.finish_reason) chunks.push({ kind: 'done', finishReason: String(choice.finish_reason) });
  return chunks;
}

/** As the plain chat-completions reply. */
export function composeOpenAICompatible(reply: StreamAccumulator) {
  const calls = collectToolCalls(reply.toolCalls);
  return {
    choices: [
      {
        message: {
          role: 'assistant',
          content: reply.text,
          ...(reply.reasoning && { reasoning_content: reply.reasoning }),
          ...(calls.length > 0 && { tool_calls: calls }),
        },
        finish_reason: reply.finishReason || (calls.length > 0 ? 'tool_calls' : 'stop'),
      },
    ],
  };
}
