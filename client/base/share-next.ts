/**
 * Runs some work one run at a time. Whoever asks during a run gets the result of the next one, so that no answer is
 * older than its question. All who wait share that run.
 */
export function shareNext<T>(work: () => Promise<T>): () => Promise<T> {
  let running: Promise<unknown> = Promise.resolve();
  let next: Promise<T> | undefined;
  return () =>
    (next ??= running.then(() => {
      next = undefined;
      const run = work();
      running = run.catch(() => {});
      return run;
    }));
}
