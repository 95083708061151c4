/*
 * Pins down the two decisions of the retry loop that need neither a model nor a real wait: what to
 * try after a failure, and what to tell the user once nothing is left. Both tables share the
 * failures built here and pass the number of failures so far, this one included, and the number of
 * fallback models.
 */
import { expect, test } from 'vitest';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { finalMessage, planNextAttempt } from './answer.ts';

const busy = new ClientApiError('UPSTREAM_UNAVAILABLE', '忙');
/**
 * With no message, the notices have to fall back on the code.
 */
const limited = new ClientApiError('RATE_LIMITED', '');
const limitedFor = (retryAfterMs: number) => new ClientApiError('RATE_LIMITED', '慢', { retryAfterMs });
/**
 * Longer than the 20 characters a notice quotes, so a short title stands in for it.
 */
const talkative = new ClientApiError(
  'RATE_LIMITED',
  'Rate limit reached for gpt-6 on tokens per min (TPM): Limit 30000',
);
const connectionLost = new TypeError('terminated');
const refused = new ClientApiError('BAD_REQUEST', '不行');
/**
 * Unlike REQUEST_TIMEOUT, this code is not among the retryable ones, so the user isn't made to sit
 * through another eight minutes.
 */
const hardDeadline = Object.assign(new Error('对话请求超过 8 分钟没有返回，已停止等待。'), {
  code: 'REQUEST_TIMEOUT_HARD',
});

// Rows that expect null have no wait. A wait of 34,070 ms is announced as 35 seconds because it is
// rounded up. With fallbacks the code no longer decides whether to go on: two fallbacks allow a
// next attempt after failures 1 and 2, none after 3.
test.each<[string, Error, number, number, string, number] | [string, Error, number, number, null]>([
  ['the same model again', busy, 1, 0, '默认模型失败（忙），正在自动重试…', 1000],
  ['the same after a rate limit', limited, 1, 0, '默认模型失败（RATE_LIMITED），正在自动重试…', 2000],
  ['the same when its minute is over', limitedFor(34_070), 1, 0, '默认模型失败（慢），等 35 秒后自动重试…', 34_070],
  ['the same at once where that takes too long', limitedFor(432_000), 1, 0, '默认模型失败（慢），正在自动重试…', 2000],
  ['the same, told in few words', talkative, 1, 0, '默认模型失败（请求过于频繁），正在自动重试…', 2000],
  [
    'a fallback without a wait for the first',
    limitedFor(34_070),
    1,
    1,
    '默认模型失败（慢），正在切换回退模型（第 1 / 1 个）…',
    2000,
  ],
  ['the same after a broken connection', connectionLost, 1, 0, '默认模型失败（terminated），正在自动重试…', 1000],
  ['never a third time', busy, 2, 0, null],
  ['nothing that can’t succeed', refused, 1, 0, null],
  ['nothing that has waited for minutes', hardDeadline, 1, 0, null],
  [
    'the first fallback after any failure',
    refused,
    1,
    2,
    '默认模型失败（不行），正在切换回退模型（第 1 / 2 个）…',
    1000,
  ],
  ['the second', limited, 2, 2, '上一套配置失败，正在切换回退模型（第 2 / 2 个）…', 2000],
  ['no more than there are', busy, 3, 2, null],
])('what is tried next: %s', (_, failure, failures, fallbacks, notice, waitMs?) => {
  const next = planNextAttempt(failure, failures, fallbacks);
  // The wording for the log, `step`, is left out of the comparison.
  if (notice === null) expect(next).toBeNull();
  else expect(next).toMatchObject({ notice, waitMs });
});

// Without fallbacks the text can name a fixed single retry, as the plan ends after the second
// failure.
test.each([
  [refused, 1, 0, '不行'],
  [busy, 2, 0, '忙（已自动重试 1 次，仍失败）'],
  [limited, 3, 2, 'RATE_LIMITED（默认与回退模型共 3 套配置都失败）'],
])('what the failure says in the end: %s, %i attempts, %i fallbacks', (failure, failures, fallbacks, message) => {
  expect(finalMessage(failure, failures, fallbacks)).toBe(message);
});
