import type { StoreMessage } from '../../../common/protocol/store.ts';
import { openEventStream, type LiveEvent } from './event-stream.ts';

/** The worker sends a heartbeat every 10 seconds. */
const SILENCE_MS = 35_000;

/**
 * Receives the changes that other pages make. `connected` is called with every connection: what was
 * sent during a break doesn't come again. `cutOff` is called with each break.
 *
 * Browsers allow six connections to one server, and a stream occupies one for good. So all tabs
 * share a stream in a SharedWorker, where the browser has one.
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
  // A message to a page in the back/forward cache would evict it.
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
    // A crashed tab takes the worker with it when they share a process.
    silence = setTimeout(leave, SILENCE_MS, again);
    if (data) hear(data);
    else port.postMessage('still here');
  };
  addEventListener('pagehide', hidden);
}
