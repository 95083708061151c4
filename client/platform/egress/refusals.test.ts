/*
 * Turns failed replies into errors and those into what the user reads, then checks the title, the
 * message and the setting that the error points to. Every case passes through `refused`, which
 * starts from the reply's raw text, so parsing is covered along with the choice of error code. The
 * large table fixes how wordings map to titles, and the smaller tests cover model refusals,
 * website guards and several pasted keys.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ClientApiError } from '../../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../../base/errors/presentation.ts';
import type { Gap } from '../../base/gap.ts';
import { providerResponseError, toResult } from './result.ts';

// providerResponseError logs each failure through console.error, which would flood the test
// output.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

/**
 * Extra properties land beside the message, inside `error`: said('x', { code: 401 }) gives {
 * error: { message: 'x', code: 401 } }. Rows with another shape spell out their body.
 */
const said = (message: string, more: object = {}) => ({ error: { message, ...more } });
/**
 * These titles are compared for equality, so rewording one in the presentation means changing it
 * here too. The status alone can't choose among them: 403 occurs with five of the titles and 429
 * with three, and the words or codes in the body decide.
 */
const ACCOUNT = '要先处理账号';
const KEY = 'Key 无效';
const MONEY = '服务额度已耗尽';
const MODEL = '模型名不可用';
const PLAN = '套餐里没有这个模型';
const BUSY = '服务商太忙';
const CODING = 'Key 不能用来聊天';

/** What services answer to people who have just got their first key. */
test.each<[status: number, body: object | string, title: string, field: Gap | null]>([
  // The key is right, and what is missing can be mended on the service's page alone.
  [401, { errors: { message: 'Please bind your Alibaba Cloud account before use.' } }, ACCOUNT, null],
  [403, said('The free tier has been exhausted. Please disable the "use free tier only" mode.'), ACCOUNT, null],
  [
    404,
    said('Your account 21 has not activated the model doubao-seed. Please activate the model service.'),
    ACCOUNT,
    null,
  ],
  [
    403,
    said('Your organization must be verified to use the model `gpt-6`.', { code: 'model_not_found' }),
    ACCOUNT,
    null,
  ],
  [403, said('Generative Language API has not been used. Enable it by visiting https://x.test'), ACCOUNT, null],
  [403, { code: 30006, message: '您的账号未完成实名认证' }, ACCOUNT, null],
  [403, { status: 403, detail: 'Please verify your phone number to access this endpoint.' }, ACCOUNT, null],
  [400, { type: 'error', error: { message: 'This organization has been disabled.' } }, ACCOUNT, null],
  [403, said('用户已被封禁'), ACCOUNT, null],

  [400, [said('API key expired. Please renew the API key.')], KEY, 'key'],
  [401, said('No auth credentials found', { code: 401 }), KEY, 'key'],
  [401, said('无效的令牌 (request id: 2026)', { type: 'new_api_error' }), KEY, 'key'],
  [401, said('该令牌已过期'), KEY, 'key'],
  [403, { status: 403, title: 'Forbidden', detail: 'Authorization failed' }, KEY, 'key'],
  [403, said('Kimi For Coding is currently only available for Coding Agents such as Claude Code.'), CODING, 'key'],
  [400, said('This credential is only authorized for use with Claude Code.'), CODING, 'key'],

  [429, said('You exceeded your current quota, please check your plan.', { code: 'insufficient_quota' }), MONEY, null],
  [400, said('Your credit balance is too low to access the Anthropic API.'), MONEY, null],
  [400, said('Access denied, please make sure your account is in good standing.'), MONEY, null],
  [403, said('The request failed because your account has an overdue balance.'), MONEY, null],
  [429, said('Rate limit exceeded: free-models-per-day. Add 10 credits to unlock 1000 requests'), MONEY, null],
  [429, said('Your account is suspended, please check your plan and billing details'), MONEY, null],
  [401, said('该令牌额度已用尽'), MONEY, null],
  [403, said('用户额度不足, 剩余额度: ＄0.00'), MONEY, null],
  [429, said('您的 GLM Coding Plan 套餐已到期，您可前往控制台续订', { code: '1309' }), MONEY, null],

  [403, said('该令牌无权使用模型：gpt-6'), MODEL, 'model'],
  [503, said('当前分组 default 下对于模型 gpt-5 无可用渠道'), MODEL, 'model'],
  [403, said('Model access denied.'), MODEL, 'model'],
  [429, [said('Quota exceeded for metric: free_tier_requests, limit: 0, model: gemini-3-pro')], PLAN, 'model'],

  [429, said('该模型当前访问量过大，请您稍后再试', { code: '1305' }), BUSY, null],
  [529, { type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }, BUSY, null],
  [503, { code: 50_505, message: 'System is too busy now. Please try again later.' }, BUSY, null],
])('%s %j: “%s”, and the service’s own words below', (status, body, title, field) => {
  // Serialised again because toResult expects the text of a reply and parses it itself.
  const error = refused(status, JSON.stringify(body));
  const presentation = getClientErrorPresentation(error);
  expect([presentation.title, error.field]).toEqual([title, field]);
  // Needed for the last check below: every string contains the empty one, so that check would pass
  // even if the service's words had been dropped, as they are for a wrong address or a website
  // guard.
  expect(error.words).not.toBe('');
  // One line of explanation, a blank line, then the quotation with its label.
  expect(presentation.message).toMatch(/^[^\n]+\n\n(服务商|接口)返回：/);
  expect(presentation.message).toContain(error.words);
});

