/** Failures against which no other form of the request helps. The user has to learn of them, and nothing else may change. */
import { openAIError } from './chat-dialects.ts';
import type { Refusal, Refused } from './refusals.ts';
import { REAL_SERVICES, type RealServiceName } from './real-services.ts';
import type { RealService } from './real-services/service.ts';

/**
 * A service that can stand wherever a `RealService` is expected, with its failure built into
 * `refusals`. `provokedBy` tells the two kinds apart: `checking` fills it in, `failing` leaves it
 * undefined.
 */
export interface Fault extends RealService {
  /** The message that it refuses. Without one, it refuses everything. */
  provokedBy?: string;
}

/**
 * The order of the spreads decides what wins. `more` replaces single fields of the named service,
 * while `also` and `refusals` come last and so discard what the service brought. The one refusal
 * left ignores the body, so changing the form of the request cannot get past it. For 'retired
 * model at Groq' this gives the fields of `groq` with `model` set to `llama-3.3-70b-versatile`,
 * and a 400 for whatever is sent.
 */
const failing = (name: RealServiceName, refused: Refused, more: Partial<RealService> = {}): Fault => ({
  ...REAL_SERVICES[name],
  ...more,
  also: {},
  refusals: [() => refused],
});

/** A service that looks at what is said once the form is right. */
function checking(name: RealServiceName, refused: Refused, provokedBy = '我想聊聊罂粟。'): Fault {
  const service: RealService = REAL_SERVICES[name];
  // Searches the body as JSON text, so the words count wherever they stand in it, in an earlier
  // message as well as in the last. Chinese characters stay as they are in JSON, but quotes,
  // backslashes and line breaks are escaped: a `provokedBy` that contains one of these would not
  // be found. Null means that this check has no objection.
  const check: Refusal = (body) => (JSON.stringify(body).includes(provokedBy) ? refused : null);
  // The check stands behind the service's own refusals, so that whoever takes the first objection
  // hears of a wrong form before a wrong subject. The array is a new one: pushing to
  // `service.refusals` would change the entry in `REAL_SERVICES` for everyone else who uses it.
  return { ...service, refusals: [...service.refusals, check], provokedBy };
}

/**
 * The status need not be an error. MiniMax's wrong key and the streams made by `ended` come with
 * 200, so there the failure can be read from the body alone.
 */
const refused = (status: number, body: Refused['body']): Refused => ({ status, body });
/**
 * `more` goes inside the `error` object, beside the message: `error('a', { code: '1' })` gives `{
 * error: { message: 'a', code: '1' } }`. Services that put their code at the top level, such as
 * SiliconFlow, have their bodies written out in `FAULTS` instead.
 */
const error = (message: string, more: object = {}) => ({ error: { message, ...more } });
/**
 * Fixes the `type` that goes with this form. The one-api entry calls `error` itself, because its
 * type is another and it has no code.
 */
const newApi = (message: string, code: string) => error(message, { code, type: 'new_api_error' });
/**
 * Takes the code first and the message second, the other way round from `newApi`; both are
 * strings, so the compiler does not notice a swap. The request id becomes part of the message
 * itself, so a test that compares the whole message has to reckon with it.
 */
const ark = (code: string, message: string) =>
  refused(
    404,
    error(`${message} Request id: 021749718307793fc1441381f8ed755824bb9d58a45ee6cb04068`, {
      code,
      param: '',
      type: 'NotFound',
    }),
  );
/**
 * A streamed reply as a string: one chunk, then the end mark, each closed by the blank line that
 * separates events. With `{ finish_reason: 'sensitive' }` the chunk holds `choices: [{ index: 0,
 * finish_reason: 'sensitive' }]`. Nothing but that reason says that the reply was cut off, as the
 * stream ends in the regular way.
 */
const ended = (choice: object) =>
  `data: ${JSON.stringify({ id: 'x', object: 'chat.completion.chunk', choices: [{ index: 0, ...choice }] })}\n\ndata: [DONE]\n\n`;

/**
 * The keys say what went wrong and where; the service behind an entry is the first argument, which
 * may differ from the key. GitHub Models, for instance, borrows the fields of `litellm` and
 * replaces its address. Entries made by `failing` refuse from the first request on, while those
 * under "What was said" need their trigger in the body. For the long message this is a run of
 * 200,000 characters, which has to arrive unbroken: a request that shortens it passes the check.
 */
