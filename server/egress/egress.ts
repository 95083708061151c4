/**
 * The server's way out to the web: through the user's proxy where there is one, and never back to this server, whose
 * address a provider or a tool server could name to reach the user's data.
 */
import { lookup } from 'node:dns/promises';
import http, { type ClientRequest, type ClientRequestArgs, type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import { Readable } from 'node:stream';
import { aborted } from 'node:util';
import { isOwnServer } from '../access/network.ts';
import { VERSION } from '../version.ts';
import { withSystemTrust } from './certificates.ts';
import { authorization, connected, hostOf, openConnection, portOf, ProxyFailure, takesRequests } from './connect.ts';
import { followUserProxy } from './proxies.ts';

const AGENT_OPTIONS = {
  keepAlive: true,
  // Idle connections close sooner than at most servers: a request on a connection that is just closing is lost,
  // and a retry could be billed twice.
  timeout: 4000,
};

/** Gateways often refuse requests that don't say which program they come from. */
const USER_AGENT = `Ostrel/${VERSION}`;

const MAX_REDIRECTS = 5;

/** The headers that any host may see. All others may hold a key: services have names of their own for that. */
export const PUBLIC_HEADERS = ['accept', 'content-type', 'user-agent'];

interface Asked {
  method?: string | undefined;
  headers?: http.OutgoingHttpHeaders;
  body?: string | undefined;
  signal?: AbortSignal | null | undefined;
}

export interface Egress {
  /** The user's proxy for a URL; null when requests go straight there. */
  proxyFor(url: URL): Promise<URL | null>;
  /**
   * Sends a request, and resolves to the reply once its headers have arrived. Follows no redirect. Rejects with what the
   * system says, a `ProxyFailure`, or the code `OWN_SERVER`.
   */
  ask(url: URL, asked: Asked): Promise<IncomingMessage>;
  /** The platform's `fetch`, for requests whose body is a text, and with redirects for those without one. */
  fetch(address: string | URL, options?: RequestInit): Promise<Response>;
}

/** `ownPorts` are this server's. */
export function openEgress(
  ownPorts: () => readonly number[],
  proxyFor = followUserProxy(process.env, process.platform),
): Egress {
  /** By the proxy's address; empty for those that go straight. */
  const agents = new Map<string, ReturnType<typeof openAgents>>();

  function agentsFor(proxy: URL | null) {
    const address = proxy?.href ?? '';
    const known = agents.get(address) ?? openAgents(proxy, ownPorts);
    agents.set(address, known);
    return known;
  }

  // The platform's `fetch` adds headers of its own, and has its own time-outs for silent servers.
  async function ask(url: URL, { method, headers, body, signal }: Asked) {
    const proxy = await proxyFor(url);
    const { plain, secure } = agentsFor(proxy);
    const isSecure = url.protocol === 'https:';
    const isForwarded = takesRequests(proxy, url);
    const request = (isSecure ? https : http).request(url, {
      method,
      agent: isSecure ? secure : plain,
      headers: { 'User-Agent': USER_AGENT, ...headers, ...(isForwarded && authorization(proxy)) },
      ...(isForwarded && { path: url.origin + url.pathname + url.search }),
      ...(signal && { signal }),
    });
    return replyTo(request, body, signal);
  }

  async function fetch(address: string | URL, options: RequestInit = {}): Promise<Response> {
    const { method = 'GET', headers, body, signal, redirect } = options;
    const asked = { method, headers: Object.fromEntries(new Headers(headers)), body: body as string, signal };
    let url = new URL(address);
    for (let redirects = 0; ; redirects++) {
      const reply = await ask(url, asked).catch((cause) => {
        throw signal?.aborted ? signal.reason : new TypeError('fetch failed', { cause });
      });
      const target = redirectTarget(url, reply);
      if (!target || redirect === 'manual' || method !== 'GET' || redirects === MAX_REDIRECTS) return responseOf(reply);
      reply.destroy();
      // A key is for the host to which it was given.
      if (target.origin !== url.origin)
        for (const name of Object.keys(asked.headers)) if (!PUBLIC_HEADERS.includes(name)) delete asked.headers[name];
      url = target;
    }
  }

  return { proxyFor, ask, fetch };
}

function replyTo(request: ClientRequest, body?: string, signal?: AbortSignal | null): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    // The request itself tells of its end only once it has a connection.
    if (signal) void aborted(signal, request).then(() => reject(signal.reason));
    request.on('response', (reply) => (reply.statusCode! < 200 ? reply.destroy() : resolve(reply)));
    request.on('error', reject);
    // A reply in another protocol than HTTP closes the connection without an error.
    request.on('close', () => reject(Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' })));
    request.end(body);
  });
}

