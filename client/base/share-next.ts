/**
 * Work of which one run goes at a time. Whoever asks during a run gets the one after it, so that no answer is older
 * than its question; all who wait share that.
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
