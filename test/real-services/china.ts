/** Services of makers in China. */
import { ADDRESSES } from '../../common/services.ts';
import {
  briefly,
  deepSeek,
  eachCall,
  eachMessage,
  eachFunction,
  field,
  first,
  openAI,
  unpairedCalls,
  when,
  withoutThoughts,
  type Refusal,
} from '../refusals.ts';
import { UNANSWERED } from './openai.ts';
import { always, effortIn, table, thinksUnlessTold, type RealService } from './service.ts';

const isText = ({ type }: any) => type === 'text';
const isOff = ({ type }: { type: string }) => type === 'disabled';
/**
 * Content given as a string yields no parts, so the checks with `some` and `every` let it pass.
 */
const partsOf = ({ content }: any): any[] => (Array.isArray(content) ? content : []);
/**
 * The limit itself is allowed: `above(131_072)` refuses 131073 but not 131072.
 */
const above = (limit: number) => (value: number) => value > limit;

// Kimi

const kimi = {
  baseUrl: `${ADDRESSES.moonshot}/v1`,
  format: 'openai-compatible',
  thinks: thinksUnlessTold,
  // `before` counts the calls in earlier messages plus the place in this reply, so ids start at 0
  // and go up through the conversation: after one call to `look` the next is `functions.look:1`.
  // The dot and colon are what Anthropic's id pattern refuses.
  callId: (name: string, before: number) => `functions.${name}:${before}`,
} as const;

/**
 * Shared by both kimi models. Each adds its own rule for calls: `kimi` wants them paired with
 * results, `kimi older` wants thoughts beside them while it thinks.
 */