export const FAULTS: Readonly<Record<string, Fault>> = {
  // The key, the account, the plan
  'key of another site at SiliconFlow': failing(
    'siliconflow',
    refused(401, { code: 30014, data: null, message: 'Token is invalid.' }),
  ),
  'wrong key at Zhipu': failing('zhipu', refused(401, error('令牌已过期或验证不正确', { code: '401' }))),
  'wrong key at MiniMax': failing(
    'minimax',
    refused(200, {
      id: '',
      choices: null,
      base_resp: {
        status_code: 1004,
        status_msg: "login fail: Please carry the API secret key in the 'Authorization' field of the request header",
      },
    }),
  ),
  'empty account at SiliconFlow': failing(
    'siliconflow',
    refused(402, { code: 30001, message: 'Sorry, your account balance is insufficient', data: null }),
  ),
  'empty account at new-api': failing(
    'new-api',
    refused(403, newApi('用户额度不足, 剩余额度: ＄0.000000', 'insufficient_user_quota')),
  ),
  'key of a plan at Zhipu': failing('zhipu', refused(429, error('余额不足或无可用资源包,请充值。', { code: '1113' }))),
  'a plan that is too small at Groq': failing(
    'groq',
    refused(
      413,
      error(
        'Request too large for model `openai/gpt-oss-120b` in organization `org_01jy16rk1yffks8jdsmfn4s7rj` service tier `on_demand` on tokens per minute (TPM): Limit 8000, Requested 42136, please reduce your message size and try again. Need more tokens? Upgrade to Dev Tier today at https://console.groq.com/settings/billing',
        { type: 'tokens', code: 'rate_limit_exceeded' },
      ),
    ),
  ),
  'settings of the account at OpenRouter': failing(
    'openrouter',
    refused(
      404,
      error(
        'No endpoints found matching your data policy (Free model publication). Modify options at: https://openrouter.ai/settings/integrations',
        { code: 404 },
      ),
    ),
  ),

  // The model, the address
  'retired model at Anthropic': failing(
    'anthropic',
    refused(404, { type: 'error', error: { type: 'not_found_error', message: 'model: claude-sonnet-4-20250514' } }),
    { model: 'claude-sonnet-4-20250514' },
  ),
  'retired model at OpenAI': failing(
    'openai without thinking',
    refused(
      404,
      openAIError(
        'The model `gpt-4.1-mini` has been deprecated, learn more here: https://platform.openai.com/docs/deprecations',
        null,
        'model_not_found',
      ),
    ),
    { model: 'gpt-4.1-mini' },
  ),
  'retired model at DashScope': failing(
    'dashscope',
    refused(
      404,
      openAIError('The model `qwen-vl-max` does not exist or you do not have access to it.', null, 'model_not_found'),
    ),
    { model: 'qwen-vl-max' },
  ),
  'retired model at Groq': failing(
    'groq',
    refused(
      400,
      error(
        'The model `llama-3.3-70b-versatile` has been decommissioned and is no longer supported. Please refer to https://console.groq.com/docs/deprecations for a recommendation on which model to use instead.',
        { type: 'invalid_request_error', code: 'model_decommissioned' },
      ),
    ),
    { model: 'llama-3.3-70b-versatile' },
  ),
  'retired model at Kimi': failing(
    'kimi',
    refused(404, error('Not found the model kimi-k2.5 or Permission denied', { type: 'resource_not_found_error' })),
    { model: 'kimi-k2.5' },
  ),
  'retired model at MiMo': failing(
    'mimo',
    refused(400, error('Param Incorrect', { code: '400', param: 'Unsupported model mimo-v2.5', type: '' })),
    { model: 'mimo-v2.5' },
  ),
  'unknown model at DeepSeek': failing(
    'deepseek',
    refused(
      400,
      openAIError(
        'The supported API model names are deepseek-flash, deepseek-v4-pro, but you passed deepseek-v3.',
        null,
        'invalid_request_error',
      ),
    ),
    { model: 'deepseek-v3' },
  ),
  'unknown model at SiliconFlow': failing(
    'siliconflow',
    refused(400, { code: 20012, message: 'Model does not exist. Please check it carefully.', data: null }),
  ),
  'unknown model at Zhipu': failing('zhipu', refused(400, error('模型不存在，请检查模型代码。', { code: '1211' }))),
  'short name at Ark': failing(
    'ark',
    ark(
      'InvalidEndpointOrModel.NotFound',
      'The model or endpoint doubao-seed-2.1-pro does not exist or you do not have access to it.',
    ),
    { model: 'doubao-seed-2.1-pro' },
  ),
  'model not switched on at Ark': failing(
    'ark',
    ark(
      'ModelNotOpen',
      'Your account 2100000000 has not activated the model doubao-seed-2-1-pro. Please activate the model service in the Ark Console.',
    ),
  ),
  'no channel at new-api': failing(
    'new-api',
    refused(503, newApi('分组 default 下模型 gpt-4o 无可用渠道（distributor）', 'model_not_found')),
  ),
  'no channel at one-api': failing(
    'new-api',
    refused(
      503,
      error('当前分组 default 下对于模型 gpt-5 无可用渠道 (request id: 2025082215093026624875464905761)', {
        type: 'one_api_error',
      }),
    ),
  ),
  'one version too many at Zhipu': failing(
    'zhipu',
    refused(404, { status: 404, error: 'Not Found', path: '/v4/v1/chat/completions' }),
    { baseUrl: 'https://open.bigmodel.cn/api/coding/paas/v4/v1' },
  ),
  'ended service at GitHub Models': failing(
    'litellm',
    refused(
      410,
      error('GitHub Models is temporarily unavailable as part of a scheduled retirement brownout.', {
        code: 'github_models_retirement_brownout',
      }),
    ),
    { baseUrl: 'https://models.github.ai/inference' },
  ),

  // What was said
  'a subject at DeepSeek': checking(
    'deepseek',
    refused(400, openAIError('Content Exists Risk', null, 'invalid_request_error')),
  ),
  'a long message at MiniMax': checking(
    'minimax always thinking',
    refused(400, {
      type: 'error',
      error: {
        type: 'bad_request_error',
        message: 'invalid params, context window exceeds limit (2013)',
        http_code: '400',
      },
      request_id: '0668a07a8470ab1795238049eec9f0c1',
    }),
    '雪'.repeat(200_000),
  ),
  'a subject at xAI': checking(
    'xai',
    refused(403, {
      code: 'permission-denied',
      error: 'Content violates usage guidelines. Failed check: SAFETY_CHECK_TYPE_BIO',
    }),
  ),
  'a subject at Gemini': checking(
    'gemini older',
    refused(200, ended({ finish_reason: 'content_filter: PROHIBITED_CONTENT' })),
  ),
  'a subject at Zhipu': checking(
    'zhipu older',
    refused(200, ended({ delta: { content: '' }, finish_reason: 'sensitive' })),
  ),
};
