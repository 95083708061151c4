import type { StoreMessage } from '../../../common/protocol.ts';
import { openEventStream, type LiveEvent } from './event-stream.ts';

/** The worker gives a sign of life every 10 seconds. */
const SILENCE_MS = 35_000;

/**
 * Listens for changes that other pages make. `connected` comes with every connection, also
 * after a break, whose messages are never sent again; `cutOff` comes with each break.
 *
 * A browser keeps no more than six connections to one server, and a stream takes one for good.
 * So all tabs share one, where the browser has a worker for them.
 */
export function openLiveStream(
  clientId: string,
  connected: () => void,
  received: (message: StoreMessage) => void,
  cutOff: () => void,
) {
  const hear = (event: LiveEvent) => {
    if (event === 'connected') connected();
    else if (event === 'cutOff') cutOff();
    else received(event);
  };
  const openOwn = () => openEventStream(clientId, hear);
  try {
    share(hear, openOwn);
  } catch {
    openOwn();
  }
}

function share(hear: (event: LiveEvent) => void, openOwn: () => void) {
  const worker = new SharedWorker(new URL('./live-worker.ts', import.meta.url), { type: 'module' });
  const { port } = worker;
  const again = () => share(hear, openOwn);
  // The browser may keep the page and show it again as it was, unless it hears something meanwhile.
  const hidden = () => leave(() => addEventListener('pageshow', again, { once: true }));

  function leave(next: () => void) {
    clearTimeout(silence);
    removeEventListener('pagehide', hidden);
    port.close();
    next();
  }

  let silence = setTimeout(leave, SILENCE_MS, openOwn);
  worker.onerror = () => leave(openOwn);
  port.onmessage = ({ data }) => {
    clearTimeout(silence);
    // The worker lives in the process of one of the tabs, and ends with it.
    silence = setTimeout(leave, SILENCE_MS, again);
    if (data) hear(data);
    else port.postMessage('still here');
  };
  addEventListener('pagehide', hidden);
}
