/**
 * The way of the persona's browser to the network: a proxy that opens every connection itself, and so sees where it
 * really leads. What runs on this computer alone, and this very server, is none of hers.
 */
import { once } from 'node:events';
import http from 'node:http';
import { type AddressInfo, BlockList, connect, isIPv6, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { isOwnServer } from '../access/network.ts';

const CONNECT_MS = 20_000;

const closed = new BlockList();
closed.addSubnet('127.0.0.0', 8);
closed.addAddress('::1', 'ipv6');
// Link-local: routers, and the machines of a data centre, tell their secrets there.
closed.addSubnet('169.254.0.0', 16);
closed.addSubnet('fe80::', 10, 'ipv6');

export interface Egress {
  /** Of the proxy. */
  url: string;
  /** Whether a connection to this host has been refused. */
  hasRefused(host: string): boolean;
  close(): void;
}

export async function openEgress(ownPorts: () => readonly number[]): Promise<Egress> {
  const refused = new Set<string>();

  /** Rejects when the address is out of bounds or can't be reached. */
  async function reach({ hostname, port, host }: URL): Promise<Socket> {
    const socket = connect({ host: hostname.replace(/^\[|\]$/g, ''), port: Number(port) || 80 });
    const timer = setTimeout(() => socket.destroy(new Error('timeout')), CONNECT_MS);
    try {
      await once(socket, 'connect');
    } finally {
      clearTimeout(timer);
    }
    const { remoteAddress = '' } = socket;
    const plain = remoteAddress.replace(/^::ffff:|%.*$/gi, '');
    if (!closed.check(plain, isIPv6(plain) ? 'ipv6' : 'ipv4') && !isOwnServer(socket, ownPorts())) return socket;
    socket.destroy();
    refused.add(host);
    throw new Error('refused');
  }

  const proxy = http.createServer((asked, reply) => {
    const target = URL.parse(asked.url ?? '');
    if (target?.protocol !== 'http:') return void reply.writeHead(400).end();
    const fail = () => (reply.headersSent ? reply.destroy() : reply.writeHead(502, HTML).end(EMPTY));
    reach(target)
      .then((socket) => {
        const { 'proxy-connection': _, ...headers } = asked.headers;
        const request = http.request(target, { method: asked.method, headers, createConnection: () => socket });
        request.on('response', (answer) => {
          reply.writeHead(answer.statusCode!, answer.rawHeaders as unknown as http.OutgoingHttpHeaders);
          answer.pipe(reply);
          answer.on('error', fail);
        });
        request.on('error', fail);
        reply.on('close', () => request.destroy());
        asked.pipe(request);
      })
      .catch(fail);
  });

  // For HTTPS and WebSockets.
  proxy.on('connect', (asked: http.IncomingMessage, browser: Duplex, head: Buffer) => {
    browser.on('error', () => {});
    const target = URL.parse(`http://${asked.url}`);
    if (!target) return void browser.end('HTTP/1.1 400 Bad Request\r\n\r\n');
    reach(target).then(
      (socket) => {
        socket.on('error', () => browser.destroy());
        browser.on('close', () => socket.destroy());
        browser.write('HTTP/1.1 200 OK\r\n\r\n');
        socket.write(head);
        socket.pipe(browser).pipe(socket);
      },
      () => browser.end('HTTP/1.1 502 Bad Gateway\r\n\r\n'),
    );
  });

  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    hasRefused: (host) => refused.has(host),
    close() {
      proxy.closeAllConnections();
      proxy.close();
    },
  };
}

/** A page of the browser's own would tell of the proxy. */
const HTML = { 'content-type': 'text/html' };
const EMPTY = '<!doctype html>';
