/** Connections to hosts, straight or through the user's proxy. */
import { once } from 'node:events';
import http from 'node:http';
import { connect, isIP, type LookupFunction, type Socket } from 'node:net';
import tls from 'node:tls';
import { withSystemTrust } from './certificates.ts';

const CONNECT_MS = 20_000;

const SOCKET_OPTIONS = {
  // By default each address of a host gets 250 ms, too little for one overseas.
  autoSelectFamilyAttemptTimeout: 2000,
  noDelay: true,
  // A model may think for many minutes, and routers forget connections on which nothing moves.
  keepAlive: true,
  keepAliveInitialDelay: 1000,
};

const SOCKS_VERSION = 5;
const NO_LOGIN = 0;
const LOGIN = 2;

/** What can be wrong with the user's proxy, by the code of the failure. */
const PROBLEMS = {
  PROXY_OFF: '连不上',
  PROXY_LOGIN: '要求用户名和密码',
  PROXY_FAILED: '没有接通对方',
};

/** Thrown when the user's proxy is the reason. The message names it, for user and model. */
export class ProxyFailure extends Error {
  readonly code: keyof typeof PROBLEMS;

  constructor(
    code: ProxyFailure['code'],
    proxy: URL,
    { status = 0, cause }: { status?: number; cause?: unknown } = {},
  ) {
    super(`代理 ${proxy.host} ${PROBLEMS[code]}${status ? `（HTTP ${status}）` : ''}`, { cause });
    this.code = code;
  }
}

/** The host of a URL, without the brackets of IPv6 addresses. */
export const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

export const portOf = ({ port, protocol }: URL): number =>
  Number(port) || ({ 'https:': 443, 'http:': 80 }[protocol] ?? 1080);

const isHttp = ({ protocol }: URL) => /^https?:$/.test(protocol);

/** Whether a proxy takes requests as they are, instead of connections. That is how plain HTTP goes through most. */
export const takesRequests = (proxy: URL | null, url: URL): proxy is URL =>
  Boolean(proxy && isHttp(proxy) && url.protocol === 'http:');

/**
 * Resolves to a connection that leads to the URL's host, or to the proxy if that takes the request as it is. Rejects with
 * a `ProxyFailure`, or with what the system says. `lookup` finds the host where no proxy does.
 */
export async function openConnection(url: URL, proxy: URL | null, lookup?: LookupFunction): Promise<Socket> {
  if (!proxy) return connected(connect({ ...placeOf(url), ...SOCKET_OPTIONS, ...(lookup && { lookup }) }));
  const socket = await connectToProxy(proxy).catch((cause) => {
    throw new ProxyFailure('PROXY_OFF', proxy, { cause });
  });
  if (takesRequests(proxy, url)) return socket;
  await inTime(socket, (isHttp(proxy) ? askHttp : askSocks)(socket, url, proxy)).catch((cause) => {
    throw cause instanceof ProxyFailure ? cause : new ProxyFailure('PROXY_FAILED', proxy, { cause });
  });
  return socket;
}

const placeOf = (url: URL) => ({ host: hostOf(url), port: portOf(url) });

function connectToProxy(proxy: URL): Promise<Socket> {
  const place = { ...placeOf(proxy), ...SOCKET_OPTIONS };
  if (proxy.protocol !== 'https:') return connected(connect(place));
  const name = isIP(place.host) ? {} : { servername: place.host };
  return withSystemTrust(() => connected(tls.connect({ ...place, ...name })));
}

/** Resolves to the socket once it can be written to. */
export async function connected(socket: Socket): Promise<Socket> {
  // An error at any later time must not end this server.
  socket.on('error', () => {});
  await inTime(socket, once(socket, socket instanceof tls.TLSSocket ? 'secureConnect' : 'connect'));
  return socket;
}

/** Gives up a socket on which the work fails or takes too long. */
async function inTime(socket: Socket, work: Promise<unknown>) {
  const late = Object.assign(new Error('连接超时'), { code: 'ETIMEDOUT' });
  const timer = setTimeout(() => socket.destroy(late), CONNECT_MS);
  try {
    await work;
  } catch (error) {
    socket.destroy();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/** Has an HTTP proxy connect the socket to the URL's host. */
async function askHttp(socket: Socket, url: URL, proxy: URL) {
  const path = `${url.hostname}:${portOf(url)}`;
  const headers = { host: path, ...authorization(proxy) };
  const request = http.request({ method: 'CONNECT', path, headers, createConnection: () => socket });
  request.end();
  const [{ statusCode: status }, , head] = (await once(request, 'connect')) as [http.IncomingMessage, Socket, Buffer];
  if (status === 407) throw new ProxyFailure('PROXY_LOGIN', proxy);
  if (status !== 200) throw new ProxyFailure('PROXY_FAILED', proxy, { status: status! });
  if (head.length > 0) socket.unshift(head);
}

/** Has a SOCKS proxy connect the socket to the URL's host. It gets the host's name, which may lead elsewhere from here. */
async function askSocks(socket: Socket, url: URL, proxy: URL) {
  const ask = (...bytes: number[]) => socket.write(Buffer.from(bytes));
  ask(SOCKS_VERSION, 2, NO_LOGIN, LOGIN);
  const [, method] = await take(socket, 2);
  if (method === LOGIN) {
    ask(1, ...loginOf(proxy).flatMap(withLength));
    const [, refused] = await take(socket, 2);
    if (refused) throw new ProxyFailure('PROXY_LOGIN', proxy);
  } else if (method !== NO_LOGIN) throw new Error(`SOCKS login ${method}`);

  const port = portOf(url);
  ask(SOCKS_VERSION, 1, 0, 3, ...withLength(hostOf(url)), port >> 8, port & 255);
  const [, failure, , kind] = await take(socket, 4);
  if (failure) throw new Error(`SOCKS failure ${failure}`);
  // The address from which the proxy connects, which nobody needs: IPv4, IPv6 or a name.
  const length = kind === 1 ? 4 : kind === 4 ? 16 : (await take(socket, 1))[0]!;
  await take(socket, length + 2);
}

function withLength(text: string): number[] {
  const bytes = Buffer.from(text);
  if (bytes.length > 255) throw new Error('too long for SOCKS');
  return [bytes.length, ...bytes];
}

/** Reads that many bytes, and leaves the rest to whoever reads next. */
async function take(socket: Socket, size: number): Promise<Buffer> {
  let bytes = Buffer.alloc(0);
  for await (const more of socket.iterator({ destroyOnReturn: false })) {
    bytes = Buffer.concat([bytes, more as Buffer]);
    if (bytes.length < size) continue;
    if (bytes.length > size) socket.unshift(bytes.subarray(size));
    return bytes.subarray(0, size);
  }
  throw new Error('closed');
}

export function authorization(proxy: URL | null): { 'proxy-authorization'?: string } {
  if (!proxy?.username) return {};
  const login = Buffer.from(loginOf(proxy).join(':')).toString('base64');
  return { 'proxy-authorization': `Basic ${login}` };
}

/** User name and password, which people also write as they are. */
export const loginOf = ({ username, password }: URL) =>
  [username, password].map((text) => {
    try {
      return decodeURIComponent(text);
    } catch {
      return text;
    }
  });
