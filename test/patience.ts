/*
 * Makes Vitest's waits start from the shared polling defaults, which a call's own options
 * override, a bare number being its timeout.
 */
import { vi } from 'vitest';
import { POLLING } from './polling.ts';

const { waitFor, waitUntil } = vi;
const patient = (options: Parameters<typeof waitFor>[1]) => ({
  ...POLLING,
  ...(typeof options === 'number' ? { timeout: options } : options),
});
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
