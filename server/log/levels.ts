import type { LogLevel } from '../../common/protocol.ts';

/** From the least to the most serious, each with the four letters that a log line shows. */
export const LEVEL_SHORT: Record<LogLevel, string> = {
  DEBUG: 'DBUG',
  INFO: 'INFO',
  WARN: 'WARN',
  ERROR: 'ERRO',
  CRITICAL: 'CRIT',
};

export const LEVELS = Object.keys(LEVEL_SHORT) as LogLevel[];

export function atLeast(level: LogLevel, minimum: LogLevel): boolean {
  return LEVELS.indexOf(level) >= LEVELS.indexOf(minimum);
}