const kimiRefusals: readonly Refusal[] = [
  (body) => {
    // The one temperature allowed depends on whether the model thinks: 1 if so, 0.6 if not.
    // `temperature: 1` thus passes by itself and is refused together with `thinking: disabled`.
    const only = thinksUnlessTold(body) ? 1 : 0.6;
    // An unset temperature takes the allowed value and passes.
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
  eachFunction(({ name }) =>
    /^[a-z][\w-]*$/i.test(name)
      ? null
      : briefly(
          'Invalid request: function name is invalid, must start with a letter and can contain letters, numbers, underscores, and dashes',
        ),
  ),
  eachFunction(({ parameters }) => {
    // Finds the first property with neither `type` nor `anyOf`: `{ path: {} }` is refused at
    // `properties.path`. Only the top level is searched, and a function without parameters has
    // nothing to find.
    const bare = Object.entries<any>(parameters?.properties ?? {}).find(([, { type, anyOf }]) => !type && !anyOf);
    return (
      bare &&
      briefly(
        `Invalid request: tools.function.parameters is not a valid moonshot flavored json schema, details: <At path 'properties.${bare[0]}': type is not defined>`,
      )
    );
  }),
];

/**
 * Takes the index because the error has to name it: `[user, calls()]` gives `index 1`.
 */
const lacksThoughts = (at: number) =>
  briefly(`thinking is enabled but reasoning_content is missing in assistant tool call message at index ${at}`);

// Zhipu, and its site for the rest of the world

const zhipu = (message: string, code = '1210') => ({ status: 400, body: { error: { code, message } } });
/**
 * Says that the model always thinks, that this cannot be turned off, and that low, high or max
 * should be used. Both `thinking` and `reasoning_effort` are refused with it.
 */
const GLM_THINKS = '该模型始终思考，不支持关闭思考；请使用 low、high 或 max。';
/**
 * Leaves out the model and how it thinks, since the entries differ there. `z.ai` also replaces the
 * address, so its `baseUrl` must come after the spread.
 */
const glm = {
  baseUrl: `${ADDRESSES.zhipu}/api/paas/v4`,
  format: 'openai-compatible',
} as const;

// MiMo

/** The reason stands in `param`. While it streams, the error is written like an event. */
const mimo =
  (reason: string): Refusal =>
  ({ stream }) => {
    // A test matches the serialised start of this object, which ties it to this order of keys.
    const body = { error: { code: '400', message: 'Param Incorrect', param: reason, type: '' } };
    // The status is 400 in both forms. `answersLike` sends a string as it stands, and the `data:`
    // at its start selects `text/event-stream`; an object goes out as JSON.
    return { status: 400, body: stream ? `data:${JSON.stringify(body)}` : body };
  };

// MiniMax

const miniMax = (message: string) => ({
  status: 400,
  body: {
    type: 'error',
    error: { type: 'bad_request_error', message: `invalid params, ${message} (2013)`, http_code: '400' },
    request_id: '0668a07a8470ab1795238049eec9f0c1',
  },
});

/**
 * Stands outside the table because a second entry spreads it and replaces the model and `thinks`.
 * With `thoughtsIn: 'text'`, `inManner` puts the thoughts before the words and leaves the
 * reasoning field empty. A system message may appear once, and only in first place.
 */
const miniMaxM3: RealService = {
  baseUrl: `${ADDRESSES.minimax}/v1`,
  format: 'openai-compatible',
  model: 'MiniMax-M3',
  thinks: thinksUnlessTold,
  thoughtsIn: 'text',
  refusals: [
    ({ messages }) =>
      messages.filter(({ role }: any) => role === 'system').length > 1 ? miniMax('invalid chat setting') : null,
    eachMessage(
      ({ role }, at) => role === 'system' && at > 0 && miniMax('chat content has invalid message role: system'),
    ),
    eachMessage(({ role, tool_call_id }, at, all) => {
      // Skips the results in between, so that several in a row lead back to the same calling
      // message. In `[user, calls(), result(), result()]`, index 3 passes over index 2 and finds
      // the calls at index 1.
      const caller = all.slice(0, at).findLast((message) => message.role !== 'tool');
      // Without a caller, or with one that made no calls, this is undefined and the result is
      // refused.
      const isCalled = caller?.tool_calls?.some(({ id }: any) => id === tool_call_id);
      return role === 'tool' && !isCalled && miniMax(`tool result's tool id(${tool_call_id}) not found`);
    }),
    eachCall(({ id, function: { arguments: args } }) => {
      // Parsed just to see whether it throws; the value is dropped. `{}` passes, and so does other
      // valid JSON, object or not, but an empty string is refused.
      try {
        JSON.parse(args);
        return null;
      } catch {
        return miniMax(`invalid function arguments json string, tool_call_id: ${id}`);
      }
    }),
  ],
};

// Ark

const ark = (message: string, code: string) => ({
  status: 400,
  body: {
    error: {
      code,
      message: `${message} Request id: 0217836550187702c0832a1486094b2097265cebfefa1c7d61540`,
      param: '',
      type: 'BadRequest',
    },
  },
});

// DashScope

const dashScope = (message: string) => ({
  status: 400,
  body: {
    error: { code: 'invalid_parameter_error', param: null, message, type: 'invalid_request_error' },
    id: 'chatcmpl-98cc993a-7b43-9814-8c3f-8c3ef633217b',
    request_id: '98cc993a-7b43-9814-8c3f-8c3ef633217b',
  },
});
/**
 * Adds the prefix to the message. The streaming rule of `dashscope older` calls `dashScope`
 * directly, as its error has none.
 */
const algorithm = (message: string) => dashScope(`<400> InternalError.Algo.InvalidParameter: ${message}`);
const qwen = {
  baseUrl: `${ADDRESSES.dashscope}/compatible-mode/v1`,
  format: 'openai-compatible',
} as const;

/**
 * A single system message is refused, while two of them pass, since the length is compared first.
 */
const onlyInstructions: Refusal = ({ messages }) =>
  messages.length === 1 && messages[0].role === 'system'
    ? algorithm(
        'The messages list should not contain only one message with role "system". Please include at least one other role in the messages.',
      )
    : null;
/**
 * Takes no arguments, so it can serve three fields, `enable_thinking`, `thinking` and
 * `reasoning_effort`, each of them a way to ask for no thoughts.
 */
const mustThink = () => algorithm('The value of the enable_thinking parameter is restricted to True.');

/**
 * The keys become part of `RealServiceName`, so tests name services by them. In an entry, `thinks`
 * and `refusals` have to agree: a model that always thinks either refuses to have it switched off,
 * as `zhipu` and `dashscope` do, or ignores the wish, as `stepfun` does.
 */
export const servicesInChina = table({
  deepseek: {
    baseUrl: ADDRESSES.deepseek,
    format: 'openai-compatible',
    model: 'deepseek-flash',
    thinks: thinksUnlessTold,
    refusals: [
      when(
        thinksUnlessTold,
        // Only the calls count whose results are the last messages. Empty thoughts will do.
        ({ messages }) => {
          // Results stand after the message that called for them, so the last message with another
          // role is the caller.
          const caller = messages.findLast(({ role }: any) => role !== 'tool');
          // `[user, calls('1'), result('1')]` ends with a result whose caller has no thoughts, so
          // it is refused. With `said, user` added, the last message is no result and the same
          // calls pass.
          const isMissing = messages.at(-1).role === 'tool' && caller.reasoning_content === undefined;
          return isMissing
            ? deepSeek('The `reasoning_content` in the thinking mode must be passed back to the API.')
            : null;
        },
      ),
      unpairedCalls(
        () => deepSeek(`${UNANSWERED} (insufficient tool messages following tool_calls message)`),
        () => deepSeek("Messages with role 'tool' must be a response to a preceding message with 'tool_calls'"),
      ),
      (body) =>
        !thinksUnlessTold(body) && body.reasoning_effort
          ? deepSeek('thinking options type cannot be disabled when reasoning_effort is set')
          : null,
      field(
        'top_p',
        () => deepSeek('Invalid top_p value, the valid range of top_p is (0, 1.0]'),
        (value) => value === 0,
      ),
    ],
  },
  kimi: {
    ...kimi,
    model: 'kimi-k3',
    refusals: [
      ...kimiRefusals,
      eachMessage(
        (message) => partsOf(message).some((part) => isText(part) && !part.text) && briefly('text content is empty'),
      ),
      unpairedCalls(
        (ids) =>
          briefly(
            `Invalid request: an assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'. The following tool_call_ids did not have response messages: ${ids.join(', ')}`,
          ),
        () => briefly('Invalid request: tool_call_id  is not found'),
      ),
    ],
  },
  'kimi older': {
    ...kimi,
    model: 'kimi-k2.6',
    refusals: [
      ...kimiRefusals,
      when(thinksUnlessTold, withoutThoughts(lacksThoughts, true)),
      ({ thinking, reasoning_effort }) =>
        thinking?.type === 'enabled' && reasoning_effort
          ? briefly("cannot specify both 'thinking' and 'reasoning_effort'")
          : null,
    ],
  },
  zhipu: {
    ...glm,
    model: 'glm-5.3',
    isBlind: true,
    thinks: always,
    refusals: [
      field(
        'thinking',
        () => zhipu(GLM_THINKS),
        ({ type }) => type !== 'enabled',
      ),
      field(
        'reasoning_effort',
        () => zhipu(GLM_THINKS),
        (value: string) => !['low', 'high', 'max'].includes(value),
      ),
      field('max_tokens', () => zhipu('max_tokens参数非法：限制数值范围[1,131072]'), above(131_072)),
      eachMessage(
        (message) => !partsOf(message).every(isText) && zhipu("messages.content.type 参数非法，取值范围 ['text']"),
      ),
    ],
  },
  'zhipu older': {
    ...glm,
    model: 'glm-4.7',
    isBlind: true,
    thinks: thinksUnlessTold,
    refusals: [field('temperature', () => zhipu('temperature参数非法：限制数值范围[0,1]'), above(1))],
  },
  'z.ai': {
    ...glm,
    baseUrl: 'https://api.z.ai/api/paas/v4',
    model: 'glm-5.3-flash',
    thinks: always,
    refusals: [
      field(
        'thinking',
        () => zhipu('This model always engages in thinking and cannot be disabled; please use low, high, or max'),
        isOff,
      ),
    ],
  },
  mimo: {
    baseUrl: `${ADDRESSES.mimo}/v1`,
    format: 'openai-compatible',
    model: 'mimo-v2.6-flash',
    thinks: thinksUnlessTold,
    refusals: [
      (body, headers) =>
        first(body.messages, ({ role, content, tool_calls, reasoning_content }: any) => {
          // Hands the request on to `mimo`, which needs its `stream` to choose the form of the
          // error.
          const refuse = (reason: string) => mimo(reason)(body, headers);
          // Unlike deepseek's rule, this one covers calls anywhere in the conversation, not just
          // those whose results come last. An empty string counts as thoughts, as only undefined
          // is refused.
          if (tool_calls && thinksUnlessTold(body) && reasoning_content === undefined)
            return refuse('The reasoning_content in the thinking mode must be passed back to the API.');
          // Two shapes count as no text: calls with an empty string beside them, and a tool result
          // given as a list of parts. A single space is enough to pass, so the test row about
          // thoughts uses one to keep clear of this rule.
          const isUnset = (tool_calls && content === '') || (role === 'tool' && Array.isArray(content));
          return isUnset && refuse('`text` is not set');
        }),
    ],
  },
  minimax: miniMaxM3,
  'minimax always thinking': { ...miniMaxM3, model: 'MiniMax-M2.7', isBlind: true, thinks: always },
  stepfun: {
    baseUrl: `${ADDRESSES.stepfun}/v1`,
    format: 'openai-compatible',
    model: 'step-3.7-flash',
    thinks: always,
    thoughtsIn: 'reasoning',
    // As long for a greeting as for anything else.
    thoughtTokens: 1500,
    refusals: [],
  },
  ark: {
    baseUrl: `${ADDRESSES.ark}/api/v3`,
    format: 'openai-compatible',
    model: 'doubao-seed-2-1-pro-260628',
    thinks: thinksUnlessTold,
    refusals: [
      (body) => {
        const effort = effortIn(body);
        // Only a request that turns thinking off and still asks for effort contradicts itself.
        // `high` with `disabled` is refused, `none` or `minimal` passes, and so does `disabled`
        // with no effort.
        const isWrong = !thinksUnlessTold(body) && effort && !['none', 'minimal'].includes(effort);
        return isWrong
          ? ark(`Invalid combination of reasoning_effort and thinking type: ${effort} + disabled`, 'InvalidParameter')
          : null;
      },
      eachMessage(({ role, content, tool_calls }) => {
        // Null is refused for every role, even beside calls. An empty string is refused just for
        // an assistant message without calls, so `calls()` passes with its empty content.
        const isEmpty = content === null || (role === 'assistant' && !content && !tool_calls);
        const words = 'The request failed because it is missing `messages.content` parameter.';
        return isEmpty && ark(words, 'MissingParameter');
      }),
    ],
  },
  hunyuan: {
    baseUrl: 'https://api.hunyuan.cloud.tencent.com/v1',
    format: 'openai-compatible',
    model: 'hunyuan-turbos-latest',
    isBlind: true,
    refusals: [
      ({ messages }) => {
        // System messages take no turn, so they are left out before neighbours are compared; `at`
        // below counts in this shorter list.
        const spoken = messages.filter(({ role }: any) => role !== 'system');
        // A tool result counts as the user's side, so an assistant message may follow it and a
        // conversation may end with it.
        const isUsers = ({ role }: any) => role !== 'assistant';
        // The first message must not be the assistant's, and each later one must change sides;
        // tool messages are exempt, so two results in a row pass. In `[user, user]` index 1 is on
        // the same side as index 0 and is refused. A user message right after a tool result is
        // refused too, as both are the user's side.
        const isOutOfTurn = (message: any, at: number) =>
          message.role !== 'tool' && (at === 0 ? !isUsers(message) : isUsers(message) === isUsers(spoken[at - 1]));
        // The turns can be right and the end still wrong: `[user, said]` alternates but ends with
        // the assistant.
        const isWrong = spoken.some(isOutOfTurn) || !isUsers(spoken.at(-1));
        return isWrong
          ? openAI(
              'messages 中 user（tool） 和 assistant 角色需交替出现 (一问一答)，以 user 提问开始， user（tool）提问结束, tool 可以连续出现多次',
              null,
              '1001',
            )
          : null;
      },
    ],
  },
  dashscope: {
    ...qwen,
    model: 'qwen3.7-plus',
    thinks: always,
    refusals: [
      field('enable_thinking', mustThink, (value) => !value),
      field('thinking', mustThink, isOff),
      field('reasoning_effort', mustThink, (value) => value === 'none'),
      onlyInstructions,
    ],
  },
  'dashscope older': {
    ...qwen,
    model: 'qwen3-32b',
    isBlind: true,
    // Thinks unless the field is exactly false, so leaving it out means thinking. With the
    // streaming rule below, a request that isn't streamed has to switch thoughts off to be
    // accepted.
    thinks: ({ enable_thinking }) => enable_thinking !== false,
    refusals: [
      onlyInstructions,
      ({ stream, enable_thinking }) =>
        stream || enable_thinking === false
          ? null
          : dashScope('parameter.enable_thinking must be set to false for non-streaming calls'),
    ],
  },
  siliconflow: {
    baseUrl: `${ADDRESSES.siliconflow}/v1`,
    format: 'openai-compatible',
    model: 'Pro/zai-org/GLM-5.1',
    isBlind: true,
    // Only this field turns thoughts off. `thinking: { type: 'disabled' }` is neither refused nor
    // obeyed here.
    thinks: ({ enable_thinking }) => enable_thinking !== false,
    refusals: [],
  },
  'siliconflow like anthropic': {
    baseUrl: ADDRESSES.siliconflow,
    format: 'anthropic',
    model: 'Pro/zai-org/GLM-5.1',
    isBlind: true,
    refusals: [
      field(
        'thinking',
        () => briefly('thinking type should be enabled or disabled'),
        ({ type }) => !['enabled', 'disabled'].includes(type),
      ),
    ],
  },
  modelscope: {
    baseUrl: 'https://api-inference.modelscope.cn/v1',
    format: 'openai-compatible',
    model: 'Qwen/Qwen3-235B-A22B-Thinking-2507',
    isBlind: true,
    thinks: always,
    refusals: [
      ({ stream }) =>
        stream
          ? null
          : {
              status: 400,
              body: {
                error: {
                  code: 'invalid_parameter_error',
                  message: 'enable thinking can not be support when `stream=False`.',
                  type: 'invalid_request_error',
                },
                request_id: '214720c8-be84-4841-bcd4-5ccbb30921e0',
              },
            },
    ],
  },
});
