/** What the makers of the three wire formats refuse, whichever of their current models is asked. */
import {
  anthropic,
  eachCall,
  eachMessage,
  field,
  first,
  isBlank,
  openAI,
  unknownField,
  unpairedCalls,
  type Refusal,
} from './refusals.ts';

/**
 * The names are parted by spaces, so each piece but the last must end with one: without it,
 * "tools" and "tool_choice" would become a single unknown name, and requests with either field
 * would be refused.
 */
export const COMPLETIONS_FIELDS =
  'model messages stream stream_options temperature top_p max_tokens max_completion_tokens stop n seed user tools ' +
  'tool_choice parallel_tool_calls response_format reasoning_effort frequency_penalty presence_penalty logit_bias ' +
  'logprobs top_logprobs metadata store service_tier modalities audio prediction verbosity web_search_options ' +
  'prompt_cache_key prompt_cache_retention prompt_cache_options safety_identifier moderation functions ' +
  'function_call';
const RESPONSES_FIELDS =
  'model input instructions stream stream_options temperature top_p max_output_tokens tools tool_choice reasoning text ' +
  'parallel_tool_calls max_tool_calls include store previous_response_id conversation background truncation metadata ' +
  'prompt prompt_cache_key prompt_cache_retention prompt_cache_options safety_identifier service_tier top_logprobs ' +
  'user moderation context_management';
const MESSAGES_FIELDS =
  'model messages system stream temperature top_p top_k max_tokens stop_sequences tools tool_choice thinking ' +
  'output_config metadata service_tier cache_control container inference_geo diagnostics speed';

/**
 * The default code applies only where none is given; a caller who passes null gets a refusal with
 * null as its code.
 */
export const unsupported = (name: string, code: string | null = 'unsupported_parameter') =>
  openAI(`Unsupported parameter: '${name}' is not supported with this model.`, name, code);
const unsupportedValue = (name: string, value: unknown, supported: string) =>
  openAI(
    `Unsupported value: '${name}' does not support ${value} with this model. ${supported}`,
    name,
    'unsupported_value',
  );
/**
 * Gives false up to and including the limit: with a limit of 40, an id of 40 characters passes and
 * one of 41 is refused.
 */
const tooLong = (param: string, { length }: string, limit: number) =>
  length > limit &&
  openAI(
    `Invalid '${param}': string too long. Expected a string with maximum length ${limit}, but got a string with length ${length} instead.`,
    param,
    'string_above_max_length',
  );
/**
 * Only the beginning of the message: the check of unpaired calls adds the ids that have no answer.
 */
export const UNANSWERED =
  "An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'.";
export const notDefault = (value: number) => value !== 1;

/**
 * Each entry looks at the request for one kind of mistake. unpairedCalls takes two makers of
 * messages: the first for calls without an answer, the second for an answer without a call. The
 * position becomes part of the parameter, as in messages.[3].role.
 */
export const openAICompletions: Refusal[] = [
  unknownField(COMPLETIONS_FIELDS, (name) => openAI(`Unrecognized request argument supplied: ${name}`)),
  field('max_tokens', () =>
    openAI(
      "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
      'max_tokens',
      'unsupported_parameter',
    ),
  ),
  field(
    'temperature',
    (value) => unsupportedValue('temperature', value, 'Only the default (1) value is supported.'),
    notDefault,
  ),
  field('top_p', () => unsupported('top_p'), notDefault),
  unpairedCalls(
    (ids, at) =>
      openAI(
        `${UNANSWERED} The following tool_call_ids did not have response messages: ${ids.join(', ')}`,
        `messages.[${at}].role`,
      ),
    (at) =>
      openAI(
        "Invalid parameter: messages with role 'tool' must be a response to a preceeding message with 'tool_calls'.",
        `messages.[${at}].role`,
      ),
  ),
  eachCall(({ id }, index, message) => tooLong(`messages[${message}].tool_calls[${index}].id`, id, 40)),
];

/** Without `strict`, the service makes every parameter required by itself. */
const strictSchema = ({ name, strict, parameters }: any, index: number) => {
  // Looks at the outermost object of the schema alone, which is what the empty context in the
  // message means. A tool without parameters of its own passes as long as additionalProperties is
  // false.
  const { properties = {}, required = [], additionalProperties } = parameters;
  const refuse = (wrong: string) =>
    openAI(
      `Invalid schema for function '${name}': In context=(), ${wrong}`,
      `tools[${index}].parameters`,
      'invalid_function_parameters',
    );
  if (!strict) return null;
  // A missing value is refused like true: it has to be false itself.
  if (additionalProperties !== false)
    return refuse("'additionalProperties' is required to be supplied and to be false.");
  // With the properties a and b and only a required, this finds b, and the message names it. It
  // names the first one, even if several are missing.
  const missing = Object.keys(properties).find((property) => !required.includes(property));
  const rule = "'required' is required to be supplied and to be an array including every key in properties.";
  return missing !== undefined && refuse(`${rule} Missing '${missing}'.`);
};

