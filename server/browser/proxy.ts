/**
 * The way of the persona's browser to the network: a proxy that looks up every host itself, and so knows where each
 * connection leads. What runs on this computer alone, and this very server, is none of hers.
 */
import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import http from 'node:http';
import { type AddressInfo, BlockList, type Socket, SocketAddress } from 'node:net';
import type { Duplex } from 'node:stream';
import { isOwnServer } from '../access/network.ts';
import { authorization, hostOf, openConnection, portOf, ProxyFailure, takesRequests } from '../egress/connect.ts';
import type { Egress } from '../egress/egress.ts';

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

export interface ProxySetting extends Pick<Egress, 'proxyFor'> {
  /** The ports of this server, which the browser must not reach. */
  ownPorts(): readonly number[];
}

export interface BrowserProxy {
  /** The address of the proxy. */
  url: string;
  /** Why the latest connection to the host of this URL came to nothing, for the model. */
  failure(url: string): string | undefined;
  close(): void;
}

export async function openProxy(setting: ProxySetting): Promise<BrowserProxy> {
  const { reach, failure } = openConnector(setting);

  const proxy = http.createServer((asked, reply) => {
    // The browser says by itself that there was no answer.
    const fail = () => void reply.destroy();
    asked.on('error', fail);
    const target = URL.parse(asked.url ?? '');
    if (target?.protocol !== 'http:') return fail();
    reach(target)
      .then(({ socket, proxy: through }) => {
        // The browser has left meanwhile.
        if (reply.destroyed) return void socket.destroy();
        const forwarded = takesRequests(through, target);
        const { 'proxy-connection': _, ...headers } = asked.headers;
        const request = http.request({
          method: asked.method,
          path: forwarded ? target.href : target.pathname + target.search,
          headers: { ...headers, connection: 'close', ...(forwarded && authorization(through)) },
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
    reach(target)
      .then(({ socket }) => {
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
function openConnector({ ownPorts, proxyFor }: ProxySetting) {
  const failures = new Map<string, string>();

  /**
   * Resolves to a connection that leads to the host, or to the user's proxy if that takes requests. Rejects where neither
   * is allowed or possible.
   */
  async function reach(url: URL): Promise<{ socket: Socket; proxy: URL | null }> {
    const host = hostOf(url);
    try {
      const proxy = await proxyFor(url);
      if (/(^|\.)localhost\.?$/.test(host)) throw new Error(FORBIDDEN);
      const found = await lookup(host, { all: true }).catch((error: Error) => {
        // Many networks leave it to their proxy to know the names outside.
        if (proxy) return [];
        throw error;
      });
      if (found.some(({ address, family }) => isClosed(address, family, portOf(url), ownPorts())))
        throw new Error(FORBIDDEN);
      const socket = await openConnection(url, proxy, (_host, _options, done) => done(null, found));
      failures.delete(url.host);
      return { socket, proxy };
    } catch (error) {
      failures.set(url.host, explain(error as Error));
      throw error;
    }
  }

  return { reach, failure: (url: string) => failures.get(URL.parse(url)?.host ?? '') };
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

function explain(error: NodeJS.ErrnoException): string {
  const { code, message } = error;
  if (error instanceof ProxyFailure) return `用户的${message}`;
  if (code === 'ENOTFOUND' || code === 'EAI_AGAIN') return '找不到这个域名，请检查拼写和网络';
  return code ? `连不上它的服务器（${code}）` : message;
}
