import { expect, test } from 'vitest';
import { ClientApiError, toClientApiError } from './client-api-error.ts';
import { extractProviderErrorMessage, inferApiErrorCode } from './reply-errors.ts';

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
  ['a missing model behind a 401', 401, { error: { code: 'model_not_found' } }, 'MODEL_NOT_FOUND'],
  ['a missing model in words', 404, { error: 'The model `x` does not exist' }, 'MODEL_NOT_FOUND'],
  ['Anthropic: a missing model', 404, { error: { message: 'model: claude-x' } }, 'MODEL_NOT_FOUND'],
  ['a refused key inside detail', 403, { detail: { error: { message: 'API key is invalid' } } }, 'APP_KEY_INVALID'],
  ['MiniMax: key', 200, { base_resp: { status_code: 1004 } }, 'APP_KEY_INVALID'],
  ['MiniMax: quota', 200, { base_resp: { status_code: 1008 } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['MiniMax: rate', 200, { base_resp: { status_code: 1002 } }, 'RATE_LIMITED'],
  ['a 429 about an exceeded limit', 429, { error: { message: 'Limit exceeded' } }, 'MINIMAX_QUOTA_EXHAUSTED'],
  ['a 429 about an exceeded rate', 429, { error: { message: 'Rate limit exceeded' } }, 'RATE_LIMITED'],
  ['a plain 429', 429, null, 'RATE_LIMITED'],
  ['a plain 503', 503, null, 'UPSTREAM_UNAVAILABLE'],
  ['a plain 400', 400, {}, 'BAD_REQUEST'],
  ['nothing to go by', 404, 'text', 'REQUEST_FAILED'],
])('code of a failed reply: %s', (_, status, payload, code) => {
  expect(inferApiErrorCode(status, payload)).toBe(code);
});

test.each([
  [{ base_resp: { status_msg: 'first' }, error: { message: 'second' } }, 'first'],
  [{ error: { message: ' ' }, message: ' second ' }, 'second'],
  [{ error: 'as text' }, 'as text'],
  [{ detail: { message: 'wrapped' }, msg: 'last' }, 'wrapped'],
  [[{ error: { message: 'in a list' } }], 'in a list'],
  [{ detail: [{ msg: 'a list' }] }, ''],
  [null, ''],
])('provider text in %j', (payload, text) => {
  expect(extractProviderErrorMessage(payload)).toBe(text);
});

test('long error responses are cut', () => {
  const words = '未知 model '.repeat(500_000);
  expect(inferApiErrorCode(500, { message: words }, words)).toBe('UPSTREAM_UNAVAILABLE');
  expect(extractProviderErrorMessage({ message: words }).length).toBeLessThan(5000);
});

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
  expect(toClientApiError(error)).toBe(error);
});
