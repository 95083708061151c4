import { ROUTES, type ClientLogItem } from '../../../common/protocol.ts';
import { createLogQueue } from './queue.ts';
import { consoleText, rejectionText, uncaughtErrorText } from './text.ts';

declare global {
  var __logRelayInstalled: boolean | undefined;
}

/** Browser extensions inject monitoring scripts whose lines would bury the page's own. */
const NOISE = '[RUM]';

/**
 * Copies the page's failures into the server's log, where people look for them. Plain log
 * lines stay in the console, except those of plug-ins: without them a plug-in that loaded
 * well and one that never ran look the same.
 */
export function installLogForwarding(page: Window & typeof globalThis = window) {
  if (page.__logRelayInstalled) return;
  page.__logRelayInstalled = true;

  const { console, document, location, navigator } = page;
  const queue = createLogQueue((body) => {
    try {
      return navigator.sendBeacon(ROUTES.clientLog, new Blob([body], { type: 'application/json' }));
    } catch {
      return false;
    }
  });

  let isDescribing = false;

  function forward(level: ClientLogItem['level'], describe: () => string) {
    // What is logged about the description of a line would need a description itself.
    if (isDescribing) return;
    isDescribing = true;
    try {
      const text = describe();
      if (text && !text.startsWith(NOISE))
        queue.add({ level, text, page: location.pathname + location.hash.slice(0, 20) });
    } catch {
      // Whoever logs must never fail for it.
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

  page.addEventListener('error', (event) => forward('error', () => uncaughtErrorText(event)));
  page.addEventListener('unhandledrejection', ({ reason }) => forward('error', () => rejectionText(reason)));
  // Also the last event of a closing page, after the store has sent what it holds.
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && queue.sendAll());
}
