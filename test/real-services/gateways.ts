/** Gateways and relays, which pass on what makers say, and add faults of their own. */
import { ADDRESSES } from '../../common/services.ts';
import { byChance, field, openAI, withoutThoughts, type Refusal } from '../refusals.ts';
import { always, table, type RealService } from './service.ts';

/**
 * Passes "enabled" and any other type, so the gateway that uses it accepts `thinking` as long as
 * nobody tries to turn it off.
 */
const isOff = ({ type }: { type: string }) => type === 'disabled';

// OpenRouter

/** Wraps a maker's refusal, of which the message says nothing. */
const fromMaker = (provider_name: string, raw: string, code = 400, more = {}) => ({
  status: code,
  body: { error: { message: 'Provider returned error', code, metadata: { raw, provider_name, ...more } } },
});

/**
 * `reasoning.effort` wins over `reasoning_effort`: with "none" in the first and "high" in the
 * second, it doesn't think. With neither, the result is undefined, which isn't "none", so it
 * thinks. The variants below spread this entry and bring their own refusals.
 */
const openRouter: RealService = {
  baseUrl: `${ADDRESSES.openrouter}/api/v1`,
  format: 'openai-compatible',
  model: 'z-ai/glm-5.2',
  isBlind: true,
  // It knows no other switch, and refuses none.
  thinks: ({ reasoning, reasoning_effort }) => (reasoning?.effort ?? reasoning_effort) !== 'none',
  thoughtsIn: 'reasoning',
  refusals: [],
};

/**
 * One complete event of a stream, closed by the blank line. It is sent with status 200, so the
 * failure shows only inside the event, in `error` and in the finish_reason "error". Nothing
 * follows it, not even an event that ends the stream.
 */
const brokenOff = `data: ${JSON.stringify({
  id: 'gen-1',
  object: 'chat.completion.chunk',
  created: 1_783_478_615,
  model: 'nvidia/nemotron-3-ultra-550b-a55b:free',
  provider: 'Nvidia',
  error: {
    code: 502,
    message: 'Provider disconnected unexpectedly',
    metadata: { error_type: 'provider_unavailable' },
  },
  choices: [{ index: 0, delta: { content: '' }, finish_reason: 'error' }],
})}\n\n`;

/**
 * Applies a refusal only to requests that leave thinking on, and gives null for the rest. With
 * DeepSeek this means that missing thoughts are no fault once the effort is "none". It asks
 * openRouter itself, so a variant with another `thinks` would need its own wrapper. The `!` is
 * there because `thinks` is optional in the type.
 */
const whileThinking =
  (refusal: Refusal): Refusal =>
  (body, headers) =>
    openRouter.thinks!(body) ? refusal(body, headers) : null;

// Relays

const relay = (model: string, passOn: RealService['passOn']): RealService => ({
  baseUrl: `https://${model}.example/v1`,
  format: 'openai-compatible',
  model,
  refusals: [],
  ...(passOn && { passOn }),
});

/** Puts an event before the last one, which only says that the stream ends. */
const beforeEnd = (events: string[], event: string) => [...events.slice(0, -1), event, ...events.slice(-1)];

/**
 * The relays refuse nothing and change the events of a good reply instead. For new-api the pattern
 * wants a quote after the colon, so events with `"finish_reason":null` stay and the one with a
 * reason goes. agentrouter slips a null in after the second event. aihubmix turns a, b, end into
 * a, b, usage, end, and that usage event has an empty `choices`. On OpenRouter's bad day the
 * broken stream is possible only if streaming was asked for. The gateway behind Cloudflare answers
 * a missing or empty user-agent in plain text, not JSON.
 */
export const gateways = table({
  openrouter: openRouter,
  'openrouter with deepseek': {
    ...openRouter,
    model: 'deepseek/deepseek-v4-flash',
    refusals: [
      whileThinking(
        withoutThoughts(
          () =>
            fromMaker(
              'DeepSeek',
              '{"error":{"message":"The `reasoning_content` in the thinking mode must be passed back to the API.","type":"invalid_request_error","param":null,"code":"invalid_request_error"}}',
            ),
          true,
        ),
      ),
    ],
  },
  'openrouter with nvidia': {
    ...openRouter,
    model: 'nvidia/nemotron-3-ultra-550b-a55b',
    refusals: [
      field('thinking', () => fromMaker('Nvidia', '{"error":{"message":"Unsupported parameter(s): `thinking`"}}')),
    ],
  },
  'openrouter on a bad day': {
    ...openRouter,
    model: 'z-ai/glm-5.3-flash',
    refusals: [
      byChance(
        () =>
          fromMaker(
            'BaseTen',
            'z-ai/glm-5.3-flash is temporarily rate-limited upstream. Please retry shortly, or add your own key to accumulate your rate limits: https://openrouter.ai/settings/integrations',
            429,
            {
              limit_source: 'upstream_provider_shared_pool',
              remedy_hint: 'Retry shortly, add your own provider key, or route to another provider',
            },
          ),
        ({ stream }) => (stream ? { status: 200, body: brokenOff } : null),
      ),
    ],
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
  'gateway always thinking': {
    baseUrl: 'https://two.example/v1',
    format: 'openai-compatible',
    model: 'thinker',
    thinks: always,
    refusals: [field('thinking', () => openAI('Unsupported thinking type for the current model: disabled'), isOff)],
  },
  'gateway behind cloudflare': {
    baseUrl: 'https://three.example/v1',
    format: 'openai-compatible',
    model: 'm',
    refusals: [(_, headers) => (headers['user-agent'] ? null : { status: 403, body: 'error code: 1010' })],
  },
  // It drops the event that says why the reply ended, unless it is asked for a count of tokens.
  'new-api': relay('new-api', (events, { stream_options }) =>
    stream_options?.include_usage ? events : events.filter((event) => !/"finish_reason":"/.test(event)),
  ),
  agentrouter: relay('agentrouter', (events) => [...events.slice(0, 2), 'data: null\n\n', ...events.slice(2)]),
  aihubmix: relay('aihubmix', (events) =>
    beforeEnd(
      events,
      'data: {"id":"x","object":"chat.completion.chunk","choices":[],"usage":{"prompt_tokens":8,"completion_tokens":9,"total_tokens":17}}\n\n',
    ),
  ),
});
