/**
 * What lower code needs from above.
 *
 * The lower module declares a port and calls it; whoever owns the matter fills it.
 * A call finds nobody, one or many. Each runs in its own guard, so a missing owner
 * is skipped and a failing one costs only its own share. Without results, a port is an event.
 */
export interface Port<Args extends unknown[], Result = void> {
  /** Fills the port; the same function counts once. Returns the way out. */
  add(owner: (...args: Args) => Result): () => void;
  /** The results of all owners that did not fail, in the order in which they came. */
  call(...args: Args): Result[];
}

/** `failure` is what the log says when an owner throws. */
export function port<Args extends unknown[], Result = void>(failure: string): Port<Args, Result> {
  const owners = new Set<(...args: Args) => Result>();
  return {
    add(owner) {
      owners.add(owner);
      return () => void owners.delete(owner);
    },
    call(...args) {
      const results: Result[] = [];
      for (const owner of [...owners]) {
        try {
          results.push(owner(...args));
        } catch (error) {
          console.warn(failure, error);
        }
      }
      return results;
    },
  };
}
