/**
 * An event: lower code declares a port and calls it, and code above adds listeners.
 * A listener that throws is logged and doesn't keep the others from running.
 */
interface Port<Args extends unknown[]> {
  /** Adding a listener twice has no effect. Returns a function that removes it. */
  add(listener: (...args: Args) => unknown): () => void;
  call(...args: Args): void;
}

/** Makes a port. `failure` is logged when a listener throws. */
export function port<Args extends unknown[]>(failure: string): Port<Args> {
  const listeners = new Set<(...args: Args) => unknown>();
  return {
    add(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    call(...args) {
      for (const listener of [...listeners]) {
        try {
          listener(...args);
        } catch (error) {
          console.warn(failure, error);
        }
      }
    },
  };
}
