import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { LogLevel } from '../common/protocol.ts';
import { LEVELS } from './log/log.ts';

/** Everything about the server that can be set from outside. */
export interface Config {
  port: number;
  /** Where to listen; left open, a server with an access password listens on the network, one without on this computer. */
  host?: string | undefined;
  dataDir: string;
  /** The lowest level that the log file and the console take; the log in memory takes all. */
  logLevel: LogLevel;
  /** Stand-ins for provider addresses, by their names in `common/addresses.ts`; for tests. */
  addresses: Record<string, string>;
  /** The built page. */
  pageDir: string;
}

/** Reads the settings; a value that can't be used is said at once instead of being guessed. */
export function readConfig(env: Record<string, string | undefined>): Config {
  const port = Number(env.OSTREL_PORT || 3999);
  if (!Number.isInteger(port) || port < 0 || port > 65535)
    throw new Error(`OSTREL_PORT 不是端口号：${env.OSTREL_PORT}`);
  const logLevel = (env.OSTREL_LOG_LEVEL || 'INFO').toUpperCase() as LogLevel;
  if (!LEVELS.includes(logLevel))
    throw new Error(`OSTREL_LOG_LEVEL 只能是 ${LEVELS.join('、')}：${env.OSTREL_LOG_LEVEL}`);
  return {
    port,
    host: env.OSTREL_HOST || undefined,
    dataDir: resolve(env.OSTREL_DATA_DIR || join(homedir(), '.ostrel')),
    logLevel,
    addresses: env.OSTREL_ADDRESSES ? (JSON.parse(env.OSTREL_ADDRESSES) as Record<string, string>) : {},
    pageDir: resolve(import.meta.dirname, '../dist'),
  };
}
