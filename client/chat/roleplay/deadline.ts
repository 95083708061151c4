/**
 * Rejects once `ms` have passed and aborts the operation, so that its stream can't write into the next attempt.
 * `failure` names what has taken longer than so many minutes.
 */
export async function withChatDeadline<T>(
  operation: (signal: AbortSignal) => Promise<T>,
  ms: number,
  signal?: AbortSignal | null,
  failure = (minutes: number) => `对话请求超过 ${minutes} 分钟没有返回，已停止等待。`,
): Promise<T> {
  const request = new AbortController();
  const stop = () => request.abort();
  if (signal?.aborted) stop();
  signal?.addEventListener('abort', stop);

  let timer: ReturnType<typeof setTimeout> | undefined;
  const deadline = new Promise<never>((_, fail) => {
    timer = setTimeout(() => {
      // A plain `Error`: the turn doesn't retry it, since the user has waited long enough.
      fail(Object.assign(new Error(failure(Math.round(ms / 60_000))), { code: 'REQUEST_TIMEOUT_HARD' }));
      stop();
    }, ms);
  });
  try {
    return await Promise.race([operation(request.signal), deadline]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  }
}
