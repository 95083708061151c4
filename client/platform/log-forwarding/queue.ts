import type { ClientLogItem } from '../../../common/protocol.ts';

const WINDOW_MS = 1200;
/** A storm of errors keeps its latest lines. */
const MOST_WAITING = 40;
const MOST_AT_ONCE = 20;
/** All beacons under way share 64 KiB. */
const BEACON_BYTES = 60_000;
/** Fits into a beacon even if every character is escaped. */
const LONGEST_TEXT = 9000;

/** Collects lines and sends them in small batches. `send` says whether the browser took the batch. */
export function createLogQueue(send: (body: string) => boolean) {
  const waiting: ClientLogItem[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Sends the oldest lines, fewer if so many are too large. False when nothing could be sent. */
  function sendBatch(): boolean {
    for (let count = Math.min(MOST_AT_ONCE, waiting.length); count > 0; count = Math.floor(count / 2)) {
      const body = JSON.stringify({ items: waiting.slice(0, count) });
      if (new TextEncoder().encode(body).length < BEACON_BYTES && send(body)) {
        waiting.splice(0, count);
        return true;
      }
    }
    return false;
  }

  function sendLater() {
    if (waiting.length === 0) return;
    timer ??= setTimeout(() => {
      timer = undefined;
      sendBatch();
      sendLater();
    }, WINDOW_MS);
  }

  return {
    add(item: ClientLogItem) {
      waiting.push({ ...item, text: item.text.slice(0, LONGEST_TEXT) });
      if (waiting.length > MOST_WAITING) waiting.shift();
      sendLater();
    },
    /** For a page that may not live to see the next window. */
    sendAll() {
      while (sendBatch());
    },
  };
}