/** Where a reply to a request for this URL redirects to; null for any other reply. */
export const redirectTarget = (url: URL, { statusCode, headers }: IncomingMessage): URL | null =>
  [301, 302, 303, 307, 308].includes(statusCode!) && headers.location ? URL.parse(headers.location, url) : null;

const WITHOUT_BODY = [204, 205, 304];

function responseOf(reply: IncomingMessage): Response {
  const status = reply.statusCode!;
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(reply.headersDistinct))
    for (const value of values) headers.append(name, value);
  let body = WITHOUT_BODY.includes(status) ? null : (Readable.toWeb(reply) as ReadableStream);
  if (!body) reply.resume();
  // Some services compress everything, though nobody has asked for it.
  if (headers.get('content-encoding') === 'gzip') body = body?.pipeThrough(new DecompressionStream('gzip')) ?? null;
  return new Response(body, { status, statusText: reply.statusMessage ?? '', headers });
}

/** Keeps the connections that lead through one proxy, or straight to their hosts. */
function openAgents(proxy: URL | null, ownPorts: () => readonly number[]) {
  async function connect(url: URL): Promise<Socket> {
    if (proxy && (await isOwnUrl(url, ownPorts()))) throw ownServer();
    const socket = await openConnection(url, proxy);
    if (proxy || !isOwnServer(socket, ownPorts())) return socket;
    socket.destroy();
    throw ownServer();
  }

  const plain = new http.Agent(AGENT_OPTIONS);
  connectBy(plain, connect);

  const secure = new https.Agent(AGENT_OPTIONS);
  const encrypt = secure.createConnection.bind(secure) as (options: object) => Socket;
  connectBy(secure, (url, options) =>
    withSystemTrust(async () => {
      const socket = await connect(url);
      return connected(encrypt({ ...options, socket })).catch((cause: NodeJS.ErrnoException) => {
        // Many proxies say that they are connected before they try, and hang up if that fails.
        const isCutOff = /^(?:ECONNRESET|EPIPE|ETIMEDOUT)$/.test(cause.code ?? '');
        throw proxy && isCutOff ? new ProxyFailure('PROXY_FAILED', proxy, { cause }) : cause;
      });
    }),
  );
  return { plain, secure };
}

/** Has an agent use the connections that `open` resolves to for the URL of a request. */
function connectBy(agent: http.Agent, open: (url: URL, options: object) => Promise<Socket>) {
  agent.createConnection = (options: ClientRequestArgs & { href?: string }, done) => {
    open(new URL(options.href!), options).then((socket) => done!(null, socket), done as (error: Error) => void);
    return undefined;
  };
}

/** Whether a URL leads to this server. Names that only the proxy knows lead elsewhere. */
async function isOwnUrl(url: URL, ownPorts: readonly number[]): Promise<boolean> {
  const remotePort = portOf(url);
  if (!ownPorts.includes(remotePort)) return false;
  const found = await lookup(hostOf(url), { all: true }).catch(() => []);
  return found.some(({ address: remoteAddress }) => isOwnServer({ remoteAddress, remotePort }, ownPorts));
}

const ownServer = () => Object.assign(new Error('这是本程序自己的地址'), { code: 'OWN_SERVER' });
