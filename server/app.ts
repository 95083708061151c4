/*
 * Starts the server and puts its parts together. `startServer` opens the data folder; `start` then
 * opens the database and the log, builds one Hono app from the groups of routes, and listens last,
 * so that no request meets a half-built app. The groups share the same values, log and outgoing
 * connections where they need them. Errors that handlers throw end in `errorHandler`, and one that
 * tells of a damaged database settles `damaged` and changes how `close` lets go of it.
 */
import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type ErrorHandler, Hono, type MiddlewareHandler, type NotFoundHandler } from 'hono';
import { ROUTES } from '../common/protocol/routes.ts';
import type { NodePingInfo, ServerInfo } from '../common/protocol/server.ts';
import { openAccess } from './access/access.ts';
import { openAttempts } from './access/attempts.ts';
import { guard } from './access/guard.ts';
import { openListener } from './access/listener.ts';
import { localUrl } from './access/network.ts';
import { accessRoutes } from './access/routes.ts';
import { openKnownFolders } from './agent/files/known-folders.ts';
import { checkWorkspace } from './agent/files/reach.ts';
import { agentRoutes } from './agent/routes.ts';
import { EXPORTED, exportBackup } from './backup/export.ts';
import { backupRoutes } from './backup/routes.ts';
import { browserRoutes } from './browser/routes.ts';
import { keepCompact } from './compaction.ts';
import type { Config } from './config.ts';
import { explainDataDir, isFromSystem, openDataDir } from './data-dir.ts';
import { closeDamaged, openDatabase } from './database.ts';
import { openEgress } from './egress/egress.ts';
import { Refused } from './http.ts';
import { type Log, openLog } from './log/log.ts';
import { logRoutes } from './log/routes.ts';
import { storedKeys } from './log/stored-keys.ts';
import { mcpRoutes } from './mcp/routes.ts';
import { memoryRoutes, openMemory } from './memory/routes.ts';
import { buildOf, pageRoutes } from './page.ts';
import { keepCloneSample } from './phone-app/clone-sample.ts';
import { appGuard } from './phone-app/guard.ts';
import { eraseMovedKeys } from './phone-app/moved-keys.ts';
import { openMods } from './plugins/mods.ts';
import { pluginRoutes } from './plugins/routes.ts';
import { relayRoutes } from './relay/routes.ts';
import { rescueRoutes } from './rescue/rescue.ts';
import { shareRoutes } from './share/routes.ts';
import { skillRoutes } from './skills/routes.ts';
import { openSkills } from './skills/skills.ts';
import { isDamage, SQLITE, sqliteCode } from './sqlite-errors.ts';
import { openLive } from './store/live.ts';
import { storeRoutes } from './store/routes.ts';
import { Values } from './store/values.ts';
import { talkRoutes } from './talks/routes.ts';
import { taskRoutes } from './tasks/routes.ts';
import { updateRoutes } from './update/routes.ts';
import { VERSION } from './version.ts';

const NAME = 'ostrel';

export interface RunningServer {
  url: string;
  hasPassword: boolean;
  /** URLs for other devices; empty without an access password. */
  networkUrls: string[];
  /** Resolves when a query finds the database damaged. */
  damaged: Promise<void>;
  /** Closes all connections and the database. */
  close(): Promise<void>;
}

/** Opens the database and listens. Rejects with a message for the user when either fails. */
export async function startServer(config: Config): Promise<RunningServer> {
  try {
    openDataDir(config);
    return await start(config);
  } catch (error) {
    const message = isFromSystem(error) ? explainDataDir(config.dataDir, error) : (error as Error).message;
    // Asked only after a failure, so a normal start never waits for this request.
    const url = await urlOfRunningServer(config);
    // `besideAnother` looks for the code in the error's `cause`, not in the error itself, so it
    // recognises only errors that were wrapped on their way here.
    throw new Error(url ? besideAnother(url, message, error as Error) : message, { cause: error });
  }
}

