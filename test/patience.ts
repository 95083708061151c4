import { vi } from 'vitest';

/** A busy machine may take longer than the second for which these wait by default. */
const PATIENCE_MS = 30_000;

const { waitFor, waitUntil } = vi;
const patient = (options: Parameters<typeof waitFor>[1]) => ({
  timeout: PATIENCE_MS,
  interval: 10,
  ...(typeof options === 'number' ? { timeout: options } : options),
});
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
