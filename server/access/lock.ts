const FREE_TRIES = 5;
const FIRST_WAIT_MS = 30_000;
const LONGEST_WAIT_MS = 60 * 60_000;

/** Lets a few wrong passwords pass, and then makes each one cost twice the wait of the last. */
export function openLock() {
  let tries = 0;
  let lockedUntil = 0;
  return {
    /** Milliseconds until the next try; 0 when it may come now. */
    wait: () => Math.max(0, lockedUntil - performance.now()),
    /** Counts before the outcome is known, so that many tries at once gain nothing. */
    count() {
      tries += 1;
      if (tries < FREE_TRIES) return;
      lockedUntil = performance.now() + Math.min(FIRST_WAIT_MS * 2 ** (tries - FREE_TRIES), LONGEST_WAIT_MS);
    },
    /** The password was right. */
    open() {
      tries = lockedUntil = 0;
    },
  };
}