/** What the user reads of a failed start while another server runs at `url`. */
function besideAnother(url: string, message: string, { cause }: Error): string {
  // Users who start it a second time only want to open the page, or have just put a new version in its place.
  if (sqliteCode(cause) === SQLITE.BUSY)
    return `她已经启动了，在浏览器里打开就行：${url}\n想重新启动，就先关掉正在运行她的那个终端窗口，再运行一次 npm start。`;
  // The data was free, so the other server has somebody else's.
  if ((cause as NodeJS.ErrnoException | undefined)?.code === 'EADDRINUSE')
    return `${message}\n占用它的也是欧丝翠，多半是这台电脑的另一个用户启动的。`;
  return message;
}

/** The URL of a server that runs already; empty if there is none. */
async function urlOfRunningServer({ host = '127.0.0.1', port }: Config): Promise<string> {
  const url = localUrl(host, port);
  // A port that accepts but stays silent delays the message by a second at most. No connection, a
  // timeout and a reply that isn't JSON all give null, and so an empty URL.
  const info = await fetch(url + ROUTES.serverInfo, { signal: AbortSignal.timeout(1000) })
    .then((reply) => reply.json())
    .catch(() => null);
  // Another person's server tells this account nothing, not even its name.
  return info?.name === NAME || info?.code === 'OTHER_DEVICE' ? url : '';
}

async function start(config: Config): Promise<RunningServer> {
  // Comes before `openData`, so that if it throws, no database or log is left open.
  checkWorkspace(config);
  const access = openAccess(config.dataDir);
  const data = openData(config);
  const { dataDir, database, values, log } = data;
  const attempts = openAttempts(log);
  const damaged = Promise.withResolvers<void>();
  // Read by `close` at the end; once false, it stays so.
  let isWhole = true;
  const onError = errorHandler(log, () => {
    isWhole = false;
    damaged.resolve();
  });

  const app = new Hono();
  // The listener gets the app while it has no routes yet. That works because it holds the same
  // object, and requests come only after `listen` below.
  const listener = openListener(config.appOrigin ? appGuard(app, config) : app, config, access.hasPassword, log);
  const ownPorts = listener.ports;
  const egress = openEgress(ownPorts);
  const relay = relayRoutes(log, egress);
  const pageBuild = buildOf(config.pageDir);
  // A function, so that the build of the page and the answers under way are looked up whenever it
  // is called, not fixed at the start.
  const live = openLive(() => ({ version: VERSION, page: pageBuild(), answering: relay.answering() }));
  const home = homedir();
  const knownFolders = openKnownFolders(home);
  const browser = browserRoutes({ ...config, values, log, ownPorts, proxyFor: egress.proxyFor, knownFolders });
  const mcp = mcpRoutes({ ...config, values, log, fetch: egress.fetch });
  const share = shareRoutes({
    dataDir,
    access,
    attempts,
    log,
    onError,
    ownPorts,
    exportBackup: (secrets) => exportBackup(data, secrets),
  });

  // Hono runs handlers in the order in which they were added, so the guard must precede every
  // route. With `appOrigin`, `appGuard` already stands around the whole app.
  if (!config.appOrigin) app.use(guard(access));
  // Covers only what is added after it; a route moved above this line would lose the headers.
  app.use('/api/*', apiHeaders);
  app.get(ROUTES.serverInfo, (c) =>
    c.json({
      ok: true,
      name: NAME,
      httpsPort: listener.httpsPort(),
      version: VERSION,
      edition: config.edition,
    } satisfies ServerInfo),
  );
  if (config.appOrigin) {
    keepCloneSample(dataDir, values, log);
    eraseMovedKeys(database, values);
    app.get(ROUTES.ping, (c) => c.json({ ok: true } satisfies NodePingInfo));
  }
  app.route('/', accessRoutes({ access, attempts, listener, log }));
  app.route('/', storeRoutes(values, live));
  app.route('/', memoryRoutes({ memory: data.memory, damage: values.damage, live, log }));
  app.route('/', talkRoutes(data));
  app.route('/', taskRoutes(values));
  app.route('/', rescueRoutes(dataDir));
  app.route('/', logRoutes(log));
  app.route('/', updateRoutes(config, egress));
  app.route('/', relay.routes);
  app.route('/', agentRoutes({ ...config, values, log, home, knownFolders }));
  app.route('/', browser.routes);
  app.route('/', mcp.routes);
  app.route('/', pluginRoutes(data.mods, values));
  app.route('/', skillRoutes(data.skills));
  app.route('/', backupRoutes(data, live, log));
  app.route('/', share.routes);
  // Comes after the API's routes, so that these are matched first.
  app.route('/', pageRoutes(config.pageDir));
  app.notFound(notFound);
  app.onError(onError);

  const stopCompacting = keepCompact({
    dataDir,
    database,
    log,
    // Looks into the folder at each call, since exports come and go while the server runs.
    isExported: () => readdirSync(dataDir).some((name) => name.startsWith(EXPORTED)),
  });

  try {
    await listener.listen();
  } catch (error) {
    // Compaction, database and log are already open here, and the caller gets no `close` for them,
    // so a port in use must undo them at once.
    stopCompacting();
    database.close();
    log.close();
    throw error;
  }
  const url = listener.url();
  log.info('Core', `服务已启动：${url}`);
  // Password and network URLs are as they were at the start; later changes don't show in this
  // object.
  return {
    url,
    hasPassword: access.hasPassword(),
    networkUrls: listener.networkUrls(),
    damaged: damaged.promise,
    async close() {
      stopCompacting();
      live.close();
      // Whatever may still use the database or the log is closed first. The database follows once
      // the listener is done, and the log goes last so that the others can write to it until then.
      await Promise.all([browser.close(), mcp.close(), share.close()]);
      await listener.close();
      if (isWhole) database.close();
      else closeDamaged(dataDir, database);
      log.close();
    },
  };
}

