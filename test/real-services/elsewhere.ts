/** Services of makers outside China, but for OpenAI and Anthropic. */
import { ADDRESSES } from '../../common/services.ts';
import {
  briefly,
  byChance,
  eachCall,
  eachFunction,
  eachMessage,
  field,
  gemini,
  mistral,
  mistralExtra,
  unknownField,
  unknownMessageField,
  type Refusal,
} from '../refusals.ts';
import { COMPLETIONS_FIELDS } from './openai.ts';
import { always, randomText, table, thinksByTemplate, thinksUnlessEffortIsNone, type RealService } from './service.ts';

/**
 * Condition for the extra refusal of 'gemini pro', which rejects "none" on top of all that flash
 * rejects. flash itself lets "none" through and thinks on regardless.
 */
const isNone = (effort: string) => effort === 'none';
/**
 * True for anything outside the three levels, so "none" is refused, but so are "minimal" and
 * "xhigh". Groq and Cerebras share it as the condition of their reasoning_effort refusals.
 */
const neverOff = (effort: string) => !['low', 'medium', 'high'].includes(effort);

// Gemini

const geminiUnknown = (name: string, at = '') =>
  gemini(`Invalid JSON payload received. Unknown name "${name}"${at && ` at '${at}'`}: Cannot find field.`);

/**
 * Base of the four Gemini entries in the table, which spread it and change what differs. An entry
 * with a `refusals` key of its own replaces this list, so it has to spread flash.refusals first.
 * `extra_content` must stay among the known message fields if signatures are to come back there. A
 * function whose parameters are an object without properties is refused too, even if `properties`
 * is left out altogether.
 */
const flash: RealService = {
  baseUrl: `${ADDRESSES.gemini}/v1beta/openai`,
  format: 'openai-compatible',
  model: 'gemini-3.8-flash',
  // It takes the level "none", and thinks all the same.
  thinks: always,
  thoughtsIn: 'nowhere',
  callExtra: { google: { thought_signature: 'c2lnbmVk' } },
  refusals: [
    unknownField(`${COMPLETIONS_FIELDS} extra_body`, (name) => geminiUnknown(name)),
    unknownMessageField('role content name tool_calls tool_call_id extra_content', (name, _, at) =>
      geminiUnknown(name, `messages[${at}]`),
    ),
    field(
      'reasoning_effort',
      () => gemini('Thinking level MINIMAL is not supported for this model. Please retry with other thinking level.'),
      (value) => value === 'minimal',
    ),
    eachFunction(
      ({ parameters }, at) =>
        parameters?.type === 'object' &&
        Object.keys(parameters.properties ?? {}).length === 0 &&
        gemini(
          `* GenerateContentRequest.tools[${at}].function_declarations[0].parameters.properties: should be non-empty for OBJECT type`,
        ),
    ),
    // Only the turn that is under way counts, and of calls at the same time only the first.
    eachMessage(({ tool_calls: [call] = [] as any[] }, at, all) => {
      // Looks from this message to the end for a user message. In user, assistant with a call,
      // tool, the call at 1 has no user message after it, so its turn is still under way. Once the
      // user writes again, the older call no longer needs its signature.
      const isUnderWay = !all.slice(at).some(({ role }) => role === 'user');
      // `call` is undefined for a message without calls, where the default `[]` keeps the
      // destructuring from failing, and the falsy result then means no refusal. An empty signature
      // counts as missing.
      const isMissing = call && isUnderWay && !call.extra_content?.google?.thought_signature;
      return (
        isMissing &&
        gemini(
          `Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly, and missing thought_signature may lead to degraded model performance. Additional data, function call \`default_api:${call.function.name}\` , position ${at + 1}. Please refer to https://ai.google.dev/gemini-api/docs/thought-signatures for more details.`,
        )
      );
    }),
  ],
};

// Groq

const groqFailure = (message: string, failed_generation: string) => ({
  status: 400,
  body: { error: { message, type: 'invalid_request_error', code: 'tool_use_failed', failed_generation } },
});

/**
 * Also the base of 'groq on a bad day'. Thoughts may come back in a message as `reasoning`, but
 * `reasoning_content` isn't in the list and is refused. Content has to be a plain string: a list
 * of parts is turned down even if it holds nothing but text.
 */
