import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { asRequestBody } from '../../base/request-body.ts';

/**
 * `fetch` with a time-out up to the reply's headers; `readBody` has one for the body. The caller's signal also ends the
 * reading of the body.
 */
export async function fetchWithTimeout(
  url: string,
  options: RequestInit,
  timeoutMs: number,
  signal: AbortSignal | null | undefined = options.signal,
  send: (url: string, request: RequestInit) => Promise<Response> = fetch,
): Promise<Response> {
  // A controller of its own, so that the error is an AbortError whatever reason the caller aborts with.
  const request = new AbortController();
  const stop = () => request.abort();
  if (signal?.aborted) stop();
  else signal?.addEventListener('abort', stop, { once: true });

  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    request.abort();
  }, timeoutMs);

  try {
    const body = typeof options.body === 'string' ? await asRequestBody(options.body) : options.body;
    return await send(url, { ...options, body, signal: request.signal });
  } catch (error) {
    throw timedOut && !signal?.aborted ? requestTimeout(timeoutMs) : error;
  } finally {
    clearTimeout(timer);
  }
}

/** The error of a time-out. Unlike an AbortError, it is never mistaken for a stop by the user. */
export function requestTimeout(timeoutMs: number): ClientApiError {
  const message = `等待 ${Math.round(timeoutMs / 1000)} 秒没有收到模型数据，连接已按超时断开（timeout）。`;
  return new ClientApiError('REQUEST_TIMEOUT', message, { retryable: true });
}
