import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { LEVELS } from '../common/log-lines.ts';
import type { LogLevel } from '../common/protocol/log.ts';

/** The server's settings, from environment variables. */
export interface Config {
  port: number;
  httpsPort: number;
  /**
   * The address to listen on. By default, a server with an access password listens on the whole network, and one
   * without on this computer only.
   */
  host?: string | undefined;
  dataDir: string;
  /** The folder of the plug-ins. It lies outside the data directory only in the phone app, whose page shares it. */
  modsDir: string;
  /** The origin of the phone app's page. Empty unless the server runs inside that app, and then serves it alone. */
  appOrigin: string;
  /** The lowest level for log file and console. */
  logLevel: LogLevel;
  /** The persona's own folder on this computer. */
  workspace: string;
  /** The program of the persona's browser. By default, an installed one is looked for. */
  browser?: string | undefined;
  /** The edition that runs. A shell that starts the server for its own window names it. */
  edition: string;
  /** Where the newest release of the program is described, in the form of the GitHub API. Empty when that is nowhere. */
  releaseUrl: string;
  programDir: string;
  /** The folder of the built page. */
  pageDir: string;
}

/** Reads the settings. Throws on an invalid value instead of falling back to the default. */
export function readConfig(variables: Record<string, string | undefined>): Config {
  const env = asMeant(variables);
  const readPort = (name: string) => {
    if (!env[name]) return undefined;
    const port = Number(env[name]);
    if (!Number.isInteger(port) || port < 0 || port > 65535) throw new Error(`${name} 不是端口号：${env[name]}`);
    return port;
  };
  /** Only some shells know the user's own folder by `~`, and none within quotes. */
  const readPath = (name: string, otherwise: string) =>
    resolve((env[name] || otherwise).replace(/^~(?=$|[\\/])/, () => homedir()));
  const logLevel = (env.OSTREL_LOG_LEVEL || 'INFO').toUpperCase() as LogLevel;
  if (!LEVELS.includes(logLevel))
    throw new Error(`OSTREL_LOG_LEVEL 只能是 ${LEVELS.join('、')}：${env.OSTREL_LOG_LEVEL}`);
  const releaseUrl = env.OSTREL_RELEASE_URL ?? '';
  if (releaseUrl && !/^https?:$/.test(URL.parse(releaseUrl)?.protocol ?? ''))
    throw new Error(`OSTREL_RELEASE_URL 要以 https:// 或 http:// 开头：${releaseUrl}`);
  const appOrigin = env.OSTREL_APP_ORIGIN ?? '';
  if (appOrigin && !/^[a-z][a-z\d+.-]*:\/\/[^/]+$/.test(appOrigin))
    throw new Error(`OSTREL_APP_ORIGIN 不是页面的来源，例如 https://localhost：${appOrigin}`);
  // Earlier versions took the value to the letter.
  const literalDataDir = resolve(variables.OSTREL_DATA_DIR || join(homedir(), '.ostrel'));
  const dataDir = existsSync(literalDataDir) ? literalDataDir : readPath('OSTREL_DATA_DIR', literalDataDir);
  const port = readPort('OSTREL_PORT') ?? 3999;
  const programDir = resolve(import.meta.dirname, '..');
  return {
    port,
    httpsPort: readPort('OSTREL_HTTPS_PORT') ?? defaultHttpsPort(port),
    host: env.OSTREL_HOST || undefined,
    dataDir,
    modsDir: readPath('OSTREL_MODS_DIR', join(dataDir, 'mods')),
    appOrigin,
    logLevel,
    workspace: readPath('OSTREL_WORKSPACE', join(homedir(), 'ostrel-workspace')),
    browser: env.OSTREL_BROWSER || undefined,
    edition: env.OSTREL_EDITION || 'web',
    releaseUrl,
    programDir,
    pageDir: join(programDir, 'dist'),
  };
}

/**
 * The variables without what Windows' command prompt adds to them: in `set A="b" && npm start`, both the quotes and the blank
 * belong to the value.
 */
const asMeant = (variables: Record<string, string | undefined>): Record<string, string | undefined> =>
  Object.fromEntries(Object.entries(variables).map(([name, value]) => [name, value?.trim().replace(/^"(.*)"$/, '$1')]));

/** The port for HTTPS, far enough from the other one that two servers on neighbouring or round ports don't collide. */
function defaultHttpsPort(port: number): number {
  // The port for HTTPS may be any free one, like the other.
  if (port === 0) return 0;
  return port > 65000 ? port - 443 : port + 443;
}

/** What the user enters to start with another value. */
export const commandWith = (setting: string, value: string) =>
  process.platform === 'win32'
    ? `先输入 set ${setting}=${value}（在 PowerShell 里是 $env:${setting}='${value}'），再输入 npm start`
    : `${setting}=${/^[\w./-]+$/.test(value) ? value : `'${value}'`} npm start`;
