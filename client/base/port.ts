/**
 * An event: lower code declares a port and calls it, and code above adds listeners.
 * A listener that throws is logged and doesn't keep the others from running.
 */
interface Port<Args extends unknown[], Result = void> {
  /** Adding a listener twice has no effect. Returns a function that removes it. */
  add(listener: (...args: Args) => Result): () => void;
  /** Returns the results of the listeners that didn't throw, in the order in which they were added. */
  call(...args: Args): Result[];
}

/** `failure` is logged when a listener throws. */
export function port<Args extends unknown[], Result = void>(failure: string): Port<Args, Result> {
  const listeners = new Set<(...args: Args) => Result>();
  return {
    add(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    call(...args) {
      const results: Result[] = [];
      for (const listener of [...listeners]) {
        try {
          results.push(listener(...args));
        } catch (error) {
          console.warn(failure, error);
        }
      }
      return results;
    },
  };
}
