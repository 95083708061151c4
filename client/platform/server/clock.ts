/**
 * The time by the server's clock, which all devices share. By their own, a reminder would come hours early or late where
 * one of them goes wrong.
 */

/** Less than this also comes of a slow connection. */
const NOTICEABLE_MS = 60_000;

/** How far this device's clock is behind. */
let behindMs = 0;

export const serverTime = (): number => Date.now() + behindMs;

export const isClockWrong = (): boolean => behindMs !== 0;

/** Compares the clocks by an answer that has just come. Without a date in it, the server is on this device. */
export function compareClocks({ headers }: Response, askedAt: number) {
  // A page that was asleep reads the answer hours later.
  if (Date.now() - askedAt > NOTICEABLE_MS) return;
  const difference = Date.parse(headers.get('date') ?? '') - Date.now();
  behindMs = Math.abs(difference) > NOTICEABLE_MS ? difference : 0;
}
