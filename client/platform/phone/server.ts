/**
 * The server inside the phone app. The shell starts it when the page loads, which may take seconds, and its address is
 * known only then. Readers of the names below look at them anew each time.
 */
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { NodePingInfo, NodeStaticMount } from '../../../common/protocol/server.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { pause } from '../../base/pause.ts';
import { repeat } from '../../base/repeat.ts';
import { getNodePlugin } from '../edition.ts';
import type { OstrelNodePlugin } from './shell.ts';

declare global {
  /** The address of the server inside the phone app once it is up. */
  var __nodeBase: string | undefined;
  /** The beginnings of the routes that the server's own plug-ins serve. */
  var __nodeRoutePrefixes: readonly string[] | undefined;
  /** The folders that they serve. */
  var __nodeModStatic: readonly NodeStaticMount[] | undefined;
  /** Completes when all that is known, or when the server can't be reached. */
  var __nodeReadyPromise: Promise<void> | undefined;
}

/** How long the shell may take to bring its plug-in. */
const PLUGIN_MS = 5000;
/** How long the server may take to come, once it was started. Then the page goes on without it. */
const SERVER_MS = 20_000;
/** How long the server's own plug-ins may take to load. */
const ROUTES_MS = 10_000;
/** The longest wait for one answer of the shell or the server. */
const ANSWER_MS = 5000;

/** Completes when the server is up, or the page goes on without it. */
const decided = Promise.withResolvers<void>();
let isDecided = false;

/**
 * The server's address, as soon as there is one. Empty if it can't be started, or doesn't come in time. Later callers learn
 * of a server that has come after all, or come back at another address.
 */
export async function serverReady(): Promise<string> {
  if (isDecided) await findAgain();
  else await decided.promise;
  return globalThis.__nodeBase ?? '';
}

async function findAgain() {
  const node = getNodePlugin();
  const port = node && (await portOf(node).catch(() => undefined));
  // By now, the page's `fetch` seals requests to this server.
  if (port && globalThis.__nodeBase !== baseAt(port)) void connect(port, fetch);
}

/** Has the shell start the server. Requests to it go through `send`. */
export function startServer(send: typeof fetch) {
  globalThis.__nodeReadyPromise = start(send)
    .catch((error) => console.warn('[Native] 内嵌服务不可用（已回落本地实现）', error))
    .finally(decide);
}

function decide() {
  isDecided = true;
  decided.resolve();
}

async function start(send: typeof fetch) {
  await repeat(() => getNodePlugin()?.start, 100, PLUGIN_MS);
  const node = getNodePlugin();
  if (!node?.start || !node.status) throw new Error('OstrelNode 插件不可用（构建未启用本地服务）');
  // A start without an answer may have succeeded all the same: the status will tell.
  await Promise.race([node.start(), pause(ANSWER_MS)]);
  const port = await repeat(() => portOf(node), 200, SERVER_MS);
  if (!port) throw new Error('等内嵌服务就绪超时（20s）');
  await connect(port, send);
}

/** All addresses that the server has had. Plug-ins may have kept an earlier one. */
const addresses = new Set<string>();

/** Whether a URL leads to the server, or to where it was: another app may listen there now. */
export const isServerUrl = (url: string) => [...addresses].some((address) => url.startsWith(`${address}/`));

const baseAt = (port: number) => `http://127.0.0.1:${port}`;

/** Publishes the server's address at once, and its routes once they are known. */
async function connect(port: number, send: typeof fetch) {
  publishRoutes([], []);
  globalThis.__nodeBase = baseAt(port);
  addresses.add(globalThis.__nodeBase);
  decide();
  console.log(`[Native] 内嵌服务已就绪 ${globalThis.__nodeBase}（插件路由探测中）`);

  const { modRoutes, modStatic } = await askForRoutes(send);
  const routes = listIn<string>(modRoutes).filter((route) => typeof route === 'string');
  publishRoutes(routes, listIn(modStatic));
  console.log(`[Native] 插件路由清单就绪${routes.length > 0 ? `：${routes.join(' ')}` : '（无插件路由）'}`);
}

function publishRoutes(prefixes: readonly string[], folders: readonly NodeStaticMount[]) {
  globalThis.__nodeRoutePrefixes = prefixes;
  globalThis.__nodeModStatic = folders;
}

const listIn = <Item>(value: readonly Item[] | undefined) => (Array.isArray(value) ? (value as Item[]) : []);

/** The server's port once it is up. Throws when it couldn't be started. */
async function portOf(node: OstrelNodePlugin): Promise<number | undefined> {
  const status = await Promise.race([node.status?.(), pause(ANSWER_MS)]);
  if (status?.ready === true && Number(status.port) > 0) return Number(status.port);
  if (status?.started === false && status.lastError) throw new Error(status.lastError);
  return undefined;
}

/** What the server's own plug-ins serve, once they have loaded. */
async function askForRoutes(send: typeof fetch): Promise<Partial<NodePingInfo>> {
  let isLoading = false;
  async function ask() {
    const reply = await pingServer(send).catch(() => null);
    const info: unknown = reply?.ok && parseJson(await reply.text().catch(() => ''));
    if (!isRecord(info)) return undefined;
    // A server without plug-ins of its own.
    if (info.modsLoaded === undefined) return {};
    isLoading = true;
    return info.modsLoaded === true ? info : undefined;
  }
  const found = await repeat(ask, 200, ROUTES_MS);
  if (!found && isLoading) console.warn('[Native] mod 装载未在 10s 内给出结论，本次按原生兜底');
  return found ?? {};
}

export const pingServer = (send: typeof fetch) =>
  send(globalThis.__nodeBase + ROUTES.ping, { cache: 'no-store', signal: AbortSignal.timeout(ANSWER_MS) });
