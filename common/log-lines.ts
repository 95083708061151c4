/** How a log line reads: the same in the server's file, on its console, on the page and in an export. */
import type { LogEntry, LogLevel } from './protocol/log.ts';

/** The levels from the least to the most serious, each with the four letters that a log line shows. */
export const LEVEL_SHORT: Record<LogLevel, string> = {
  DEBUG: 'DBUG',
  INFO: 'INFO',
  WARN: 'WARN',
  ERROR: 'ERRO',
  CRITICAL: 'CRIT',
};

export const LEVELS = Object.keys(LEVEL_SHORT) as LogLevel[];

/** The number of entries that the server remembers for viewers, the newest ones. */
export const LOG_CAPACITY = 3000;

export function logLine({ ts, tag, level, loc, message }: LogEntry): string {
  const place = loc && ` [${loc}]:`;
  return `[${localTime(ts)}] [${tag}] [${LEVEL_SHORT[level]}]${place} ${message}`;
}

/** The local time, as in "2025-03-14 09:30:05.042". */
export function localTime(ts: number): string {
  const shifted = new Date(ts - new Date(ts).getTimezoneOffset() * 60_000);
  return shifted.toISOString().slice(0, 23).replace('T', ' ');
}
