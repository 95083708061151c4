import type { ServerResponse } from 'node:http';
import type { StoreMessage, StorePatch } from '../../common/protocol.ts';

const KEEP_ALIVE_MS = 20_000;

/** A subscriber with more than this still unread has stopped listening. */
const UNREAD_LIMIT = 16 * 1024 * 1024;

type StoreChange = Extract<StoreMessage, { type: 'store-change' }>;

interface Subscriber {
  /** How the page names itself. */
  client: string;
  /** It takes changes in parts. */
  parts: boolean;
}

/** The pages that listen for changes made elsewhere. */
export interface Live {
  /** Turns a reply into an endless stream of messages. */
  subscribe(reply: ServerResponse, subscriber: Subscriber): void;
  /** Tells every page but the one that made the change. Whole values are only put together when somebody wants them. */
  publish(change: Omit<StoreChange, 'type'>, wholeValues: () => StorePatch): void;
  close(): void;
}

const eventOf = (message: StoreMessage) => `data: ${JSON.stringify(message)}\n\n`;

export function openLive(): Live {
  const subscribers = new Map<ServerResponse, Subscriber>();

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
    subscribe(reply, subscriber) {
      reply.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-store' });
      // After a restart of the server the pages should be back within a second.
      reply.write('retry: 1000\n\n');
      subscribers.set(reply, subscriber);
      reply.on('close', () => subscribers.delete(reply));
    },
    publish(change, wholeValues) {
      const texts = { parts: '', whole: '' };
      for (const [reply, { client, parts }] of subscribers) {
        if (change.from && change.from === client) continue;
        const form = parts ? 'parts' : 'whole';
        texts[form] ||= eventOf({ type: 'store-change', ...change, ...(parts ? { parts } : { data: wholeValues() }) });
        send(reply, texts[form]);
      }
    },
    close() {
      clearInterval(keepAlive);
      for (const reply of subscribers.keys()) reply.destroy();
    },
  };
}