const groq: RealService = {
  baseUrl: `${ADDRESSES.groq}/openai/v1`,
  format: 'openai-compatible',
  model: 'openai/gpt-oss-120b',
  isBlind: true,
  thinks: always,
  thoughtsIn: 'reasoning',
  refusals: [
    field('thinking', () => briefly("property 'thinking' is unsupported")),
    unknownMessageField('role content name tool_calls tool_call_id reasoning', (name, _, at, role) =>
      briefly(
        `'messages.${at}' : for 'role:${role}' the following must be satisfied[('messages.${at}' : property '${name}' is unsupported)]`,
      ),
    ),
    field('reasoning_effort', () => briefly('`reasoning_effort` must be one of `low`, `medium`, or `high`'), neverOff),
    eachMessage(({ content }, at) => Array.isArray(content) && briefly(`messages[${at}].content must be a string`)),
  ],
};

// Cerebras

const cerebras = (message: string) => ({
  status: 400,
  body: { message, type: 'invalid_request_error', param: 'validation_error', code: 'wrong_api_format' },
});

// Mistral

/** The roles that Mistral takes after each role. */
const MISTRAL_ORDER: Record<string, string> = {
  system: 'system user assistant',
  user: 'system user assistant',
  assistant: 'user assistant tool',
  tool: 'assistant tool',
};

/**
 * Checks both ends of a call: the id in the assistant's tool_calls and the tool_call_id of the
 * tool message that answers it. Null means that the id will do.
 */
function mistralId(id: string) {
  // The anchors make it exactly nine characters. "abc123XYZ" passes, while "call_abc1" has the
  // right length and fails on its underscore.
  if (/^[a-zA-Z0-9]{9}$/.test(id)) return null;
  const message = `Tool call id was ${id} but must be a-z, A-Z, 0-9, with a length of 9.`;
  return mistral(message, '3280', 'invalid_function_call');
}

/**
 * Stricter than the other lists in this table. Fields common elsewhere, such as stream_options,
 * seed and max_completion_tokens, aren't among the known ones. The order of roles, the last role,
 * the ids and empty assistant messages are each checked by a refusal of their own, so a
 * conversation can pass one and fail the next.
 */
const mistralRefusals: readonly Refusal[] = [
  unknownField(
    'model messages stream temperature top_p max_tokens stop random_seed response_format tools tool_choice n ' +
      'presence_penalty frequency_penalty prediction parallel_tool_calls prompt_mode reasoning_effort safe_prompt metadata',
    (name, value) => mistralExtra(value, name),
  ),
  unknownMessageField('role content name tool_calls tool_call_id prefix', (name, value, at, role) =>
    mistralExtra(value, 'messages', at, role, name),
  ),
  eachMessage(({ role }, at, all) => {
    // Undefined for the first message, which therefore has no order to break: this check lets a
    // conversation open with any role.
    const before = all[at - 1]?.role;
    // Splitting compares whole role names. After "tool" come "assistant" or "tool", so a user
    // message right after a tool result is refused, as is a second assistant message in a row. The
    // `!` relies on each earlier role being a key of MISTRAL_ORDER; a role that isn't, such as
    // "developer", would throw here.
    const isWrong = before && !MISTRAL_ORDER[before]!.split(' ').includes(role);
    return isWrong && mistral(`Unexpected role '${role}' after role '${before}'`, '3230');
  }),
  ({ messages }) => {
    // Needs at least one message, since destructuring the undefined that an empty list gives would
    // throw.
    const { role, prefix } = messages.at(-1);
    const expected = 'Expected last role User or Tool (or Assistant with prefix True) for serving but got';
    // An assistant message at the end passes if its `prefix` is truthy. Without it the reply ends
    // in "but got assistant", and a lone system message is refused in the same way.
    return ['user', 'tool'].includes(role) || prefix ? null : mistral(`${expected} ${role}`, '3230');
  },
  eachCall(({ id }) => mistralId(id)),
  eachMessage(({ role, tool_call_id }) => role === 'tool' && mistralId(tool_call_id)),
  eachMessage(
    ({ role, content, tool_calls }) =>
      role === 'assistant' &&
      !content &&
      !tool_calls?.length &&
      mistral(
        'Assistant message must have either content or tool_calls, but not none.',
        '3240',
        'invalid_assistant_message',
      ),
  ),
];

// NVIDIA

