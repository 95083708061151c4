/*
 * Logs a provider's failed reply as one line, then throws it as a ClientApiError whose code comes
 * from status, payload and raw text.
 */
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { extractProviderErrorMessage, inferApiErrorCode } from '../../base/errors/reply-errors.ts';
import type { EgressResult } from './result.ts';

const RATE_LIMIT_HINT =
  '（上游限流：请等 1～2 分钟再试；若同一个 Key 同时在跑语音识别和语音输出，两者共享同一份调用配额）';

/** Turns a provider's failed reply into the shared error, with exactly one line in the log. */
export function throwProviderResponseError({ status, payload, rawText }: EgressResult, fallbackMessage: string): never {
  let message = extractProviderErrorMessage(payload) || fallbackMessage.trim();
  // A 429 saying “Too many requests” gains the hint; one that already contains 稍后 or 限流 stays as
  // it is.
  if (status === 429 && !/稍后|重试|频率|限流/.test(message)) message += RATE_LIMIT_HINT;

  // The log quotes at most 300 characters.
  const raw = rawText && rawText !== message ? ` | raw: ${rawText.slice(0, 300)}` : '';
  console.error(`[Provider] HTTP ${status}: ${message}${raw}`);

  const error = new ClientApiError(inferApiErrorCode(status, payload, rawText), message, { status });
  error.providerLogged = true;
  throw error;
}
