/*
 * Checks how failures are brought into one form: a code that decides about alerts and retries, the
 * service's own words, and the time it wants to be left alone. Replies go through
 * inferApiErrorCode, extractProviderErrorMessage and retryDelayIn, with parseErrorReply in front
 * where the body is raw text. Thrown values go through toClientApiError, which tries its own
 * patterns first and asks inferApiErrorCode about the rest. The cases share no state, so a new
 * wording of a service is one more row.
 */
import { expect, test } from 'vitest';
import { ClientApiError, toClientApiError } from './client-api-error.ts';
import { inferApiErrorCode, retryDelayIn } from './reply-errors.ts';
import { extractProviderErrorMessage, parseErrorReply } from './reply-words.ts';

/** How OpenRouter passes on what a maker has said. */
const relayed = (raw: string) => ({ error: { message: 'Provider returned error', code: 400, metadata: { raw } } });

// Each row has a status, a payload and the code expected. What the payload says outranks the
// status: a 401 can mean a spent allowance or a missing model, and a 200 with a base_resp is a
// failure too. A bare status decides only where nothing else does. An unknown code such as
// InvalidParameter is passed on trimmed, but a number isn't, not even as text: '3230' with a 400
// gives BAD_REQUEST. LOCAL_SERVER_UNAUTHORIZED isn't taken over from a body either, since that
// code belongs to the local server.
test.each([
  ['a code of the reply itself', 400, { code: ' InvalidParameter ' }, 'InvalidParameter'],
  ['DashScope: key', 401, { code: 'InvalidApiKey', message: 'Invalid API-key provided.' }, 'APP_KEY_INVALID'],
  ['DashScope: unpaid', 400, { code: 'Arrearage', message: 'Access denied' }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['the same in a chat', 400, { error: { code: 'Arrearage', message: 'Access denied' } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['a 429 about money', 429, { error: { code: '1113', message: '余额不足，请充值。' } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  [
    'xAI: key',
    400,
    { code: 'Client specified an invalid argument', error: 'Incorrect API key provided: sk***al.' },
    'APP_KEY_INVALID',
  ],
  ['Mistral: a number as text', 400, { code: '3230', message: 'Unexpected role' }, 'BAD_REQUEST'],
  ['DeepSeek: blocked content', 400, { error: { message: 'Content Exists Risk' } }, 'MODEL_DECLINED'],
  ['DashScope: blocked content', 400, { error: { code: 'data_inspection_failed' } }, 'MODEL_DECLINED'],
  [
    'OpenAI: a region without service',
    403,
    { error: { message: 'Country, region, or territory not supported' } },
    'REGION_EXCLUDED',
  ],
  [
    'Google: the same',
    400,
    { error: { message: 'User location is not supported for the API use.' } },
    'REGION_EXCLUDED',
  ],
  ['Anthropic: the same', 403, { error: { type: 'forbidden', message: 'Request not allowed' } }, 'REGION_EXCLUDED'],
  ['a field that is called location', 400, { error: { message: 'location: format not supported' } }, 'BAD_REQUEST'],
  [
    'a number, which is no code',
    403,
    { code: 30001, message: 'Your balance is insufficient' },
    'MINIMAX_QUOTA_EXHAUSTED',
  ],
  ['a body that plays the lapsed login', 401, { code: 'LOCAL_SERVER_UNAUTHORIZED' }, 'APP_KEY_INVALID'],
  ['a key whose allowance is spent', 401, { error: { message: '该令牌额度已用尽' } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['a missing model behind a 401', 401, { error: { code: 'model_not_found' } }, 'MODEL_NOT_FOUND'],
  ['a missing model in words', 404, { error: 'The model `x` does not exist' }, 'MODEL_NOT_FOUND'],
  ['Anthropic: a missing model', 404, { error: { message: 'model: claude-x' } }, 'MODEL_NOT_FOUND'],
  ['a refused key inside detail', 403, { detail: { error: { message: 'API key is invalid' } } }, 'APP_KEY_INVALID'],
  ['MiniMax: key', 200, { base_resp: { status_code: 1004 } }, 'APP_KEY_INVALID'],
  ['MiniMax: quota', 200, { base_resp: { status_code: 1008 } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['MiniMax: rate', 200, { base_resp: { status_code: 1002 } }, 'RATE_LIMITED'],
  ['a 429 about an exceeded limit', 429, { error: { message: 'Limit exceeded' } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['a 429 about an exceeded rate', 429, { error: { message: 'Rate limit exceeded' } }, 'RATE_LIMITED'],
  [
    'an own code of a provider’s, whose words say more',
    403,
    { code: 'permission-denied', error: 'Content violates usage guidelines.' },
    'MODEL_DECLINED',
  ],
  [
    'MiniMax: blocked content',
    200,
    { base_resp: { status_code: 1026, status_msg: 'new_sensitive' } },
    'MODEL_DECLINED',
  ],
  [
    'a code behind a message that quotes the whole talk',
    400,
    { error: { message: `Refused: ${'早。'.repeat(20_000)}`, code: 'context_length_exceeded' } },
    'CONTEXT_TOO_LONG',
  ],
  ['our own server', 413, { ok: false, code: 'BODY_TOO_LARGE', message: '太长' }, 'BODY_TOO_LARGE'],
  ['a plain 413', 413, null, 'CONTEXT_TOO_LONG'],
  ['a plain 429', 429, null, 'RATE_LIMITED'],
  ['a plain 410', 410, null, 'SERVICE_ENDED'],
  ['a plain 503', 503, null, 'UPSTREAM_UNAVAILABLE'],
  ['a plain 400', 400, {}, 'BAD_REQUEST'],
  ['nothing to go by', 404, 'text', 'REQUEST_FAILED'],
])('code of a failed reply: %s', (_, status, payload, code) => {
  // The raw body isn't given here, so status and payload have to suffice. In the row with the
  // quoted talk the message runs to over 40,000 characters, and the code behind it must still be
  // found.
  expect(inferApiErrorCode(status, payload)).toBe(code);
});

/** Statuses differ: the words alone have to tell. */
test.each([
  [
    'RATE_LIMITED',
    'Rate limit reached for gpt-6 on tokens per min (TPM): Limit 30000, Used 29000. Please try again in 1.2s. You can increase your rate limit by adding a payment method at https://platform.openai.com/account/billing.',
  ],
  [
    'RATE_LIMITED',
    'You exceeded your current quota, please check your plan and billing details. Quota exceeded for metric: free_tier_requests, limit: 10. Please retry in 34.07s.',
  ],
  ['RATE_LIMITED', 'Your request exceeded the token rate limit of your pricing tier. Please retry after 6 seconds.'],
  ['RATE_LIMITED', '您的账户已达到速率限制，请您控制请求频率'],
  ['RATE_LIMITED', '每分钟的额度已用满，请 3 秒后重试'],
  ['MINIMAX_QUOTA_EXHAUSTED', '今日额度已用满，请 30000 秒后重试'],
  ['MINIMAX_QUOTA_EXHAUSTED', 'Rate limit reached on requests per day (RPD): Limit 200. Please try again in 7m12s.'],
  [
    'CONTEXT_TOO_LONG',
    'Request too large for model `x` on tokens per minute (TPM): Limit 8000, Requested 42136, please reduce your message size and try again. Need more tokens? https://console.groq.com/settings/billing',
  ],
  ['CONTEXT_TOO_LONG', 'This model’s maximum context length is 131072 tokens. However, you requested 140000 tokens.'],
  ['CONTEXT_TOO_LONG', 'prompt is too long: 208310 tokens > 200000 maximum'],
  ['CONTEXT_TOO_LONG', 'the request exceeds the available context size, try increasing it'],
  ['CONTEXT_TOO_LONG', 'The input token count (1048577) exceeds the maximum number of tokens allowed (1048576).'],
  ['CONTEXT_TOO_LONG', 'Range of input length should be [1, 30720]'],
  ['CONTEXT_TOO_LONG', '输入内容超出模型的最大长度'],
  ['MODEL_NOT_FOUND', 'The supported API model names are deepseek-flash, but you passed deepseek-chat.'],
  ['MODEL_NOT_FOUND', 'The model `llama-3.3-70b-versatile` has been decommissioned and is no longer supported.'],
  ['MODEL_NOT_FOUND', 'Not found the model kimi-k2.5 or Permission denied'],
  ['REGION_EXCLUDED', 'This model is not available in your region.'],
  ['MODEL_NOT_FOUND', 'Model disabled.'],
  ['CONTEXT_TOO_LONG', 'length of prompt_tokens (40000) must be less than max_seq_len (32768).'],
  ['MINIMAX_QUOTA_EXHAUSTED', 'Daily limit reached'],
  ['UPSTREAM_UNAVAILABLE', 'The model has crashed without additional information. (Exit code: null)'],
  ['APP_KEY_INVALID', 'Your API key was reported as leaked. Please use another API key.'],
  ['MINIMAX_QUOTA_EXHAUSTED', '已达到 5 小时的使用上限。您的限额将在 12:00 重置。'],
  ['MODEL_DECLINED', 'The response was filtered due to the prompt triggering our content management policy.'],
  // What another form of the request would mend
  ['BAD_REQUEST', '`temperature` is deprecated for this model.'],
  [
    'BAD_REQUEST',
    '“tool_calls” must be followed by tool messages (insufficient tool messages following tool_calls message)',
  ],
  ['BAD_REQUEST', 'Invalid ‘messages[3].tool_calls[0].id’: string too long. Expected a string with maximum length 40.'],
])('what the words of a refusal mean: %s, %s', (code, message) => {
  // A 400 without telling words gives BAD_REQUEST, so any other code here comes from the message.
  // Similar wordings part by what would help. With limit 30000 and 29000 used, waiting is enough:
  // RATE_LIMITED. With limit 8000 and 42136 requested, no wait helps: CONTEXT_TOO_LONG. A limit
  // per day counts as quota even if the wait is only 7m12s. The last rows must stay BAD_REQUEST,
  // as their words on tool messages or maximum length only resemble those of other causes.
  expect(inferApiErrorCode(400, { error: { message } })).toBe(code);
});

test('what an error quotes of the conversation isn’t taken for its reason', () => {
  // The input field repeats what was sent, with phrases that would elsewhere mean a long context,
  // a missing model or a wait. The same text is also passed as the raw body, and must not count
  // there either.
  const payload = {
    detail: [{ loc: ['body', 'thinking'], msg: 'Extra inputs', input: 'context length, model not found, 3 秒后见' }],
  };
  expect(inferApiErrorCode(422, payload, JSON.stringify(payload))).toBe('BAD_REQUEST');
});

test.each([
  ['Please try again in 1.2s. Visit', 1200],
  ['Please try again in 7m12.5s.', 432_500],
  ['try again in 120ms', 120],
  ['please try again after 6 seconds', 6000],
  ['{"@type":"google.rpc.RetryInfo","retryDelay": "34s"}', 34_000],
  ['请求过多，请在 20 秒后重试', 20_000],
  ['{"error":{"message":"Loading model","code":503}}', 20_000],
  ['Please try again later. Limit 8000', 0],
])('how long a service wants to be left alone: %s', (text, delay) => {
  // Results are in milliseconds: 7m12.5s is 7 × 60,000 + 12,500 = 432,500. A model that is still
  // loading gets 20,000 though no time is named, and 0 means that the service hasn't said. As a
  // retryAfterMs, 432,500 would exceed the minute that pauseBeforeRetry allows, which then keeps
  // to the usual pause.
  expect(retryDelayIn(text)).toBe(delay);
});

// Services put their words in different places, and these rows fix which one wins: base_resp
// before error, detail before msg, and a blank message gives way to the next. Of a loc only the
// field is kept, so body and thinking become "thinking: Extra inputs". A param replaces the
// message when it holds the explanation, but not when it merely names a field such as
// reasoning_effort. Relayed errors are unwrapped through several layers of JSON, and an empty raw
// falls back to the outer message.
test.each([
  [{ base_resp: { status_msg: 'first' }, error: { message: 'second' } }, 'first'],
  [{ error: { message: ' ' }, message: ' second ' }, 'second'],
  [{ error: 'as text' }, 'as text'],
  [{ detail: { message: 'wrapped' }, msg: 'last' }, 'wrapped'],
  [[{ error: { message: 'in a list' } }], 'in a list'],
  [{ detail: [{ msg: 'a list' }] }, 'a list'],
  [{ detail: [{ loc: ['body', 'thinking'], msg: 'Extra inputs' }] }, 'thinking: Extra inputs'],
  [{ detail: { error: 'a record' } }, 'a record'],
  [{ errors: { message: 'many' } }, 'many'],
  [{ error_code: 336_007, error_msg: 'another name' }, 'another name'],
  [{ Response: { Error: { Code: 'X', Message: 'in capitals' } } }, 'in capitals'],
  [{ status: 400, title: 'Validation', detail: 'Unsupported parameter' }, 'Unsupported parameter'],
  [{ error: 'An internal server error occurred', details: '403 from upstream' }, '403 from upstream'],
  [{ error: { message: 'Param Incorrect', param: 'Unsupported model x' } }, 'Unsupported model x'],
  [{ error: { message: 'Unsupported value', param: 'reasoning_effort' } }, 'Unsupported value'],
  [relayed('slow down'), 'slow down'],
  [relayed(JSON.stringify(relayed('{"error":{"message":"from the maker"}}'))), 'from the maker'],
  [relayed(''), 'Provider returned error'],
  [null, ''],
])('provider text in %j', (payload, text) => {
  expect(extractProviderErrorMessage(payload)).toBe(text);
});

test.each([
  ['data:{"error":{"message":"Param Incorrect","param":"`text` is not set"}}', '`text` is not set'],
  ['event: error\ndata: {"message":"as an event"}\n\n', 'as an event'],
  ['"Invalid token"', 'Invalid token'],
  [' upstream connect error ', 'upstream connect error'],
  ['<html>\r\n<head><title>502 Bad Gateway</title></head><body>…</body></html>', '502 Bad Gateway'],
  ['<html><body>…</body></html>', ''],
])('provider text in the body %s', (body, text) => {
  // These bodies aren't plain JSON objects, so both the parsed and the raw form are passed. A page
  // without a title has to give an empty text, as users would otherwise read markup.
  expect(extractProviderErrorMessage(parseErrorReply(body), body)).toBe(text);
});

test('long error responses are cut', () => {
  const words = '未知 model '.repeat(500_000);
  // The message has 4.5 million characters, yet holds no phrase that tells a cause, so the status
  // 500 decides.
  expect(inferApiErrorCode(500, { message: words }, words)).toBe('UPSTREAM_UNAVAILABLE');
  expect(extractProviderErrorMessage({ message: words }).length).toBeLessThan(5000);
});

// Only the branches for timeouts and lost connections set retryable; even the 503 leaves it false.
// "Load failed" fits no pattern and is recognised as a TypeError. The missing address begins like
// the missing key, but has no "key" in it and ends as UNKNOWN_ERROR. The hard deadline says 请求超过,
// not 请求超时, so it isn't taken for a timeout that may be tried again. Values without a message are
// read as text themselves, and undefined as an empty one.
test.each([
  ['a stop', new DOMException('stopped', 'AbortError'), 'REQUEST_TIMEOUT', true],
  ['an idle stream', new Error('流式读取超时（timeout）：120 秒'), 'REQUEST_TIMEOUT', true],
  ['nobody answered', new TypeError('Load failed'), 'NETWORK_ERROR', true],
  ['a missing key', new Error('请先在设置中填写 API Key'), 'APP_KEY_MISSING', false],
  ['a missing address', new Error('请先在设置中填写 API Base URL'), 'UNKNOWN_ERROR', false],
  ['the hard deadline', new Error('对话请求超过 8 分钟没有返回，已停止等待。'), 'UNKNOWN_ERROR', false],
  ['a failure with a status', Object.assign(new Error(''), { status: 503 }), 'UPSTREAM_UNAVAILABLE', false],
  ['a text', 'quota', 'MINIMAX_QUOTA_EXHAUSTED', false],
  ['nothing', undefined, 'UNKNOWN_ERROR', false],
])('any failure becomes a ClientApiError: %s', (_, failure, code, retryable) => {
  expect(toClientApiError(failure)).toMatchObject({ name: 'ClientApiError', code, retryable });
});

test('a ClientApiError is returned unchanged', () => {
  const error = new ClientApiError('RATE_LIMITED', 'slow down');
  // It must be the same object, since layers convert again what may already be converted.
  // pauseBeforeRetry does so and then reads retryAfterMs, which a new error made from the message
  // would lack.
  expect(toClientApiError(error)).toBe(error);
});
