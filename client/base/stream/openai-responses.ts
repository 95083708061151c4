/*
 * Maps the named events of the responses dialect to the shared chunks, and composes its plain
 * reply from what was gathered. Text and reasoning are passed on delta by delta, while a function
 * call is taken once, from its finished item. A failure event throws instead of yielding a chunk.
 */
import { textChunk, type StreamAccumulator, type StreamChunk } from './chunks.ts';
import { providerFailure, readPayload } from './event-payload.ts';
import type { SseEvent } from './sse.ts';
import { collectToolCalls } from './tool-calls.ts';

/** The responses dialect: a reply is a row of output items. */
export function extractOpenAIResponses(event: SseEvent): StreamChunk[] {
  const payload = readPayload(event);
  if (!payload) return [];
  const { item } = payload;
  // The type inside the payload wins; the event's name serves only when there is none.
  switch (payload.type ?? event.event) {
    case 'response.output_text.delta':
      return textChunk('text', payload.delta);
    case 'response.reasoning_summary_text.delta':
    case 'response.reasoning_text.delta':
      return textChunk('reasoning', payload.delta);
    case 'response.output_item.done':
      // The finished item holds the whole call, so the fragments before it are not needed.
      if (item?.type !== 'function_call') return [];
      // `output_index` keeps parallel calls apart, and the arguments are complete, so nothing more
      // is appended to them.
      return [
        {
          kind: 'toolcall',
          part: {
            index: payload.output_index,
            id: item.call_id || item.id,
            type: 'function',
            function: { name: item.name, arguments: item.arguments },
          },
        },
      ];
    case 'response.failed':
      // The error goes on as JSON text because `providerFailure` parses its report again.
      throw providerFailure(payload.response?.error ? JSON.stringify(payload.response.error) : '');
    case 'response.completed':
      // Without a reason, `finishReason` stays empty and the composed reply carries no `status`.
      return [{ kind: 'done' }];
    case 'response.incomplete':
      // A reason of `max_output_tokens` ends up in `incomplete_details` of the composed reply.
      return [{ kind: 'done', finishReason: String(payload.response?.incomplete_details?.reason ?? 'incomplete') }];
    default:
      return [];
  }
}

/** As the plain responses reply. It says only where it isn't whole. */
export function composeOpenAIResponses(reply: StreamAccumulator) {
  return {
    output: [
      ...(reply.reasoning ? [{ type: 'reasoning', summary: [{ type: 'summary_text', text: reply.reasoning }] }] : []),
      { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: reply.text }] },
      ...collectToolCalls(reply.toolCalls).map(({ id, function: { name, arguments: args } }) => ({
        type: 'function_call',
        call_id: id,
        name,
        arguments: args,
      })),
    ],
    ...(reply.finishReason && { status: 'incomplete', incomplete_details: { reason: reply.finishReason } }),
  };
}
