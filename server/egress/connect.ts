/** Connections to hosts, straight or through the user's proxy. */
import { once } from 'node:events';
import http from 'node:http';
import { connect, isIP, type LookupFunction, type Socket } from 'node:net';
import tls from 'node:tls';
import { withSystemTrust } from './certificates.ts';
import { hostOf } from './proxies.ts';

const CONNECT_MS = 20_000;
/** By default each address of a host gets 250 ms, too little for one overseas. */
const PATIENT = { autoSelectFamilyAttemptTimeout: 2000 };

const SOCKS = 5;
const NO_LOGIN = 0;
const LOGIN = 2;

/** Thrown when the user's proxy is the reason. The message names it, for user and model. */
export class ProxyFailure extends Error {
  code = 'PROXY_FAILED';
}

export interface Target {
  host: string;
  port: number;
  /** Looks up the host when the connection goes straight there. */
  lookup?: LookupFunction;
}

export const portOf = ({ port, protocol }: URL) => Number(port) || (protocol === 'https:' ? 443 : 80);

export const targetOf = (url: URL): Target => ({ host: hostOf(url), port: portOf(url) });

const isHttp = ({ protocol }: URL) => /^https?:$/.test(protocol);

/** Whether a proxy takes requests as they are, instead of connections. That is how plain HTTP goes through most. */
export const takesRequests = (proxy: URL | null, url: URL): proxy is URL =>
  Boolean(proxy && isHttp(proxy) && url.protocol === 'http:');

/**
 * Resolves to a connection that leads to the target, or, when the proxy takes requests, to the proxy. Rejects with a
 * `ProxyFailure`, or with what the system says.
 */
export async function openConnection(target: Target, proxy: URL | null, isForRequests: boolean): Promise<Socket> {
  if (!proxy) return connected(connect({ ...target, ...PATIENT }), 'connect');
  const socket = await openProxy(proxy).catch((error: Error) => {
    throw new ProxyFailure(`代理 ${proxy.host} 连不上`, { cause: error });
  });
  if (!isForRequests) await inTime(socket, (isHttp(proxy) ? tunnel : greetSocks)(socket, target, proxy));
  return socket;
}

function openProxy(proxy: URL): Promise<Socket> {
  const host = hostOf(proxy);
  const port = Number(proxy.port) || { 'https:': 443, 'http:': 80 }[proxy.protocol] || 1080;
  const place = { host, port, ...PATIENT };
  if (proxy.protocol !== 'https:') return connected(connect(place), 'connect');
  return withSystemTrust(() => connected(tls.connect({ ...place, ...(!isIP(host) && { servername: host }) })));
}

/** Resolves to the socket once it leads somewhere. */
export async function connected<S extends Socket>(socket: S, event = 'secureConnect'): Promise<S> {
  // An error at any later time must not end this server.
  socket.on('error', () => {});
  await inTime(socket, once(socket, event));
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

/** Has an HTTP proxy connect the socket to the target. */
async function tunnel(socket: Socket, { host, port }: Target, proxy: URL) {
  const path = `${host.includes(':') ? `[${host}]` : host}:${port}`;
  const headers = { host: path, ...authorization(proxy) };
  const request = http.request({ method: 'CONNECT', path, headers, createConnection: () => socket });
  request.end();
  const [answer, , head] = await (once(request, 'connect') as Promise<[http.IncomingMessage, Socket, Buffer]>).catch(
    () => [],
  );
  if (answer?.statusCode !== 200) throw refusal(proxy, answer?.statusCode);
  if (head && head.length > 0) socket.unshift(head);
}

/** Has a SOCKS proxy connect the socket to the target. The proxy looks up the name, which may be a wrong one here. */
async function greetSocks(socket: Socket, { host, port }: Target, proxy: URL) {
  const text = (value: string) => {
    const bytes = Buffer.from(value);
    if (bytes.length > 255) throw refusal(proxy);
    return [bytes.length, ...bytes];
  };
  const ask = async (bytes: number[], size: number) => {
    socket.write(Buffer.from(bytes));
    return take(socket, size, proxy);
  };
  const [, method] = await ask([SOCKS, 2, NO_LOGIN, LOGIN], 2);
  if (method === LOGIN) {
    const login = [1, ...text(decodeURIComponent(proxy.username)), ...text(decodeURIComponent(proxy.password))];
    const [, refused] = await ask(login, 2);
    if (refused) throw refusal(proxy, 407);
  } else if (method !== NO_LOGIN) throw refusal(proxy);
  const [, failure, , kind] = await ask([SOCKS, 1, 0, 3, ...text(host), port >> 8, port & 255], 4);
  if (failure) throw refusal(proxy);
  // The address from which the proxy connects, which nobody needs: IPv4, IPv6 or a name.
  const length = kind === 1 ? 4 : kind === 4 ? 16 : (await take(socket, 1, proxy))[0]!;
  await take(socket, length + 2, proxy);
}

/** Reads that many bytes, and leaves the rest to whoever reads next. */
async function take(socket: Socket, size: number, proxy: URL): Promise<Buffer> {
  let bytes = Buffer.alloc(0);
  while (bytes.length < size) {
    // All at once: a stream that is asked for more than it has says again and again that it can be read.
    const more: Buffer | null = socket.read();
    if (more) bytes = Buffer.concat([bytes, more]);
    else if (socket.destroyed || socket.readableEnded) throw refusal(proxy);
    else await Promise.race([once(socket, 'readable'), once(socket, 'close')]).catch(() => {});
  }
  if (bytes.length > size) socket.unshift(bytes.subarray(size));
  return bytes.subarray(0, size);
}

function refusal({ host }: URL, status?: number): ProxyFailure {
  if (status === 407) return new ProxyFailure(`代理 ${host} 要求用户名和密码`);
  return new ProxyFailure(`代理 ${host} 没有接通它${status ? `（HTTP ${status}）` : ''}`);
}

export function authorization(proxy: URL | null): { 'proxy-authorization'?: string } {
  if (!proxy?.username) return {};
  const login = `${decodeURIComponent(proxy.username)}:${decodeURIComponent(proxy.password)}`;
  return { 'proxy-authorization': `Basic ${Buffer.from(login).toString('base64')}` };
}
