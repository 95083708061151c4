import { setTimeout as wait } from 'node:timers/promises';

/** What the work comes to, or `otherwise` when it fails or takes longer: a page may never answer. The work goes on. */
export const within = <T, U>(ms: number, work: Promise<T>, otherwise: U): Promise<T | U> =>
  Promise.race([work.catch(() => otherwise), wait(ms, otherwise, { ref: false })]);
