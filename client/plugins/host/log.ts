/** Writes lines of a plug-in into the log, under its name. */
export type ModLog = (level: 'log' | 'warn' | 'error', ...values: unknown[]) => void;

export const modLog =
  (name: string): ModLog =>
  (level, ...values) =>
    console[level](`[Mod:${name}]`, ...values);
