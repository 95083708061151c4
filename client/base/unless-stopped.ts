/**
 * The outcome of the work, or an abort failure as soon as the caller stops. The work itself
 * can't be called back: it runs on and its outcome is dropped.
 */
export function unlessStopped<T>(signal: AbortSignal | null | undefined, work: () => Promise<T>): Promise<T> {
  if (!signal) return work();
  return new Promise((resolve, reject) => {
    const stop = () => reject(new DOMException('Stopped by the caller', 'AbortError'));
    if (signal.aborted) return stop();
    signal.addEventListener('abort', stop, { once: true });
    work()
      .then(resolve, reject)
      .finally(() => signal.removeEventListener('abort', stop));
  });
}
