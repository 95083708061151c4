/**
 * Stand-ins for real chat services. Each refuses what the real one refuses, in its own words, and otherwise answers.
 * A new service is a row of `REAL_SERVICES`, a new refusal a line in that row.
 */
import type { ChatApiFormat } from '../client/state/config/formats.ts';
import { ADDRESSES } from '../common/services.ts';
import type { Answer } from './fake-provider.ts';
import {
  anthropicMessages,
  blocks,
  COMPLETIONS_FIELDS,
  notDefault,
  openAICompletions,
  openAIResponses,
  UNANSWERED,
  unsupported,
} from './maker-refusals.ts';
import { speaks, type Speech } from './provider-dialects.ts';
import {
  anthropic,
  briefly,
  deepSeek,
  eachCall,
  eachMessage,
  field,
  first,
  gemini,
  llamaCpp,
  mistral,
  mistralExtra,
  openAI,
  unknownField,
  unknownMessageField,
  unpairedCalls,
  vllm,
  when,
  withoutThoughts,
  type Refusal,
} from './refusals.ts';

interface RealService {
  /** The address that users enter. */
  baseUrl: string;
  format: ChatApiFormat;
  /** The model that refuses all this. Another one of the same service may refuse other things. */
  model: string;
  refusals: Refusal[];
  /** What is refused in chat completions, where the service offers them beside its main format. */
  inCompletions?: Refusal[];
  /** Whether the model takes words alone. */
  isBlind?: boolean;
  /** Whether the reply to a request comes with thoughts. */
  thinks?(body: any): boolean;
  /** Where chat completions hold the thoughts, if not in `reasoning_content`. */
  reasoningField?: string;
  /** The service's own kind of id for a tool call, of which the conversation has had `before`. */
  callId?(name: string, before: number): string;
  /** What comes with a tool call, and has to come back with it. */
  callExtra?: object;
}

const table = <Name extends string>(services: Readonly<Record<Name, RealService>>) => services;

