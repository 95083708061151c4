/*
 * Talks to the proxy as a browser would, with plain requests and with CONNECT, and checks where it
 * leads. Two servers run for the whole time: `own` stands for this program's server, and
 * `upstream` for the user's proxy. A refusal reaches the browser only as a cut connection, which
 * `ask` and `tunnel` turn into an empty string; the reason comes from `failure`. The first group
 * runs twice, without and with the user's proxy, since the same addresses must stay closed either
 * way.
 */
import { once } from 'node:events';
import http from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { networkInterfaces } from 'node:os';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type BrowserProxy, openProxy } from './proxy.ts';

/**
 * Stays undefined on a machine with loopback alone; the checks that need such an address are then
 * left out.
 */
const lan = Object.values(networkInterfaces())
  .flat()
  .find((each) => each?.family === 'IPv4' && !each.internal)?.address;

/** What was asked of `own`, which must stay out of reach. The user's proxy, `upstream`, would reach anything. */
const reached: string[] = [];
const own = http.createServer((asked, reply) => {
  reached.push(asked.url!);
  reply.end('secret');
});
/**
 * Repeats what it was asked for, which tells whether a request came with its whole URL or as a
 * tunnel to a host and port.
 */
const upstream = http.createServer((asked, reply) => reply.end(`through the proxy: ${asked.url}`));
upstream.on('connect', (asked, socket) => {
  // Hanging up without an answer plays a proxy that can't get through.
  if (asked.url === '192.0.2.81:443') return void socket.destroy();
  socket.end(`HTTP/1.1 200 OK\r\n\r\nthrough the proxy: ${asked.url}`);
});

const portOf = (server: http.Server) => (server.address() as AddressInfo).port;

beforeAll(async () => {
  // Without a host, `own` listens on every interface, so it could be reached at the LAN address as
  // well.
  await Promise.all([once(own.listen(0), 'listening'), once(upstream.listen(0, '127.0.0.1'), 'listening')]);
});
afterAll(() => {
  own.close();
  upstream.close();
});

/** What a browser gets for this address; '' when the connection is cut. */
async function ask(proxy: BrowserProxy, url: string): Promise<string> {
  const { hostname, port } = new URL(proxy.url);
  // A proxy is asked with the whole URL as the path. The host header has to be set, since Node
  // would name the proxy there.
  const request = http.get({ hostname, port, path: url, headers: { host: new URL(url).host } });
  return once(request, 'response').then(
    ([reply]) => text(reply as http.IncomingMessage),
    () => '',
  );
}

async function tunnel(proxy: BrowserProxy, target: string): Promise<string> {
  const socket = connect(Number(new URL(proxy.url).port), '127.0.0.1');
  socket.write(`CONNECT ${target} HTTP/1.1\r\nhost: ${target}\r\n\r\n`);
  // Reads until the other side closes, so it suits only targets that end the connection.
  return text(socket).catch(() => '');
}

describe.each(['directly', "through the user's proxy"])('%s', (way) => {
  let proxy: BrowserProxy;
  beforeAll(async () => {
    // The port is known only once the outer `beforeAll` has run, so this can't move up into the
    // body of `describe`.
    const through = way === 'directly' ? null : new URL(`http://127.0.0.1:${portOf(upstream)}`);
    proxy = await openProxy({ ownPorts: () => [portOf(own)], proxyFor: async () => through });
  });
  afterAll(() => proxy.close());

  it('leads neither to this computer alone nor to this server, however they are spelled', async () => {
    const loopback = [
      '127.0.0.1',
      '127.9.9.9',
      'localhost',
      'a.localhost',
      'localhost.',
      '2130706433',
      '0x7f.1',
      '0.0.0.0',
    ];
    // No range in the block list covers a usual LAN address; it is closed here because the port is
    // one of `ownPorts`.
    const hosts = [
      ...loopback,
      '[::1]',
      '[::]',
      '[::ffff:127.0.0.1]',
      ...(lan ? [lan, `${lan}.`, `[::ffff:${lan}]`] : []),
    ];
    for (const host of hosts) {
      const url = `http://${host}:${portOf(own)}/`;
      expect(await ask(proxy, url), url).toBe('');
      expect(await tunnel(proxy, `${host}:${portOf(own)}`), host).toBe('');
      expect(proxy.failure(url), url).toContain('属于运行本程序的电脑自己');
    }
    expect(await ask(proxy, 'http://169.254.169.254/')).toBe('');
    // A connection could also have been made and cut later, so the empty answers alone don't show
    // that no request arrived.
    expect(reached).toEqual([]);
  });
});

it("takes the user's proxy to the web, and says when that doesn't lead there", async () => {
  // `upstream` is on loopback itself. That is allowed, since `reach` checks the addresses of the
  // target and not those of the proxy.
  const proxy = await openProxy({
    ownPorts: () => [],
    proxyFor: async () => new URL(`http://127.0.0.1:${portOf(upstream)}`),
  });
  expect(await ask(proxy, 'http://192.0.2.80/a?b')).toBe('through the proxy: http://192.0.2.80/a?b');
  expect(await tunnel(proxy, '192.0.2.80:443')).toContain('through the proxy: 192.0.2.80:443');
  expect(await tunnel(proxy, '192.0.2.81:443')).toBe('');
  expect(proxy.failure('https://192.0.2.81/')).toContain('没有接通对方');
  proxy.close();
});

it('keeps no connection for a browser that has left meanwhile', async () => {
  const site = http.createServer();
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const proxy = await openProxy({
    ownPorts: () => [],
    // Here the site plays the user's proxy. With one, `reach` goes on although the name can't be
    // looked up.
    proxyFor: async () => new URL(`http://127.0.0.1:${portOf(site)}`),
  });
  const ask = (request: string) => {
    const browser = connect(Number(new URL(proxy.url).port), '127.0.0.1');
    browser.write(`${request} HTTP/1.1\r\nhost: nowhere.invalid\r\n\r\n`);
    return browser;
  };
  // Sends the request and leaves at once. If the proxy kept its connection to the site, the wait
  // for `close` would never end.
  ask('GET http://nowhere.invalid/').end().destroySoon();
  const [socket] = await once(site, 'connection');
  await once(socket, 'close');

  const browser = ask('CONNECT nowhere.invalid:443');
  const [, tunnel] = await once(site, 'connect');
  browser.resetAndDestroy();
  // The answer comes 100 ms after the browser has gone, so `reach` succeeds for nobody and must
  // drop the socket. Without `resume`, the unread side would never report its end.
  setTimeout(() => tunnel.resume().write('HTTP/1.1 200 OK\r\n\r\n'), 100);
  await once(tunnel, 'end');
  proxy.close();
  site.close();
});

it('leads to the rest of the home network, and survives an answer that makes no sense', async (context) => {
  if (!lan) return context.skip('this machine has no address but loopback');
  // Node reads the status 042 as 42 but throws when it is to be written, as it is below 100. The
  // proxy has to catch that and cut the reply.
  const site = http.createServer((asked, reply) => {
    if (asked.url === '/') reply.end('hello');
    else reply.socket!.end('HTTP/1.1 042 What\r\n\r\n');
  });
  await once(site.listen(0, lan), 'listening');
  // The same LAN address that was refused above is open here, because the port isn't among
  // `ownPorts`.
  const proxy = await openProxy({ ownPorts: () => [], proxyFor: async () => null });
  expect(await ask(proxy, `http://${lan}:${portOf(site)}/`)).toBe('hello');
  expect(await ask(proxy, `http://${lan}:${portOf(site)}/odd`)).toBe('');
  proxy.close();
  site.close();
});
