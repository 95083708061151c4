/*
 * Turns one ModelReply into the JSON of three chat formats, either as a whole body or as the list
 * of events of a stream. For Anthropic messages and OpenAI responses, a helper first makes a list
 * of parts, each with its finished form, its opening form and the deltas between; plain takes the
 * finished forms, and events spreads all three in order and numbers them. Chat completions has no
 * such parts and builds its message and its chunks separately, so a change to one needs the same
 * change in the other. Nothing here sends anything or keeps state.
 */
import { parseJson } from '../client/base/json.ts';

/** What the model replies, before it is put into a dialect. */
export interface ModelReply {
  model: string;
  text: string;
  reasoning: string;
  /** The field in which chat completions hold the reasoning. */
  reasoningField: string;
  /** The calls of tools, whose arguments are JSON text. */
  calls: { id: string; name: string; arguments: string; extra_content?: object }[];
  /** Whether the reply ended for lack of room. */
  isCutOff: boolean;
  /** What the model says when it declines; may be empty. Undefined when it answers. */
  refusal?: string;
  /** Cuts a text into the pieces in which it is streamed. */
  cut(text: string): string[];
}

/** One wire format of chat, as its providers speak it. */
export interface ChatDialect {
  /**
   * The body of a reply that isn't streamed.
   */
  plain(reply: ModelReply): object;
  /** The data of each event of a stream. An event with a type is named after it. */
  events(reply: ModelReply): { type?: string; [field: string]: unknown }[];
  /** What a 400 says about a field that the model doesn't take; "image_url" stands for a picture. */
  refusal(field: string): object;
}

/**
 * Without a param or code, the body still has both fields, as null.
 */
export function openAIError(message: string, param: string | null = null, code: string | null = null) {
  return { error: { message, type: 'invalid_request_error', param, code } };
}

/**
 * The outer type marks the body as an error, the inner one says which kind.
 */
export function anthropicError(message: string, type = 'invalid_request_error') {
  return { type: 'error', error: { type, message }, request_id: 'req_1' };
}

function unsupportedParameter(field: string) {
  return openAIError(
    `Unsupported parameter: '${field}' is not supported with this model.`,
    field,
    'unsupported_parameter',
  );
}

/**
 * A constant in place of the clock, so that the same reply gives the same body in each run.
 */
const CREATED = 1_767_225_600;

