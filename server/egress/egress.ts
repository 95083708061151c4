/**
 * The server's way out to the web: through the user's proxy where there is one, and never back to this server, whose
 * address a provider or a tool server could name to reach the user's data.
 */
import { lookup } from 'node:dns/promises';
import http, { type ClientRequest, type IncomingMessage } from 'node:http';
import https from 'node:https';
import { isIPv6, type Socket } from 'node:net';
import { Readable } from 'node:stream';
import type { TLSSocket } from 'node:tls';
import { isOwnServer } from '../access/network.ts';
import { withSystemTrust } from './certificates.ts';
import { authorization, connected, openConnection, takesRequests, targetOf } from './connect.ts';
import { followUserProxy } from './proxies.ts';

const SETTINGS = {
  keepAlive: true,
  // Idle connections close sooner than at most servers: a request on a connection that is just closing is lost,
  // and a retry could be billed twice.
  timeout: 4000,
};

const OWN_SERVER = 'OWN_SERVER';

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

const MAX_REDIRECTS = 5;

/** `ownPorts` are this server's. */
export function openEgress(
  ownPorts: () => readonly number[],
  proxyFor = followUserProxy(process.env, process.platform),
): Egress {
  /** By the proxy's address; empty for those that go straight. */
  const agents = new Map<string, ReturnType<typeof openAgents>>();

  async function ask(url: URL, { method, headers, body, signal }: Asked) {
    const proxy = await proxyFor(url);
    const key = proxy?.href ?? '';
    const { plain, secure } = agents.get(key) ?? openAgents(proxy, ownPorts);
    agents.set(key, { plain, secure });
    const forwarded = takesRequests(proxy, url) && {
      path: url.origin + url.pathname + url.search,
      headers: { ...headers, ...authorization(proxy) },
    };
    const isSecure = url.protocol === 'https:';
    const options = { method, headers, agent: isSecure ? secure : plain, ...(signal && { signal }), ...forwarded };
    // `fetch` can't do this: it adds headers of its own and has its own time-outs for silent servers.
    return replyTo((isSecure ? https : http).request(url, options as https.RequestOptions), body);
  }

  async function fetch(address: string | URL, options: RequestInit = {}): Promise<Response> {
    const { method = 'GET', headers, body, signal, redirect } = options;
    let url = new URL(address);
    for (let redirects = 0; ; redirects++) {
      const asked = { method, headers: Object.fromEntries(new Headers(headers)), body: body as string, signal };
      const reply = await ask(url, asked).catch((cause) => {
        throw signal?.aborted ? signal.reason : new TypeError('fetch failed', { cause });
      });
      const target = isRedirect(reply) && URL.parse(reply.headers.location!, url);
      if (!target || redirect === 'manual' || method !== 'GET' || redirects === MAX_REDIRECTS) return responseOf(reply);
      reply.destroy();
      url = target;
    }
  }

  return { proxyFor, ask, fetch };
}

function replyTo(request: ClientRequest, body?: string): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    request.on('response', (reply) => (reply.statusCode! < 200 ? reply.destroy() : resolve(reply)));
    request.on('error', reject);
    // A reply in another protocol than HTTP closes the connection without an error.
    request.on('close', () => reject(Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' })));
    request.end(body);
  });
}

export const isRedirect = ({ statusCode, headers }: IncomingMessage) =>
  [301, 302, 303, 307, 308].includes(statusCode!) && Boolean(headers.location);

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
  async function connect({ host, port, protocol }: http.ClientRequestArgs): Promise<Socket> {
    const url = new URL(`${protocol}//${isIPv6(host!) ? `[${host}]` : host}:${port}`);
    const target = targetOf(url);
    if (proxy && ownPorts().includes(target.port)) {
      // Names that only the proxy knows lead elsewhere.
      const found = await lookup(target.host, { all: true }).catch(() => []);
      for (const { address } of found) refuseOwn({ remoteAddress: address, remotePort: target.port }, ownPorts());
    }
    const socket = await openConnection(target, proxy, takesRequests(proxy, url));
    if (!proxy) refuseOwn(socket, ownPorts());
    return socket;
  }

  const plain = new http.Agent(SETTINGS);
  plain.createConnection = (options, done) => {
    connect(options).then((socket) => done!(null, socket), done as (error: Error) => void);
    return undefined;
  };

  const secure = new https.Agent(SETTINGS);
  const encrypt = secure.createConnection.bind(secure);
  const connectSecurely = (options: http.ClientRequestArgs) =>
    withSystemTrust(async () => {
      const socket = await connect(options);
      return connected(encrypt({ ...options, socket } as http.ClientRequestArgs) as TLSSocket);
    });
  secure.createConnection = (options, done) => {
    connectSecurely(options).then((socket) => done!(null, socket), done as (error: Error) => void);
    return undefined;
  };
  return { plain, secure };
}

function refuseOwn(connection: Pick<Socket, 'remoteAddress' | 'remotePort'>, ownPorts: readonly number[]) {
  if (isOwnServer(connection, ownPorts)) throw Object.assign(new Error('这是本程序自己的地址'), { code: OWN_SERVER });
}
