/*
 * Turns the events of a messages stream into the shared chunks, and a gathered reply back into
 * that dialect's plain form. The reader keeps no state between events: a tool call's start and its
 * later argument pieces are tied together only by their `index`. The composer works on the
 * accumulated reply.
 */
import { textChunk, type StreamAccumulator, type StreamChunk } from './chunks.ts';
import { readPayload } from './event-payload.ts';
import type { SseEvent } from './sse.ts';
import { collectToolCalls, parseToolArgs } from './tool-calls.ts';

/** The messages dialect: a reply is a row of blocks, each started once and then continued. */
export function extractAnthropic(event: SseEvent): StreamChunk[] {
  const payload = readPayload(event);
  if (!payload) return [];
  const { index, delta, content_block: block } = payload;
  switch (payload.type ?? event.event) {
    case 'content_block_start':
      // Only a tool call's start matters, since it alone carries the id and name. Text arrives
      // through deltas.
      if (block?.type !== 'tool_use') return [];
      return [
        {
          kind: 'toolcall',
          part: { index, id: block.id, type: 'function', function: { name: block.name, arguments: '' } },
        },
      ];
    case 'content_block_delta':
      if (delta?.type === 'thinking_delta') return textChunk('reasoning', delta.thinking);
      if (delta?.type === 'text_delta') return textChunk('text', delta.text);
      if (delta?.type !== 'input_json_delta') return [];
      // Each piece is raw JSON text, joined later: `{"a":` and `1}` become `{"a":1}`.
      return [{ kind: 'toolcall', part: { index, function: { arguments: delta.partial_json ?? '' } } }];
    case 'message_delta':
      return delta?.stop_reason ? [{ kind: 'done', finishReason: String(delta.stop_reason) }] : [];
    case 'message_stop':
      return [{ kind: 'done' }];
    default:
      return [];
  }
}

/** As the plain messages reply. */
export function composeAnthropic(reply: StreamAccumulator) {
  // Calls without a name are already dropped here, so they can't make the fallback reason
  // `tool_use`.
  const calls = collectToolCalls(reply.toolCalls);
  return {
    content: [
      ...(reply.reasoning ? [{ type: 'thinking', thinking: reply.reasoning }] : []),
      { type: 'text', text: reply.text },
      ...calls.map(({ id, function: { name, arguments: args } }) => ({
        type: 'tool_use',
        id,
        name,
        input: parseToolArgs(args),
      })),
    ],
    stop_reason: reply.finishReason || (calls.length > 0 ? 'tool_use' : 'end_turn'),
  };
}
