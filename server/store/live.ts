import type { ServerResponse } from 'node:http';
import type { ServerAlive, StoreMessage, StorePatch } from '../../common/protocol/store.ts';

/** Pages count on it: `SILENCE_MS` in `live-worker.ts`. */
const ALIVE_MS = 3000;

/** The number of unread bytes after which a page counts as having stopped reading. */
const UNREAD_LIMIT = 16 * 1024 * 1024;

type StoreChange = Extract<StoreMessage, { type: 'store-change' }>;

interface Subscriber {
  /** The page's own name for itself. */
  client: string;
  /** Whether the page understands changes in parts. */
  parts: boolean;
  /** Whether the page wants to read the signs of life. */
  alive: boolean;
}

/** The live stream (server-sent events) that tells pages of each other's changes. */
export interface Live {
  /** Keeps the reply open and streams changes to it. */
  subscribe(reply: ServerResponse, subscriber: Subscriber): void;
  /**
   * Sends the change to all pages but its writer. `wholeValues` is only called for pages that don't understand parts.
   */
  publish(change: Omit<StoreChange, 'type'>, wholeValues: () => StorePatch): void;
  /** Tells all pages but the one that has imported a backup to load everything anew. */
  publishRestore(from: string, wholeValues: () => StorePatch): void;
  /** Tells all pages but the writer that the persona's memory has changed. */
  publishMemoryChange(from: string): void;
  /** Gives a sign of life. To be called before work that keeps the server from answering for longer than usual. */
  sayAlive(): void;
  close(): void;
}

const eventOf = (message: StoreMessage | ServerAlive) => `data: ${JSON.stringify(message)}\n\n`;

/** `describe` says which program runs, whenever pages are told that the server is alive. */
export function openLive(describe: () => Omit<ServerAlive, 'type'>): Live {
  const subscribers = new Map<ServerResponse, Subscriber>();

  function send(reply: ServerResponse, text: string) {
    // A dropped page reconnects and loads what it has missed.
    if (reply.writableLength > UNREAD_LIMIT) reply.destroy();
    else reply.write(text);
  }

  const signOfLife = () => eventOf({ type: 'alive', ...describe() });
  function sayAlive() {
    if (subscribers.size === 0) return;
    const sign = signOfLife();
    tell(undefined, ({ alive }) => (alive ? sign : ':\n\n'));
  }
  const keepAlive = setInterval(sayAlive, ALIVE_MS).unref();

  /** Sends a message to each page but the writer. `textFor` gives its text. */
  function tell(from: string | undefined, textFor: (subscriber: Subscriber) => string) {
    for (const [reply, subscriber] of subscribers)
      if (!from || from !== subscriber.client) send(reply, textFor(subscriber));
  }

  return {
    subscribe(reply, subscriber) {
      reply.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-store' });
      // Pages reconnect within a second of a server restart.
      reply.write(`retry: 1000\n\n${subscriber.alive ? signOfLife() : ''}`);
      subscribers.set(reply, subscriber);
      reply.on('close', () => subscribers.delete(reply));
    },
    publish(change, wholeValues) {
      const texts = { parts: '', whole: '' };
      tell(change.from, ({ parts }) => {
        const form = parts ? 'parts' : 'whole';
        return (texts[form] ||= eventOf({
          type: 'store-change',
          ...change,
          ...(parts ? { parts } : { data: wholeValues() }),
        }));
      });
    },
    publishRestore: (from, wholeValues) =>
      // A change that isn't in parts makes a page load what it lacks.
      tell(from, ({ parts }) => eventOf({ type: 'store-change', data: parts ? {} : wholeValues(), from })),
    sayAlive,
    publishMemoryChange: (from) => tell(from, () => eventOf({ type: 'memory-change', from })),
    close() {
      clearInterval(keepAlive);
      for (const reply of subscribers.keys()) reply.destroy();
    },
  };
}