/** Opens all that the user has stored, and the log, which hides the keys among it. */
function openData({ dataDir, modsDir, logLevel }: Config) {
  // The order follows from what each needs: values read the database, the log must know the stored
  // keys before its first line, and mods and skills write to the log.
  const database = openDatabase(dataDir);
  const values = new Values(database);
  const memory = openMemory(database);
  const log = openLog({ directory: join(dataDir, 'logs'), level: logLevel, keys: storedKeys(values) });
  const lastImport = values.lastImport();
  const mods = openMods(modsDir, lastImport, log);
  const skills = openSkills(join(dataDir, 'skills'), lastImport, mods, log);
  return { dataDir, database, values, memory, mods, skills, log };
}

const apiHeaders: MiddlewareHandler = async (c, next) => {
  // Set before the handler runs, so a handler can still replace them.
  c.header('cache-control', 'no-store');
  c.header('x-content-type-options', 'nosniff');
  await next();
};

const notFound: NotFoundHandler = (c) => {
  if (!c.req.path.startsWith('/api/')) return c.text('没有这个页面。', 404);
  // Thrown rather than returned, so that `errorHandler` replies in the JSON form of other
  // refusals. Paths outside the API get plain text.
  throw new Refused(404, 'NOT_FOUND', '没有这个接口。');
};

/** Replies to requests that have failed. */
const errorHandler =
  (log: Log, onDamage: () => void): ErrorHandler =>
  (error, c) => {
    // A full disk becomes a refusal with status 507, so the user reads what to do. Refusals return
    // on the next line and are never logged here.
    const refused = sqliteCode(error) === SQLITE.FULL ? diskFull() : error;
    if (refused instanceof Refused) return c.json(refused.body, refused.status);
    // The page was closed while it was sending.
    const level = (error as NodeJS.ErrnoException).code === 'ECONNRESET' ? 'DEBUG' : 'ERROR';
    log.write(level, 'HTTP', `${c.req.method} ${c.req.path} 失败：${error.stack ?? error.message}`);
    // The failed request still gets its 500. Repeated damage does no harm, as a promise settles
    // only once.
    if (isDamage(error)) onDamage();
    return c.json({ ok: false, code: 'INTERNAL_ERROR', message: '本机服务出错了，详情在日志里。' }, 500);
  };

const diskFull = () => new Refused(507, 'DISK_FULL', '磁盘空间不足。腾出一些空间后再改一次，就会存上');
