/** Anthropic's models, and what a service that speaks its format refuses, too. */
import { ADDRESSES } from '../../common/services.ts';
import { anthropic, eachMessage, field, first, isBlank, unknownField, when, type Refusal } from '../refusals.ts';
import { randomText, table, type RealService } from './service.ts';

/**
 * The names are parted by spaces, so the first line must end in one, or `thinking` and
 * `output_config` would run together. A field outside the list is refused: `reasoning` gives
 * `reasoning: Extra inputs are not permitted`.
 */
const MESSAGES_FIELDS =
  'model messages system stream temperature top_p top_k max_tokens stop_sequences tools tool_choice thinking ' +
  'output_config metadata service_tier cache_control container inference_geo diagnostics speed';

/**
 * Kept as a string because it is both compiled and quoted in the error. `toolu_1` matches;
 * `functions.look:0` does not, for its dot and colon.
 */
const PLAIN_ID = '^[a-zA-Z0-9_-]+$';
/**
 * Content that is a plain string has no blocks, nor has a message that doesn't exist, so callers
 * may look one place before the first message or after the last.
 */
const blocks = (message: any): any[] => (Array.isArray(message?.content) ? message.content : []);
/**
 * Turns a check of one block into a refusal for the whole request. The check gets the block's
 * path, such as `messages.1.content.0`, and all messages with the index, so that it can look at
 * the neighbours; null or false lets the block pass.
 */
const eachBlock = (check: (block: any, path: string, messages: any[], at: number) => ReturnType<Refusal> | false) =>
  eachMessage((message, at, all) =>
    first(blocks(message), (block, index) => check(block, `messages.${at}.content.${index}`, all, at)),
  );

/**
 * Holds for each model here, whatever else it refuses. Three of the checks keep calls and results
 * paired: an id is used once, its result stands in the very next message, and a result names a
 * call from the message before.
 */
export const anthropicMessages: readonly Refusal[] = [
  unknownField(MESSAGES_FIELDS, (name) => anthropic(`${name}: Extra inputs are not permitted`)),
  ({ max_tokens }) => (max_tokens ? null : anthropic('max_tokens: Field required')),
  eachBlock(({ type, text }) => {
    if (type !== 'text' || !isBlank(text)) return null;
    // An empty text is falsy and told to be non-empty; one of spaces only is truthy and gets the
    // other wording.
    return anthropic(`messages: text content blocks must ${text ? 'contain non-whitespace text' : 'be non-empty'}`);
  }),
  eachBlock(({ type, id = '', tool_use_id = id }, path) => {
    // `tool_use_id` falls back to `id`, so one variable holds the id of a call or of a result, and
    // only the name in the error depends on the type.
    const name = type === 'tool_use' ? 'id' : 'tool_use_id';
    // The type is tested first, as a text block has no id and would fail the pattern with its
    // default of an empty string. A `tool_` block without an id does fail that way.
    const isWrong = type.startsWith('tool_') && !new RegExp(PLAIN_ID).test(tool_use_id);
    return isWrong && anthropic(`${path}.${type}.${name}: String should match pattern '${PLAIN_ID}'`);
  }),
  eachMessage((_, at, all) => {
    // Takes ids up to this message and no further, so that the error names the message where the
    // repeat appears. With a call `a` in messages 1 and 3, index 1 has one id and passes; index 3
    // has two ids but a set of one.
    const ids = all.slice(0, at + 1).flatMap((message) => blocks(message).flatMap(({ id }) => id ?? []));
    return new Set(ids).size < ids.length && anthropic(`messages.${at}: \`tool_use\` ids must be unique`);
  }),
  eachMessage((message, at, all) => {
    // After the last message there is nothing to read, so a call that ends the conversation counts
    // as unanswered.
    const answered = blocks(all[at + 1]).map(({ tool_use_id }) => tool_use_id);
    // Collects the unanswered ids of the message for one error, skipping blocks without an id. In
    // `[user, used('a'), user]` the next content is a string, so nothing is answered and `a` is
    // reported at `messages.1`.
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
    // The same pairing seen from the result. Blocks without a `tool_use_id` pass; a result in the
    // first message has no call before it and is refused.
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
    // A missing or empty signature gets its own error, apart from a wrong one.
    if (!signature) return anthropic(`${path}.thinking.signature: Field required`);
    return signature !== 'c2lnbmVk' && anthropic(`${path}: Invalid \`signature\` in \`thinking\` block`);
  }),
];