export const REAL_SERVICES = table({
  deepseek: {
    baseUrl: ADDRESSES.deepseek,
    format: 'openai-compatible',
    model: 'deepseek-flash',
    isBlind: true,
    thinks: thinksUnlessTold,
    refusals: [
      when(
        thinksUnlessTold,
        withoutThoughts(() => deepSeek('The `reasoning_content` in the thinking mode must be passed back to the API.')),
      ),
      unpairedCalls(
        () => deepSeek(`${UNANSWERED} (insufficient tool messages following tool_calls message)`),
        () => deepSeek("Messages with role 'tool' must be a response to a preceding message with 'tool_calls'"),
      ),
      eachMessage(
        ({ content }, at) =>
          Array.isArray(content) &&
          content.some(({ type }) => type === 'image_url') &&
          deepSeek(
            `Failed to deserialize the JSON body into the target type: messages[${at}]: unknown variant \`image_url\`, expected \`text\` at line 1 column 1024`,
          ),
      ),
    ],
  },
  kimi: {
    baseUrl: 'https://api.moonshot.cn/v1',
    format: 'openai-compatible',
    model: 'kimi-k2.5',
    thinks: thinksUnlessTold,
    callId: (name, before) => `functions.${name}:${before}`,
    refusals: [
      when(
        thinksUnlessTold,
        withoutThoughts(
          (at) =>
            briefly(
              `thinking is enabled but reasoning_content is missing in assistant tool call message at index ${at}`,
            ),
          true,
        ),
      ),
      (body) => {
        const only = thinksUnlessTold(body) ? 1 : 0.6;
        const isWrong = (body.temperature ?? only) !== only;
        return isWrong ? briefly(`invalid temperature: only ${only} is allowed for this model`) : null;
      },
      field(
        'top_p',
        () => briefly('invalid top_p: only 0.95 is allowed for this model'),
        (value) => value !== 0.95,
      ),
      eachMessage(
        ({ role, content, tool_calls }, at) =>
          role === 'assistant' &&
          !tool_calls &&
          !content &&
          briefly(`Invalid request: the message at position ${at} with role 'assistant' must not be empty`),
      ),
    ],
  },
  'always thinking': {
    baseUrl: 'https://one.example/v1',
    format: 'openai-compatible',
    model: 'thinker',
    thinks: always,
    refusals: [
      field('thinking', () => openAI('This model always engages in thinking and cannot be disabled.'), isDisabled),
    ],
  },
  'always thinking, in other words': {
    baseUrl: 'https://two.example/v1',
    format: 'openai-compatible',
    model: 'thinker',
    thinks: always,
    refusals: [
      field('thinking', () => openAI('Unsupported thinking type for the current model: disabled'), isDisabled),
    ],
  },
  nvidia: {
    baseUrl: 'https://integrate.api.nvidia.com/v1',
    format: 'openai-compatible',
    model: 'meta/llama-4-maverick',
    refusals: [field('thinking', () => openAI('Unsupported parameter(s): `thinking`'))],
  },
  litellm: {
    baseUrl: 'http://localhost:4000',
    format: 'openai-compatible',
    model: 'gpt-4o',
    refusals: [
      field('thinking', () => ({
        status: 400,
        body: {
          error: {
            message:
              "litellm.UnsupportedParamsError: openai does not support parameters: ['thinking'], for model=gpt-4o. To drop these, set `litellm.drop_params=True` or for proxy:\n\n`litellm_settings:\n drop_params: true`\n",
            type: 'None',
            param: 'None',
            code: '400',
          },
        },
      })),
    ],
  },
  xai: {
    baseUrl: 'https://api.x.ai/v1',
    format: 'openai-compatible',
    model: 'grok-4',
    refusals: [
      field('reasoning_effort', () => ({
        status: 400,
        body: {
          code: 'Client specified an invalid argument',
          error: 'Model grok-4 does not support parameter reasoningEffort.',
        },
      })),
    ],
  },
  groq: {
    baseUrl: 'https://api.groq.com/openai/v1',
    format: 'openai-compatible',
    model: 'openai/gpt-oss-120b',
    isBlind: true,
    thinks: always,
    reasoningField: 'reasoning',
    refusals: [
      field('thinking', () => briefly("property 'thinking' is unsupported")),
      unknownMessageField('role content name tool_calls tool_call_id reasoning', (name, _, at, role) =>
        briefly(
          `'messages.${at}' : for 'role:${role}' the following must be satisfied[('messages.${at}' : property '${name}' is unsupported)]`,
        ),
      ),
      field(
        'reasoning_effort',
        () => briefly('`reasoning_effort` must be one of `low`, `medium`, or `high`'),
        (value: string) => !['low', 'medium', 'high'].includes(value),
      ),
      eachMessage(({ content }, at) => Array.isArray(content) && briefly(`messages[${at}].content must be a string`)),
    ],
  },
  mistral: {
    baseUrl: 'https://api.mistral.ai/v1',
    format: 'openai-compatible',
    model: 'mistral-large-latest',
    callId: () => randomText(9),
    refusals: [
      unknownField(
        'model messages stream temperature top_p max_tokens stop random_seed response_format tools tool_choice n ' +
          'presence_penalty frequency_penalty prediction parallel_tool_calls prompt_mode reasoning_effort safe_prompt metadata',
        (name, value) => mistralExtra(value, name),
      ),
      unknownMessageField('role content name tool_calls tool_call_id prefix', (name, value, at, role) =>
        mistralExtra(value, 'messages', at, role, name),
      ),
      eachMessage(({ role }, at, all) => {
        const before = all[at - 1]?.role;
        const isWrong = before && !MISTRAL_ORDER[before]!.split(' ').includes(role);
        return isWrong && mistral(`Unexpected role '${role}' after role '${before}'`, '3230');
      }),
      ({ messages }) => {
        const { role, prefix } = messages.at(-1);
        const expected = 'Expected last role User or Tool (or Assistant with prefix True) for serving but got';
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
    ],
  },
  gemini: {
    baseUrl: `${ADDRESSES.gemini}/v1beta/openai`,
    format: 'openai-compatible',
    model: 'gemini-3-flash-preview',
    callExtra: { google: { thought_signature: 'c2lnbmVk' } },
    refusals: [
      unknownField(`${COMPLETIONS_FIELDS} extra_body`, (name) => geminiUnknown(name)),
      unknownMessageField('role content name tool_calls tool_call_id extra_content', (name, _, at) =>
        geminiUnknown(name, `messages[${at}]`),
      ),
      // Only the turn that is under way counts, and of calls at the same time only the first.
      eachMessage(({ tool_calls: [call] = [] as any[] }, at, all) => {
        const isUnderWay = !all.slice(at).some(({ role }) => role === 'user');
        const isMissing = call && isUnderWay && !call.extra_content?.google?.thought_signature;
        return (
          isMissing &&
          gemini(
            `Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly, and missing thought_signature may lead to degraded model performance. Additional data, function call \`default_api:${call.function.name}\` , position ${at + 1}. Please refer to https://ai.google.dev/gemini-api/docs/thought-signatures for more details.`,
          )
        );
      }),
    ],
  },
  dashscope: {
    baseUrl: `${ADDRESSES.dashscope}/compatible-mode/v1`,
    format: 'openai-compatible',
    model: 'qwen3-32b',
    isBlind: true,
    thinks: ({ enable_thinking }) => enable_thinking !== false,
    refusals: [
      ({ stream, enable_thinking }) =>
        stream || enable_thinking === false
          ? null
          : openAI(
              'parameter.enable_thinking must be set to false for non-streaming calls',
              null,
              'invalid_parameter_error',
            ),
    ],
  },
  ollama: {
    baseUrl: 'http://localhost:11434/v1',
    format: 'openai-compatible',
    model: 'gemma3:4b',
    refusals: [
      field(
        'reasoning_effort',
        (value) => openAI(`invalid reasoning value: '${value}' (must be "high", "medium", "low", or "none")`),
        (value: string) => !['high', 'medium', 'low', 'none'].includes(value),
      ),
      field('tools', () => openAI('registry.ollama.ai/library/gemma3:4b does not support tools')),
      field('reasoning_effort', () => openAI('"gemma3:4b" does not support thinking')),
    ],
  },
  'gemma behind vllm': {
    baseUrl: 'http://localhost:8000/v1',
    format: 'openai-compatible',
    model: 'google/gemma-2-27b-it',
    isBlind: true,
    refusals: [
      field(
        'reasoning_effort',
        (value) =>
          vllm(
            `[{'type': 'literal_error', 'loc': ('body', 'reasoning_effort'), 'msg': "Input should be 'low', 'medium' or 'high'", 'input': '${value}', 'ctx': {'expected': "'low', 'medium' or 'high'"}}]`,
          ),
        (value: string) => !['low', 'medium', 'high'].includes(value),
      ),
      field('tools', () =>
        vllm('"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'),
      ),
      ({ messages }) => (messages[0].role === 'system' ? vllm('System role not supported') : null),
      eachMessage(({ role }, at) => (role === 'user') !== (at % 2 === 0) && vllm(`Conversation ${ALTERNATE}`)),
    ],
  },
  'mistral in llama.cpp': {
    baseUrl: 'http://localhost:8080/v1',
    format: 'openai-compatible',
    model: 'mistral-nemo',
    isBlind: true,
    callId: () => randomText(9),
    refusals: [
      // Calls and their results don't count.
      ({ messages }) =>
        first(
          messages.filter(({ role, tool_calls }: any) => role === 'user' || (role === 'assistant' && !tool_calls)),
          ({ role }: any, at) =>
            (role === 'user') !== (at % 2 === 0) &&
            llamaCpp(`After the optional system message, conversation ${ALTERNATE}`),
        ),
      eachCall(({ id }) => id.length !== 9 && llamaCpp('Tool call IDs should be alphanumeric strings with length 9!')),
    ],
  },
  openai: {
    baseUrl: `${ADDRESSES.openai}/v1`,
    format: 'openai-compatible',
    model: 'gpt-5-mini',
    refusals: openAICompletions,
  },
  'openai responses': {
    baseUrl: `${ADDRESSES.openai}/v1`,
    format: 'openai-responses',
    model: 'gpt-5-mini',
    refusals: [
      ...openAIResponses,
      field('temperature', () => unsupported('temperature', null)),
      field('top_p', () => unsupported('top_p', null)),
    ],
    inCompletions: openAICompletions,
  },
  'openai responses without thinking': {
    baseUrl: `${ADDRESSES.openai}/v1`,
    format: 'openai-responses',
    model: 'gpt-4.1',
    refusals: [
      ...openAIResponses,
      field(
        'reasoning',
        () => unsupported('reasoning.effort'),
        ({ effort }) => Boolean(effort),
      ),
    ],
  },
  anthropic: {
    baseUrl: ADDRESSES.anthropic,
    format: 'anthropic',
    model: 'claude-opus-4-7',
    // It keeps its thoughts to itself unless it is asked for a summary.
    thinks: ({ thinking }) => thinking?.type === 'adaptive' && thinking.display === 'summarized',
    callId: () => `toolu_${randomText(24)}`,
    refusals: [
      ...anthropicMessages,
      field('temperature', () => deprecated('temperature'), notDefault),
      field(
        'top_p',
        () => deprecated('top_p'),
        (value) => value < 0.99,
      ),
      field(
        'thinking',
        () =>
          anthropic(
            '"thinking.type.enabled" is not supported for this model. Use "thinking.type.adaptive" and "output_config.effort" to control thinking behavior.',
          ),
        ({ type }) => type === 'enabled',
      ),
      ({ messages }) =>
        messages.at(-1).role === 'assistant'
          ? anthropic(
              'This model does not support assistant message prefill. The conversation must end with a user message.',
            )
          : null,
    ],
  },
  'anthropic older': {
    baseUrl: ADDRESSES.anthropic,
    format: 'anthropic',
    model: 'claude-haiku-4-5',
    thinks: ({ thinking }) => thinking?.type === 'enabled',
    callId: () => `toolu_${randomText(24)}`,
    refusals: [
      ...anthropicMessages,
      ({ temperature, top_p }) =>
        temperature !== undefined && top_p !== undefined
          ? anthropic('`temperature` and `top_p` cannot both be specified for this model. Please use only one.')
          : null,
      field('output_config', () => anthropic('This model does not support the effort parameter.')),
      field(
        'thinking',
        () => anthropic('adaptive thinking is not supported on this model'),
        ({ type }) => type === 'adaptive',
      ),
      when(
        ({ thinking }) => thinking?.type === 'enabled',
        field(
          'temperature',
          () =>
            anthropic(
              '`temperature` may only be set to 1 when thinking is enabled. Please consult our documentation at https://docs.claude.com/en/docs/build-with-claude/extended-thinking',
            ),
          notDefault,
        ),
        ({ max_tokens, thinking }) =>
          max_tokens > thinking.budget_tokens
            ? null
            : anthropic(
                '`max_tokens` must be greater than `thinking.budget_tokens`. Please consult our documentation at https://docs.claude.com/en/docs/build-with-claude/extended-thinking#max-tokens-and-context-window-size-with-extended-thinking',
              ),
        eachMessage((message, at, all) => {
          const [begin] = blocks(message);
          const isUnderWay = at === all.length - 2 && blocks(all[at + 1]).some(({ type }) => type === 'tool_result');
          return (
            isUnderWay &&
            !/thinking/.test(begin?.type) &&
            anthropic(
              `messages.${at}.content.0.type: Expected \`thinking\` or \`redacted_thinking\`, but found \`${begin?.type}\`. When \`thinking\` is enabled, a final \`assistant\` message must start with a thinking block (preceeding the lastmost set of \`tool_use\` and \`tool_result\` blocks). We recommend you include thinking blocks from previous turns. To avoid this requirement, disable \`thinking\`. Please consult our documentation at https://docs.claude.com/en/docs/build-with-claude/extended-thinking`,
            )
          );
        }),
      ),
    ],
  },
  'gateway behind cloudflare': {
    baseUrl: 'https://three.example/v1',
    format: 'openai-compatible',
    model: 'm',
    refusals: [(_, headers) => (headers['user-agent'] ? null : { status: 403, body: 'error code: 1010' })],
  },
});

export type RealServiceName = keyof typeof REAL_SERVICES;

/** Refuses what a real service refuses, and otherwise speaks like `speaks(speech)`, in that service's manner. */
export function answersAs(name: RealServiceName, speech: Speech = {}): Answer {
  const service = REAL_SERVICES[name];
  return (request, response) => {
    const resource = new URL(request.path, 'http://provider').pathname.split('/').at(-1)!;
    if (!Object.values(CHAT_RESOURCES).includes(resource)) return speaks(speech)(request, response);

    const { json: body, headers } = request;
    const refusals = resource === CHAT_RESOURCES[service.format] ? service.refusals : (service.inCompletions ?? []);
    const refused = first(refusals, (refusal) => refusal(body, headers));
    if (!refused) return speaks(inManner(service, speech, body))(request, response);

    const isText = typeof refused.body === 'string';
    response.writeHead(refused.status, { 'content-type': isText ? 'text/plain' : 'application/json' });
    response.end(isText ? refused.body : JSON.stringify(refused.body));
  };
}

const CHAT_RESOURCES: Record<ChatApiFormat, string> = {
  'openai-compatible': 'completions',
  anthropic: 'messages',
  'openai-responses': 'responses',
};

function inManner(service: RealService, speech: Speech, body: any): Speech {
  const { thinks, reasoningField, callId = () => `call_${randomText(24)}`, callExtra } = service;
  const callsBefore = (body.messages ?? []).flatMap(({ tool_calls }: any) => tool_calls ?? []).length;
  const toolCalls = speech.toolCalls?.map((call, index) => {
    return { id: callId(call.name, callsBefore + index), extra_content: callExtra, ...call };
  });
  const reasoning = thinks?.(body) ? (speech.reasoning ?? '用户在等我的回答。') : '';
  return { ...speech, toolCalls, reasoning, reasoningField };
}

const randomText = (length: number) => crypto.randomUUID().replaceAll('-', '').slice(0, length);

// What some rows need

function thinksUnlessTold({ thinking }: any): boolean {
  return thinking?.type !== 'disabled';
}

function always(): boolean {
  return true;
}

function isDisabled({ type }: { type: string }): boolean {
  return type === 'disabled';
}

function deprecated(name: string) {
  return anthropic(`\`${name}\` is deprecated for this model.`);
}

/** The roles that Mistral takes after each role. */
const MISTRAL_ORDER: Record<string, string> = {
  system: 'system user assistant',
  user: 'system user assistant',
  assistant: 'user assistant tool',
  tool: 'assistant tool',
};

function mistralId(id: string) {
  if (/^[a-zA-Z0-9]{9}$/.test(id)) return null;
  const message = `Tool call id was ${id} but must be a-z, A-Z, 0-9, with a length of 9.`;
  return mistral(message, '3280', 'invalid_function_call');
}

const ALTERNATE = 'roles must alternate user/assistant/user/assistant/...';

function geminiUnknown(name: string, at = '') {
  return gemini(`Invalid JSON payload received. Unknown name "${name}"${at && ` at '${at}'`}: Cannot find field.`);
}
