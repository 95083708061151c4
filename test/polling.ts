/** How tests wait for something. A busy machine may take longer than the second for which they would wait by default. */
export const POLLING = { timeout: 30_000, interval: 10 };
