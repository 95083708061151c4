import { vi } from 'vitest';

/** Stands in for `client/base/pause.ts`: what the page waits on purpose passes at once. */
export const pause = vi.fn((_ms: number) => new Promise<undefined>((over) => setTimeout(over)));
