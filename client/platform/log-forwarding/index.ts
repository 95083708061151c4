/**
 * Copies the page's failures into the server's log, where users look for them. Plain log lines stay in the console,
 * except those of plug-ins: without them, a plug-in that has loaded looks like one that never ran.
 */
import type { ClientLogItem } from '../../../common/protocol/log.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';
import { admission } from '../server/contact.ts';
import { beaconToServer } from '../server/send.ts';
import { consoleText, rejectionText, uncaughtErrorText } from './text.ts';

declare global {
  var __logRelayInstalled: boolean | undefined;
}

/**
 * How the lines of monitoring scripts in browser extensions begin. They are so many that the page's own lines would be
 * lost.
 */
const NOISE = '[RUM]';

/** A message of Safari's that is no failure: some sizes are reported with the next frame. */
const RESIZE_NOTICE = 'ResizeObserver loop';

/** Writes a warning that isn't forwarded. */
export const warnInConsole = console.warn.bind(console);

export function installLogForwarding() {
  if (globalThis.__logRelayInstalled) return;
  globalThis.__logRelayInstalled = true;
  const queue = createLogQueue();
  let isDescribing = false;

  function forward(level: ClientLogItem['level'], describe: () => string) {
    // Anything that is logged while a line is described would lead to an endless loop.
    if (isDescribing) return;
    isDescribing = true;
    try {
      const text = describe();
      if (text && !text.startsWith(NOISE))
        queue.add({ level, text, page: location.pathname + location.hash.slice(0, 20) });
    } catch {
      // Logging must never break its caller.
    } finally {
      isDescribing = false;
    }
  }

  function copy(
    method: 'error' | 'warn' | 'debug' | 'log',
    level: ClientLogItem['level'],
    wanted = (_first: unknown) => true,
  ) {
    const write = console[method];
    console[method] = (...args: unknown[]) => {
      write.apply(console, args);
      if (wanted(args[0])) forward(level, () => consoleText(args));
    };
  }

  copy('error', 'error');
  copy('warn', 'warn');
  copy('debug', 'debug');
  copy('log', 'info', (first) => typeof first === 'string' && /^\[Mod[:\]]/.test(first));

  window.addEventListener('error', (event) =>
    forward('error', () => (String(event.message).startsWith(RESIZE_NOTICE) ? '' : uncaughtErrorText(event))),
  );
  window.addEventListener('unhandledrejection', ({ reason }) => forward('error', () => rejectionText(reason)));
  // In a closing page this event follows `pagehide`, so lines that the store logs while it saves are sent as well.
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && queue.sendAll());
}

const WINDOW_MS = 1200;
/** The most lines that wait to be sent. Of a burst of errors, the latest ones are kept. */
const MAX_WAITING = 40;
const MAX_BATCH = 20;
/** The largest beacon: browsers allow 64 KiB for all pending ones together. */
const MAX_BEACON_BYTES = 60_000;
/** The longest text of a line: it fits into a beacon even if every character is escaped. */
const MAX_TEXT = 9000;

/**
 * Whether a beacon would get lost on its way. Nobody can end one, so it would keep one of the browser's six connections to
 * the server, also when that is back. In the phone app, nothing gets lost: its lines wait for the server in a queue.
 */
const isOutOfReach = () => !HAS_EMBEDDED_SERVER && admission() === 'unreachable';

/** Collects lines and sends them in small batches. */
function createLogQueue() {
  const waiting: ClientLogItem[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Sends the oldest lines, fewer if they are too large for one beacon. False when nobody takes them now. */
  function sendBatch(): boolean {
    if (isOutOfReach()) return false;
    for (let count = Math.min(MAX_BATCH, waiting.length); count > 0; count = Math.floor(count / 2)) {
      const body = new Blob([JSON.stringify({ items: waiting.slice(0, count) })], { type: 'application/json' });
      if (body.size < MAX_BEACON_BYTES && beaconToServer(ROUTES.clientLog, body)) {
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
      waiting.push({ ...item, text: item.text.slice(0, MAX_TEXT) });
      if (waiting.length > MAX_WAITING) waiting.shift();
      sendLater();
    },
    /** Sends all lines at once, since the page may be closing. */
    sendAll() {
      while (sendBatch());
    },
  };
}
