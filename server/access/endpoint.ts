import { once } from 'node:events';
import type { Server } from 'node:http';
import { createServer as createSecureServer, type Server as SecureServer } from 'node:https';
import { type AddressInfo, Server as Port, type Socket } from 'node:net';
import { createAdaptorServer, type HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import { openCertificate } from './certificate.ts';
import { isOthers } from './guard.ts';
import { ownAddresses } from './network.ts';

export const THIS_COMPUTER = '127.0.0.1';
export const NETWORK = '0.0.0.0';

type Fetch = Hono<{ Bindings: HttpBindings }>['fetch'];

/** Serves an app on a port of its own. */
export const plainEndpoint = (fetch: Fetch, serverOptions: object) =>
  endpoint(createAdaptorServer({ fetch, serverOptions }) as Server);

/**
 * Serves an app over HTTPS, with the server's own certificate. Rejects with a message for the user when there can't be
 * one.
 */
export async function secureEndpoint(fetch: Fetch, dataDir: string, serverOptions = {}) {
  const pem = await openCertificate(dataDir, ownAddresses());
  const options = { fetch, createServer: createSecureServer, serverOptions: { ...serverOptions, key: pem, cert: pem } };
  return endpoint(createAdaptorServer(options) as SecureServer);
}

export type Endpoint = ReturnType<typeof endpoint>;

function endpoint(server: Server | SecureServer) {
  // `closeAllConnections` leaves out connections that are still in their TLS handshake.
  const sockets = new Set<Socket>();
  const keep = (socket: Socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  };
  server.on('connection', keep);
  // Requests over HTTPS name this one.
  server.on('secureConnection', keep);
  /** Where it listens, or did so until a moment ago. */
  let place = { port: 0, host: '' };

  async function listen(port: number, host: string) {
    server.listen(port, host);
    await once(server, 'listening');
    place = { port: (server.address() as AddressInfo).port, host };
  }

  return {
    server,
    sockets,
    port: () => place.port,
    host: () => place.host,
    listen,
    /** Listens on another address. All connections go on. If that fails, it listens where it did before. */
    async moveTo(host: string) {
      // The HTTP server's own `close` also ends connections on which nobody asks right now, but perhaps in a moment.
      Port.prototype.close.call(server);
      try {
        await listen(place.port, host);
      } catch (error) {
        await listen(place.port, place.host);
        throw error;
      }
    },
    /** Closes the connections of other devices. */
    dropOthers() {
      for (const socket of sockets) if (isOthers(socket)) socket.destroy();
    },
    /** Closes the port and all connections. */
    async close() {
      const closed = new Promise((done) => server.close(done));
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}
