/** OpenAI's models, in chat completions and in Responses, and Azure, which has the same rules at another address. */
import type { ChatApiFormat } from '../../client/state/config/formats.ts';
import { ADDRESSES } from '../../common/services.ts';
import { eachCall, field, first, openAI, unknownField, unpairedCalls, when, type Refusal } from '../refusals.ts';
import { effortIn, table, thinksUnlessEffortIsNone, type RealService } from './service.ts';

/**
 * Names are parted by single spaces, so each piece but the last must end in one, or two names
 * would merge. Gemini's list is built by adding to this one. It holds what any model here may
 * take: max_tokens is known, though the models that think refuse it later for a reason of their
 * own.
 */
export const COMPLETIONS_FIELDS =
  'model messages stream stream_options temperature top_p max_tokens max_completion_tokens stop n seed user tools ' +
  'tool_choice parallel_tool_calls response_format reasoning_effort frequency_penalty presence_penalty logit_bias ' +
  'logprobs top_logprobs metadata store service_tier modalities audio prediction verbosity web_search_options ' +
  'prompt_cache_key prompt_cache_retention prompt_cache_options safety_identifier moderation functions ' +
  'function_call';
/**
 * Has `input`, `reasoning` and `max_output_tokens` where chat completions have `messages`,
 * `reasoning_effort` and `max_completion_tokens`, so a request in the wrong format is refused by
 * its field names.
 */
const RESPONSES_FIELDS =
  'model input instructions stream stream_options temperature top_p max_output_tokens tools tool_choice reasoning text ' +
  'parallel_tool_calls max_tool_calls include store previous_response_id conversation background truncation metadata ' +
  'prompt prompt_cache_key prompt_cache_retention prompt_cache_options safety_identifier service_tier top_logprobs ' +
  'user moderation context_management';

// How OpenAI says no

const unsupported = (name: string, more = '') =>
  openAI(`Unsupported parameter: '${name}' is not supported with this model.${more}`, name, 'unsupported_parameter');
/**
 * Puts the value in as it comes: a temperature gives "does not support 0.5", while the caller for
 * reasoning_effort adds the quotes itself.
 */
const unsupportedValue = (name: string, value: unknown, supported: string) =>
  openAI(
    `Unsupported value: '${name}' does not support ${value} with this model. ${supported}`,
    name,
    'unsupported_value',
  );
/**
 * Quotes `value` but not `supported`, which has to arrive quoted.
 */
const invalidValue = (value: string, supported: string, param: string) =>
  openAI(`Invalid value: '${value}'. Supported values are: ${supported}.`, param, 'invalid_value');
/**
 * Serves names missing from the list, and also reasoning_effort for models without levels, though
 * the list knows that name. Unlike its neighbours it gives neither the field nor a code.
 */
const unrecognized = (name: string) => openAI(`Unrecognized request argument supplied: ${name}`);
/**
 * The limit itself is allowed: with 40, an id of 40 characters gives false, which means no
 * refusal, and one of 41 is refused.
 */
const tooLong = (param: string, { length }: string, limit: number) =>
  length > limit &&
  openAI(
    `Invalid '${param}': string too long. Expected a string with maximum length ${limit}, but got a string with length ${length} instead.`,
    param,
    'string_above_max_length',
  );
/**
 * The part of the message that stays the same; the refusal for unpaired calls adds the ids that
 * got no answer.
 */
export const UNANSWERED =
  "An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'.";

/** Such as "'low', 'medium', and 'high'". */
function listed(values: string): string {
  // Needs two values or more to read well, since the last one gets an "and" in front whatever
  // comes before it.
  const quoted = values.split(' ').map((value) => `'${value}'`);
  return [...quoted.slice(0, -1), `and ${quoted.at(-1)}`].join(', ');
}

/** `strict` makes every parameter required. A list always has to say what it holds. */
const wrongSchema = ({ name, strict, parameters = {} }: any, param: string) => {
  // The defaults let a function without parameters through, unless it is strict: then the missing
  // additionalProperties is refused.
  const { properties = {}, required = [], additionalProperties } = parameters;
  const refuse = (wrong: string, context = '()') =>
    openAI(
      `Invalid schema for function '${name}': In context=${context}, ${wrong}`,
      param,
      'invalid_function_parameters',
    );
  // Looks at the top level of the properties, not into nested objects. This check comes before the
  // one for `strict`, so it holds for loose functions too.
  const bare = Object.entries<any>(properties).find(([, { type, items }]) => type === 'array' && !items);
  if (bare) return refuse('array schema missing items.', `('properties', '${bare[0]}')`);
  if (!strict) return null;
  // Leaving the field out is as wrong as true, because only an explicit false passes.
  if (additionalProperties !== false)
    return refuse("'additionalProperties' is required to be supplied and to be false.");
  // Finds the first property that isn't required. With properties a and b and required ["a"], the
  // message ends in "Missing 'b'.".
  const missing = Object.keys(properties).find((property) => !required.includes(property));
  const rule = "'required' is required to be supplied and to be an array including every key in properties.";
  // Compares with undefined because a property could be named by an empty string, which is falsy.
  // If none is missing, the result is false and nothing is refused.
  return missing !== undefined && refuse(`${rule} Missing '${missing}'.`);
};

