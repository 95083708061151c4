import { ClientApiError } from './client-api-error.ts';
import { inferApiErrorCode } from './reply-errors.ts';

/** True after an abort. Every layer rethrows such errors unchanged. */
export function isAbortError(error: unknown): boolean {
  return (error as Error | null | undefined)?.name === 'AbortError';
}

/** Wraps any failure, so that all are shown and handled alike. */
export function toClientApiError(error: unknown): ClientApiError {
  if (error instanceof ClientApiError) return error;
  const failure = error as { message?: unknown; status?: unknown } | null | undefined;
  const message = String(failure?.message ?? error ?? '').trim();
  const text = message.toLowerCase();

  if (isAbortError(error) || /timeout|timed out|请求超时/.test(text)) {
    return new ClientApiError('REQUEST_TIMEOUT', message, { retryable: true });
  }
  // `fetch` throws a TypeError when there is no response. Its message differs between browsers.
  if (error instanceof TypeError || /failed to fetch|networkerror|network request failed/.test(text)) {
    return new ClientApiError('NETWORK_ERROR', message, { retryable: true });
  }
  if (/请先.*key|未.*key|key.*为空/s.test(text)) return new ClientApiError('APP_KEY_MISSING', message);

  const status = Number(failure?.status) || 0;
  const code = inferApiErrorCode(status, null, message);
  return new ClientApiError(code === 'REQUEST_FAILED' ? 'UNKNOWN_ERROR' : code, message, { status });
}
