import type { ServerResponse } from 'node:http';
import type { StoreMessage } from '../../common/protocol.ts';

const KEEP_ALIVE_MS = 20_000;

/** A subscriber with more than this still unread has stopped listening. */
const UNREAD_LIMIT = 16 * 1024 * 1024;

/** The pages that listen for changes made elsewhere. */
export interface Live {
  /** Turns a reply into an endless stream of messages for the page that names itself `client`. */
  subscribe(reply: ServerResponse, client: string): void;
  /** Tells every page but the one that made the change. */
  publish(message: StoreMessage, from: string): void;
  close(): void;
}

export function openLive(): Live {
  const subscribers = new Map<ServerResponse, string>();

  function send(reply: ServerResponse, text: string) {
    // Whoever is dropped connects again and then loads everything, so nothing is missed.
    if (reply.writableLength > UNREAD_LIMIT) reply.destroy();
    else reply.write(text);
  }

  const keepAlive = setInterval(() => {
    for (const reply of subscribers.keys()) send(reply, ':\n\n');
  }, KEEP_ALIVE_MS);
  keepAlive.unref();

  return {
    subscribe(reply, client) {
      reply.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-store' });
      // After a restart of the server the pages should be back within a second.
      reply.write('retry: 1000\n\n');
      subscribers.set(reply, client);
      reply.on('close', () => subscribers.delete(reply));
    },
    publish(message, from) {
      const others = [...subscribers].filter(([, client]) => !from || client !== from);
      if (others.length === 0) return;
      const text = `data: ${JSON.stringify(message)}\n\n`;
      for (const [reply] of others) send(reply, text);
    },
    close() {
      clearInterval(keepAlive);
      for (const reply of subscribers.keys()) reply.destroy();
    },
  };
}