/**
 * Tells `field` when to refuse: a temperature of 1 passes, as does a request that names none.
 */
const notDefault = (value: number) => value !== 1;
const deprecated = (name: string) => anthropic(`\`${name}\` is deprecated for this model.`);
const thinkingRefused = (type: string) =>
  anthropic(
    `"thinking.type.${type}" is not supported for this model. Use "thinking.type.adaptive" and "output_config.effort" to control thinking behavior.`,
  );
const isOff = ({ type }: { type: string }) => type === 'disabled';

/**
 * An empty list under `also` differs from no entry: `answersLike` then answers the format and
 * refuses nothing, where a format without a list gets a 404.
 */
const claude = {
  baseUrl: ADDRESSES.anthropic,
  format: 'anthropic',
  // For programs written for OpenAI. What it doesn't know, it ignores there.
  also: { 'openai-compatible': [] },
  callId: () => `toolu_${randomText(24)}`,
} as const;

/** The models since 4.7. They decide for themselves how long they think. */
const newer = (model: string, ...more: Refusal[]): RealService => ({
  ...claude,
  model,
  // It keeps its thoughts to itself unless it is asked for a summary.
  thinks: ({ thinking }) => thinking?.type === 'adaptive' && thinking.display === 'summarized',
  refusals: [
    ...anthropicMessages,
    ...more,
    field('temperature', () => deprecated('temperature'), notDefault),
    field(
      'top_p',
      () => deprecated('top_p'),
      (value) => value < 0.99,
    ),
    field(
      'thinking',
      () => thinkingRefused('enabled'),
      ({ type }) => type === 'enabled',
    ),
    ({ messages }) =>
      messages.at(-1).role === 'assistant'
        ? anthropic(
            'This model does not support assistant message prefill. The conversation must end with a user message.',
          )
        : null,
  ],
});

/**
 * The `newer` models differ in how they take `thinking: disabled`: the first two refuse it
 * outright, the opus one only with an effort of `xhigh` or `max`.
 */
export const anthropicServices = table({
  anthropic: newer(
    'claude-sonnet-5-5',
    field(
      'thinking',
      () =>
        anthropic(
          'To turn thinking off on this model, send "thinking": {"type": "between_tools"} instead of {"type": "disabled"}. The model does not think before responding. The short updates it writes between tool calls come back as thinking blocks.',
        ),
      isOff,
    ),
  ),
  'anthropic always thinking': newer(
    'claude-opus-5-5',
    field('thinking', () => thinkingRefused('disabled'), isOff),
  ),
  'anthropic opus': newer(
    'claude-opus-5',
    when(
      ({ thinking }) => thinking?.type === 'disabled',
      field(
        'output_config',
        ({ effort }) =>
          anthropic(
            `output_config.effort '${effort}' is not supported when thinking is disabled on this model. Use effort 'high' or below, or enable thinking.`,
          ),
        ({ effort }) => ['xhigh', 'max'].includes(effort),
      ),
    ),
  ),
  'anthropic older': {
    ...claude,
    model: 'claude-haiku-4-5',
    // The reverse of the newer models: `enabled` turns thoughts on here and is refused there,
    // while `adaptive` is refused here.
    thinks: ({ thinking }) => thinking?.type === 'enabled',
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
          // Only a tool turn still in progress counts, meaning that the last message brings
          // results and this one stands right before it. In `anthropicTurn` that is index 1 of
          // three messages; earlier turns may lack thoughts.
          const isUnderWay = at === all.length - 2 && blocks(all[at + 1]).some(({ type }) => type === 'tool_result');
          // The pattern also fits `redacted_thinking`. Only the first block matters, so a thinking
          // block after a `tool_use` doesn't help.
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
});
