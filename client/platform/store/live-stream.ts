import { ROUTES, type StoreMessage } from '../../../common/protocol.ts';
import { parseJson } from '../../base/json.ts';

/** A refused stream is final for the browser, but a server that is being updated comes back. */
const REOPEN_MS = 10_000;

/**
 * Listens for changes that other pages make. `connected` comes with every connection, also
 * after a break, whose messages are never sent again; `cutOff` comes with each break.
 */
export function openLiveStream(
  clientId: string,
  connected: () => void,
  received: (message: StoreMessage) => void,
  cutOff: () => void,
) {
  const stream = new EventSource(`${ROUTES.storeStream}?client=${encodeURIComponent(clientId)}`);
  stream.onopen = connected;
  stream.onmessage = ({ data }) => {
    const message = parseJson(data);
    if (typeof message?.type === 'string') received(message as StoreMessage);
  };
  stream.onerror = () => {
    cutOff();
    if (stream.readyState !== EventSource.CLOSED) return;
    setTimeout(() => openLiveStream(clientId, connected, received, cutOff), REOPEN_MS);
  };
}
