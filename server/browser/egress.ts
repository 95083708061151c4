/**
 * The way of the persona's browser to the network: a proxy that looks up every host itself, and so knows where each
 * connection leads. What runs on this computer alone, and this very server, is none of hers.
 */
import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import http from 'node:http';
import { type AddressInfo, BlockList, connect, type Socket, SocketAddress } from 'node:net';
import type { Duplex } from 'node:stream';
import { isOwnServer } from '../access/network.ts';
import { authorization, type ProxyChoice } from './user-proxy.ts';

const CONNECT_MS = 20_000;
/** More time to connect: by default each address of a host gets 250 ms, too little for one overseas. */
const PATIENT = { autoSelectFamilyAttemptTimeout: 2000 };

const closed = new BlockList();
closed.addSubnet('127.0.0.0', 8);
closed.addAddress('::1', 'ipv6');
// Connections to these addresses end on this computer, too.
closed.addSubnet('0.0.0.0', 8);
closed.addAddress('::', 'ipv6');
// At link-local addresses, routers and the machines of a data centre tell their secrets.
closed.addSubnet('169.254.0.0', 16);
closed.addSubnet('fe80::', 10, 'ipv6');

const FORBIDDEN = '这个地址属于运行本程序的电脑自己，浏览器不能打开它';

export interface Egress {
  /** The address of the proxy. */
  url: string;
  /** Why the latest connection to the host of this URL came to nothing, for the model. */
  failure(url: string): string | undefined;
  close(): void;
}

export async function openEgress(ownPorts: () => readonly number[], proxyFor: ProxyChoice): Promise<Egress> {
  const { reach, tunnel, failure } = openConnector(ownPorts);

  const proxy = http.createServer((asked, reply) => {
    // The browser says by itself that there was no answer.
    const fail = () => void reply.destroy();
    asked.on('error', fail);
    const target = URL.parse(asked.url ?? '');
    if (target?.protocol !== 'http:') return fail();
    const through = proxyFor(target);
    reach(target, through)
      .then((socket) => {
        // The browser has left meanwhile.
        if (reply.destroyed) return void socket.destroy();
        const { 'proxy-connection': _, ...headers } = asked.headers;
        const request = http.request({
          method: asked.method,
          path: through ? target.href : target.pathname + target.search,
          headers: { ...headers, connection: 'close', ...authorization(through) },
          createConnection: () => socket,
        });
        request.on('error', fail);
        request.on('response', (answer) => {
          answer.on('error', fail);
          try {
            reply.writeHead(answer.statusCode!, answer.rawHeaders as unknown as http.OutgoingHttpHeaders);
            answer.pipe(reply);
          } catch {
            // Node reads replies that it refuses to write.
            fail();
          }
        });
        reply.on('close', () => request.destroy());
        asked.pipe(request);
      })
      .catch(fail);
  });

  // HTTPS and WebSockets ask for a tunnel.
  proxy.on('connect', (asked: http.IncomingMessage, browser: Duplex, head: Buffer) => {
    const fail = () => void browser.destroy();
    browser.on('error', fail);
    const target = URL.parse(`https://${asked.url}`);
    if (!target) return fail();
    const through = proxyFor(target);
    reach(target, through)
      .then((socket) => (through ? tunnel(socket, target, through) : socket))
      .then((socket) => {
        if (browser.destroyed) return void socket.destroy();
        socket.on('error', fail);
        socket.on('close', fail);
        browser.on('close', () => socket.destroy());
        browser.write('HTTP/1.1 200 OK\r\n\r\n');
        socket.write(head);
        socket.pipe(browser).pipe(socket);
      })
      .catch(fail);
  });

  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    failure,
    close() {
      proxy.closeAllConnections();
      proxy.close();
    },
  };
}

/** Connects to hosts, and remembers why the latest attempt at each came to nothing. */
function openConnector(ownPorts: () => readonly number[]) {
  const failures = new Map<string, string>();

  /** Resolves to a socket that leads to the host, or to the user's proxy. Rejects where neither is allowed or possible. */
  async function reach(target: URL, through: URL | null): Promise<Socket> {
    const host = hostOf(target);
    const port = portOf(target);
    try {
      if (/(^|\.)localhost\.?$/.test(host)) throw new Error(FORBIDDEN);
      const found = await lookup(host, { all: true }).catch((error: Error) => {
        // Many networks leave it to their proxy to know the names outside.
        if (through) return [];
        throw error;
      });
      if (found.some(({ address, family }) => isClosed(address, family, port, ownPorts()))) throw new Error(FORBIDDEN);
      const socket = through
        ? connect({ host: hostOf(through), port: portOf(through) })
        : connect({ host, port, lookup: (_host, _options, done) => done(null, found), ...PATIENT });
      // An error at any later time must not end this server.
      socket.on('error', () => {});
      const timer = setTimeout(() => socket.destroy(new Error('连接超时')), CONNECT_MS);
      await once(socket, 'connect').finally(() => clearTimeout(timer));
      failures.delete(target.host);
      return socket;
    } catch (error) {
      const reason = explain(error as NodeJS.ErrnoException);
      failures.set(target.host, through && reason !== FORBIDDEN ? `用户的代理 ${through.host} 连不上` : reason);
      throw error;
    }
  }

  /** Has the user's proxy connect the socket to the target. */
  async function tunnel(socket: Socket, target: URL, through: URL): Promise<Socket> {
    const host = `${target.hostname}:${portOf(target)}`;
    const headers = { host, ...authorization(through) };
    const request = http.request({ method: 'CONNECT', path: host, headers, createConnection: () => socket });
    request.setTimeout(CONNECT_MS, () => request.destroy(new Error('timeout')));
    request.end();
    const [answer, , head] = await (once(request, 'connect') as Promise<[http.IncomingMessage, Socket, Buffer]>).catch(
      () => [],
    );
    request.setTimeout(0);
    if (answer?.statusCode === 200) {
      if (head && head.length > 0) socket.unshift(head);
      return socket;
    }
    socket.destroy();
    const status = answer ? `（HTTP ${answer.statusCode}）` : '';
    failures.set(target.host, `用户的代理 ${through.host} 没有接通它${status}`);
    throw new Error('refused by the proxy');
  }

  return { reach, tunnel, failure: (url: string) => failures.get(URL.parse(url)?.host ?? '') };
}

function isClosed(address: string, family: number, port: number, ownPorts: readonly number[]): boolean {
  // `SocketAddress` writes an IPv4 address within an IPv6 one as such.
  const { address: remoteAddress } = new SocketAddress({
    address: address.replace(/%.*$/, ''),
    family: family === 6 ? 'ipv6' : 'ipv4',
  });
  return (
    closed.check(remoteAddress, family === 6 ? 'ipv6' : 'ipv4') ||
    isOwnServer({ remoteAddress, remotePort: port }, ownPorts)
  );
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

const portOf = ({ port, protocol }: URL) => Number(port) || (protocol === 'https:' ? 443 : 80);

function explain({ code, message }: NodeJS.ErrnoException): string {
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') return '找不到这个域名，请检查拼写和网络';
  return code ? `连不上它的服务器（${code}）` : message;
}
