import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { createAdaptorServer } from '@hono/node-server';
import type { Hono } from 'hono';

const THIS_COMPUTER = '127.0.0.1';
const NETWORK = '0.0.0.0';

export type Listener = ReturnType<typeof openListener>;

/**
 * Where the server can be reached. Without an access password that is this computer alone, unless the
 * settings say otherwise: what nobody can knock at needs no guard.
 */
export function openListener({ fetch }: Hono, setHost: string | undefined, hasPassword: () => boolean) {
  const server = createAdaptorServer({ fetch }) as Server;
  // The wait for the next request counts from before the last one's work: a large write
  // on a busy machine takes longer than the usual 5 seconds, and the next one would be cut off.
  server.keepAliveTimeout = 60_000;
  const host = () => setHost ?? (hasPassword() ? NETWORK : THIS_COMPUTER);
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
    /** After a new password: the network gets in, and no connection that began without it goes on. */
    async listenAnew() {
      const at = port();
      await close();
      try {
        await listen(at);
      } catch (error) {
        // Another program may have the port there.
        setHost = THIS_COMPUTER;
        await listen(at);
        throw error;
      }
    },
    url: () => localUrl(host(), port()),
    /** Where other devices can log in. */
    networkUrls: () => (hasPassword() ? networkUrls(host(), port()) : []),
  };
}

/** Networks inside this computer, for containers and virtual machines. No other device is in them. */
const INSIDE = /docker|^br-|^veth|virbr|vmnet|vmware|vbox|virtualbox|vethernet/i;

const isEverywhere = (host: string) => host === '0.0.0.0' || host === '::';

/** Whether an address, as a socket names it, is one of this computer's. */
export function isOwnAddress(address: string): boolean {
  const plain = address.replace(/^::ffff:|%.*$/gi, '');
  return (
    plain.startsWith('127.') ||
    Object.values(networkInterfaces()).some((own) => own?.some((each) => each.address === plain))
  );
}

export const urlOf = (name: string, port: number) => `http://${name.includes(':') ? `[${name}]` : name}:${port}`;

/** Where the browser of this computer finds a server that listens on `host`. */
export const localUrl = (host: string, port: number) => urlOf(isEverywhere(host) ? '127.0.0.1' : host, port);

/** Where other devices find it; empty when they can't. */
function networkUrls(host: string, port: number): string[] {
  if (/^(127\.|::1$|localhost$)/.test(host)) return [];
  if (!isEverywhere(host)) return [urlOf(host, port)];
  return (
    Object.entries(networkInterfaces())
      .filter(([name]) => !INSIDE.test(name))
      .flatMap(([, addresses = []]) => addresses)
      // Addresses in 169.254 are what a device gives itself when it has no network.
      .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('169.254.'))
      .map(({ address }) => urlOf(address, port))
  );
}
