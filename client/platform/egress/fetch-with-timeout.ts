import { ClientApiError } from '../../base/errors/client-api-error.ts';

/**
 * A request whose reply must begin within the time-out. A stop through the abort handle also
 * ends the reading of the body; how long the body may take is for its reader to say (`readBody`).
 */
export async function fetchWithTimeout(
  url: string,
  options: RequestInit,
  timeoutMs: number,
  signal: AbortSignal | null | undefined = options.signal,
): Promise<Response> {
  // With a controller of its own, the failure is an abort failure whatever reason the caller stops with.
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
    return await fetch(url, { ...options, signal: request.signal });
  } catch (error) {
    throw timedOut && !signal?.aborted ? requestTimeout(timeoutMs) : error;
  } finally {
    clearTimeout(timer);
  }
}

/** A time-out is an error of its own, so that it is never taken for a stop by the user. */
export function requestTimeout(timeoutMs: number): ClientApiError {
  const message = `等待 ${Math.round(timeoutMs / 1000)} 秒没有收到模型数据，连接已按超时断开（timeout）。`;
  return new ClientApiError('REQUEST_TIMEOUT', message, { retryable: true });
}