/**
 * A limit of 15 output tokens is refused and 16 passes. Call ids may have 64 characters here,
 * against 40 in the completions format. The output of a call is searched in the whole input, so it
 * need not follow directly, unlike in the messages format below.
 */
export const openAIResponses: Refusal[] = [
  unknownField(RESPONSES_FIELDS, (name) => openAI(`Unknown parameter: '${name}'.`, name, 'unknown_parameter')),
  field(
    'max_output_tokens',
    (value) =>
      openAI(
        `Invalid 'max_output_tokens': integer below minimum value. Expected a value >= 16, but got ${value} instead.`,
        'max_output_tokens',
        'integer_below_min_value',
      ),
    (value) => value < 16,
  ),
  ({ tools }) => first(tools, strictSchema),
  ({ input }) => first(input, ({ call_id = '' }: any, at) => tooLong(`input[${at}].call_id`, call_id, 64)),
  ({ input }) =>
    first(
      input,
      ({ type, call_id }: any) =>
        type === 'function_call' &&
        !input.some((item: any) => item.type === 'function_call_output' && item.call_id === call_id) &&
        openAI(`No tool output found for function call ${call_id}.`, 'input'),
    ),
];

/**
 * Kept as a string because it serves both as the pattern to test and as part of the message.
 */
const PLAIN_ID = '^[a-zA-Z0-9_-]+$';
/**
 * Content that is a plain string has no blocks, and neither has a message that does not exist. The
 * checks below rely on this when they look one message before the first or after the last.
 */
export const blocks = (message: any): any[] => (Array.isArray(message?.content) ? message.content : []);
/**
 * Hands each block its path, such as messages.2.content.0, together with all messages and the
 * position of its own, so that a check can look at the neighbours.
 */
const eachBlock = (check: (block: any, path: string, messages: any[], at: number) => ReturnType<Refusal> | false) =>
  eachMessage((message, at, all) =>
    first(blocks(message), (block, index) => check(block, `messages.${at}.content.${index}`, all, at)),
  );

export const anthropicMessages: Refusal[] = [
  unknownField(MESSAGES_FIELDS, (name) => anthropic(`${name}: Extra inputs are not permitted`)),
  ({ max_tokens }) => (max_tokens ? null : anthropic('max_tokens: Field required')),
  eachBlock(({ type, text }) => {
    if (type !== 'text' || !isBlank(text)) return null;
    return anthropic(`messages: text content blocks must ${text ? 'contain non-whitespace text' : 'be non-empty'}`);
  }),
  eachBlock(({ type, id = '', tool_use_id = id }, path) => {
    // A call has its id in id, its result in tool_use_id. The default above puts either into the
    // same variable, so one test serves both, and just the name of the field in the message
    // differs.
    const name = type === 'tool_use' ? 'id' : 'tool_use_id';
    const isWrong = type.startsWith('tool_') && !new RegExp(PLAIN_ID).test(tool_use_id);
    return isWrong && anthropic(`${path}.${type}.${name}: String should match pattern '${PLAIN_ID}'`);
  }),
  eachMessage((_, at, all) => {
    // Collects the ids from the first message up to this one, so the refusal names the message in
    // which an id comes up again: a, b, a are three ids but a set of two.
    const ids = all.slice(0, at + 1).flatMap((message) => blocks(message).flatMap(({ id }) => id ?? []));
    return new Set(ids).size < ids.length && anthropic(`messages.${at}: \`tool_use\` ids must be unique`);
  }),
  eachMessage((message, at, all) => {
    // Answers count only in the very next message. After the last message there is none, so a
    // request that ends with a call is refused.
    const answered = blocks(all[at + 1]).map(({ tool_use_id }) => tool_use_id);
    const missing = blocks(message).flatMap(({ id }) => (id && !answered.includes(id) ? id : []));
    const rule = 'Each `tool_use` block must have a corresponding `tool_result` block in the next message.';
    return (
      missing.length > 0 &&
      anthropic(
        `messages.${at}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${missing.join(', ')}. ${rule}`,
      )
    );
  }),
  eachBlock(({ tool_use_id }, path, all, at) => {
    // The reverse of the check above: a result must belong to a call in the message right before
    // it. Blocks without a tool_use_id pass, and a result in the first message is refused, as
    // nothing comes before it.
    const isCalled = !tool_use_id || blocks(all[at - 1]).some(({ id }) => id === tool_use_id);
    const rule = 'Each `tool_result` block must have a corresponding `tool_use` block in the previous message.';
    return (
      !isCalled &&
      anthropic(`${path}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${tool_use_id}. ${rule}`)
    );
  }),
  // The stand-in signs all thoughts alike.
  eachBlock(({ type, signature }, path) => {
    if (type !== 'thinking') return null;
    // A signature that is missing and one that is wrong are told apart by their messages.
    if (!signature) return anthropic(`${path}.thinking.signature: Field required`);
    return signature !== 'c2lnbmVk' && anthropic(`${path}: Invalid \`signature\` in \`thinking\` block`);
  }),
];