/** All fields that it doesn't know, in one sentence. */
const nvidiaUnknown: Refusal = (body) => {
  // `in` asks whether the field is there, not what it holds, so `enable_thinking: false` is
  // refused as well. The switch inside chat_template_kwargs isn't looked at, which leaves it as
  // the way to stop the thinking of the models below.
  const unknown = ['thinking', 'enable_thinking'].filter((name) => name in body);
  // With both fields present it reads "Unsupported parameter(s): `thinking`, `enable_thinking`",
  // so one reply is enough to learn of both.
  const detail = `Unsupported parameter(s): ${unknown.map((name) => `\`${name}\``).join(', ')}`;
  return unknown.length > 0 ? { status: 400, body: { status: 400, title: 'Validation', detail } } : null;
};

/**
 * Variants spread their base and override single fields. The bad day of Groq keeps the ordinary
 * refusals and adds two by chance, which exclude each other: the first needs `tools` in the
 * request, the second needs them absent and an earlier message with tool_calls. 'gemini older'
 * keeps the refusals of flash but really stops at "none".
 */
export const servicesElsewhere = table({
  gemini: flash,
  'gemini pro': {
    ...flash,
    model: 'gemini-3.1-pro-preview',
    refusals: [
      ...flash.refusals,
      field('reasoning_effort', () => gemini('Budget 0 is invalid. This model only works in thinking mode.'), isNone),
    ],
  },
  'gemini older': { ...flash, model: 'gemini-3.6-flash', thinks: thinksUnlessEffortIsNone },
  'gemini without tools': {
    ...flash,
    model: 'antigravity-preview-05-2026',
    hasNoTools: true,
    refusals: [
      ...flash.refusals,
      field('tools', () => gemini('Function calling is not enabled for models/antigravity-preview-05-2026')),
    ],
  },
  groq,
  'groq on a bad day': {
    ...groq,
    refusals: [
      ...groq.refusals,
      byChance(({ tools }) =>
        tools
          ? groqFailure(
              "Failed to call a function. Please adjust your prompt. See 'failed_generation' for more details.",
              '<function=web_search({"query":"hi"})>',
            )
          : null,
      ),
      // Without tools, the model may still go by what the conversation tells of them.
      byChance(({ tools, messages }) =>
        !tools && messages.some(({ tool_calls }: any) => tool_calls)
          ? groqFailure('Tool choice is none, but model called a tool', '{"name":"lookup_customer","arguments":{}}')
          : null,
      ),
    ],
  },
  cerebras: {
    baseUrl: `${ADDRESSES.cerebras}/v1`,
    format: 'openai-compatible',
    model: 'gpt-oss-120b',
    isBlind: true,
    thinks: always,
    thoughtsIn: 'reasoning',
    refusals: [
      ({ messages }) => {
        // Compares with undefined, so an empty string counts as present too. The empty list makes
        // flatMap leave out the messages without the field, while `at` still counts all messages.
        const paths = messages.flatMap(({ role, reasoning_content }: any, at: number) =>
          reasoning_content === undefined ? [] : `messages.${at}.${role}.reasoning_content`,
        );
        // The path comes twice in each line, as in "messages.2.assistant.reasoning_content:
        // property 'messages.2.assistant.reasoning_content' is unsupported".
        const words = paths.map((path: string) => `${path}: property '${path}' is unsupported`);
        // Reports all offending messages at once, one per line, so three assistant messages with
        // thoughts give three lines in a single reply.
        return words.length > 0 ? cerebras(words.join('\n')) : null;
      },
      field(
        'reasoning_effort',
        (value) =>
          cerebras(
            `1 validation error for ChatCompletionServerRequest\nreasoning_effort\n Input should be 'low', 'medium' or 'high' [type=enum, input_value='${value}', input_type=str]\n For further information visit https://errors.pydantic.dev/2.8/v/enum`,
          ),
        neverOff,
      ),
    ],
  },
  mistral: {
    baseUrl: `${ADDRESSES.mistral}/v1`,
    format: 'openai-compatible',
    model: 'mistral-medium-latest',
    // The service's own ids come back in the next request, where mistralId takes nine characters
    // and no other length. Change both together.
    callId: () => randomText(9),
    refusals: mistralRefusals,
  },
  xai: {
    baseUrl: `${ADDRESSES.xai}/v1`,
    format: 'openai-compatible',
    model: 'grok-4.20-reasoning',
    refusals: [
      field('reasoning_effort', () => ({
        status: 400,
        body: {
          code: 'invalid-argument',
          error: 'Model grok-4.20-reasoning does not support parameter reasoningEffort.',
        },
      })),
    ],
  },
  nvidia: {
    baseUrl: `${ADDRESSES.nvidia}/v1`,
    format: 'openai-compatible',
    model: 'deepseek-ai/deepseek-v4-flash',
    isBlind: true,
    // Thinks unless the template says exactly false. A request without chat_template_kwargs, or
    // with one that doesn't mention `thinking`, gives undefined and so counts as thinking.
    thinks: ({ chat_template_kwargs: template }) => template?.thinking !== false,
    refusals: [nvidiaUnknown],
  },
  'nvidia with glm': {
    baseUrl: `${ADDRESSES.nvidia}/v1`,
    format: 'openai-compatible',
    model: 'z-ai/glm-5.1',
    isBlind: true,
    thinks: thinksByTemplate,
    refusals: [nvidiaUnknown],
  },
});