test.each([
  [403, '该令牌无权使用模型：gpt-6'],
  [404, 'The model `gpt-7` does not exist or you do not have access to it.'],
])('where the key may be what bars the user from a model, they read of both: %i %s', (status, words) => {
  const { message } = getClientErrorPresentation(refused(status, JSON.stringify(said(words))));
  // The newline at the end of the pattern makes this sentence the whole first line, with nothing
  // added to it.
  expect(message).toMatch(/^地址和 Key 都是通的，但这个服务商没有你要的模型，或者这个 Key 用不了它。\n/);
});

// The guard must be recognised in whole pages, in a bare title and in plain text without any
// markup. “Unauthorized” is the tricky one, as it sounds like a refused key.
test.each(['<html><title>Just a moment...</title></html>', '<title>Unauthorized</title>', 'error code: 1010'])(
  'a website’s guard isn’t quoted as the service, nor is the key to blame: %s',
  (page) => {
    const error = refused(403, page);
    const { message } = getClientErrorPresentation(error);
    // Without the m flag, $ matches only at the very end, and neither the dot nor [^\n] crosses a
    // line break. The message must therefore be a single line, which leaves no room for a
    // quotation.
    expect(message).toMatch(/^这家服务的网站防护拦下了请求.*换一个网络[^\n]*$/);
    expect(error.field).toBeNull();
  },
);

test('who has pasted several keys reads that alone', () => {
  const error = refused(401, JSON.stringify(said('Incorrect API key')), 'sk-0123456789ab,sk-ba9876543210');
  // Anchored at both ends, so no further advice about the key can slip in between the explanation
  // and the quotation.
  expect(getClientErrorPresentation(error).message).toMatch(
    /^这里填了好几个 Key[^\n]*\n\n服务商返回：Incorrect API key$/,
  );
  expect(error.field).toBe('key');
});

/**
 * `ok` is false, so the text is parsed as an error reply. The address and key are passed as what
 * the request was sent with, which brings in the advice that depends on them; only the test of
 * several keys replaces the default key.
 */
function refused(status: number, text: string, key = 'sk-1'): ClientApiError {
  return providerResponseError(toResult(false, status, text), '失败', { address: 'https://relay.test/v1', key });
}
