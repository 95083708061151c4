import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { createAdaptorServer } from '@hono/node-server';
import type { Hono } from 'hono';

const THIS_COMPUTER = '127.0.0.1';
const NETWORK = '0.0.0.0';

/** A search for memories has the user's whole message in its URL. */
const MAX_HEAD_BYTES = 1024 * 1024;

export type Listener = ReturnType<typeof openListener>;

/**
 * The HTTP server. Without an access password it listens on loopback only, so that other devices can't
 * even connect, unless OSTREL_HOST says otherwise.
 */
export function openListener({ fetch }: Hono, configuredHost: string | undefined, hasPassword: () => boolean) {
  const server = createAdaptorServer({ fetch, serverOptions: { maxHeaderSize: MAX_HEAD_BYTES } }) as Server;
  // Node counts the time from before the last request was handled. With its default of 5 seconds, a request
  // that follows a large write on a busy machine would be cut off.
  server.keepAliveTimeout = 60_000;
  const host = () => configuredHost ?? (hasPassword() ? NETWORK : THIS_COMPUTER);
  const port = () => (server.address() as AddressInfo).port;

  async function listen(at: number) {
    server.listen(at, host());
    await once(server, 'listening');
  }

  async function close() {
    server.closeAllConnections();
    await new Promise((closed) => server.close(closed));
  }

  return {
    listen,
    close,
    /** After a password change: listens on the network from now on, and closes connections that were opened before. */
    async restart() {
      const at = port();
      await close();
      try {
        await listen(at);
      } catch (error) {
        // Another program may use the port on another network interface.
        configuredHost = THIS_COMPUTER;
        await listen(at);
        throw error;
      }
    },
    url: () => localUrl(host(), port()),
    /** URLs for other devices; empty without a password. */
    networkUrls: () => (hasPassword() ? networkUrls(host(), port()) : []),
  };
}

/** Network interfaces of containers and virtual machines, which other devices can't reach. */
const VIRTUAL = /docker|^br-|^veth|virbr|vmnet|vmware|vbox|virtualbox|vethernet/i;

const isWildcard = (host: string) => host === '0.0.0.0' || host === '::';

/** Whether a socket's remote address belongs to this computer. */
export function isOwnAddress(address: string): boolean {
  const plain = address.replace(/^::ffff:|%.*$/gi, '');
  return (
    plain.startsWith('127.') ||
    Object.values(networkInterfaces()).some((own) => own?.some((each) => each.address === plain))
  );
}

export const urlOf = (name: string, port: number) => `http://${name.includes(':') ? `[${name}]` : name}:${port}`;

/** The URL, for a browser on this computer, of a server that listens on `host`. */
export const localUrl = (host: string, port: number) => urlOf(isWildcard(host) ? '127.0.0.1' : host, port);

/** The same for other devices; empty when it listens on loopback. */
function networkUrls(host: string, port: number): string[] {
  if (/^(127\.|::1$|localhost$)/.test(host)) return [];
  if (!isWildcard(host)) return [urlOf(host, port)];
  return (
    Object.entries(networkInterfaces())
      .filter(([name]) => !VIRTUAL.test(name))
      .flatMap(([, addresses = []]) => addresses)
      // 169.254 is link-local: the computer has no network on that interface.
      .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'))
      .map(({ address }) => urlOf(address, port))
  );
}