// What holds for all models

const completions: readonly Refusal[] = [
  unknownField(COMPLETIONS_FIELDS, unrecognized),
  ({ tools }) => first(tools, (tool: any, at) => wrongSchema(tool.function, `tools[${at}].function.parameters`)),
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

/** The types of content that each role may have. */
const CONTENT_TYPES: Record<string, string[]> = {
  assistant: ['output_text', 'refusal'],
  system: ['input_text'],
  developer: ['input_text'],
};

/**
 * Comes before a model's own refusals. Tools are flat here, so wrongSchema gets the tool itself
 * and not its `function`. The limits differ from chat completions as well: a call_id may have 64
 * characters instead of 40. For max_output_tokens, 15 is refused and 16 passes.
 */
const responses: readonly Refusal[] = [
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
  ({ tools }) => first(tools, (tool: any, at) => wrongSchema(tool, `tools[${at}].parameters`)),
  ({ input }) => first(input, ({ call_id = '' }: any, at) => tooLong(`input[${at}].call_id`, call_id, 64)),
  ({ input }) =>
    first(input, ({ role, content }: any, at) => {
      // Undefined for roles outside the table, such as "user", and for items without a role. Their
      // parts aren't checked.
      const types = CONTENT_TYPES[role];
      const supported = types?.map((type) => `'${type}'`).join(' and ');
      // Content that is a plain string has no parts to check. An assistant's "input_text" as the
      // first part of the second item is refused at `input[1].content[0]`, with 'output_text' and
      // 'refusal' as the supported values.
      return first(
        Array.isArray(content) ? content : [],
        ({ type }: any, part) =>
          types && !types.includes(type) && invalidValue(type, supported!, `input[${at}].content[${part}]`),
      );
    }),
  ({ input }) =>
    first(input, ({ type, call_id }: any) => {
      // A call looks for its output, and an output for its call. Ordinary messages fall into the
      // second case and are let go below for want of a call_id.
      const other = type === 'function_call' ? 'function_call_output' : 'function_call';
      // Searches the whole input, so the position of the partner doesn't matter, only its type and
      // id.
      const isPaired = input.some((item: any) => item.type === other && item.call_id === call_id);
      if (isPaired || !call_id) return null;
      return openAI(
        type === 'function_call'
          ? `No tool output found for function call ${call_id}.`
          : `No tool call found for function call output with call_id ${call_id}.`,
        'input',
      );
    }),
];

// What holds for some of them

interface ThinkingModel {
  model: string;
  /** The levels of thinking that it takes, and those that only Responses takes as well. */
  efforts: string;
  /**
   * Is appended to `efforts` as it stands and so must begin with a space: "xhigh" and " max" would
   * otherwise become one level, "xhighmax".
   */
  moreInResponses?: string;
  /** When it refuses tools in chat completions. */
  tools?: Refusal;
  /** Whether it only thinks when a level is named. */
  isCalm?: boolean;
}

const toolsRefused = (model: string, advice: string) =>
  openAI(
    `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. ${advice}`,
    'reasoning_effort',
  );
/**
 * Takes the model's name from the request, so the message names whatever was asked for.
 */
const toolsMoved: Refusal = ({ model }) =>
  toolsRefused(model, "To use function tools, use /v1/responses or set reasoning_effort to 'none'.");

/** Models that think, which OpenAI's newer ones all do. Each refusal names a single field. */
function thinker(format: ChatApiFormat, { model, efforts, moreInResponses = '', tools, isCalm }: ThinkingModel) {
  // Relies on "none" coming first in `efforts`. Placed elsewhere, the model would count as one
  // that can't stop.
  const canStop = efforts.startsWith('none');
  // A model without "none" thinks whatever the request says. For the others "none" stops it, and a
  // calm one also needs a level: with "low" OLDER thinks, with no level it doesn't, whereas LUNA
  // does. In Responses, this also decides whether temperature and top_p are refused.
  const thinks = (body: any) => !canStop || (thinksUnlessEffortIsNone(body) && !(isCalm && !effortIn(body)));
  const effortsInResponses = efforts + moreInResponses;
  // In chat completions, temperature, top_p and max_tokens are refused whether or not the model
  // thinks, though a temperature of 1 passes. In Responses a `reasoning` without an effort is let
  // through.
  return inBoth(format, {
    model,
    thinks,
    completions: [
      field('max_tokens', () => unsupported('max_tokens', " Use 'max_completion_tokens' instead.")),
      field(
        'temperature',
        (value) => unsupportedValue('temperature', value, 'Only the default (1) value is supported.'),
        (value) => value !== 1,
      ),
      field('top_p', () => unsupported('top_p')),
      field(
        'reasoning_effort',
        (value) => unsupportedValue('reasoning_effort', `'${value}'`, `Supported values are: ${listed(efforts)}.`),
        (value: string) => !efforts.split(' ').includes(value),
      ),
      ...(tools ? [when((body) => Boolean(body.tools), tools)] : []),
    ],
    responses: [
      field(
        'reasoning',
        ({ effort }) =>
          openAI(
            `Unsupported value: '${effort}' is not supported with the '${model}' model. Supported values are: ${listed(effortsInResponses)}.`,
            'reasoning.effort',
            'unsupported_value',
          ),
        ({ effort }) => effort && !effortsInResponses.split(' ').includes(effort),
      ),
      when(
        thinks,
        field('temperature', () => unsupported('temperature')),
        field('top_p', () => unsupported('top_p')),
      ),
    ],
  });
}

/** A model that never thinks, and knows nothing of levels. */
const talker = (format: ChatApiFormat, model: string) =>
  inBoth(format, {
    model,
    completions: [field('reasoning_effort', () => unrecognized('reasoning_effort'))],
    responses: [
      field(
        'reasoning',
        () => unsupported('reasoning.effort'),
        ({ effort }) => Boolean(effort),
      ),
    ],
  });

/**
 * What a model adds to the rules that hold for all. `thinks` may be left out, as it is for models
 * that don't think.
 */
interface InBoth extends Pick<RealService, 'model' | 'thinks'> {
  completions: readonly Refusal[];
  responses: readonly Refusal[];
}

/**
 * Joins the shared refusals with the model's own for both formats. `refusals` gets the list for
 * the format in use, and `also` keeps both, so that the same service can be judged by either.
 */
function inBoth(format: ChatApiFormat, { completions: chat, responses: items, ...model }: InBoth): RealService {
  const also = { 'openai-compatible': [...completions, ...chat], 'openai-responses': [...responses, ...items] };
  // Anything but Responses is treated as chat completions.
  const refusals = format === 'openai-responses' ? also[format] : also['openai-compatible'];
  // After the two lists are taken out, `model` still holds the name and `thinks`. The fields after
  // the spread would win over any of the same name.
  return { ...model, baseUrl: `${ADDRESSES.openai}/v1`, format, refusals, also, thoughtsIn: 'nowhere' };
}

const LUNA: ThinkingModel = {
  model: 'gpt-6-luna',
  efforts: 'none low medium high xhigh',
  moreInResponses: ' max',
  // Called only when the request has tools. They are fine with the effort "none" and refused
  // otherwise, even if no level is named.
  tools: (body, headers) => (thinksUnlessEffortIsNone(body) ? toolsMoved(body, headers) : null),
};
/**
 * Has no "none", so it can't stop thinking, and in chat completions tools are refused at every
 * level.
 */
const ASTRA: ThinkingModel = {
  model: 'gpt-6-astra',
  efforts: 'low medium high xhigh',
  moreInResponses: ' max',
  tools: toolsMoved,
};
/**
 * Tools are refused only with a level other than "none": "low" with tools fails, while tools
 * without a level pass, as the model then doesn't think.
 */
const OLDER: ThinkingModel = {
  model: 'gpt-5.4',
  efforts: 'none low medium high xhigh',
  isCalm: true,
  tools: when(
    (body) => Boolean(effortIn(body)) && thinksUnlessEffortIsNone(body),
    ({ model }) => toolsRefused(model, 'Please use /v1/responses instead.'),
  ),
};

/**
 * Azure changes nothing but the address, which must follow the spread to replace OpenAI's. Its
 * refusals are those of 'openai older'.
 */
export const openAIServices = table({
  openai: thinker('openai-compatible', LUNA),
  'openai responses': thinker('openai-responses', LUNA),
  'openai always thinking': thinker('openai-compatible', ASTRA),
  'openai responses always thinking': thinker('openai-responses', ASTRA),
  'openai older': thinker('openai-compatible', OLDER),
  'openai without thinking': talker('openai-compatible', 'gpt-4.1'),
  'openai responses without thinking': talker('openai-responses', 'gpt-4.1'),
  azure: { ...thinker('openai-compatible', OLDER), baseUrl: 'https://my-models.openai.azure.com/openai/v1' },
});