export const chatCompletions: ChatDialect = {
  plain(reply) {
    const { model, text, reasoning, reasoningField, refusal, calls } = reply;
    // Spreading an empty string or undefined adds nothing, so empty reasoning, an empty refusal
    // and an empty list of calls leave their fields out, while empty text becomes null. An empty
    // refusal thus shows in finish_reason alone. In a call, the rest after id and extra_content is
    // the name and the arguments, which is what function holds.
    const message = {
      role: 'assistant',
      content: text || null,
      ...(reasoning && { [reasoningField]: reasoning }),
      ...(refusal && { refusal }),
      ...(calls.length > 0 && {
        tool_calls: calls.map(({ id, extra_content, ...call }) => ({
          id,
          type: 'function',
          function: call,
          extra_content,
        })),
      }),
    };
    return {
      id: 'chatcmpl-1',
      object: 'chat.completion',
      created: CREATED,
      model,
      choices: [{ index: 0, message, finish_reason: completionEnd(reply) }],
      usage: { prompt_tokens: 10, completion_tokens: 5, total_tokens: 15 },
    };
  },

  events(reply) {
    // The default lets an undefined refusal go through cut like the texts. Nothing below checks
    // for empty text, so cut decides whether an empty one yields chunks.
    const { model, text, reasoning, reasoningField, refusal = '', calls, cut } = reply;
    // One chunk of the stream. Its finish_reason stays null until the last chunk, whose delta is
    // empty.
    const chunk = (delta: object, finish_reason: string | null = null) => ({
      id: 'chatcmpl-1',
      object: 'chat.completion.chunk',
      created: CREATED,
      model,
      choices: [{ index: 0, delta, finish_reason }],
    });
    // The order here is the order on the wire. The first chunk of a call has its id and name with
    // empty arguments; the later ones are tied to it by index alone. If the second call's
    // arguments are cut in two, it takes three chunks, all with index 1.
    return [
      chunk({ role: 'assistant', content: '' }),
      ...cut(reasoning).map((piece) => chunk({ content: null, [reasoningField]: piece })),
      ...cut(text).map((piece) => chunk({ content: piece })),
      ...cut(refusal).map((piece) => chunk({ refusal: piece })),
      ...calls.flatMap(({ id, name, arguments: args, extra_content }, index) => [
        chunk({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' }, extra_content }] }),
        ...cut(args).map((piece) => chunk({ tool_calls: [{ index, function: { arguments: piece } }] })),
      ]),
      chunk({}, completionEnd(reply)),
    ];
  },

  refusal(field) {
    // These two answers have null for param and code, so the field can be told from the message at
    // most. Other fields are named in param as well.
    if (field === 'image_url') return openAIError('This model is not a multimodal model');
    if (field === 'tools') return openAIError('Unrecognized request argument supplied: tools');
    return unsupportedParameter(field);
  },
};

/** How a reply ends. A model that declines in its own words has said all that it wants to. */
function completionEnd({ calls, isCutOff, refusal }: ModelReply): string {
  // The order decides. An empty refusal wins over a reply that was cut off, and a cut wins over
  // calls. A refusal with words, such as "No.", passes the first check and ends in "stop" if
  // nothing was cut and no tool is called.
  if (refusal === '') return 'content_filter';
  if (isCutOff) return 'length';
  return calls.length > 0 ? 'tool_calls' : 'stop';
}

/** A part of a reply: as the plain reply has it, as a stream begins it, and what then follows. */
interface StreamedPart {
  /**
   * The finished form. The Responses format also takes the id from here, as the item_id of the
   * deltas.
   */
  whole: { type: string; id?: string; [field: string]: unknown };
  /**
   * The same part before its content has come.
   */
  begun: object;
  /**
   * They don't know their place in the reply; events adds it, since it depends on which parts come
   * before.
   */
  deltas: { type: string; [field: string]: unknown }[];
}

export const anthropicMessages: ChatDialect = {
  // Takes the same blocks as the stream, so that both tell the same reply.
  plain: (reply) => ({ ...anthropicEnvelope(reply), content: anthropicBlocks(reply).map(({ whole }) => whole) }),

  events(reply) {
    // What is taken out here is known at the end of a reply. The opening event shows stop_reason
    // as null and has no stop_details; message_delta brings the real values.
    const { stop_reason, stop_sequence, stop_details, usage, ...message } = anthropicEnvelope(reply);
    // The index counts the blocks that exist. Without reasoning, the text has index 0 and the
    // first call index 1.
    return [
      { type: 'message_start', message: { ...message, content: [], stop_reason: null, stop_sequence, usage } },
      { type: 'ping' },
      ...anthropicBlocks(reply).flatMap(({ begun, deltas }, index) => [
        { type: 'content_block_start', index, content_block: begun },
        ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
        { type: 'content_block_stop', index },
      ]),
      { type: 'message_delta', delta: { stop_reason, stop_sequence, stop_details }, usage },
      { type: 'message_stop' },
    ];
  },

  refusal(field) {
    if (field === 'image_url') return anthropicError('This model does not support image input');
    return anthropicError(`${field}: Extra inputs are not permitted`);
  },
};

function anthropicEnvelope({ model, calls, isCutOff, refusal }: ModelReply) {
  // The reason is found in three steps, each of which can override the one before: calls give
  // "tool_use", a cut makes it "max_tokens", and declining makes it "refusal".
  const whole = calls.length > 0 ? 'tool_use' : 'end_turn';
  const answered = isCutOff ? 'max_tokens' : whole;
  // Compared with undefined, since an empty refusal counts as declining too. Its explanation is
  // then null.
  const declined = refusal !== undefined;
  return {
    id: 'msg_1',
    type: 'message',
    role: 'assistant',
    model,
    stop_reason: declined ? 'refusal' : answered,
    stop_sequence: null,
    stop_details: declined ? { type: 'refusal', category: null, explanation: refusal || null } : null,
    usage: { input_tokens: 10, output_tokens: 5 },
  };
}

function anthropicBlocks({ text, reasoning, calls, cut }: ModelReply): StreamedPart[] {
  // The plain block has the signature at once. In the stream it opens empty and comes in a delta
  // of its own, after the last piece of thinking.
  const signature = 'c2lnbmVk';
  const thinking: StreamedPart = {
    whole: { type: 'thinking', thinking: reasoning, signature },
    begun: { type: 'thinking', thinking: '', signature: '' },
    deltas: [
      ...cut(reasoning).map((piece) => ({ type: 'thinking_delta', thinking: piece })),
      { type: 'signature_delta', signature },
    ],
  };
  const words: StreamedPart = {
    whole: { type: 'text', text },
    begun: { type: 'text', text: '' },
    deltas: cut(text).map((piece) => ({ type: 'text_delta', text: piece })),
  };
  // The plain block has the arguments parsed, with an empty object where parseJson gives null or
  // undefined. The stream sends them as JSON text, after a first empty piece, so even a call
  // without pieces has one delta.
  const tools = calls.map(({ id, name, arguments: args }) => ({
    whole: { type: 'tool_use', id, name, input: parseJson(args) ?? {} },
    begun: { type: 'tool_use', id, name, input: {} },
    deltas: ['', ...cut(args)].map((piece) => ({ type: 'input_json_delta', partial_json: piece })),
  }));
  // Empty reasoning or text gets no block, so the list can be empty. A refusal isn't a block here:
  // its words stand in stop_details.
  return [...(reasoning ? [thinking] : []), ...(text ? [words] : []), ...tools];
}

export const openAIResponses: ChatDialect = {
  // The closing event of the stream calls this as well, so it has the same body as a reply that
  // isn't streamed.
  plain: (reply) =>
    responsesEnvelope(
      reply,
      incompleteReason(reply) ? 'incomplete' : 'completed',
      responsesItems(reply).map(({ whole }) => whole),
    ),

  events(reply) {
    // The first two events have neither output nor usage yet. The done event of an item repeats it
    // whole, and the last event repeats the whole response.
    const events = [
      { type: 'response.created', response: responsesEnvelope(reply, 'in_progress') },
      { type: 'response.in_progress', response: responsesEnvelope(reply, 'in_progress') },
      ...responsesItems(reply).flatMap(({ whole, begun, deltas }, output_index) => [
        { type: 'response.output_item.added', output_index, item: begun },
        ...deltas.map((delta) => ({ ...delta, item_id: whole.id, output_index })),
        { type: 'response.output_item.done', output_index, item: whole },
      ]),
      {
        type: incompleteReason(reply) ? 'response.incomplete' : 'response.completed',
        response: openAIResponses.plain(reply),
      },
    ];
    // Numbered after the list is flat, so the numbers run on over all items without a gap. A reply
    // of one text in one piece has its item added at 2, the piece at 4, the item done at 7 and the
    // response completed at 8.
    return events.map((event, sequence_number) => ({ ...event, sequence_number }));
  },

  refusal(field) {
    if (field === 'image_url') return openAIError('This model does not support image inputs', 'input');
    return unsupportedParameter(field);
  },
};

/**
 * Why a reply is incomplete. An empty string means that it is complete, and the callers rely on
 * its being falsy.
 */
function incompleteReason({ isCutOff, refusal }: ModelReply): string {
  if (refusal === '') return 'content_filter';
  return isCutOff ? 'max_output_tokens' : '';
}

function responsesEnvelope(reply: ModelReply, status: string, output: object[] = []) {
  // A response in progress has no usage yet, so that null here tells a reader to wait for the last
  // event.
  const usage = status === 'in_progress' ? null : { input_tokens: 10, output_tokens: 5, total_tokens: 15 };
  const incomplete_details = status === 'incomplete' ? { reason: incompleteReason(reply) } : null;
  return {
    id: 'resp_1',
    object: 'response',
    created_at: CREATED,
    status,
    error: null,
    incomplete_details,
    model: reply.model,
    output,
    usage,
  };
}

/** A part of a message. Its text stands in the member that the done event has, too. */
function contentPart(type: 'output_text' | 'refusal', member: string, text: string, cut: ModelReply['cut']) {
  // The member is the key under which the text stands: "text" or "refusal". Annotations belong to
  // output text alone.
  const whole = { type, [member]: text, ...(type === 'output_text' && { annotations: [] }) };
  return {
    whole,
    deltas: [
      { type: 'response.content_part.added', part: { ...whole, [member]: '' } },
      ...cut(text).map((delta) => ({ type: `response.${type}.delta`, delta })),
      { type: `response.${type}.done`, [member]: text },
      { type: 'response.content_part.done', part: whole },
    ],
  };
}

function responsesItems({ text, reasoning, refusal = '', calls, cut }: ModelReply): StreamedPart[] {
  // The whole reasoning is one summary part, hence the summary_index of 0 throughout.
  const summary = { type: 'summary_text', text: reasoning };
  const thinking: StreamedPart = {
    whole: { id: 'rs_1', type: 'reasoning', summary: [summary] },
    begun: { id: 'rs_1', type: 'reasoning', summary: [] },
    deltas: [
      { type: 'response.reasoning_summary_part.added', summary_index: 0, part: { ...summary, text: '' } },
      ...cut(reasoning).map((delta) => ({ type: 'response.reasoning_summary_text.delta', summary_index: 0, delta })),
      { type: 'response.reasoning_summary_text.done', summary_index: 0, text: reasoning },
      { type: 'response.reasoning_summary_part.done', summary_index: 0, part: summary },
    ],
  };
  // Text and refusal share one message. With both, the text has content_index 0 and the refusal 1.
  // An empty refusal gives no part and shows as an incomplete response instead.
  const parts = [
    ...(text ? [contentPart('output_text', 'text', text, cut)] : []),
    ...(refusal ? [contentPart('refusal', 'refusal', refusal, cut)] : []),
  ];
  const message = { id: 'msg_1', type: 'message', role: 'assistant' };
  const words: StreamedPart = {
    whole: { ...message, status: 'completed', content: parts.map(({ whole }) => whole) },
    begun: { ...message, status: 'in_progress', content: [] },
    deltas: parts.flatMap(({ deltas }, content_index) => deltas.map((delta) => ({ ...delta, content_index }))),
  };
  const tools = calls.map(({ id, name, arguments: args }) => {
    // A call has two ids: for "a", the item is "fc_a", which the deltas refer to, and call_id
    // stays "a".
    const call = { id: `fc_${id}`, type: 'function_call', call_id: id, name };
    return {
      whole: { ...call, status: 'completed', arguments: args },
      begun: { ...call, status: 'in_progress', arguments: '' },
      deltas: [
        ...cut(args).map((delta) => ({ type: 'response.function_call_arguments.delta', delta })),
        { type: 'response.function_call_arguments.done', arguments: args },
      ],
    };
  });
  // A message without parts is left out, so a reply that just calls tools has no empty message
  // before them.
  return [...(reasoning ? [thinking] : []), ...(parts.length > 0 ? [words] : []), ...tools];
}
