import { setTimeout as wait } from 'node:timers/promises';

/** What ends the driver's work in a page: too long a time, or the end of the step. */
export interface Limits {
  timeout: number;
  signal: AbortSignal;
}

/**
 * Waits for some work for a limited time. Gives `otherwise` when the work fails or takes longer, since a page may never
 * answer. The work goes on.
 */
export const within = <T, U>(ms: number, work: Promise<T>, otherwise: U): Promise<T | U> =>
  Promise.race([work.catch(() => otherwise), wait(ms, otherwise, { ref: false })]);
