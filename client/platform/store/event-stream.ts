import { ROUTES, type StoreMessage } from '../../../common/protocol.ts';
import { parseJson } from '../../base/json.ts';

/** A refused stream is final for the browser, but a server that is being updated comes back. */
const REOPEN_MS = 10_000;

/** What a stream tells: each connection, each break, and the messages in between. */
export type LiveEvent = 'connected' | 'cutOff' | StoreMessage;

/** Keeps a stream open. `listener` is what the server knows it by: what comes from there isn't sent back. */
export function openEventStream(listener: string, tell: (event: LiveEvent) => void) {
  const stream = new EventSource(`${ROUTES.storeStream}?parts=1&client=${encodeURIComponent(listener)}`);
  stream.onopen = () => tell('connected');
  stream.onmessage = ({ data }) => {
    const message = parseJson(data);
    if (typeof message?.type === 'string') tell(message as StoreMessage);
  };
  stream.onerror = () => {
    tell('cutOff');
    if (stream.readyState === EventSource.CLOSED) setTimeout(() => openEventStream(listener, tell), REOPEN_MS);
  };
}
