/** Completes after so many milliseconds. */
export const pause = (ms: number) => new Promise<undefined>((over) => setTimeout(over, ms));
