import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createAdaptorServer } from '@hono/node-server';
import type { Hono } from 'hono';
import { localUrl, networkUrls } from './network.ts';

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
